// Brings sound of any rate to the one that the network hears.
#pragma once

#include <cstdint>
#include <span>

#include "speech/langid/kernels.h"

namespace zembrin {

// Rates from 1000 to 768000 samples a second.
Floats resample(std::span<const float> sound, std::uint32_t rate);

}  // namespace zembrin
