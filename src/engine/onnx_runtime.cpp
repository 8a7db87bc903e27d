#include "engine/onnx_runtime.h"

#include <dlfcn.h>

#include <cstdlib>
#include <string>

#include "base/data_folders.h"
#include "base/log.h"

namespace quillvox::engine::onnx {
namespace {

// The library reports home unless this variable forbids it before the library is loaded. It is set
// before main, while there is no other thread yet that could be reading the environment.
[[maybe_unused]] const int kNoReports = setenv("ORT_DISABLE_TELEMETRY", "1", 1);

const Functions* load() {
  struct Base {
    const Functions* (*functions)(std::uint32_t version);
    const char* (*version)();
  };
  void* handle = dlopen((speech_folder() / "libonnxruntime.so").c_str(), RTLD_NOW | RTLD_LOCAL);
  auto base =
      handle ? reinterpret_cast<const Base* (*)()>(dlsym(handle, "OrtGetApiBase")) : nullptr;
  const Functions* functions = base ? base()->functions(1) : nullptr;
  if (!functions) {
    base::log_diagnostic(base::LogLevel::Warn, "neural_runtime missing");
    return nullptr;
  }
  base::log_diagnostic(base::LogLevel::Info,
                       std::string("neural_runtime version=") + base()->version());
  return functions;
}

}  // namespace

std::filesystem::path speech_folder() {
  return base::executable_path().parent_path() / "speech";
}

const Functions* functions() {
  static const Functions* const functions = load();
  return functions;
}

}  // namespace quillvox::engine::onnx
