/*
 * Loads sherpa-onnx at run time, fills the configuration it reads and catches failures that it
 * merely prints. load finds the functions, checks the version and lets a child process print a
 * trial configuration, whose output must show the members at the offsets declared in the header.
 * functions() keeps the outcome for the whole process. Config writes values at those offsets and
 * owns the strings it points to, while FailureWatch redirects standard error around a call and
 * picks the reason out of the captured text.
 */
#include "engine/sherpa_onnx.h"

#include <dlfcn.h>
#include <fcntl.h>
#include <sys/mman.h>
#include <sys/wait.h>
#include <unistd.h>

#include <algorithm>
#include <cerrno>
#include <cstdlib>
#include <cstring>
#include <exception>
#include <string_view>

#include "base/bytes.h"
#include "engine/onnx_runtime.h"

namespace quillvox::engine::sherpa {
namespace {

// How the library prints a configuration in which each text names its own place. Whatever it may
// print in between doesn't matter.
constexpr std::string_view kPrinted[] = {
    R"(sampling_rate=16000, feature_dim=80)",
    R"((encoder_filename="@8", decoder_filename="@16", joiner_filename="@24"))",
    R"(nemo_ctc=OfflineNemoEncDecCtcModelConfig(model="@40"))",
    R"(OfflineWhisperModelConfig(encoder="@48", decoder="@56", language="@64", task="@72")",
    R"(zipformer_ctc=OfflineZipformerCtcModelConfig(model="@248"))",
    R"(OfflineSenseVoiceModelConfig(model="@160", language="@168", use_itn=True)",
    R"(OfflineMoonshineModelConfig(preprocessor="@184", encoder="@192", uncached_decoder="@200")",
    R"(cached_decoder="@208", merged_decoder="@216")",
    R"(tokens="@104", num_threads=3, debug=True, provider="@120", model_type="@128")",
    R"(decoding_method="@528")",
};

// Each text member gets a string that names its own offset. For tokens="@104" the loop cuts "@104"
// out of the expected line, reads 104 from it and sets the member there. If the library looked for
// its tokens elsewhere, it would print something else and the line would be missed.
void print_config(const Functions& library) {
  Config config;
  config.set(Number::SampleRate, 16'000);
  config.set(Number::Features, 80);
  config.set(Number::Threads, 3);
  config.set(Number::Verbose, 1);
  config.set(Number::SenseVoiceDigits, 1);
  for (std::string_view text : kPrinted) {
    for (std::size_t at = 0; (at = text.find('@', at)) != text.npos; ++at) {
      const auto place = text.substr(at, text.find('"', at) - at);
      config.set(Text(std::atoi(place.data() + 1)), std::string(place));
    }
  }
  // It prints them before it notices that there are no such files.
  library.create_recogniser(config.data());
}

// With another layout the library would read random pointers, so a child process tries it.
bool layout_fits(const Functions& library) {
  int ends[2];
  if (pipe2(ends, O_CLOEXEC) != 0) return false;
  base::FileDescriptor output(ends[0]), input(ends[1]);
  const pid_t child = fork();
  if (child < 0) return false;
  if (child == 0) {
    alarm(30);  // whatever it may do, it ends
    dup2(input.get(), STDERR_FILENO);
    try {
      print_config(library);
    } catch (const std::exception&) {
    }
    // Skips the exit handlers and unwritten buffers inherited from the parent, which belong to the
    // parent alone.
    _exit(0);
  }
  // While the parent holds a writing end, read would never report the end of the output.
  input.close();
  std::string printed;
  char buffer[4096];
  // Reads everything before waiting for the child, which would otherwise block on a full pipe
  // while the parent waits for it.
  for (ssize_t got; (got = read(output.get(), buffer, sizeof(buffer))) != 0;) {
    if (got > 0) printed.append(buffer, got);
    if (got < 0 && errno != EINTR) break;
  }
  while (waitpid(child, nullptr, 0) < 0 && errno == EINTR) {
  }
  for (std::string_view text : kPrinted) {
    if (!printed.contains(text)) return false;
  }
  return true;
}

std::expected<Functions, std::string> load() {
  // The runtime first: it mustn't report home, whoever loads it.
  void* handle = onnx::functions()
                     ? dlopen((onnx::speech_folder() / "libsherpa-onnx-c-api.so").c_str(),
                              RTLD_NOW | RTLD_LOCAL)
                     : nullptr;
  if (!handle) {
    return std::unexpected(
        "it needs the library sherpa-onnx, which isn't installed beside the program");
  }
  Functions library{};
  bool complete = true;
  auto find = [&](auto& function, const char* name) {
    function = reinterpret_cast<std::remove_reference_t<decltype(function)>>(
        dlsym(handle, (std::string("SherpaOnnx") + name).c_str()));
    complete = complete && function;
  };
  find(library.version, "GetVersionStr");
  find(library.create_recogniser, "CreateOfflineRecognizer");
  find(library.set_config, "OfflineRecognizerSetConfig");
  find(library.destroy_recogniser, "DestroyOfflineRecognizer");
  find(library.create_stream, "CreateOfflineStream");
  find(library.set_option, "OfflineStreamSetOption");
  find(library.accept_waveform, "AcceptWaveformOffline");
  find(library.decode, "DecodeOfflineStream");
  find(library.result, "GetOfflineStreamResult");
  find(library.destroy_result, "DestroyOfflineRecognizerResult");
  find(library.destroy_stream, "DestroyOfflineStream");
  const std::string version = library.version ? library.version() : "unknown";
  // The order matters: the layout trial calls create_recogniser, so it runs only once all
  // functions are found and the version fits. "2.0.7" passes, "2.1.0" doesn't.
  if (!complete || !version.starts_with("2.0.") || !layout_fits(library)) {
    return std::unexpected("it needs version 2.0 of the library sherpa-onnx, but version " +
                           version + " is installed, which this program can't use");
  }
  return library;
}

}  // namespace

void Config::set(Number member, std::int32_t value) {
  std::memcpy(block_.data() + std::size_t(member), &value, sizeof(value));
}

// The map's nodes stay put when others are added, so pointers already in the block remain valid.
// Setting a member again may move its characters, hence the pointer is written each time.
void Config::set(Text member, std::string value) {
  std::string& kept = texts_[member] = std::move(value);
  const char* pointer = kept.c_str();
  std::memcpy(block_.data() + std::size_t(member), &pointer, sizeof(pointer));
}

void Config::clear(Text member) {
  std::memset(block_.data() + std::size_t(member), 0, sizeof(char*));
}

// The saved copy gets a number above 2, so it can't take the place of a closed standard stream. If
// either descriptor is missing, standard error stays untouched.
FailureWatch::FailureWatch()
    : printed_(memfd_create("speech-library", MFD_CLOEXEC)),
      standard_error_(fcntl(STDERR_FILENO, F_DUPFD_CLOEXEC, STDERR_FILENO + 1)) {
  if (printed_ && standard_error_) dup2(printed_.get(), STDERR_FILENO);
}

FailureWatch::~FailureWatch() {
  if (!printed_ || !standard_error_) return;
  // Restored first, or the captured text would go back into the file.
  dup2(standard_error_.get(), STDERR_FILENO);
  (void)base::write_all(STDERR_FILENO, base::as_bytes(printed()));
}

std::string FailureWatch::printed() const {
  std::string text(4096, 0);
  // pread leaves the file position alone, which standard error shares after dup2, so later output
  // isn't displaced. A failed read counts as an empty text.
  text.resize(std::max<ssize_t>(pread(printed_.get(), text.data(), text.size(), 0), 0));
  return text;
}

std::optional<std::string> FailureWatch::failure() const {
  const std::string text = printed();
  constexpr std::string_view kBefore = "Caught exception:";
  const auto end = text.find("Return an empty result");
  const auto start = text.find(kBefore);
  // If the opening words are missing, start is npos, the largest value, and the comparison catches
  // that too. "Caught exception:\nbad shape\nReturn an empty result" yields "bad shape".
  if (end == text.npos || start > end) return {};
  std::string reason = text.substr(start + kBefore.size(), end - start - kBefore.size());
  std::erase(reason, '\n');
  return reason;
}

const std::expected<Functions, std::string>& functions() {
  // A failure is kept too, so a library installed later is noticed only after a restart.
  static const std::expected<Functions, std::string> functions = load();
  return functions;
}

}  // namespace quillvox::engine::sherpa
