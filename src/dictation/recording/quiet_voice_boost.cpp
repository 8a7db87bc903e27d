/*
 * Tracks the recent peak and the noise floor from chunk to chunk, and amplifies a chunk towards a
 * wanted level once sound has stood out for long enough.
 */
#include "dictation/recording/quiet_voice_boost.h"

#include <algorithm>

namespace quillvox::recording {
namespace {

constexpr float kSampleRate = 16'000;
constexpr float kSilence = 0.00025f;
constexpr float kAboveNoise = 2.5f;      // times the floor: somebody may be speaking
constexpr std::size_t kSustained = 768;  // samples; a click is shorter
constexpr float kWantedPeak = 0.0056f;
constexpr float kLargestGain = 8;

}  // namespace

std::span<const float> QuietVoiceBoost::apply(std::span<const float> chunk, float level) {
  const float seconds = chunk.size() / kSampleRate;
  // With 320 samples, or 0.02 seconds, the old peak keeps 0.9 of itself.
  peak_ = std::max(level, std::max(0.0f, 1 - 5 * seconds) * peak_);
  if (!floor_) floor_ = level;
  // A rise covers 1% of the distance in such a chunk.
  floor_ = std::min(level, *floor_ + 0.5f * seconds * (level - *floor_));

  if (level < kSilence || level < kAboveNoise * *floor_) {
    sustained_ = 0;
    return chunk;
  }
  // Chunks of 320 samples get there with the third.
  sustained_ = std::min(sustained_ + chunk.size(), kSustained);
  // A peak of 0.0028 gives a gain of 2.
  const float gain = std::clamp(kWantedPeak / peak_, 1.0f, kLargestGain);
  if (sustained_ < kSustained || chunk.size() > louder_.size() || gain == 1) return chunk;
  std::ranges::transform(chunk, louder_.begin(), [&](float sample) { return gain * sample; });
  return std::span(louder_).first(chunk.size());
}

}  // namespace quillvox::recording
