/*
 * Judges by timestamps whether a stream, a sink or the whole process has stood still. The event
 * methods only record moments; check() compares them with the configured limits and returns the
 * first finding, a sleep during a recording before the others. It relies on stream_opened() having
 * set the starting points, and on being called often, since a sleep shows as a long gap between
 * two checks.
 */
#include "system/microphone/watchdog.h"

#include <algorithm>
#include <utility>

#include "system/microphone/log.h"

namespace quillvox::microphone {
namespace {

using base::LogLevel;

base::MonotonicTime now() {
  return std::chrono::steady_clock::now();
}

std::chrono::nanoseconds time_since_boot() {
  return base::Clock::system().since_boot();
}

}  // namespace

void Watchdog::stream_opened() {
  checked_ = silence_since_ = now();
  checked_since_boot_ = time_since_boot();
}

void Watchdog::audio_came() {
  // The flag is set only once audio has been heard, so last_audio_ has a value here. It must be
  // read before it is overwritten below.
  if (std::exchange(idle_gap_logged_, false)) {
    log(LogLevel::Debug,
        "audio callbacks resumed after " + in_seconds(now() - *last_audio_) + " s");
  }
  last_audio_ = now();
  ++audio_callbacks_;
}

void Watchdog::recording_began() {
  recording_since_ = now();
}

void Watchdog::sink_entered() {
  sink_entered_ = now();
}

std::optional<Watchdog::Finding> Watchdog::check_for_sleep() const {
  const auto gap = time_since_boot() - checked_since_boot_;
  const auto bound = config_.callback_stall_timeout;
  // If the last check precedes the recording, the gap may lie wholly before it and isn't held
  // against it.
  if (gap < bound || !recording_since_ || checked_ < *recording_since_) return {};
  return Finding{MicrophoneFailureKind::Stalled,
                 "the process was suspended for " + in_seconds(gap) +
                     " s during a recording (system sleep?), so the audio has a gap (bound " +
                     in_seconds(bound) + " s)"};
}

std::optional<Watchdog::Finding> Watchdog::check() {
  // Has to run before the stamps below are replaced, because it measures from the previous check.
  // When it finds a sleep they stay as they are, so asking again during the same recording gives
  // the finding again.
  if (auto slept = check_for_sleep()) return slept;
  const auto bound = config_.callback_stall_timeout;
  const auto before = std::exchange(checked_, now());
  const auto boot = time_since_boot();
  const auto gap = boot - std::exchange(checked_since_boot_, boot);
  if (gap >= bound) {
    log(LogLevel::Info,
        "the process was suspended for " + in_seconds(gap) + " s while idle (system sleep?)");
    // Moves the stamps forward by the time between the two checks, so that the sleep isn't taken
    // for silence or a stuck sink.
    const auto asleep = checked_ - before;
    silence_since_ += asleep;
    // Audio may have come after the previous check, and the shift would then put it in the future.
    // Checks at 100 and 108 s with audio at 107 would give 115, which is cut to 108.
    if (last_audio_) last_audio_ = std::min(*last_audio_ + asleep, checked_);
    if (sink_entered_) sink_entered_ = std::min(*sink_entered_ + asleep, checked_);
  }

  if (!last_audio_) {
    const auto silence = checked_ - silence_since_;
    if (silence >= config_.first_audio_timeout) {
      return Finding{MicrophoneFailureKind::NoAudio,
                     "no audio " + in_seconds(silence) + " s after the stream started (bound " +
                         in_seconds(config_.first_audio_timeout) + " s)"};
    }
  } else if (recording_since_) {
    // Silence from before the recording doesn't count. With the last audio at 10 s, a recording
    // since 60 and a check at 62, it is 2 s, not 52.
    const auto silence = checked_ - std::max(*last_audio_, *recording_since_);
    if (silence >= bound) {
      return Finding{MicrophoneFailureKind::Stalled,
                     "no audio callback for " + in_seconds(silence) +
                         " s during a recording, after " + std::to_string(audio_callbacks_) +
                         " callbacks (bound " + in_seconds(bound) + " s)"};
    }
  } else if (checked_ - *last_audio_ >= bound && !idle_gap_logged_) {
    // One message per gap; the next audio clears the flag.
    idle_gap_logged_ = true;
    log(LogLevel::Debug, "no audio callbacks for " + in_seconds(checked_ - *last_audio_) +
                             " s while idle (system sleep?); not a failure unless it lasts into a "
                             "recording");
  }
  // Applies without a recording too, for as long as the sink hasn't been left.
  if (sink_entered_ && checked_ - *sink_entered_ >= config_.delivery_stall_timeout) {
    return Finding{MicrophoneFailureKind::SinkStalled,
                   "the delivery thread made no progress for " +
                       in_seconds(checked_ - *sink_entered_) + " s (bound " +
                       in_seconds(config_.delivery_stall_timeout) + " s)"};
  }
  return {};
}

}  // namespace quillvox::microphone
