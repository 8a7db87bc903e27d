/*
 * Serves a speech engine to another process: requests arrive as frames on standard input, and each
 * one except a stop gets one response on the descriptor that was standard output. A detached
 * thread reads frames into a queue, so that a stop or the end of the input takes effect in the
 * middle of a long run. The calling thread takes them out in order, has them answered and writes
 * the result. The two threads share the queue, the logger and the stop state of each request.
 * Standard output must be claimed before the engine can print to it.
 */
#include "speech/engine/worker.h"

#include <fcntl.h>
#include <signal.h>
#include <strings.h>
#include <unistd.h>

#include <cerrno>
#include <condition_variable>
#include <cstdio>
#include <cstdlib>
#include <cstring>
#include <deque>
#include <exception>
#include <fstream>
#include <mutex>
#include <stop_token>
#include <system_error>
#include <thread>

#include "base/files.h"
#include "base/thread.h"
#include "speech/engine/cpu_engine.h"
#include "speech/engine/frames.h"

namespace quillvox::engine {
namespace {

using base::LogLevel;

// Lines of "\1LEVEL\ttarget\ttext", which whoever reads them can tell from an engine's own output.
class WorkerLogger {
 public:
  WorkerLogger() {
    const char* wanted = std::getenv("TAMSEL_TRANSCRIBE_WORKER_LOG");
    // The index of the name is the verbosity: "debug" gives 4. Without the variable, or with a
    // name that isn't listed, it stays at 3, INFO.
    for (std::size_t i = 0; wanted && i < std::size(kLevels); ++i) {
      if (strcasecmp(wanted, kLevels[i]) == 0) verbosity_ = i;
    }
    base::set_console_log_level(LogLevel(verbosity_));  // for what isn't written here
  }

  bool enabled(LogLevel level) const { return place(level) <= verbosity_; }

  void write(LogLevel level, std::string_view target, std::string_view text) const {
    if (!enabled(level)) return;
    std::string lines;
    while (text.ends_with('\n')) text.remove_suffix(1);
    // Each line of the text gets its own mark, level and target, so "a\nb\n" becomes two complete
    // lines. An empty text still gives one.
    for (std::size_t end = 0; end != text.npos;) {
      end = text.find('\n');
      lines += '\1';
      lines += kLevels[place(level)];
      lines += '\t';
      lines += target;
      lines += '\t';
      lines += text.substr(0, end);
      lines += '\n';
      if (end != text.npos) text.remove_prefix(end + 1);
    }
    // One call for the whole message, because both threads log and their lines would mix
    // otherwise.
    std::fwrite(lines.data(), 1, lines.size(), stderr);
  }

 private:
  // In the order of LogLevel, since its values are cast to places in this list and back.
  static constexpr const char* kLevels[] = {"OFF", "ERROR", "WARN", "INFO", "DEBUG", "TRACE"};
  static std::size_t place(LogLevel level) { return static_cast<std::size_t>(level); }
  std::size_t verbosity_ = 3;
};

constexpr char kTarget[] = "quillvox::engine::worker";
constexpr char kEngineTarget[] = "quillvox::engine::library";

// Ends the process at once, also in the middle of a run, and runs no exit handlers: the engine's
// would meet its busy threads.
[[noreturn]] void end_process(int status) {
  std::fflush(stderr);
  _exit(status);
}

// A request with its samples and the means to stop it. The source shares its state with the copy
// that the queue keeps, so a stop reaches the request even after it was taken out.
struct Order {
  Frame<Request> frame;
  std::stop_source stop;
};

// The requests that have arrived and wait for their turn.
class RequestQueue {
 public:
  // A stop is for the request before it, whether that waits, runs, or is done.
  void push(Frame<Request> frame) {
    if (std::holds_alternative<StopRequest>(frame.message)) {
      // Handled here and not queued, as it would otherwise wait behind the very run that it is to
      // end. If that request is done already, nobody looks at its token any more.
      last_.request_stop();
      return;
    }
    // Each request gets a fresh source. With the old one, a request that follows a stopped one
    // would be stopped from the start.
    last_ = std::stop_source();
    {
      std::lock_guard lock(mutex_);
      orders_.push_back({std::move(frame), last_});
    }
    added_.notify_one();
  }
  Order pop() {
    std::unique_lock lock(mutex_);
    // The condition is checked before waiting too, so a request that was pushed earlier isn't
    // missed.
    added_.wait(lock, [&] { return !orders_.empty(); });
    Order order = std::move(orders_.front());
    orders_.pop_front();
    return order;
  }

