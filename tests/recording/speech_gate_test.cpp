/*
 * Tests the gate that turns a detector's verdicts into stretches of speech, and the boost that
 * raises quiet voices. Each frame carries its own verdict as its sample value, so a string of
 * letters describes a whole recording and a string of digits the answers to it.
 */
#include "dictation/recording/speech_gate.h"

#include <gtest/gtest.h>

#include <cmath>
#include <string>

#include "dictation/recording/quiet_voice_boost.h"

namespace quillvox::recording {
namespace {

// Takes the first sample of a frame for its verdict; below zero it fails.
class TransparentDetector final : public engine::VadModel {
 public:
  // 16 samples to a millisecond: 20 ms are 320 samples.
  explicit TransparentDetector(int frame_ms) : frame_size_(16 * frame_ms) {}

  struct Session final : engine::VadSession {
    engine::EngineResult<std::vector<float>> feed(std::span<const float> samples) override {
      if (samples[0] < 0)
        return std::unexpected(engine::EngineError{engine::EngineStatus::Backend});
      return std::vector{samples[0]};
    }
    void reset() override {}
  };
  std::uint32_t sample_rate() const override { return 16'000; }
  std::uint32_t frame_size() const override { return frame_size_; }
  engine::EngineResult<std::unique_ptr<engine::VadSession>> open_session() const override {
    return std::make_unique<Session>();
  }

 private:
  std::uint32_t frame_size_;
};

// "v" is a frame with a voice, "x" one where the detector fails. The answer has a digit for each.
std::string tags(const engine::VadModel& detector, std::string_view frames) {
  auto gate = SpeechGate::open(detector);
  std::string result;
  for (char frame : frames) {
    // 0.31 and 0.3 lie just on either side of the limit for a voice.
    const float verdict = frame == 'v' ? 0.31f : frame == 'x' ? -1.0f : 0.3f;
    result += char('0' + int(gate->push(std::vector(detector.frame_size(), verdict))));
  }
  return result;
}

TEST(SpeechGate, HoldsSpeechTogether) {
  const TransparentDetector coarse(100);  // 1 frame begins speech, 5 end it
  const TransparentDetector fine(20);     // 3 and 23
  EXPECT_EQ(tags(coarse, "..v....."), "11222222");
  // The five frames after a voice still count as speech; the sixth is the first to get a 1.
  EXPECT_EQ(tags(coarse, "v......v"), "22222212");
  EXPECT_EQ(tags(coarse, "v...v......"), "22222222221");
  EXPECT_EQ(tags(coarse, "vx.....x."), "202222201");
  EXPECT_EQ(tags(fine, "vv.vvv."), "3313322") << "a click isn't speech yet";
  // A failed frame gets a 0 but doesn't break the count: the voice after it is the third and
  // begins speech.
  EXPECT_EQ(tags(fine, "vvxvv"), "33022");
}

TEST(QuietVoiceBoost, RaisesOnlyAVoice) {
  const std::vector<float> noise(480, 0.0002f), whisper(480, 0.0014f), voice(480, 0.1f);
  QuietVoiceBoost boost;
  const auto gain = [&](const std::vector<float>& chunk) {
    // All samples of a chunk are equal, so the first one serves as its level and is enough to work
    // out the gain.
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
}  // namespace quillvox::recording
