/*
 * Turns the detector's probability for each frame into a tag. Before speech, push() counts voiced
 * frames in a row; during speech, it counts down the frames left until it ends. Beside both runs
 * the count behind silence(), which grows from the first frame without a voice, while the tag
 * still says Speech.
 */
#include "dictation/recording/speech_gate.h"

#include "base/log.h"

namespace quillvox::recording {
namespace {

using recordings::SampleTag;

constexpr float kVoiced = 0.3f;  // a frame with a greater probability

// Rounds up to whole frames: with 512 samples in each, 60 ms are 960 samples or 2 frames, 450 ms
// are 7200 samples or 15.
int frames_in(int milliseconds, std::size_t frame_size) {
  const std::size_t samples = milliseconds * recordings::kSampleRate / 1000;
  return static_cast<int>((samples + frame_size - 1) / frame_size);
}

}  // namespace

engine::EngineResult<SpeechGate> SpeechGate::open(const engine::VadModel& detector) {
  auto session = detector.open_session();
  if (!session) return std::unexpected(session.error());
  return SpeechGate(std::move(*session), detector.frame_size());
}

SpeechGate::SpeechGate(std::unique_ptr<engine::VadSession> detector, std::size_t frame_size)
    : detector_(std::move(detector)),
      frame_size_(frame_size),
      onset_frames_(frames_in(60, frame_size)),
      hangover_frames_(frames_in(450, frame_size)) {}

SampleTag SpeechGate::push(std::span<const float> frame) {
  const auto probability = detector_->feed(frame);
  if (!probability) {
    silent_frames_ = 0;  // who knows
    base::log_developer(base::LogLevel::Warn, "audio", probability.error().text());
    return SampleTag::DetectorFailure;
  }
  const bool voiced = probability->front() > kVoiced;
  silent_frames_ = voiced ? 0 : silent_frames_ + 1;
  if (frames_to_pause_ > 0) {
    // One above the hangover, since the count falls before it is tested: with 15, the 15th
    // unvoiced frame is still Speech and the 16th is Noise.
    frames_to_pause_ = voiced ? hangover_frames_ + 1 : frames_to_pause_ - 1;
    return frames_to_pause_ > 0 ? SampleTag::Speech : SampleTag::Noise;
  }
  voiced_frames_ = voiced ? voiced_frames_ + 1 : 0;
  if (voiced_frames_ == 0) return SampleTag::Noise;
  if (voiced_frames_ < onset_frames_) return SampleTag::PossibleSpeech;
  voiced_frames_ = 0;
  frames_to_pause_ = hangover_frames_ + 1;
  return SampleTag::Speech;
}

}  // namespace quillvox::recording
