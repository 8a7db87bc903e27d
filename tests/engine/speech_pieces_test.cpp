/*
 * Cuts made-up recordings at their pauses and compares the pieces, in seconds, with what the
 * lengths of sound and silence lead to.
 */
#include "speech/engine/speech_pieces.h"

#include <gmock/gmock.h>

#include <cmath>

namespace quillvox::engine {
namespace {

constexpr std::size_t kSecond = 16'000;

// Seconds of sound and of silence in turns.
std::vector<float> recording(std::initializer_list<double> seconds) {
  std::vector<float> samples;
  bool sound = true;
  for (double part : seconds) {
    const auto end = samples.size() + static_cast<std::size_t>(part * kSecond);
    while (samples.size() < end) {
      const float wave = std::sin(0.1f * samples.size()) * (samples.size() % 7 == 0 ? 0.9f : 1.0f);
      // Silence is a thousandth of the sound's level and not zero, as in a real recording.
      samples.push_back((sound ? 0.1f : 0.0001f) * wave);
    }
    sound = !sound;
  }
  return samples;
}

std::vector<std::pair<double, double>> pieces(const std::vector<float>& samples) {
  std::vector<std::pair<double, double>> result;
  for (auto [start, end] : cut_at_pauses(samples)) {
    result.emplace_back(double(start) / kSecond, double(end) / kSecond);
  }
  return result;
}

TEST(SpeechPieces, AreCutInPausesAndTrimmed) {
  using testing::ElementsAre;
  using testing::Pair;
  // The first pause comes before the piece is long enough.
  EXPECT_THAT(pieces(recording({1, 0.5, 3, 2, 4})), ElementsAre(Pair(0, 4.7), Pair(6.3, 10.5)));
  EXPECT_THAT(pieces(recording({0.1})), ElementsAre(Pair(0, 0.1)));
  EXPECT_TRUE(pieces({}).empty());
}

TEST(SpeechPieces, WithoutPausesNoneIsLongerThanTheRecogniserTakes) {
  // The short pause from 18 to 18.2 is the only quiet place, so the first cut belongs there. The
  // pieces must adjoin and add up to 78.2 seconds.
  const auto samples = recording({18, 0.2, 60});
  const auto result = pieces(samples);
  double end = 0;
  for (auto [from, to] : result) {
    EXPECT_NEAR(from, end, 0.001);
    EXPECT_LE(to - from, 25);
    end = to;
  }
  EXPECT_NEAR(end, 78.2, 0.001);
  EXPECT_NEAR(result.at(0).second, 18.1, 0.1) << "cut where it is quietest";
}

}  // namespace
}  // namespace quillvox::engine
