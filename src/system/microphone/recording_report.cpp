/*
 * Gathers figures while a recording runs and turns them into log lines at its end. The samples
 * passed to hear() are searched for runs of exact zeros, chunk_delivered() times the first chunk
 * from the report's construction, and log_end() joins both with the outcome. The summary line
 * comes last, after any lines on silence and overruns.
 */
#include "system/microphone/recording_report.h"

#include <algorithm>
#include <string>

#include "system/microphone/log.h"

namespace quillvox::microphone {
using base::LogLevel;

void RecordingReport::hear(std::span<const float> audio) {
  frames_ += audio.size();
  for (const float sample : audio) {
    if (sample == 0) {
      // Updated at each zero, so a run that lasts to the end counts too. The run also carries over
      // from one call to the next.
      longest_silent_run_ = std::max(longest_silent_run_, ++silent_run_);
    } else {
      silent_run_ = 0;
      heard_sound_ = true;
    }
  }
}

void RecordingReport::chunk_delivered() {
  if (!first_chunk_) first_chunk_ = std::chrono::steady_clock::now() - started_;
}

void RecordingReport::log_end(const RecorderOutcome& outcome) const {
  const auto frames_as_time = [&](std::uint64_t frames) {
    return in_seconds(std::chrono::nanoseconds(std::uint64_t(1e9 * double(frames) / rate_)));
  };
  // With no samples at all neither branch applies.
  if (frames_ > 0 && !heard_sound_) {
    log(LogLevel::Warn, "the whole recording (" + frames_as_time(frames_) +
                            " s) was exact digital silence: microphone access denied, a muted "
                            "device, or a stale stream");
  } else if (longest_silent_run_ >= rate_) {
    log(LogLevel::Debug, "the recording contained " + frames_as_time(longest_silent_run_) +
                             " s of exact digital silence: a muted device or a stalled stream");
  }
  if (outcome.overruns > 0) {
    log(LogLevel::Warn, "the platform reported " + std::to_string(outcome.overruns) +
                            " xruns during the recording: audio may be missing before the library "
                            "received it, not counted in dropped_frames");
  }
  std::string summary = in_seconds(std::chrono::steady_clock::now() - started_) + " s";
  auto level = LogLevel::Warn;
  // The sink's error outranks a failure, and both outrank dropped audio. Overruns alone leave the
  // summary at Info, having had their own warning above.
  if (outcome.sink_error) {
    summary = "recording ended early after " + summary + " (SinkPanicked): ";
  } else if (outcome.failure) {
    summary = "recording ended early after " + summary + " (" +
              std::string(name_of(outcome.failure->kind)) + "): ";
  } else if (outcome.dropped_frames > 0) {
    summary = "recording stopped after " + summary + " with audio dropped: ";
  } else {
    summary = "recording stopped after " + summary + ": ";
    level = LogLevel::Info;
  }
  summary +=
      first_chunk_ ? "first audio after " + in_milliseconds(*first_chunk_) + " ms" : "no audio";
  summary += ", " + std::to_string(outcome.frames_delivered) + " frames";
  if (outcome.dropped_frames > 0) {
    summary += ", " + std::to_string(outcome.dropped_frames) + " dropped";
  }
  log(level, summary);
}

}  // namespace quillvox::microphone
