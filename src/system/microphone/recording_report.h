// What a recording was like, for the log: most complaints about a microphone are answered there.
#pragma once

#include <cstdint>
#include <optional>
#include <span>

#include "base/time.h"
#include "system/microphone/recorder.h"

namespace quillvox::microphone {

// For one recording. Used by one thread at a time.
class RecordingReport {
 public:
  explicit RecordingReport(std::uint32_t rate) : rate_(rate) {}  // at which the device records

  void hear(std::span<const float> audio);
  void chunk_delivered();
  void log_end(const RecorderOutcome& outcome) const;

 private:
  std::uint32_t rate_;
  base::MonotonicTime started_ = std::chrono::steady_clock::now();
  std::optional<std::chrono::nanoseconds> first_chunk_;
  std::uint64_t frames_ = 0;
  // A muted device delivers zeros, which no real microphone does.
  std::uint64_t silent_run_ = 0, longest_silent_run_ = 0;
  bool heard_sound_ = false;
};

}  // namespace quillvox::microphone
