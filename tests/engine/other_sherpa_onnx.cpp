// A sherpa-onnx that nobody has made yet: of the version that the program wants, but with a member
// more in the middle of its configuration.
#include <cstdio>
#include <cstring>

extern "C" {
const char* SherpaOnnxGetVersionStr() {
  return "2.0.99";
}
void* SherpaOnnxCreateOfflineRecognizer(const char* config) {
  const char* tokens = nullptr;
  std::memcpy(&tokens, config + 128, sizeof(tokens));
  std::fprintf(stderr, "OfflineModelConfig(tokens=\"%s\")\n", tokens);
  return nullptr;
}
void SherpaOnnxOfflineRecognizerSetConfig() {}
void SherpaOnnxDestroyOfflineRecognizer() {}
void SherpaOnnxCreateOfflineStream() {}
void SherpaOnnxOfflineStreamSetOption() {}
void SherpaOnnxAcceptWaveformOffline() {}
void SherpaOnnxDecodeOfflineStream() {}
void SherpaOnnxGetOfflineStreamResult() {}
void SherpaOnnxDestroyOfflineRecognizerResult() {}
void SherpaOnnxDestroyOfflineStream() {}
}
