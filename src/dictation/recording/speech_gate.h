// Tells from a detector's verdicts on short frames when somebody speaks: speech begins after 60 ms
// of it and goes on through pauses of 450 ms.
#pragma once

#include <cstddef>
#include <memory>
#include <span>

#include "speech/engine/voice_activity.h"
#include "store/recordings/recording.h"

namespace quillvox::recording {

// For one recording. Used by one thread at a time.
class SpeechGate {
 public:
  static engine::EngineResult<SpeechGate> open(const engine::VadModel& detector);

  std::size_t frame_size() const { return frame_size_; }  // samples at 16 kHz

  // Whole frames. Where the detector fails, the gate stays as it was.
  recordings::SampleTag push(std::span<const float> frame);

  // For how many samples there has been no voice. The tags tell a pause only after 450 ms.
  std::size_t silence() const { return silent_frames_ * frame_size_; }

 private:
  SpeechGate(std::unique_ptr<engine::VadSession> detector, std::size_t frame_size);

  std::unique_ptr<engine::VadSession> detector_;
  std::size_t frame_size_;
  int onset_frames_, hangover_frames_;
  std::size_t silent_frames_ = 0;
  int voiced_frames_ = 0;    // in a row, while nobody speaks yet
  int frames_to_pause_ = 0;  // without a voice, until speech is over; 0: nobody speaks
};

}  // namespace quillvox::recording
