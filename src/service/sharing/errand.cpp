#include "service/sharing/errand.h"

#include "base/log.h"
#include "base/thread.h"

namespace quillvox::sharing {

void Errand::wake() {
  std::lock_guard lock(mutex_);
  if (stopped_) return;
  is_woken_ = true;
  woken_.notify_all();
  if (std::exchange(works_, true)) return;
  // The one before it is through, but for its last few instructions.
  thread_ = base::start_thread(name_, [this](const std::stop_token& stop) { work(stop); });
}

void Errand::work(const std::stop_token& stop) {
  std::unique_lock lock(mutex_);
  while (is_woken_ && !stop.stop_requested()) {
    is_woken_ = false;
    lock.unlock();
    bool is_left = true;
    try {
      is_left = run_();
    } catch (const std::exception& error) {
      base::log_diagnostic(base::LogLevel::Error, name_ + " failed: " + error.what());
    }
    lock.lock();
    // What is left counts as a call, once its time has come.
    if (is_left && !is_woken_) {
      woken_.wait_for(lock, stop, pause_, [&] { return is_woken_; });
      is_woken_ = true;
    }
  }
  works_ = false;
}

void Errand::stop() {
  std::jthread last;
  {
    std::lock_guard lock(mutex_);
    stopped_ = true;
    last = std::move(thread_);
  }
}

}  // namespace quillvox::sharing
