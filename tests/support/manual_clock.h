/*
 * Gives tests a clock with two readings, the time of day and the time since boot, under one mutex,
 * so that other threads may read while a test moves it. advance() moves both by the same amount;
 * set() changes the time of day alone.
 */
#pragma once

#include <mutex>

#include "base/time.h"

namespace quillvox::test {

// Stands still until a test moves it.
class ManualClock final : public base::Clock {
 public:
  explicit ManualClock(base::UtcTime start = base::UtcTime(std::chrono::seconds(1'800'000'000)))
      : utc_(start) {}

  base::UtcTime utc() const override {
    std::lock_guard lock(mutex_);
    return utc_;
  }
  // Takes no lock itself: since_boot() does, and the mutex can't be locked twice by one thread.
  base::MonotonicTime monotonic() const override { return base::MonotonicTime(since_boot()); }
  std::chrono::nanoseconds since_boot() const override {
    std::lock_guard lock(mutex_);
    return running_;
  }

  void advance(std::chrono::nanoseconds by) {
    std::lock_guard lock(mutex_);
    utc_ += by;
    running_ += by;
  }
  // Somebody, or a time server, sets the clock.
  void set(base::UtcTime utc) {
    std::lock_guard lock(mutex_);
    utc_ = utc;
  }

 private:
  mutable std::mutex mutex_;
  base::UtcTime utc_;
  std::chrono::nanoseconds running_ = std::chrono::hours(1);
};

}  // namespace quillvox::test
