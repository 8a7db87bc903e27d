// A recognition worker whose models do as they are told. See support/scripted_model.h.
#include <unistd.h>

#include <chrono>
#include <condition_variable>
#include <filesystem>
#include <fstream>
#include <mutex>
#include <thread>

#include "speech/engine/cpu_stream.h"
#include "speech/engine/worker.h"
#include "speech/models/gguf.h"

namespace quillvox::engine {
namespace {

constexpr std::string_view kKeys[] = {"general.architecture", "scripted.text",
                                      "scripted.delay_ms",    "scripted.fault",
                                      "scripted.faults",      "scripted.on"};

// Plays the script in a model file's metadata: waits, fails if told to, then gives the scripted
// text. The sound matters only for the length of the segment.
class ScriptedModel final : public SpeechModel {
 public:
  ScriptedModel(models::GgufMetadata script, std::filesystem::path path, std::size_t device)
      : script_(std::move(script)), path_(std::move(path)), device_(device) {}

  std::string arch() const override { return "scripted"; }
  std::string variant() const override { return ""; }
  std::string backend() const override { return device_ == 0 ? "cpu" : "scripted"; }
  std::optional<std::size_t> device() const override { return device_; }
  EngineResult<Capabilities> capabilities() const override { return Capabilities(); }
  bool supports(ModelFeature) const override { return false; }

  EngineResult<Transcript> run(const RunOptions&, std::span<const float> samples,
                               const std::stop_token& stop) override {
    // The file lies beside the model's folder: for a/b/model.gguf it is a/b.runs. It gets one dot
    // a run, but only if it already exists, so its size counts the runs.
    const std::string runs = path_.parent_path().string() + ".runs";
    if (std::filesystem::exists(runs)) std::ofstream(runs, std::ios::app) << '.';
    std::mutex mutex;
    std::unique_lock lock(mutex);
    // The condition is never true and nobody notifies, so only the delay or a stop ends the wait.
    // A stop merely shortens it: the fault or the transcript still follows.
    std::condition_variable_any().wait_for(
        lock, stop, std::chrono::milliseconds(number("scripted.delay_ms")), [] { return false; });
    if (auto done = misbehave("run"); !done) return std::unexpected(done.error());
    Transcript transcript;
    transcript.text = models::gguf_text(script_, "scripted.text").value_or("");
    transcript.raw_text = transcript.text;
    transcript.segments.push_back(
        {.t1_ms = std::int64_t(samples.size() / 16), .text = transcript.text});
    return transcript;
  }

  EngineResult<std::unique_ptr<SpeechStream>> begin_stream(const RunOptions& options,
                                                           const StreamOptions&) override {
    return std::make_unique<CpuStream>(*this, options, CommitPolicy::Auto);
  }

  // Fails as the script says, but on the named device only and not more often than it says.
  EngineResult<void> misbehave(std::string_view when) {
    // The fault begins with the moment, "load" or "run", and ends with its kind. Any kind not
    // named below ends as Aborted.
    const auto fault = models::gguf_text(script_, "scripted.fault").value_or("");
    if (!fault.starts_with(when)) return {};
    if (models::gguf_text(script_, "scripted.on") == "gpu" && device_ == 0) return {};
    // The size of this file is the number of faults so far. It is kept on disk because a crash
    // ends the process, and the next worker has to go on counting. With scripted.faults at 2,
    // sizes 0 and 1 still fail and 2 doesn't; while there is no file, one fault happens whatever
    // the number.
    const std::string count = path_.string() + ".faults";
    std::error_code none;
    if (std::filesystem::exists(count) &&
        std::int64_t(std::filesystem::file_size(count, none)) >= number("scripted.faults")) {
      return {};
    }
    // The dot must be written before the fault, as _exit returns to nobody and a hang may be
    // killed.
    std::ofstream(count, std::ios::app) << '.';
    if (fault.ends_with("crash")) _exit(42);
    // If nobody ends the worker, the hang is over after an hour and becomes an Aborted error.
    if (fault.ends_with("hang")) std::this_thread::sleep_for(std::chrono::hours(1));
    const auto status = fault.ends_with("backend") ? EngineStatus::Backend : EngineStatus::Aborted;
    return std::unexpected(EngineError{status, std::string(when), "as scripted"});
  }

 private:
  std::int64_t number(std::string_view key) const {
    // A missing key counts as 0, so a script without a delay doesn't wait.
    auto entry = script_.find(key);
    return entry == script_.end() ? 0 : std::int64_t(entry->second.integer);
  }
  const models::GgufMetadata script_;
  const std::filesystem::path path_;
  const std::size_t device_;
};

class ScriptedEngine final : public SpeechEngine {
 public:
  void set_log(Log) override {}
  std::string version() const override { return "scripted 1"; }
  EngineResult<void> init_backends(bool cpu_only) override {
    cpu_only_ = cpu_only;
    return {};
  }
  std::vector<DeviceInfo> devices() override {
    DeviceInfo processor, graphics;
    processor.name = "CPU";
    processor.kind = "cpu";
    processor.device_type = DeviceType::Cpu;
    graphics.name = "GPU0";
    graphics.description = "Scripted graphics";
    graphics.kind = "scripted";
    graphics.device_type = DeviceType::Gpu;
    // The order matters: the place in this list is the device's number, and 0 is taken for the
    // processor elsewhere here.
    if (cpu_only_) return {processor};
    return {processor, graphics};
  }
  EngineResult<std::unique_ptr<SpeechModel>> load_model(
      const std::filesystem::path& path, EngineBackend backend,
      std::optional<std::size_t> device) override {
    auto script = models::read_gguf_file(path, kKeys);
    if (!script || models::gguf_text(*script, "general.architecture") != "scripted") {
      return std::unexpected(EngineError{EngineStatus::LoadFailed, "load", "no script"});
    }
    const bool on_cpu = cpu_only_ || backend == EngineBackend::Cpu;
    // A device that is asked for by number wins over both the backend and cpu_only_; these decide
    // only when none is given.
    auto model =
        std::make_unique<ScriptedModel>(std::move(*script), path, device.value_or(on_cpu ? 0 : 1));
    // Comes after the model is made, because the fault depends on its script, path and device.
    if (auto done = model->misbehave("load"); !done) return std::unexpected(done.error());
    return model;
  }

 private:
  bool cpu_only_ = false;
};

}  // namespace
}  // namespace quillvox::engine

int main() {
  quillvox::engine::ScriptedEngine engine;
  return quillvox::engine::run_transcribe_worker(engine);
}
