#include <webrtc/modules/audio_processing/include/audio_processing.h>
#include <webrtc/modules/interface/module_common_types.h>

#include <algorithm>
#include <cmath>
#include <cstdint>
#include <random>

#include "speech/engine/voice_activity.h"

namespace quillvox::engine {
namespace {

constexpr std::size_t kBlock = 160;  // the detector takes 10 ms at a time

// Soft speech is missed at its own level; three times as loud, hardly any is.
constexpr float kGain = 3;

class SpectralSession final : public VadSession {
 public:
  explicit SpectralSession(std::size_t frame) : frame_(frame) { reset(); }

  EngineResult<std::vector<float>> feed(std::span<const float> samples) override {
    if (samples.size() % frame_ != 0 ||
        !std::ranges::all_of(samples, [](float sample) { return std::isfinite(sample); })) {
      return std::unexpected(EngineError{EngineStatus::InvalidArgument, "vad feed",
                                         "audio is not a whole number of frames, or not finite"});
    }
    std::vector<float> result;
    result.reserve(samples.size() / frame_);
    for (; !samples.empty(); samples = samples.subspan(frame_)) {
      bool speech = false;
      for (float sample : samples.first(frame_)) speech |= push(kGain * sample);
      result.push_back(speech ? 1.0f : 0.0f);
    }
    return result;
  }

  void reset() override {
    detector_.reset(webrtc::AudioProcessing::Create());
    detector_->voice_detection()->Enable(true);
    detector_->voice_detection()->set_likelihood(webrtc::VoiceDetection::kHighLikelihood);
    // A new detector takes the first tenth of a second of any noise for speech. So it first hears,
    // unasked, 300 ms of a quiet room.
    std::minstd_rand random;
    std::uniform_real_distribution<float> white(-0.00075f, 0.00075f);
    float room = 0;
    for (std::size_t i = 0; i < 30 * kBlock; ++i) push(room = 0.9f * room + white(random));
  }

 private:
  // True when this sample completed a block that holds speech.
  bool push(float sample) {
    block_[filled_++] =
        static_cast<std::int16_t>(std::lrint(32'767 * std::clamp(sample, -1.0f, 1.0f)));
    if (filled_ < kBlock) return false;
    filled_ = 0;
    webrtc::AudioFrame frame;
    frame.UpdateFrame(0, 0, block_, kBlock, 16'000, webrtc::AudioFrame::kNormalSpeech,
                      webrtc::AudioFrame::kVadUnknown, 1);
    return detector_->ProcessStream(&frame) == 0 &&
           detector_->voice_detection()->stream_has_voice();
  }

  const std::size_t frame_;
  std::unique_ptr<webrtc::AudioProcessing> detector_;
  std::int16_t block_[kBlock];
  std::size_t filled_ = 0;
};

class SpectralVad final : public VadModel {
 public:
  explicit SpectralVad(std::uint32_t frame) : frame_(frame) {}
  std::uint32_t sample_rate() const override { return 16'000; }
  std::uint32_t frame_size() const override { return frame_; }
  EngineResult<std::unique_ptr<VadSession>> open_session() const override {
    return std::make_unique<SpectralSession>(frame_);
  }

 private:
  const std::uint32_t frame_;
};

}  // namespace

std::shared_ptr<const VadModel> spectral_vad(std::uint32_t frame_size) {
  return std::make_shared<SpectralVad>(frame_size);
}

}  // namespace quillvox::engine
