// Makes a voice that is too quiet for the speech detector louder. What is recorded stays as it is.
#pragma once

#include <array>
#include <cstddef>
#include <optional>
#include <span>

namespace quillvox::recording {

// For one recording. Used by one thread at a time.
class QuietVoiceBoost {
 public:
  // `level` is the chunk's root mean square. The answer is the chunk, or a louder copy that stays
  // until the next call.
  std::span<const float> apply(std::span<const float> chunk, float level);

 private:
  float peak_ = 0;              // of the levels; it falls within a fifth of a second
  std::optional<float> floor_;  // the room's noise: falls at once, rises within seconds
  std::size_t sustained_ = 0;   // samples in a row that stand out from the noise
  std::array<float, 512> louder_;
};

}  // namespace quillvox::recording