 private:
  // Needs no lock, because the other thread only gets copies of it inside the orders.
  std::stop_source last_;  // of the thread that pushes
  std::mutex mutex_;
  std::condition_variable added_;
  std::deque<Order> orders_;
};

// Reads on while a request is being worked on, so that the end of the input is noticed at once.
void read_requests(RequestQueue& queue, const WorkerLogger& log) {
  const ReadSome standard_input =
      [](std::span<std::uint8_t> buffer) -> std::expected<std::size_t, std::string> {
    while (true) {
      const ssize_t got = ::read(STDIN_FILENO, buffer.data(), buffer.size());
      // Zero, the end of the input, is passed on as a result and not as an error. A read that a
      // signal interrupted is tried again.
      if (got >= 0) return static_cast<std::size_t>(got);
      if (errno != EINTR) return std::unexpected(std::strerror(errno));
    }
  };
  while (true) {
    auto frame = read_frame<Request>(standard_input);
    if (!frame) {
      log.write(LogLevel::Error, kTarget, "Protocol read failed: " + frame.error());
      end_process(1);
    }
    // Neither an error nor a frame: the input has ended. That is the normal way to finish, hence
    // 0, where a failed read gives 1.
    if (!*frame) end_process(0);
    queue.push(std::move(**frame));
  }
}

// Failures of the backend keep a response type of their own, so that the other side can tell them
// from the rest.
Response failure(const EngineError& error) {
  if (error.status == EngineStatus::Backend) return BackendErrorResponse{error.text()};
  return ErrorResponse{error.text()};
}

// Holds the model and answers requests; all of it on one thread.
class RequestHandler {
 public:
  RequestHandler(SpeechEngine& engine, const WorkerLogger& log, bool cpu_only)
      : engine_(engine), log_(log) {
    // A failure here doesn't end the worker. It is kept, so that the other side gets the reason in
    // answer to its Hello.
    if (auto ready = engine.init_backends(cpu_only); !ready) {
      backend_failure_ = "Failed to initialize transcribe.cpp backends: " + ready.error().text();
    }
  }

  Response answer(const Order& order) {
    const auto& request = order.frame.message;
    const bool is_of_stream = std::holds_alternative<FeedRequest>(request) ||
                              std::holds_alternative<FinalizeRequest>(request) ||
                              std::holds_alternative<StreamResetRequest>(request);
    // The handlers of a stream rely on this check and use stream_ without another. The next one
    // keeps a load from replacing the model while a stream still works on it.
    if (is_of_stream && !stream_) return ErrorResponse{"no active stream"};
    if (!is_of_stream && stream_) {
      return ErrorResponse{"a stream is active; finalize or reset it first"};
    }
    try {
      // The type of the request picks the overload of handle(). What these throw becomes a
      // response as well, so the other side isn't left waiting and the worker goes on.
      return std::visit([&](const auto& content) { return handle(content, order); },
                        order.frame.message);
    } catch (const std::exception& error) {
      return ErrorResponse{error.what()};
    }
  }

 private:
  Response handle(const HelloRequest& request, const Order&) {
    if (backend_failure_) return ErrorResponse{*backend_failure_};
    if (!request.list_devices) return HelloResponse{};
    return HelloResponse{devices()};
  }

  Response handle(const LoadRequest& request, const Order&) {
    model_.reset();  // two models may not fit into the memory
    auto loaded = load(request);
    if (loaded) return std::move(*loaded);
    // load() stores the model before its last checks, so a failed load can leave one behind that
    // must not answer runs.
    model_.reset();
    return ErrorResponse{loaded.error()};
  }

  Response handle(const RunRequest& request, const Order& order) {
    if (!model_) return ErrorResponse{"no model loaded"};
    auto transcript = model_->run(request.options, order.frame.samples, order.stop.get_token());
    if (!transcript) return failure(transcript.error());
    return std::move(*transcript);
  }

  // ---- A live stream ----

