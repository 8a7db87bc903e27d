// The queue between the microphone's thread and the one that writes a recording.
#pragma once

#include <algorithm>
#include <array>
#include <condition_variable>
#include <cstdint>
#include <memory>
#include <mutex>
#include <optional>
#include <span>
#include <type_traits>

#include "base/time.h"
#include "store/recordings/recording.h"

namespace quillvox::recordings {

struct SampleBlock {
  static constexpr std::size_t kLongest = 320;

  std::array<float, kLongest> samples;
  std::uint16_t count;
  SampleTag tag;
  base::MonotonicTime::duration arrival;  // on the monotonic clock

  std::span<const float> view() const { return {samples.data(), count}; }
  base::MonotonicTime arrived() const { return base::MonotonicTime(arrival); }
};
static_assert(std::is_trivially_default_constructible_v<SampleBlock>,
              "making the queue would touch all of its memory");

// Carries audio from the microphone's thread to the writer. The sender never waits for the disk and
// allocates nothing. There is room for a minute even when the audio comes in pieces of 10 ms;
// memory that a fast disk never needs is never touched.
class BlockQueue {
 public:
  static constexpr std::size_t kCapacity = 6000;

  // False: the queue is full. At most `kLongest` samples.
  bool push(std::span<const float> samples, SampleTag tag) {
    {
      std::lock_guard lock(mutex_);
      if (count_ == kCapacity) return false;
      if (count_ == 0) first_ = 0;
      SampleBlock& block = blocks_[(first_ + count_) % kCapacity];
      std::copy(samples.begin(), samples.end(), block.samples.begin());
      block.count = static_cast<std::uint16_t>(samples.size());
      block.tag = tag;
      block.arrival = std::chrono::steady_clock::now().time_since_epoch();
      ++count_;
    }
    changed_.notify_one();
    return true;
  }

  // Waits for a block, at most until the given time. Nothing: the time has passed, or the queue was
  // closed and everything was taken.
  std::optional<SampleBlock> pop(std::optional<base::MonotonicTime> until) {
    std::unique_lock lock(mutex_);
    auto ready = [this] { return count_ > 0 || closed_; };
    if (until) {
      changed_.wait_until(lock, *until, ready);
    } else {
      changed_.wait(lock, ready);
    }
    if (count_ == 0) return {};
    SampleBlock block = blocks_[first_];
    first_ = (first_ + 1) % kCapacity;
    --count_;
    return block;
  }

  void close() {
    {
      std::lock_guard lock(mutex_);
      closed_ = true;
    }
    changed_.notify_one();
  }

 private:
  std::mutex mutex_;
  std::condition_variable changed_;
  std::unique_ptr<SampleBlock[]> blocks_ = std::make_unique_for_overwrite<SampleBlock[]>(kCapacity);
  std::size_t first_ = 0, count_ = 0;
  bool closed_ = false;
};

}  // namespace quillvox::recordings
