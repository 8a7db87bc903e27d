// Notices what nobody reports: a device that falls silent, a sink that doesn't return, and a sleep
// of the machine.
#pragma once

#include <cstdint>
#include <optional>
#include <string>

#include "base/time.h"
#include "system/microphone/recorder.h"

namespace quillvox::microphone {

// The recorder tells it what happens and asks it again and again, with its own mutex held.
class Watchdog {
 public:
  explicit Watchdog(const RecorderConfig& config) : config_(config) {}  // which outlives it

  void stream_opened();
  void audio_came();
  bool has_heard_audio() const { return last_audio_.has_value(); }
  void recording_began();
  void recording_ended() { recording_since_.reset(); }
  void sink_entered();
  void sink_left() { sink_entered_.reset(); }

  struct Finding {
    MicrophoneFailureKind kind;
    std::string detail;
  };
  std::optional<Finding> check();
  // Only whether the process has stood still since then, so that the recording has a gap.
  std::optional<Finding> check_for_sleep() const;

 private:
  const RecorderConfig& config_;
  std::optional<base::MonotonicTime> recording_since_;
  std::optional<base::MonotonicTime> last_audio_;
  std::uint64_t audio_callbacks_ = 0;
  std::optional<base::MonotonicTime> sink_entered_;
  base::MonotonicTime silence_since_;  // the start of the stream, less the sleeps since
  base::MonotonicTime checked_;
  std::chrono::nanoseconds checked_since_boot_{};
  bool idle_gap_logged_ = false;
};

}  // namespace quillvox::microphone
