// What the engine thread of a supervisor knows and does. supervisor.cpp starts and ends workers and
// recognises recordings, supervisor_streams.cpp follows somebody who speaks.
#pragma once

#include <atomic>
#include <future>
#include <mutex>

#include "base/log.h"
#include "base/thread.h"
#include "speech/engine/supervisor.h"
#include "speech/engine/worker_process.h"

namespace quillvox::engine {

using base::LogLevel;
using Kind = WorkerError::Kind;
using Seconds = std::chrono::duration<double>;

inline void log(LogLevel level, const std::string& text) {
  base::log_developer(level, "engine", text);
}

inline std::unexpected<WorkerError> failure(Kind kind, std::string detail = {}) {
  return std::unexpected(WorkerError{kind, std::move(detail)});
}

// Only its kind: the content may be what a user said.
inline std::unexpected<WorkerError> unexpected_response(const Response& response) {
  constexpr std::string_view kNames[] = {"Hello",     "Loaded", "Transcript", "Fed",
                                         "Finalized", "Ok",     "Error",      "BackendError"};
  static_assert(std::size(kNames) == std::variant_size_v<Response>);
  return failure(Kind::Protocol, "unexpected transcription worker response: " +
                                     std::string(kNames[response.index()]));
}

// A worker that failed in one of these ways is replaced, and perhaps its GPU avoided.
inline bool worker_failed(const WorkerError& error) {
  return error.kind == Kind::Crashed || error.kind == Kind::Timeout || error.kind == Kind::Backend;
}

struct EngineSupervisor::State {
  // What keeps a request alive: it ends when its generation has passed or nobody wants it any more.
  struct Ticket {
    std::uint64_t generation;
    std::function<bool()> wanted = {};
  };
  using Done = std::expected<void, WorkerError>;
  using NewWorker = std::expected<std::unique_ptr<WorkerProcess>, WorkerError>;

  explicit State(SupervisorOptions given)
      : options(std::move(given)), thread(1, "transcribe-engine") {}

  const SupervisorOptions options;

  // ---- Of the engine thread alone ----

  std::unique_ptr<WorkerProcess> worker;
  std::optional<ModelSpec> model;                // what callers asked for
  bool gpu_strike = false;                       // the GPU failed once since it last worked
  std::optional<std::string> ownership_problem;  // a worker may still run: no other may join it

  std::expected<LoadedInfo, WorkerError> load(const ModelSpec& spec, const Ticket& ticket,
                                              bool keep_loaded);
  std::expected<Recognised, WorkerError> transcribe(const TranscribeRequest& request,
                                                    const Ticket& ticket);
  Done unload();
  Done make_ready(const Ticket& ticket);
  Done load_model(const Ticket& ticket);
  NewWorker start_with(const ModelSpec& spec, const Ticket& ticket);
  Done retire(std::unique_ptr<WorkerProcess> old);
  Done retire_failed(const WorkerError& error);

  struct Stream {
    std::uint64_t id;
    Ticket ticket;
    std::function<void(const StreamReport&)> heard;
    std::int64_t waiting_ms = 0;  // of audio whose words don't stand yet
  };
  std::optional<Stream> stream;

  Done begin_stream(Stream next, const RunOptions& run, const StreamOptions& how);
  void feed_stream(std::uint64_t id, std::span<const float> samples);
  std::expected<std::optional<StreamEnd>, WorkerError> finalize_stream(std::uint64_t id,
                                                                       bool want_language);
  void abandon_stream(std::uint64_t id);
  Done end_stream();  // whichever there is
  Done clean_up_after(const WorkerError& error);

  // ---- Shared ----

  mutable std::mutex mutex;
  WorkerProcess* busy = nullptr;  // waits for a response; what cancel() must stop
  std::string_view busy_with;
  std::optional<LoadedInfo> published;
  int unloads_pending = 0;
  std::optional<std::vector<DeviceInfo>> devices;
  std::mutex probe_mutex;  // one probe at a time; taken before the other

  std::atomic<std::uint64_t> generation = 0;
  std::atomic<bool> closed = false;
  std::atomic<bool> gpu_unavailable = false;  // it failed: left alone until the program ends

  template <class T>
  std::expected<T, WorkerError> on_engine_thread(
      std::function<std::expected<T, WorkerError>()> body) {
    if (closed) return failure(Kind::Stopped);
    std::packaged_task<std::expected<T, WorkerError>()> task(
        [&] { return closed ? failure(Kind::Stopped) : body(); });
    auto reply = task.get_future();
    thread.post([&] { task(); });
    return reply.get();
  }

  bool is_current(const Ticket& ticket) const {
    return !closed && generation == ticket.generation && (!ticket.wanted || ticket.wanted());
  }
  void stop_requests();
  void shutdown();
  void publish(std::optional<LoadedInfo> info);
  NewWorker start_worker(bool cpu_only);
  std::expected<Response, WorkerError> exchange(WorkerProcess& with, const Ticket& ticket,
                                                const Request& request, Seconds limit,
                                                std::span<const float> samples = {},
                                                double time_scale = 1);
  Done note_devices(const std::expected<Response, WorkerError>& hello);
  void mark_gpu_unavailable(const std::string& reason);

  base::TaskPool thread;  // last: it ends before what its tasks use
};

}  // namespace quillvox::engine
