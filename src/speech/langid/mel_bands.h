// What the network hears: every 10 ms, how loud the sound is in each of its bands, which are spaced
// as the ear has them.
#pragma once

#include "speech/langid/kernels.h"

namespace zembrin {

constexpr std::size_t kRate = 16000;  // samples a second
constexpr std::size_t kStep = 160;    // samples from one row of levels to the next

class MelBands {
 public:
  static constexpr std::size_t kFrequencies = 201;

  MelBands() = default;
  // For each band a row that says how much of each frequency it takes.
  explicit MelBands(const Floats& filters);

  // A row for each whole step of the sound, which has two at least.
  Matrix levels(std::span<const float> sound, WorkerPool& pool) const;

 private:
  Linear waves_, filters_;
};

}  // namespace zembrin
