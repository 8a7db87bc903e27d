// Takes a dictation's audio from the recorder to the disk, and listens on the way.
#pragma once

#include <atomic>
#include <functional>
#include <memory>
#include <mutex>
#include <optional>
#include <utility>

#include "dictation/recording/quiet_voice_boost.h"
#include "dictation/recording/recording_session.h"
#include "dictation/recording/speech_gate.h"
#include "system/microphone/recorder.h"

namespace quillvox::recording {

// How loud it is at the microphone, and whether somebody speaks. Any thread may call it.
class LevelMeter {
 public:
  void set(RecordingMoment::Level level) {
    std::lock_guard lock(mutex_);
    started_ = true;
    level_ = level;
  }
  void take(RecordingMoment& reading) {
    std::lock_guard lock(mutex_);
    reading.started = started_;
    reading.level = std::exchange(level_, {});
  }

 private:
  std::mutex mutex_;
  bool started_ = false;
  std::optional<RecordingMoment::Level> level_;
};

// What a recording's threads tell each other.
struct RecordingSignals {
  LevelMeter meter;
  base::Watch<recordings::RecordingProgress> progress;
  std::atomic<bool> recording = false;
  std::atomic<bool> failed = false;  // audio is missing, or more will be
};

class RecordingSessionSink final : public microphone::SampleSink {
 public:
  struct Callbacks {
    std::function<void()> started;     // the first audio is there
    std::function<bool()> continuous;  // false: the machine has slept, and the audio has a hole
  };
  RecordingSessionSink(SpeechGate gate, recordings::Recording files,
                       std::shared_ptr<RecordingSignals> signals, Callbacks callbacks);

  // The chunks are frames of the gate.
  void deliver(const microphone::AudioChunk& chunk) override;

  // Once the recorder has stopped.
  recordings::Recording& files() { return files_; }
  bool detector_failed() const { return detector_failed_; }

 private:
  void note_pause();

  SpeechGate gate_;
  QuietVoiceBoost boost_;
  recordings::Recording files_;
  const std::shared_ptr<RecordingSignals> signals_;
  const Callbacks callbacks_;
  bool started_ = false;
  bool detector_failed_ = false;  // no reason to stop, but the recording isn't trusted
};

}  // namespace quillvox::recording
