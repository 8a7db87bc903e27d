#include "speech/langid/mel_bands.h"

#include <algorithm>
#include <cmath>
#include <limits>
#include <numbers>

namespace zembrin {
namespace {

constexpr std::size_t kWindow = 400;  // samples that a row of levels is made of

// Turns a window into a cosine and a sine for each frequency. With so few samples a product is as
// quick as a fast Fourier transform.
Weights make_waves() {
  Matrix waves(2 * MelBands::kFrequencies, kWindow);
  auto angle = [](std::size_t sample) {
    return 2 * std::numbers::pi * static_cast<double>(sample % kWindow) / kWindow;
  };
  for (std::size_t frequency = 0; frequency < MelBands::kFrequencies; ++frequency) {
    for (std::size_t sample = 0; sample < kWindow; ++sample) {
      const double bell = 0.5 - 0.5 * std::cos(angle(sample));
      const double place = angle(frequency * sample);
      waves[2 * frequency][sample] = static_cast<float>(std::cos(place) * bell);
      waves[2 * frequency + 1][sample] = static_cast<float>(std::sin(place) * bell);
    }
  }
  return {waves.data.data(), waves.rows, waves.columns, waves.columns, 1};
}

// Each window is centred on its step: half of the first lies before the sound, where its mirror
// image stands in.
Floats with_mirrored_ends(std::span<const float> sound) {
  constexpr std::size_t kHalf = kWindow / 2;
  Floats longer(sound.size() + 2 * kHalf);
  std::ranges::copy(sound, longer.begin() + kHalf);
  std::reverse_copy(sound.begin() + 1, sound.begin() + 1 + kHalf, longer.begin());
  std::reverse_copy(sound.end() - 1 - kHalf, sound.end() - 1, longer.end() - kHalf);
  return longer;
}

}  // namespace

MelBands::MelBands(const Floats& filters)
    : waves_{make_waves()},
      filters_{
          Weights(filters.data(), filters.size() / kFrequencies, kFrequencies, kFrequencies, 1)} {}

Matrix MelBands::levels(std::span<const float> sound, WorkerPool& pool) const {
  const Floats longer = with_mirrored_ends(sound);
  const Matrix waves = multiply({longer.data(), kStep}, sound.size() / kStep, waves_, pool);
  Matrix power(waves.rows, kFrequencies);
  for (std::size_t i = 0; i < power.data.size(); ++i) {
    const float cosine = waves.data[2 * i], sine = waves.data[2 * i + 1];
    power.data[i] = cosine * cosine + sine * sine;
  }
  Matrix levels = multiply(power.from_column(0), power.rows, filters_, pool);

  float loudest = std::numeric_limits<float>::lowest();
  for (float& level : levels.data) {
    level = std::log10(level > 1e-10f ? level : 1e-10f);  // also what is no number
    loudest = std::max(loudest, level);
  }
  for (float& level : levels.data) level = (std::max(level, loudest - 8) + 4) * 0.25f;
  return levels;
}

}  // namespace zembrin
