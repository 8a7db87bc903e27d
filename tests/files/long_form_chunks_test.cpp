#include "speech/files/long_form_chunks.h"

#include <gmock/gmock.h>

#include <algorithm>
#include <cmath>

#include "support/speech.h"

namespace quillvox::files {
namespace {

using testing::ElementsAre;
using testing::IsEmpty;

constexpr std::size_t kSecond = 16'000;

engine::EngineResult<std::shared_ptr<const engine::VadModel>> no_detector() {
  return std::unexpected(engine::EngineError{engine::EngineStatus::FileNotFound, "load", "gone"});
}

TEST(LongFormChunks, ChoosesWhereToCut) {
  const auto at = [](double middle, double length) {
    return Pause{std::size_t(middle * kSecond), length};
  };
  struct Case {
    std::vector<Pause> pauses;
    double total;
    std::vector<double> cuts;
  };
  const Case cases[] = {
      {{}, 40, {}},
      {{}, 44, {22}},  // in halves, or the rest would be tiny
      {{}, 100, {40, 80}},
      {{at(28, 0.6), at(38, 1.5)}, 60, {28}},  // a good length counts more than a long pause
      {{at(3, 2), at(41, 2)}, 60, {40}},       // neither too early nor too late
      {{at(20, 0.3), at(38, 2)}, 42, {20}},    // leaves five seconds
      {{at(38, 2)}, 42, {38}},                 // better than the middle of a word
      {{at(30, 1), at(61, 1), at(90, 1)}, 120, {30, 61, 90}},
  };
  for (const Case& c : cases) {
    std::vector<double> cuts;
    for (std::size_t cut : choose_cut_points(c.pauses, std::size_t(c.total * kSecond))) {
      cuts.push_back(double(cut) / kSecond);
    }
    EXPECT_EQ(cuts, c.cuts) << c.total;
  }
}

TEST(LongFormChunks, TellsSpeechFromPauses) {
  // Frames of 50 ms: a click, then speech with a short breath in it, then speech up to the end.
  std::vector<float> frames(100, 0.1f);
  const auto speak = [&](int from, int to) { std::fill(&frames[from], &frames[to], 0.9f); };
  speak(2, 7);
  speak(20, 30);
  speak(31, 40);
  speak(60, 100);
  frames[45] = 0.4f;  // neither begins speech nor is it a pause
  const auto speech = detect_speech_segments(frames, 800, 80'000);
  EXPECT_THAT(speech, ElementsAre(Stretch{15'520, 32'480}, Stretch{47'520, 80'000}));

  const auto pauses = find_pauses(speech, 80'000);
  ASSERT_EQ(pauses.size(), 2u);
  EXPECT_EQ(pauses[0].middle, 7'760u);
  EXPECT_EQ(pauses[1].middle, 40'000u);
  EXPECT_DOUBLE_EQ(pauses[1].seconds, 0.94);
}

TEST(LongFormChunks, CutsRealSpeechInItsPauses) {
  const auto sentence = tests::spoken("we will have to leave early tomorrow morning");
  std::vector<float> samples;
  while (samples.size() < 150 * kSecond) {
    samples.insert(samples.end(), sentence.begin(), sentence.end());
    samples.resize(samples.size() + kSecond / 2);
  }
  const auto load = [] { return engine::load_vad(engine::default_vad_weights()); };
  const auto chunks = cut_long_recording(samples, load);
  ASSERT_GE(chunks.size(), 4u);
  std::size_t end = 0;
  for (const auto& chunk : chunks) {
    EXPECT_EQ(chunk.start, end);
    EXPECT_LE(chunk.end - chunk.start, 40 * kSecond);
    end = chunk.end;
    if (end == samples.size()) break;
    const auto around = std::span(samples).subspan(end - kSecond / 20, kSecond / 10);
    EXPECT_TRUE(std::ranges::all_of(around, [](float s) { return std::abs(s) < 0.01f; }))
        << "cut in a word at " << double(end) / kSecond << " s";
  }
  EXPECT_EQ(end, samples.size());
}

TEST(LongFormChunks, StaysInOnePieceWithoutADetector) {
  const std::vector<float> samples(100 * kSecond);
  EXPECT_THAT(cut_long_recording(samples, no_detector), ElementsAre(Stretch{0, samples.size()}));
  EXPECT_THAT(cut_long_recording({}, no_detector), IsEmpty());
}

}  // namespace
}  // namespace quillvox::files
