/*
 * Runs PulseAudio's main loop on a thread of its own and keeps one context to the server for the
 * requests that are registered. Other threads reach it only through post(), which queues a task
 * and wakes the loop through an event descriptor; the context and the list of requests are touched
 * by tasks and callbacks alone. When the context is ready, the waiting requests are told. When it
 * fails, each is told of the error and forgotten, and the next add() connects again.
 */
#include "system/microphone/pulse_connection.h"

#include <sys/eventfd.h>
#include <unistd.h>

#include <cerrno>
#include <utility>

#include "base/thread.h"

namespace quillvox::microphone {
namespace {

// The recorder chooses its own failure kind from this one, so a code that moves to another group
// changes what users are told.
BackendErrorKind kind_of(int error) {
  switch (error) {
    case PA_ERR_NOENTITY:           // no such device
    case PA_ERR_KILLED:             // the device vanished under a stream
    case PA_ERR_CONNECTIONREFUSED:  // no sound server
      return BackendErrorKind::DeviceUnavailable;
    case PA_ERR_BUSY:
      return BackendErrorKind::DeviceBusy;
    case PA_ERR_ACCESS:
    case PA_ERR_AUTHKEY:
      return BackendErrorKind::PermissionDenied;
    case PA_ERR_INVALID:
    case PA_ERR_NOTSUPPORTED:
      return BackendErrorKind::UnsupportedConfig;
    case PA_ERR_CONNECTIONTERMINATED:  // the sound server ended
      return BackendErrorKind::DeviceInvalidated;
    default:
      return BackendErrorKind::Other;
  }
}

}  // namespace

// With a context the text reads "Failed to build input stream: " and then the library's words;
// without one, just those words.
BackendError error_of(int error, const std::string& context) {
  return {kind_of(error), (context.empty() ? "" : context + ": ") + pa_strerror(error)};
}

// A request has one question at a time, so asking the next lets go of the one before, even from
// within its answer.
void Request::ask(pa_operation* operation) {
  cancel();
  operation_ = operation;
}

// The reference has to be given back for answered questions as well, so this is also how a
// finished one is cleaned up.
void Request::cancel() {
  if (!operation_) return;
  pa_operation_cancel(operation_);
  pa_operation_unref(std::exchange(operation_, nullptr));
}

PulseConnection::PulseConnection()
    : loop_(pa_mainloop_new()),
      api_(pa_mainloop_get_api(loop_)),
      wake_(eventfd(0, EFD_CLOEXEC | EFD_NONBLOCK)) {
  // Registered before the thread starts, while nothing else uses the loop.
  api_->io_new(
      api_, wake_.get(), PA_IO_EVENT_INPUT,
      [](pa_mainloop_api*, pa_io_event*, int, pa_io_event_flags_t, void* self) {
        static_cast<PulseConnection*>(self)->run_tasks();
      },
      this);
  thread_ = base::start_thread("capture-pulse",
                               [this](std::stop_token) { pa_mainloop_run(loop_, nullptr); });
  // Connects ahead of the first request, on the loop's thread like every later use of the context.
  post([this] { connect(); });
}

PulseConnection::~PulseConnection() {
  post([this] {
    // Emptying the member first matters: remove(), called from a request's destructor, then
    // searches an empty list and not the one being cleared. The requests go before the context
    // that their streams belong to.
    std::exchange(requests_, {}).clear();  // they remove themselves
    disconnect();
    api_->quit(api_, 0);
  });
  // The loop may only be freed once its thread has left it.
  thread_.join();
  pa_mainloop_free(loop_);
}

void PulseConnection::post(std::function<void()> task) {
  {
    std::lock_guard lock(mutex_);
    tasks_.push_back(std::move(task));
  }
  // The task is queued before the wake-up, so the loop finds it. Three quick posts add up to a
  // count of 3, which one read takes back to 0.
  const std::uint64_t one = 1;
  while (write(wake_.get(), &one, sizeof one) < 0 && errno == EINTR) {
  }
}

void PulseConnection::run_tasks() {
  std::uint64_t count;
  // Read before the tasks are taken: a task that is posted after the swap makes the descriptor
  // readable again. The other way round its wake-up could be swallowed.
  [[maybe_unused]] auto size = read(wake_.get(), &count, sizeof count);
  std::vector<std::function<void()>> tasks;
  {
    std::lock_guard lock(mutex_);
    tasks.swap(tasks_);
  }
  // Run without the mutex, so a task may call post() itself.
  for (auto& task : tasks) task();
}

// Registered first, because connect() can fail at once and lose() must then find the request.
// While a connection is still being made, nothing more is needed: on_context_state() will tell it.
void PulseConnection::add(std::shared_ptr<Request> request) {
  requests_.push_back(request);
  if (context_ && pa_context_get_state(context_) == PA_CONTEXT_READY) {
    request->connected(context_);
  } else if (!context_) {
    connect();
  }
}

void PulseConnection::remove(const Request* request) {
  std::erase_if(requests_, [&](auto& entry) { return entry.get() == request; });
}

void PulseConnection::connect() {
  if (context_) return;
  context_ = pa_context_new(api_, "Parlomo");
  pa_context_set_state_callback(
      context_,
      [](pa_context*, void* self) { static_cast<PulseConnection*>(self)->on_context_state(); },
      this);
  // A failure may already have gone through the state callback. lose() then finds no context and
  // returns.
  if (pa_context_connect(context_, nullptr, PA_CONTEXT_NOFLAGS, nullptr) < 0) lose();
}

void PulseConnection::disconnect() {
  if (!context_) return;
  // Taken off first, or the disconnect would come back as a lost connection.
  pa_context_set_state_callback(context_, nullptr, nullptr);
  pa_context_disconnect(context_);
  pa_context_unref(std::exchange(context_, nullptr));
}

void PulseConnection::on_context_state() {
  const auto state = pa_context_get_state(context_);
  if (state == PA_CONTEXT_READY) {
    // Goes through a copy, since a request may remove itself while it is being told; the copy also
    // keeps it alive meanwhile.
    for (auto& request : std::vector(requests_)) request->connected(context_);
  } else if (!PA_CONTEXT_IS_GOOD(state)) {
    lose();
  }
}

void PulseConnection::lose() {
  if (!context_) return;
  // Read while the context still exists; disconnect() gives it up.
  const auto error = error_of(pa_context_errno(context_), "the sound server");
  disconnect();
  // The list is emptied before anybody is told, so each request hears of this loss once, and one
  // that is removed meanwhile doesn't disturb the loop.
  for (auto& request : std::exchange(requests_, {})) request->failed(error);
}

}  // namespace quillvox::microphone
