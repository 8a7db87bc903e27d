#include "audio/speech_gate.h"

#include <gtest/gtest.h>

#include <cmath>
#include <string>

#include "audio/quiet_voice_boost.h"

namespace quillvox::audio {
namespace {

// Takes the first sample of a frame for its verdict; below zero it fails.
struct TransparentDetector final : engine::VadModel {
  struct Session final : engine::VadSession {
    engine::EngineResult<std::vector<float>> feed(std::span<const float> samples) override {
      if (samples[0] < 0)
        return std::unexpected(engine::EngineError{engine::EngineStatus::Backend});
      return std::vector{samples[0]};
    }
    void reset() override {}
  };
  std::uint32_t sample_rate() const override { return 16'000; }
  std::uint32_t frame_size() const override { return 1600; }  // so 1 frame begins speech, 5 end it
  engine::EngineResult<std::unique_ptr<engine::VadSession>> open_session() const override {
    return std::make_unique<Session>();
  }
};

// The same with frames of 20 ms: 3 begin speech, 23 end it.
struct FineDetector final : engine::VadModel {
  std::uint32_t sample_rate() const override { return 16'000; }
  std::uint32_t frame_size() const override { return 320; }
  engine::EngineResult<std::unique_ptr<engine::VadSession>> open_session() const override {
    return std::make_unique<TransparentDetector::Session>();
  }
};

// "v" is a frame with a voice, "x" one where the detector fails. The answer has a digit for each.
std::string tags(const engine::VadModel& detector, std::string_view frames) {
  auto gate = SpeechGate::open(detector);
  std::string result;
  for (char frame : frames) {
    const float verdict = frame == 'v' ? 0.31f : frame == 'x' ? -1.0f : 0.3f;
    result += char('0' + int(gate->push(std::vector(detector.frame_size(), verdict))));
  }
  return result;
}

TEST(SpeechGate, HoldsSpeechTogether) {
  EXPECT_EQ(tags(TransparentDetector(), "..v....."), "11222222");
  EXPECT_EQ(tags(TransparentDetector(), "v......v"), "22222212");
  EXPECT_EQ(tags(TransparentDetector(), "v...v......"), "22222222221");
  EXPECT_EQ(tags(TransparentDetector(), "vx.....x."), "202222201");
  EXPECT_EQ(tags(FineDetector(), "vv.vvv."), "3313322") << "a click isn't speech yet";
  EXPECT_EQ(tags(FineDetector(), "vvxvv"), "33022");
}

TEST(QuietVoiceBoost, RaisesOnlyAVoice) {
  const std::vector<float> noise(480, 0.0002f), whisper(480, 0.0014f), voice(480, 0.1f);
  QuietVoiceBoost boost;
  const auto gain = [&](const std::vector<float>& chunk) {
    return boost.apply(chunk, chunk[0])[0] / chunk[0];
  };
  EXPECT_EQ(gain(noise), 1);
  EXPECT_EQ(gain(whisper), 1) << "it could be a click";
  EXPECT_NEAR(gain(whisper), 4, 0.01);
  EXPECT_EQ(gain(voice), 1);
  EXPECT_EQ(gain(whisper), 1) << "right after a loud voice it is its echo";
  for (int i = 0; i < 2000; ++i) gain(whisper);
  EXPECT_EQ(gain(whisper), 1) << "what never changes is noise";
}

}  // namespace
}  // namespace quillvox::audio
