/*
 * Keeps a speech model in a worker process and replaces that process when it crashes, hangs or
 * fails. Loading, transcribing and unloading are handed to the engine thread, while cancelling and
 * reading the published state happen on the caller's thread, guarded by a mutex and atomics. Each
 * request carries a ticket with the generation it belongs to; cancelling raises the generation and
 * stops the busy worker, so older tickets fail at their next check. An old worker must have ended
 * before the next one starts. Where the device was chosen automatically, a failing GPU is given up
 * for the CPU.
 */
#include "speech/engine/supervisor.h"

#include <algorithm>
#include <system_error>

#include "speech/engine/supervisor_state.h"

namespace quillvox::engine {
namespace {

constexpr Seconds kHelloLimit{60};
constexpr Seconds kLoadLimit{180};

// Grows with the audio but never falls below a minimum. On a GPU 5 seconds of audio get 60 seconds
// and 30 get 300; on the CPU 10 seconds get 300 and 30 get 600.
Seconds transcription_limit(bool on_gpu, std::size_t samples) {
  const double audio = static_cast<double>(samples) / kSampleRate;
  return Seconds(on_gpu ? std::max(10 * audio, 60.0) : std::max(20 * audio, 300.0));
}

}  // namespace

// Other messages put these texts in their middle, so the fixed words have no capital at the start
// and no full stop.
std::string WorkerError::text() const {
  switch (kind) {
    case Kind::Ownership:
      return "transcription worker ownership incomplete: " + detail;
    case Kind::Spawn:
      return "failed to start transcription worker: " + detail;
    case Kind::Protocol:
      return detail;
    case Kind::Crashed:
      return "transcription worker crashed (" + detail + ")";
    case Kind::Timeout:
      return "transcription worker did not respond within " + detail;
    case Kind::Backend:
      return "transcription backend failed (" + detail + ")";
    case Kind::NoModel:
      return "no transcription model is loaded";
    case Kind::Cancelled:
      return "cancelled";
    case Kind::Stopped:
      return "the transcription engine has stopped";
  }
  return "";
}

// Decides whether a failure may move the model to the CPU. A preferred device counts as automatic,
// for it is a wish; one named exactly or by its index is not replaced.
bool ModelSpec::device_is_automatic() const {
  return std::holds_alternative<AutoDevice>(device) ||
         std::holds_alternative<PreferredDevice>(device);
}

// Tells whether a newly loaded model can stand in for the one a transcription was prepared with.
// transcribe() asks this after each start of a worker, and a mismatch ends the request with
// NoModel.
bool engine_config_compatible(const ModelSpec& request, const LoadedInfo& expected,
                              const LoadedInfo& actual) {
  if (!actual.bound_device) return false;
  const DeviceInfo& device = *actual.bound_device;
  const auto* exact = std::get_if<ExactDevice>(&request.device);
  const auto* at = std::get_if<DeviceAtIndex>(&request.device);

  // An index means something only while the list of devices stays the same, so the device found
  // there now must match the earlier one in every respect compared here.
  if (at) {
    if (!expected.bound_device) return false;
    const DeviceInfo& before = *expected.bound_device;
    if (expected.backend != actual.backend || before.index != device.index ||
        before.kind != device.kind || before.device_type != device.device_type ||
        before.key != device.key || device.index != at->index) {
      return false;
    }
  }
  // Two empty descriptions would compare as equal below, so a worker that doesn't say what it
  // runs, and on what, is refused first.
  const bool identified = !device.device_id.value_or("").empty() || !device.name.empty();
  if (actual.engine_version.empty() || actual.backend.empty() || device.key.empty() ||
      device.kind.empty() || !identified) {
    return false;
  }
  if (!device.is_gpu() && device.device_type != DeviceType::Cpu) return false;
  if (actual.on_gpu != device.is_gpu()) return false;
  if (exact && !(device.is_gpu() && device.key == exact->key)) return false;
  // With an automatic choice this difference is allowed: what was prepared on the GPU may be
  // transcribed on the CPU after the GPU failed.
  if ((exact || at) && expected.on_gpu != actual.on_gpu) return false;

  const bool backend_fits =
      request.backend == EngineBackend::Auto ||
      (request.backend == EngineBackend::Cpu && device.device_type == DeviceType::Cpu);
  return backend_fits && expected.engine_version == actual.engine_version &&
         expected.arch == actual.arch && expected.variant == actual.variant &&
         expected.supports_vocabulary == actual.supports_vocabulary &&
         expected.supports_initial_prompt == actual.supports_initial_prompt &&
         expected.capabilities == actual.capabilities;
}

base::ChildOptions SupervisorOptions::default_worker() {
  base::ChildOptions options;
  options.arguments = {"--transcribe-worker"};
  options.environment = {{"TAMSEL_TRANSCRIBE_WORKER_LOG", "off"}};
  return options;
}

// ---- Cancelling and closing ----

void EngineSupervisor::State::stop_requests() {
  std::lock_guard lock(mutex);
  // Raised even when no worker is busy, which also cancels the requests that still wait for their
  // turn.
  ++generation;
  if (!busy) return;
  log(LogLevel::Info, "Cancelling the " + std::string(busy_with) + " by stopping its worker (pid " +
                          std::to_string(busy->pid()) + ")");
  // Stopped under the lock: the request must take the same lock to clear `busy`, so the worker
  // can't be gone before this call returns.
  busy->stop();
  busy = nullptr;
}

void EngineSupervisor::State::shutdown() {
  // The first call does the work and later ones, such as the destructor's, return here. `closed`
  // is set before the requests are stopped, so that none can start in between.
  if (closed.exchange(true)) return;
  stop_requests();
  thread.post([this] { unload(); });
}

// One request to a worker, which cancel() can stop meanwhile. A cancelled request may leave the
// worker stopped: see usable().
std::expected<Response, WorkerError> EngineSupervisor::State::exchange(
    WorkerProcess& with, const Ticket& ticket, const Request& request, Seconds limit,
    std::span<const float> samples, double time_scale) {
  if (!is_current(ticket)) return failure(Kind::Cancelled);
  {
    std::lock_guard lock(mutex);
    // Checked again under the lock that stop_requests() takes. A cancel since the first check
    // would have found no busy worker to stop, and this request would run on regardless.
    if (closed || generation != ticket.generation) return failure(Kind::Cancelled);
    busy = &with;
    busy_with = request_label(request);
  }
  struct NoLongerBusy {
    State& state;
    ~NoLongerBusy() {
      std::lock_guard lock(state.mutex);
      state.busy = nullptr;
    }
  };
  // The lambda ends the guard's life, so `busy` is cleared before the response is looked at, and
  // also when the exchange throws.
  auto response = [&] {
    NoLongerBusy at_the_end{*this};
    // Only a transcription can be given up through `wanted`. Other requests get a null pointer and
    // end early only when their worker is stopped.
    const bool can_stop = std::holds_alternative<RunRequest>(request);
    return with.exchange(request, limit, samples, time_scale, can_stop ? ticket.wanted : nullptr);
  }();
  // A worker stopped by a cancel looks like one that crashed. This check comes before anyone sees
  // that error, so it isn't held against the GPU; a response that came too late is dropped as
  // well.
  if (!is_current(ticket)) return failure(Kind::Cancelled);
  return response;
}

// ---- Starting and ending workers ----

EngineSupervisor::State::NewWorker EngineSupervisor::State::start_worker(bool cpu_only) {
  // A copy, so that the argument added for one worker doesn't stay for the next.
  base::ChildOptions child_options = options.worker;
  if (cpu_only) child_options.arguments.push_back("--cpu-only");
  auto child = base::ChildProcess::start(child_options);
  if (!child) return failure(Kind::Spawn, std::string(base::file_error_text(child.error())));
  auto started = std::make_unique<WorkerProcess>(std::move(*child), options.idle_time);
  log(LogLevel::Debug, std::string("Started ") + (cpu_only ? "CPU-only " : "") +
                           "transcription worker (pid " + std::to_string(started->pid()) + ")");
  return started;
}

EngineSupervisor::State::NewWorker EngineSupervisor::State::start_with(const ModelSpec& spec,
                                                                       const Ticket& ticket) {
  if (!is_current(ticket)) return failure(Kind::Cancelled);
  const bool cpu_only = spec.backend == EngineBackend::Cpu || !options.gpu_enabled;
  auto started = start_worker(cpu_only);
  if (!started) return started;

  // Ends the new worker before the error is returned, so that the caller may start another. If its
  // end is uncertain, that error takes precedence over the first one.
  auto give_up = [&](const WorkerError& error) -> NewWorker {
    if (auto ended = retire(std::move(*started)); !ended) return std::unexpected(ended.error());
    return std::unexpected(error);
  };
  // The greeting comes first and brings the list of devices, which is noted even if loading the
  // model fails afterwards.
  const auto hello = exchange(**started, ticket, HelloRequest{!cpu_only}, kHelloLimit);
  if (auto noted = note_devices(hello); !noted) return give_up(noted.error());
  auto response =
      exchange(**started, ticket, LoadRequest{spec.path, spec.backend, spec.device}, kLoadLimit);
  if (!response) return give_up(response.error());
  auto* info = std::get_if<LoadedInfo>(&*response);
  if (!info) return give_up(unexpected_response(*response).error());
  (*started)->loaded = std::move(*info);
  // Every worker returned here has its `loaded` filled in. load_model() takes workers from nowhere
  // else, so the other methods read *worker->loaded without a check.
  return started;
}

// A worker whose end isn't certain is a problem for good: with another one beside it, two models
// would fill the memory.
EngineSupervisor::State::Done EngineSupervisor::State::retire(std::unique_ptr<WorkerProcess> old) {
  if (old) {
    // The first such problem is kept and logged, and later ones don't replace it. From then on
    // each call fails with Ownership, even one without a worker to end.
    if (auto ended = old->end(options.kill_time); !ended && !ownership_problem) {
      log(LogLevel::Error, "Worker retirement remains incomplete: " + ended.error());
      ownership_problem = ended.error();
    }
  }
  if (ownership_problem) return failure(Kind::Ownership, *ownership_problem);
  return {};
}

// Ends the worker that failed, and decides whether its GPU is to be avoided from now on: at once
// after a crash or a hang, after the second failure in a row that the engine reported itself.
EngineSupervisor::State::Done EngineSupervisor::State::retire_failed(const WorkerError& error) {
  // Copied first, because the worker is destroyed by the next call and the decision about the GPU
  // still needs its details.
  const std::optional<LoadedInfo> info = worker ? worker->loaded : std::nullopt;
  if (auto ended = retire(std::move(worker)); !ended) return ended;
  if (!info || !info->on_gpu) return {};
  const std::string reason =
      error.text() + " during transcription on GPU '" + info->device + "' (" + info->backend + ")";
  // Only an error that the engine reported gets this one pardon, and a successful run on the GPU
  // in transcribe() renews it. A crash or timeout goes straight to the branch below.
  if (error.kind == Kind::Backend && !gpu_strike) {
    gpu_strike = true;
    log(LogLevel::Warn, reason + "; restarting the worker");
  } else if (!model || model->device_is_automatic()) {
    mark_gpu_unavailable(reason);
  }
  return {};
}

void EngineSupervisor::State::mark_gpu_unavailable(const std::string& reason) {
  // The exchange lets only the first reason into the log, also when a probe on another thread
  // fails at the same time.
  if (!gpu_unavailable.exchange(true)) {
    log(LogLevel::Warn, "Transcription GPU marked unavailable: " + reason);
  }
}

EngineSupervisor::State::Done EngineSupervisor::State::note_devices(
    const std::expected<Response, WorkerError>& hello) {
  if (!hello) return std::unexpected(hello.error());
  const auto* response = std::get_if<HelloResponse>(&*hello);
  if (!response) return unexpected_response(*hello);
  // An answer without a list leaves the known one in place.
  if (!response->devices) return {};
  std::lock_guard lock(mutex);
  // The first list is no change and isn't logged as one.
  if (devices && devices != response->devices) {
    std::string names;
    for (const DeviceInfo& device : *response->devices) {
      names += (names.empty() ? "" : ", ") + device.name + " (" + device.kind + ")";
    }
    log(LogLevel::Info, "The engine's compute devices changed: [" + names + "]");
  }
  devices = response->devices;
  return {};
}

// ---- The model ----

void EngineSupervisor::State::publish(std::optional<LoadedInfo> info) {
  std::lock_guard lock(mutex);
  // A load that was queued before an unload must not show its model again after unload() has
  // hidden it. Clearing, with empty info, is let through in any case.
  if (info && (closed || unloads_pending > 0)) return;  // about to be unloaded again
  published = std::move(info);
}

// Starts a worker for the model that callers asked for: on the CPU when the GPU failed before, or
// fails now.
EngineSupervisor::State::Done EngineSupervisor::State::load_model(const Ticket& ticket) {
  const ModelSpec on_cpu{model->path, EngineBackend::Cpu, AutoDevice()};
  // The model moves to the CPU only if nobody insisted on a device and it wasn't meant for the CPU
  // anyway.
  const bool may_change_device =
      model->device_is_automatic() && model->backend != EngineBackend::Cpu;
  const bool avoid_gpu = may_change_device && gpu_unavailable;
  if (avoid_gpu) {
    log(LogLevel::Info, "Loading the transcription model on CPU: the GPU failed earlier");
  }
  auto started = start_with(avoid_gpu ? on_cpu : *model, ticket);
  // The second try makes sense only if the first could use the GPU: not when it was avoided
  // already or is switched off. By now start_with() has ended the worker that failed.
  if (!started && worker_failed(started.error()) && may_change_device && !avoid_gpu &&
      options.gpu_enabled) {
    mark_gpu_unavailable("a worker for '" + model->path.string() + "' with GPU backends " +
                         started.error().text());
    log(LogLevel::Warn, "Retrying in a CPU-only worker");
    started = start_with(on_cpu, ticket);
  }
  if (!started) return std::unexpected(started.error());
  // The place must be empty here: make_ready() comes this far only without a worker, and load()
  // unloads first.
  worker = std::move(*started);
  publish(worker->loaded);
  return {};
}

EngineSupervisor::State::Done EngineSupervisor::State::make_ready(const Ticket& ticket) {
  if (ownership_problem) return failure(Kind::Ownership, *ownership_problem);
  if (worker) return {};
  if (!model) return failure(Kind::NoModel);
  log(LogLevel::Info, "Starting a fresh transcription worker for the loaded model");
  auto loaded = load_model(ticket);
  // After a cancel the model stays remembered, so the next request can load it again. After other
  // errors it is forgotten, and requests that don't bring their own model get NoModel until the
  // next load.
  if (!loaded && loaded.error().kind != Kind::Cancelled) {
    model.reset();
    publish({});
  }
  return loaded;
}

EngineSupervisor::State::Done EngineSupervisor::State::unload() {
  stream.reset();
  model.reset();
  // Before the worker is ended, which can take a while: nobody should see a model as loaded
  // meanwhile.
  publish({});
  return retire(std::move(worker));
}

std::expected<LoadedInfo, WorkerError> EngineSupervisor::State::load(const ModelSpec& spec,
                                                                     const Ticket& ticket,
                                                                     bool keep_loaded) {
  if (!is_current(ticket)) return failure(Kind::Cancelled);
  // Saves a reload only if the same model is wanted and its process still runs. A caller without a
  // generation of its own always gets a fresh worker.
  if (keep_loaded && model == spec && worker && worker->running()) return *worker->loaded;
  if (auto unloaded = unload(); !unloaded) return std::unexpected(unloaded.error());
  // load_model() reads the model from this member, so it is set first and taken back on failure,
  // here even after a cancel.
  model = spec;
  if (auto loaded = load_model(ticket); !loaded) {
    model.reset();
    return std::unexpected(loaded.error());
  }
  return *worker->loaded;
}

// ---- Transcribing ----

std::expected<Recognised, WorkerError> EngineSupervisor::State::transcribe(
    const TranscribeRequest& request, const Ticket& ticket) {
  if (ownership_problem) return failure(Kind::Ownership, *ownership_problem);
  // The worker can't transcribe while a live stream is open, so that ends first.
  if (auto ended = end_stream(); !ended) return std::unexpected(ended.error());
  if (request.prepared) {
    if (!model) model = request.prepared->spec;  // forgotten when it couldn't be loaded anew
    if (model != request.prepared->spec) return failure(Kind::NoModel);
  }
  // Each round makes sure of a worker, checks it against the prepared configuration and runs the
  // request. It repeats only after the worker itself failed.
  for (bool retried = false;;) {
    if (!is_current(ticket)) return failure(Kind::Cancelled);
    if (auto ready = make_ready(ticket); !ready) return std::unexpected(ready.error());
    if (request.prepared &&
        !engine_config_compatible(*model, request.prepared->info, *worker->loaded)) {
      return failure(Kind::NoModel);
    }

    // Remembered now, because after a failure the worker is gone when this is needed again.
    const bool on_gpu = worker->loaded->on_gpu;
    auto response = exchange(*worker, ticket, RunRequest{request.options},
                             transcription_limit(on_gpu, request.samples.size()), request.samples,
                             options.time_scale);
    if (response) {
      auto* transcript = std::get_if<Transcript>(&*response);
      if (!transcript) return unexpected_response(*response);
      if (on_gpu) gpu_strike = false;
      return Recognised{std::move(*transcript), *worker->loaded};
    }

    const WorkerError& error = response.error();
    // The worker isn't to blame, so it stays for the next request, unless a cancel has left it
    // unusable.
    if (!worker_failed(error)) {
      if (!worker->usable()) {  // cancelled by stopping it
        if (auto ended = retire(std::move(worker)); !ended) return std::unexpected(ended.error());
      }
      return std::unexpected(error);
    }
    if (auto ended = retire_failed(error); !ended) return std::unexpected(ended.error());

    // A GPU gets a second chance in a fresh worker before the CPU takes over. What the CPU did not
    // manage in time it won't the next time; after a crash it may, once.
    const bool gpu_again = on_gpu && !gpu_unavailable;
    // A crash on the GPU leads to one try on the CPU, and a crash there is final. After an error
    // that the engine reported, the GPU runs again first, which doesn't count as the retry; if
    // that fails too, the CPU follows as the third and last run.
    const bool hopeless = retried || (!on_gpu && error.kind != Kind::Crashed);
    if (!model->device_is_automatic() || (hopeless && !gpu_again)) return std::unexpected(error);
    if (!gpu_again) retried = true;
    log(LogLevel::Warn, gpu_again ? "Retrying the transcription in a fresh GPU worker"
                                  : "Retrying the transcription in a fresh worker");
  }
}

// ---- What callers see ----

EngineSupervisor::EngineSupervisor(std::unique_ptr<State> state) : state_(std::move(state)) {}

std::expected<EngineHandle, std::string> EngineSupervisor::start(SupervisorOptions options) {
  // A thread that can't be started throws std::system_error, which callers get as a text instead.
  try {
    return EngineHandle(new EngineSupervisor(std::make_unique<State>(std::move(options))));
  } catch (const std::system_error& error) {
    return std::unexpected(std::string("failed to start transcription owner: ") + error.what());
  }
}

EngineSupervisor::~EngineSupervisor() {
  state_->shutdown();
  // The pool would drop what still waits, and the end of the worker with it.
  std::promise<void> ended;
  // Posted behind the unload from shutdown(), so waiting for it also waits for the worker's end.
  // The wait keeps the promise alive for the lambda, which holds only a reference.
  state_->thread.post([&] { ended.set_value(); });
  ended.get_future().wait();
}

std::expected<LoadedInfo, WorkerError> EngineSupervisor::load(
    const ModelSpec& spec, std::optional<std::uint64_t> generation) {
  // Without a generation from the caller, the current one is taken here and not on the engine
  // thread, so a cancel while the request still waits for its turn reaches it. Passing an earlier
  // one also covers cancels made since then.
  const State::Ticket ticket{generation.value_or(state_->generation)};
  return state_->on_engine_thread<LoadedInfo>(
      [&] { return state_->load(spec, ticket, generation.has_value()); });
}

std::expected<Recognised, WorkerError> EngineSupervisor::transcribe(
    const TranscribeRequest& request) {
  const State::Ticket ticket{request.generation.value_or(state_->generation), request.wanted};
  return state_->on_engine_thread<Recognised>([&] { return state_->transcribe(request, ticket); });
}

std::expected<void, WorkerError> EngineSupervisor::unload() {
  {
    std::lock_guard lock(state_->mutex);
    // A count and not a flag, since several threads may unload at once. Until the last is done,
    // publish() shows no model.
    ++state_->unloads_pending;
    state_->published.reset();
  }
  // Called without the lock: the engine thread needs it in publish(), and both would wait forever.
  auto result = state_->on_engine_thread<void>([&] { return state_->unload(); });
  std::lock_guard lock(state_->mutex);
  --state_->unloads_pending;
  return result;
}

std::uint64_t EngineSupervisor::request_generation() const {
  return state_->generation;
}
void EngineSupervisor::cancel() {
  state_->stop_requests();
}
void EngineSupervisor::shutdown() {
  state_->shutdown();
}

std::optional<LoadedInfo> EngineSupervisor::loaded_info() const {
  std::lock_guard lock(state_->mutex);
  return state_->closed ? std::nullopt : state_->published;
}

std::optional<std::vector<DeviceInfo>> EngineSupervisor::probe_devices() {
  // A second caller waits here and then finds the list that the first one fetched, instead of
  // starting another worker.
  std::lock_guard one_at_a_time(state_->probe_mutex);
  auto known = [&] {
    std::lock_guard lock(state_->mutex);
    return state_->closed ? std::nullopt : state_->devices;
  };
  if (state_->closed || known() || state_->gpu_unavailable) return known();

  // This worker belongs to the probe alone and runs on the caller's thread. It isn't entered as
  // busy, so cancel() doesn't stop it; the time limit of the greeting bounds the exchange.
  auto probe = state_->start_worker(!state_->options.gpu_enabled);
  State::Done listed;
  if (probe) {
    listed = state_->note_devices((*probe)->exchange(HelloRequest{true}, kHelloLimit));
    if (auto ended = (*probe)->end(state_->options.kill_time); !ended) {
      log(LogLevel::Error, "Device probe cleanup remains incomplete: " + ended.error());
    }
  } else {
    listed = std::unexpected(probe.error());
  }
  if (!listed) {
    log(LogLevel::Error,
        "Could not start a transcription worker to list compute devices: " + listed.error().text());
    // With the GPU switched off the failure says nothing about it, so it isn't marked.
    if (worker_failed(listed.error()) && state_->options.gpu_enabled) {
      state_->mark_gpu_unavailable("a worker with GPU backends " + listed.error().text() +
                                   " while listing compute devices");
    }
  }
  // After a failed probe this is still empty, unless the engine thread has learnt the devices from
  // a worker of its own meanwhile.
  return known();
}

}  // namespace quillvox::engine