  Response handle(const StreamBeginRequest& request, const Order&) {
    if (!model_) return ErrorResponse{"no model loaded"};
    auto stream = model_->begin_stream(request.run, request.stream);
    if (!stream) return failure(stream.error());
    stream_ = std::move(*stream);
    return OkResponse{};
  }
  Response handle(const FeedRequest&, const Order& order) {
    const auto update = stream_->feed(order.frame.samples, order.stop.get_token());
    if (!update) return failure(update.error());
    FedResponse fed{.update = *update};
    // The text is sent only if this feed changed some of it; otherwise the other side keeps what
    // it has.
    if (update->committed_changed || update->tentative_changed) fed.text = stream_->text();
    return fed;
  }
  Response handle(const FinalizeRequest& request, const Order& order) {
    // Taken out first, so that the stream is over even if finalizing fails, and new requests are
    // accepted again. It lives until the end of this method, as its text and language are still
    // read below.
    const auto ended = std::move(stream_);
    const auto update = ended->finalize(order.stop.get_token());
    if (!update) return failure(update.error());
    return FinalizedResponse{*update, ended->text(),
                             request.want_language ? ended->language() : std::nullopt};
  }
  Response handle(const StreamResetRequest&, const Order&) {
    stream_.reset();
    return OkResponse{};
  }
  Response handle(const StopRequest&, const Order&) { return OkResponse{}; }  // never gets here

  std::vector<DeviceInfo> devices() {
    std::vector<DeviceInfo> devices = engine_.devices();
    for (std::size_t i = 0; i < devices.size(); ++i) {
      // The index is the place in the engine's list, and choose_device() and load() use it as
      // such. Whatever the engine put there is overwritten.
      devices[i].index = i;
      devices[i].key = device_key(devices[i]);
    }
    return devices;
  }

  // The place of the device that the request asks for; none: the engine chooses.
  std::expected<std::optional<std::size_t>, std::string> choose_device(
      const DeviceSelector& selector) {
    if (std::holds_alternative<AutoDevice>(selector)) return std::nullopt;
    const auto listed = devices();
    if (const auto* at = std::get_if<DeviceAtIndex>(&selector)) {
      const std::string index = std::to_string(at->index);
      // With two devices, 0 and 1 are valid and 2 is refused.
      if (at->index >= listed.size()) {
        return std::unexpected("No compute device with index " + index + " (see --list-devices)");
      }
      const DeviceInfo& device = listed[at->index];
      if (device.device_type == DeviceType::Accel || device.device_type == DeviceType::Unknown) {
        return std::unexpected("Device index " + index + " (" + device.kind +
                               ") cannot host a model");
      }
      return at->index;
    }

    // An exact and a preferred device are looked up alike, by key and among GPUs only. They differ
    // in what follows: for an exact one, no match or several are errors; for a preferred one, the
    // first match is taken, and without any the engine chooses.
    const auto* exact = std::get_if<ExactDevice>(&selector);
    const std::string& key = exact ? exact->key : std::get<PreferredDevice>(selector).key;
    std::vector<std::size_t> matches;
    for (std::size_t i = 0; i < listed.size(); ++i) {
      if (listed[i].is_gpu() && listed[i].key == key) matches.push_back(i);
    }
    if (exact && matches.empty()) return std::unexpected("The selected GPU is unavailable");
    if (exact && matches.size() > 1) {
      return std::unexpected("The selected GPU key identifies multiple devices");
    }
    if (!matches.empty()) return matches.front();
    // Only a preferred device gets here, so this is a warning and the load continues.
    log_.write(LogLevel::Warn, kTarget,
               "Stored transcribe GPU device '" + key +
                   "' is no longer available; using automatic device selection");
    return std::nullopt;
  }

  std::expected<LoadedInfo, std::string> load(const LoadRequest& request) {
    const auto wanted = choose_device(request.device);
    if (!wanted) return std::unexpected(wanted.error());
    auto model = engine_.load_model(request.path, request.backend, *wanted);
    if (!model) return std::unexpected("Failed to load model: " + model.error().text());
    // Stored before the checks below, which ask the model itself. The caller drops it if one of
    // them fails.
    model_ = std::move(*model);

    LoadedInfo info;
    const auto listed = devices();
    // The model names its device by the place in the engine's list. A place outside the list
    // counts as unknown.
    if (auto place = model_->device(); place && *place < listed.size()) {
      info.bound_device = listed[*place];
    }
    const auto& bound = info.bound_device;
    const auto* exact = std::get_if<ExactDevice>(&request.device);
    const auto* at = std::get_if<DeviceAtIndex>(&request.device);
    // A device that was asked for by exact key or by index must be the one in use, so a model that
    // ended up elsewhere is an error. For an automatic or preferred choice, any device will do.
    if ((exact && !(bound && bound->is_gpu() && bound->key == exact->key)) ||
        (at && !(bound && bound->index == at->index))) {
      return std::unexpected("The model did not bind to the selected device");
    }
    info.engine_version = engine_.version();
    info.arch = model_->arch();
    info.variant = model_->variant();
    info.backend = model_->backend();
    info.device = bound ? bound->label() : "unknown";
    // Without a known device the name of the backend decides: "CPU" or an empty name means no GPU,
    // anything else means one.
    info.on_gpu = bound ? bound->is_gpu()
                        : !info.backend.empty() && strcasecmp(info.backend.c_str(), "cpu") != 0;
    auto capabilities = model_->capabilities();
    if (!capabilities) {
      return std::unexpected("Failed to read model capabilities: " + capabilities.error().text());
    }
    info.capabilities = std::move(*capabilities);
    info.supports_initial_prompt = model_->supports(ModelFeature::InitialPrompt);
    info.supports_long_form = model_->supports(ModelFeature::LongForm);
    info.supports_vocabulary = model_->supports(ModelFeature::Vocabulary);
    return info;
  }

