// Recognition in worker processes that may crash or hang without harm to the program.
//
// A worker is a copy of this executable that holds one model (worker.h). A supervisor owns at most
// one worker: it starts it with the model that was asked for, gives each request time in proportion
// to its audio, repeats what a crash interrupted in a fresh worker, and goes on without the GPU
// when that fails.
#pragma once

#include <chrono>
#include <cstdint>
#include <expected>
#include <filesystem>
#include <functional>
#include <memory>
#include <optional>
#include <span>
#include <string>
#include <vector>

#include "base/child_process.h"
#include "speech/engine/messages.h"

namespace quillvox::engine {

struct WorkerError {
  enum class Kind : std::uint8_t {
    Ownership,  // the end of an earlier worker is not certain
    Spawn,      // no process could be started
    Protocol,   // the worker refused the request; `detail` is its reason
    Crashed,
    Timeout,
    Backend,    // the device failed
    NoModel,    // none was loaded, or another than the request is for
    Cancelled,  // by cancel(), or the caller no longer wanted the result
    Stopped,    // the supervisor was shut down
  };
  Kind kind;
  std::string detail = {};

  std::string text() const;  // for the user and the log
};

// The model that callers ask for.
struct ModelSpec {
  std::filesystem::path path;
  EngineBackend backend = EngineBackend::Auto;
  DeviceSelector device = {};

  // Only then may a failing GPU be replaced by the CPU.
  bool device_is_automatic() const;
  bool operator==(const ModelSpec&) const = default;
};

// Whether the loaded model is the one that the caller prepared for: `expected` is what it was told
// after its own load, `actual` what runs now.
bool engine_config_compatible(const ModelSpec& request, const LoadedInfo& expected,
                              const LoadedInfo& actual);

struct TranscribeRequest {
  std::span<const float> samples = {};  // at 16 kHz
  RunOptions options = {};

  // From request_generation(), read when the caller's work began: a cancel() since then stops the
  // request even before it starts. None: from now on.
  std::optional<std::uint64_t> generation = {};
  // Asked all the time; false cancels the request, and leaves the model loaded if it can stop at
  // once.
  std::function<bool()> wanted = {};

  // The request runs only on the model that the caller prepared for.
  struct Prepared {
    ModelSpec spec;
    LoadedInfo info;
  };
  std::optional<Prepared> prepared = {};
};

struct Recognised {
  Transcript transcript;
  LoadedInfo model;
};

// After each piece of a live stream.
struct StreamReport {
  StreamUpdate update;
  std::optional<StreamText> text;  // when it changed
};
// All that was said.
struct StreamEnd {
  StreamUpdate update;
  StreamText text;
  std::optional<std::string> language;
};

class EngineSupervisor;

// A live stream, for whoever holds it. It must not outlive the supervisor, and gives up where it
// wasn't finalized.
class StreamHandle {
 public:
  StreamHandle(StreamHandle&& other) noexcept;
  StreamHandle& operator=(StreamHandle&&) = delete;
  ~StreamHandle();

  // At 16 kHz. Returns at once; the report comes on the supervisor's thread.
  void feed(std::vector<float> samples);
  // Blocks. Nothing: the stream was lost, and its audio has to be recognised as a whole.
  std::expected<std::optional<StreamEnd>, WorkerError> finalize(bool want_language = false);

 private:
  friend EngineSupervisor;
  StreamHandle(EngineSupervisor& owner, std::uint64_t id) : owner_(&owner), id_(id) {}
  EngineSupervisor* owner_;  // null: it has ended
  std::uint64_t id_;
};

struct SupervisorOptions {
  bool gpu_enabled = true;

  // How a worker is started; "--cpu-only" may be added. Tests give a program of their own.
  base::ChildOptions worker = default_worker();
  static base::ChildOptions default_worker();  // this very executable

  double time_scale = 1;  // tests shorten the time that a transcription may take
  // A worker that has a request and uses no processor time for as long hangs: another one gets it.
  std::chrono::milliseconds idle_time{10'000};
  std::chrono::milliseconds kill_time{10'000};  // how long a killed worker may take to be gone
};

using EngineHandle = std::shared_ptr<EngineSupervisor>;

// Shared by all who use it. Any thread may call any member; requests run one after another on a
// thread of the supervisor's own, while their callers wait.
class EngineSupervisor {
 public:
  static std::expected<EngineHandle, std::string> start(SupervisorOptions options);
  ~EngineSupervisor();  // ends the worker

  // Loads the model in a fresh worker. With a generation (see TranscribeRequest), a worker that
  // already holds it is kept.
  std::expected<LoadedInfo, WorkerError> load(const ModelSpec& spec,
                                              std::optional<std::uint64_t> generation = {});
  std::expected<Recognised, WorkerError> transcribe(const TranscribeRequest& request);
  std::expected<void, WorkerError> unload();

  // On the loaded model. Another stream, or a transcription, ends it. `heard` must not wait for
  // this supervisor.
  std::expected<StreamHandle, WorkerError> begin_stream(
      const RunOptions& run, const StreamOptions& options,
      std::function<void(const StreamReport&)> heard);

  std::uint64_t request_generation() const;
  void cancel();  // the request that runs, and all that read the generation before

  // For good. Returns at once; the worker that is busy is stopped, the other ends soon after.
  void shutdown();

  // The model that is loaded now.
  std::optional<LoadedInfo> loaded_info() const;

  // The devices that models can run on; starts a worker for a moment when none told yet. None: they
  // could not be listed, and the log says why.
  std::optional<std::vector<DeviceInfo>> probe_devices();

 private:
  friend StreamHandle;
  struct State;
  explicit EngineSupervisor(std::unique_ptr<State> state);
  std::unique_ptr<State> state_;
};

}  // namespace quillvox::engine
