// Runs a model over a sound.
#pragma once

#include "speech/langid/model.h"

namespace zembrin {

constexpr std::size_t kLongest = kPositions * 2 * kStep;  // samples that a network hears

// A probability for each language. With `full_window` silence fills the sound up to the longest.
Floats listen(const Model& model, std::span<const float> sound, bool full_window, WorkerPool& pool);

}  // namespace zembrin