  SpeechEngine& engine_;
  const WorkerLogger& log_;
  std::optional<std::string> backend_failure_;  // told to every Hello
  std::unique_ptr<SpeechModel> model_;
  // Declared after the model, so that it is destroyed before it.
  std::unique_ptr<SpeechStream> stream_;  // on the model
};

// Keeps the standard output for responses: whatever else prints there goes to standard error.
base::FileDescriptor claim_standard_output() {
  // The copy gets a number of at least 3, clear of the standard streams, and is closed in programs
  // that this one starts. Only then is descriptor 1 pointed at standard error; in the other order
  // the way to the reader of the responses would be lost.
  base::FileDescriptor output(fcntl(STDOUT_FILENO, F_DUPFD_CLOEXEC, STDERR_FILENO + 1));
  if (output && dup2(STDERR_FILENO, STDOUT_FILENO) >= 0) return output;
  std::fprintf(stderr, "transcribe worker: failed to claim stdout: %s\n", std::strerror(errno));
  return {};
}

bool has_argument(std::string_view wanted) {
  std::ifstream arguments("/proc/self/cmdline", std::ios::binary);
  // The system separates the arguments in this file with zero bytes. If it can't be opened, the
  // loop doesn't run and the argument counts as absent.
  for (std::string argument; std::getline(arguments, argument, '\0');) {
    if (argument == wanted) return true;
  }
  return false;
}

}  // namespace

int run_transcribe_worker(SpeechEngine& engine) {
  // Otherwise writing to a pipe that nobody reads any more would kill the process. Now the write
  // fails, and the loop below logs it and returns 1.
  signal(SIGPIPE, SIG_IGN);
  const base::FileDescriptor output = claim_standard_output();
  if (!output) return 2;

  // Never destroyed: the reader uses them until the very end of the process.
  static const auto& log = *new WorkerLogger;
  static auto& queue = *new RequestQueue;
  try {
    // Detached, because it spends its time in a blocking read and couldn't be joined. It starts
    // before the backends are initialised, so requests can already queue up, and the end of the
    // input ends the process even then.
    std::thread([] {
      base::name_this_thread("transcribe-worker-in");
      read_requests(queue, log);
    }).detach();
  } catch (const std::system_error& error) {
    log.write(LogLevel::Error, kTarget,
              std::string("Failed to start the request reader: ") + error.what());
    return 2;
  }

  // Must come before the handler, whose constructor initialises the backends, or their messages
  // would miss this log. The lambda captures nothing, as log is static.
  if (log.enabled(LogLevel::Error)) {
    engine.set_log(
        [](LogLevel level, std::string_view text) { log.write(level, kEngineTarget, text); });
  }
  RequestHandler handler(engine, log, has_argument("--cpu-only"));
  while (true) {
    // Waits for a request, answers it and writes the response before it takes the next, so
    // responses keep the order of the requests.
    const auto frame = write_frame(handler.answer(queue.pop()));
    const std::string problem = !frame                                   ? frame.error()
                                : !base::write_all(output.get(), *frame) ? "the output is closed"
                                                                         : "";
    if (!problem.empty()) {
      log.write(LogLevel::Error, kTarget, "Protocol write failed: " + problem);
      return 1;
    }
  }
}

// The temporary that holds the engine lasts until the call returns. By then the handler, with its
// model and stream, is gone.
int run_transcribe_worker() {
  return run_transcribe_worker(*make_cpu_engine());
}

}  // namespace quillvox::engine
