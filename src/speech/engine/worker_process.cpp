/*
 * Exchanges one request and one response at a time with a child process over its two pipes.
 * exchange() waits in short slices, and between slices Patience checks the child's CPU use, the
 * deadline and whether the answer is still wanted. One Patience covers both the sending and the
 * receiving, so they share a single time limit. Failures of the process set useless_, which stop()
 * may also set from another thread; usable() and running() read it. end() comes last, because it
 * empties child_, which stop() and pid() need.
 */
#include "speech/engine/worker_process.h"

#include <fcntl.h>
#include <poll.h>
#include <unistd.h>

#include <algorithm>
#include <cerrno>
#include <charconv>
#include <cmath>
#include <cstring>
#include <ctime>
#include <mutex>
#include <vector>

#include "base/log.h"
#include "speech/engine/frames.h"

namespace quillvox::engine {
namespace {

using Clock = std::chrono::steady_clock;
using Seconds = std::chrono::duration<double>;

constexpr std::chrono::milliseconds kLook{10};  // how often to look at the worker
constexpr std::chrono::seconds kStopLimit{1};

// "300s", "12.5s"
std::string seconds_text(Seconds time) {
  // The shortest form of a double has at most 24 characters, so it fits and the error code needs
  // no look.
  char text[32];
  return std::string(text, std::to_chars(text, std::end(text), time.count()).ptr) + "s";
}

// Notices a process that does nothing.
class IdleWatch {
 public:
  IdleWatch(pid_t process, std::chrono::milliseconds longest)
      : longest_(longest), has_clock_(clock_getcpuclockid(process, &clock_) == 0) {}

  // To be asked again and again.
  bool is_too_long() {
    // This is CPU time, not wall time: any change since the last look restarts the idle period. A
    // process that merely waits, on a disk for instance, therefore counts as idle.
    timespec used{};
    if (!has_clock_ || clock_gettime(clock_, &used) != 0) return false;  // it has ended
    if (used.tv_sec != used_.tv_sec || used.tv_nsec != used_.tv_nsec) since_ = Clock::now();
    used_ = used;
    return Clock::now() - since_ >= longest_;
  }

