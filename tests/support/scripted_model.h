// Models for tests, which recognise what they are told to and fail when they are told to. They run
// in the program scripted-worker.
#pragma once

#include <stdlib.h>

#include <filesystem>
#include <fstream>
#include <string>

#include "base/child_process.h"
#include "base/data_folders.h"
#include "support/gguf_file.h"

namespace quillvox::tests {

struct Script {
  std::string text = "";  // the words of every recording
  int delay_ms = 0;       // before they are there
  // "run" or "load", and how it fails: "crash", "hang", "backend" (the device failed) or "error".
  std::string fault = "";
  int faults = 1'000'000;  // how many times it fails before it works
  bool only_on_gpu = false;
};

// A model file that is gone when the object dies.
class ScriptedModel {
 public:
  explicit ScriptedModel(const Script& script) {
    std::string folder = "/tmp/quillvox-model-XXXXXX";
    folder_ = mkdtemp(folder.data());
    GgufFile()
        .set("general.architecture", "scripted")
        .set("scripted.text", script.text)
        .set("scripted.delay_ms", script.delay_ms)
        .set("scripted.fault", script.fault)
        .set("scripted.faults", script.faults)
        .set("scripted.on", script.only_on_gpu ? "gpu" : "")
        .save(path());
    std::ofstream(folder_.string() + ".runs");
  }
  ScriptedModel(const ScriptedModel&) = delete;
  ~ScriptedModel() {
    std::filesystem::remove_all(folder_);
    std::filesystem::remove(folder_.string() + ".runs");
  }
  std::filesystem::path path() const { return folder_ / "model.gguf"; }
  // How many times a worker has begun to recognise.
  std::uintmax_t runs() const { return std::filesystem::file_size(folder_.string() + ".runs"); }

 private:
  std::filesystem::path folder_;
};

// How a supervisor starts the worker for these models.
inline base::ChildOptions scripted_worker() {
  base::ChildOptions options;
  options.program = base::executable_path().parent_path() / "../../bin/scripted-worker";
  options.arguments = {"--transcribe-worker"};
  return options;
}

}  // namespace quillvox::tests
