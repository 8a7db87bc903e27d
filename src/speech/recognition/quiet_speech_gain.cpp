/*
 * Compares a high and a low rank among the levels of short frames, taking them for speech and
 * noise, and derives one gain for the whole recording from them and the peak.
 */
#include "speech/recognition/quiet_speech_gain.h"

#include <algorithm>
#include <cmath>
#include <limits>
#include <vector>

namespace quillvox::recognition {
namespace {

constexpr std::size_t kFrame = 320, kShortest = 1600;
constexpr float kSpeechLevel = 0.0447F;  // what quiet speech is raised to
constexpr float kHighestPeak = 0.88F, kHighestNoise = 0.0056F;
constexpr float kLowestLevel = 2.5e-4F;  // below it there is nothing

// The level of the frame that has this rank among all, from the quietest.
float level_at(std::vector<float>& powers, std::size_t rank) {
  std::nth_element(powers.begin(), powers.begin() + rank, powers.end());
  return std::sqrt(powers[rank]);
}

}  // namespace

float quiet_speech_gain(std::span<const float> samples) {
  // From here on there are at least five full frames, so size() - 1 below can't wrap.
  if (samples.size() < kShortest) return 1;
  std::vector<float> powers;
  float peak = 0;
  for (std::size_t start = 0; start < samples.size(); start += kFrame) {
    const auto frame = samples.subspan(start, std::min(kFrame, samples.size() - start));
    float sum = 0;
    for (float sample : frame) {
      peak = std::fmax(peak, std::fabs(sample));
      sum += sample * sample;
    }
    // fmax passes over a NaN sample, but the sum doesn't.
    if (peak >= kHighestPeak || !std::isfinite(sum)) return 1;
    if (frame.size() == kFrame) powers.push_back(sum / kFrame);
  }

  const std::size_t last = powers.size() - 1;
  // Of 101 frames, ranks 95 and 20.
  float speech = level_at(powers, last * 95 / 100);
  const float noise = level_at(powers, last / 5);
  if (speech < kLowestLevel) {  // a few words in a long silence
    std::erase_if(powers, [](float power) { return power < kLowestLevel * kLowestLevel; });
    if (powers.size() < 5) return 1;
    speech = level_at(powers, (powers.size() - 1) * 95 / 100);
  }
  if (speech < 3 * noise || speech < kLowestLevel || speech >= kSpeechLevel) return 1;

  const float floor = std::max(noise, std::numeric_limits<float>::epsilon());
  // Speech 0.01, peak 0.2 and noise 0.001 allow 4.47, 4.4 and 5.6; the result is 4.4.
  const float gain = std::min({kSpeechLevel / speech, kHighestPeak / peak, kHighestNoise / floor});
  return gain < 1.06F ? 1 : std::min(gain, 8.0F);
}

}  // namespace quillvox::recognition