 private:
  const std::chrono::milliseconds longest_;
  clockid_t clock_ = 0;
  // Must stay declared after clock_: its initializer fills clock_, and in the other order the
  // default 0 would overwrite the result.
  const bool has_clock_;
  timespec used_{};
  Clock::time_point since_ = Clock::now();
};

// False when nothing happened until the deadline.
bool wait_for(int descriptor, short event, Clock::time_point deadline) {
  while (true) {
    // Rounded up, so that 0.3 ms left becomes a wait of 1 ms. Rounded down it would be 0, and the
    // wait would end before the deadline.
    const auto left = std::chrono::ceil<std::chrono::milliseconds>(deadline - Clock::now()).count();
    if (left <= 0) return false;
    pollfd entry{descriptor, event, 0};
    const int ready = poll(&entry, 1, static_cast<int>(std::min<std::int64_t>(left, 60'000)));
    // A closed or broken pipe also counts as ready; the read or write that follows then gets the
    // end or the error.
    if (ready > 0) return true;
    if (ready < 0 && errno != EINTR) return true;  // the call that follows will tell
  }
}

// How long to wait for a worker that has a request. Once nobody wants the answer, the worker is
// told to stop and has little time left.
class Patience {
 public:
  // Keeps a reference to `wanted`, so the function must outlive this object. An empty one means
  // that the answer is wanted until the deadline.
  Patience(IdleWatch idle, Clock::duration limit, const std::function<bool()>& wanted,
           std::function<void()> tell_to_stop)
      : idle_(idle),
        deadline_(Clock::now() + limit),
        wanted_(wanted),
        tell_to_stop_(std::move(tell_to_stop)) {}

  // Until the worker reads on, or answers. False: it is late, or hangs.
  bool wait(int descriptor, short event) {
    // Each slice ends after 10 ms or at the deadline, whichever is first, so the checks below run
    // even if the pipe stays silent.
    while (!wait_for(descriptor, event, std::min(deadline_, Clock::now() + kLook))) {
      hangs_ = idle_.is_too_long();
      if (hangs_ || Clock::now() >= deadline_) return false;
      // While the request is still being written (POLLOUT), no stop is sent: its frame would land
      // in the middle of the unfinished one. A wish to stop takes effect once the response is
      // awaited, and is_told_ keeps it to one message.
      if (event != POLLIN || !wanted_ || is_told_ || wanted_()) continue;
      is_told_ = true;
      // Only ever shortens the time: with 30 s left it becomes 1 s, with 0.4 s left it stays 0.4
      // s.
      deadline_ = std::min(deadline_, Clock::now() + kStopLimit);
      tell_to_stop_();
    }
    return true;
  }
  bool hangs() const { return hangs_; }

 private:
  IdleWatch idle_;
  Clock::time_point deadline_;
  const std::function<bool()>& wanted_;
  const std::function<void()> tell_to_stop_;
  bool is_told_ = false, hangs_ = false;
};

}  // namespace

// The labels must be in the order of the alternatives of Request. The assertion checks only their
// number, so swapped labels would compile.
std::string_view request_label(const Request& request) {
  constexpr std::string_view kLabels[] = {"hello",        "model load",  "transcription",
                                          "stream begin", "stream feed", "stream finalize",
                                          "stream reset", "stop"};
  static_assert(std::size(kLabels) == std::variant_size_v<Request>);
  return kLabels[request.index()];
}

// child_ has to be declared before input_ and output_, since they are initialized from it.
WorkerProcess::WorkerProcess(base::ChildProcess child, std::chrono::milliseconds idle_time)
    : idle_time_(idle_time),
      child_(std::move(child)),
      input_(child_->take_input()),
      output_(child_->take_output()) {
  // A worker that hangs must not hang us as well, whatever the size of a request.
  fcntl(input_.get(), F_SETFL, O_NONBLOCK);
}

// child_ is empty if end() was called before. The process gets ten seconds here, and a failure to
// end goes unreported.
WorkerProcess::~WorkerProcess() {
  if (child_) end(std::chrono::seconds(10));
}

std::expected<Response, WorkerError> WorkerProcess::exchange(const Request& request, Seconds limit,
                                                             std::span<const float> samples,
                                                             double time_scale,
                                                             const std::function<bool()>& wanted) {
  // Encoded before anything is sent, so a request that can't be encoded leaves the worker usable.
  const auto frame = write_frame(request, samples);
  if (!frame) {
    return std::unexpected(
        WorkerError{WorkerError::Kind::Protocol, "failed to encode request: " + frame.error()});
  }
  Patience patience({pid(), idle_time_},
                    std::chrono::duration_cast<Clock::duration>(limit * time_scale), wanted,
                    [this] { tell_to_stop(); });
  for (std::span<const std::uint8_t> rest = *frame; !rest.empty();) {
    if (!patience.wait(input_.get(), POLLOUT)) {
      return std::unexpected(give_up(request, limit, patience.hangs()));
    }
    // The pipe may take only part of the frame; the rest goes in later rounds. EAGAIN and EINTR
    // lead back to the wait, while other errors mean that the pipe is broken.
    const ssize_t written = write(input_.get(), rest.data(), rest.size());
    if (written >= 0)
      rest = rest.subspan(written);
    else if (errno != EAGAIN && errno != EINTR)
      return std::unexpected(crashed());
  }

  // read_frame() reports lateness and a broken frame alike as an error; this flag tells them
  // apart, so that a late worker isn't recorded as crashed.
  bool in_time = true;
  auto response = read_frame<Response>(
      [&](std::span<std::uint8_t> buffer) -> std::expected<std::size_t, std::string> {
        while (true) {
          in_time = patience.wait(output_.get(), POLLIN);
          if (!in_time) return std::unexpected("no response in time");
          const ssize_t got = read(output_.get(), buffer.data(), buffer.size());
          if (got >= 0) return static_cast<std::size_t>(got);
          if (errno != EINTR) return std::unexpected(std::strerror(errno));
        }
      });
  if (!in_time) return std::unexpected(give_up(request, limit, patience.hangs()));
  if (!response) {
    base::log_developer(base::LogLevel::Error, "engine",
                        "Transcription worker protocol error: " + response.error());
  }
  if (!response || !*response) return std::unexpected(crashed());

  Response& message = (*response)->message;
  // The worker answered properly here, so it stays usable for the next request.
  if (auto* error = std::get_if<ErrorResponse>(&message)) {
    return std::unexpected(WorkerError{WorkerError::Kind::Protocol, std::move(error->text)});
  }
  // Marked as useless but not killed: the process remains until stop(), end() or the destructor.
  if (auto* error = std::get_if<BackendErrorResponse>(&message)) {
    useless_ = true;
    return std::unexpected(WorkerError{WorkerError::Kind::Backend, std::move(error->text)});
  }
  return std::move(message);
}

// Whether it arrives or not: the worker answers in time, or is ended.
void WorkerProcess::tell_to_stop() {
  if (const auto frame = write_frame(Request{StopRequest()})) {
    (void)!write(input_.get(), frame->data(), frame->size());
  }
}

WorkerError WorkerProcess::give_up(const Request& request, Seconds limit, bool hangs) {
  stop();
  const std::string operation(request_label(request));
  if (hangs) {
    base::log_diagnostic(base::LogLevel::Error, "worker_hangs operation=" + operation);
    return {WorkerError::Kind::Crashed, "it did nothing any more"};
  }
  // The log drops the fraction and the error keeps it: a limit of 12.5 s gives 12 here and "12.5s"
  // below. Neither contains time_scale.
  base::log_diagnostic(base::LogLevel::Error,
                       "worker_timeout operation=" + operation +
                           " deadline_secs=" + std::to_string(std::int64_t(limit.count())));
  return {WorkerError::Kind::Timeout, seconds_text(limit)};
}

// Its output closed, which the kernel does a moment before the exit status is there.
WorkerError WorkerProcess::crashed() {
  useless_ = true;
  // Waits before stop() kills it, since killing first could replace the exit status that is to be
  // logged.
  const auto end = child_->wait(base::OperationBudget::lasting(std::chrono::seconds(1)));
  const std::string status =
      end ? end->text() : "output closed before original process exit was observed";
  base::log_diagnostic(base::LogLevel::Error, "worker_exit status=" + status);
  stop();
  return {WorkerError::Kind::Crashed, status};
}

// The flag is set before the kill, so a thread woken by the closing pipe already finds the worker
// unusable. Not to be called after end(), when child_ is empty.
void WorkerProcess::stop() {
  useless_ = true;
  child_->kill();
}

bool WorkerProcess::usable() const {
  return !useless_;
}

// After end() the flag alone answers, and the empty child_ isn't touched.
bool WorkerProcess::running() {
  return !useless_ && !child_->poll();
}

std::expected<void, std::string> WorkerProcess::end(std::chrono::milliseconds patience) {
  stop();
  if (child_->wait(base::OperationBudget::lasting(patience))) {
    child_.reset();
    return {};
  }
  // A process that the kernel doesn't let go of. Destroying its object would wait for it for ever.
  static std::mutex mutex;
  // Never destroyed, not even at exit, because the destructors of its elements would wait. It is
  // shared by all workers, hence the mutex.
  static auto& kept = *new std::vector<base::ChildProcess>;
  // The text is made before the move, since pid() reads child_.
  const std::string problem = "worker process " + std::to_string(pid()) + " does not end";
  std::lock_guard lock(mutex);
  kept.push_back(std::move(*child_));
  child_.reset();
  return std::unexpected(problem);
}

}  // namespace quillvox::engine
