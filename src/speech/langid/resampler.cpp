#include "speech/langid/resampler.h"

#include <algorithm>
#include <cmath>
#include <numbers>
#include <numeric>

#include "speech/langid/mel_bands.h"

namespace zembrin {
namespace {

constexpr std::uint64_t kMostPhases =
    4096;  // of a rate that has hardly anything in common with ours

// What a sample adds to one that lies `distance` of them away.
double weight(double distance, double scale, double half) {
  const double x = std::numbers::pi * scale * distance;
  const double wave = std::abs(scale * distance) < 1e-9 ? 1 : std::sin(x) / x;
  return wave * std::max(0.5 * std::cos(std::numbers::pi * distance / half) + 0.5, 0.0);
}

// A row of weights for each place that a new sample can have between two old ones.
Matrix make_filter(std::uint64_t phases, std::size_t half, double scale) {
  Matrix filter(phases, 2 * half);
  std::vector<double> row(filter.columns);
  for (std::size_t phase = 0; phase < phases; ++phase) {
    const double place = static_cast<double>(phase) / static_cast<double>(phases);
    for (std::size_t i = 0; i < row.size(); ++i) {
      const double distance = static_cast<double>(i + 1) - static_cast<double>(half) - place;
      row[i] = weight(distance, scale, static_cast<double>(half));
    }
    const double sum = std::accumulate(row.begin(), row.end(), 0.0);
    std::ranges::transform(row, filter[phase].begin(),
                           [&](double x) { return static_cast<float>(x / sum); });
  }
  return filter;
}

// Near an end of the sound the weights of what is there have to do.
float weighted_mean(std::span<const float> sound, const float* weights) {
  const float sum = std::accumulate(weights, weights + sound.size(), 0.0f);
  const float total = std::inner_product(sound.begin(), sound.end(), weights, 0.0f);
  return std::abs(sum) > 1e-9f ? total / sum : 0;
}

}  // namespace

Floats resample(std::span<const float> sound, std::uint32_t rate) {
  // `cycle` new samples take as long as `step` old ones.
  const std::uint64_t common = std::gcd<std::uint64_t>(rate, kRate);
  const std::uint64_t step = rate / common, cycle = kRate / common;
  const std::uint64_t phases = std::min(cycle, kMostPhases);
  const double scale = std::min(static_cast<double>(kRate) / rate, 1.0);
  const auto half = static_cast<std::size_t>(std::ceil(16 / scale));
  Matrix filter = make_filter(phases, half, scale);

  Floats result(sound.size() * cycle / step);
  for (std::size_t i = 0; i < result.size(); ++i) {
    const std::uint64_t place = i * step;
    const float* weights = filter[phases * (place % cycle) / cycle].data();
    // The first sample that counts may lie before the sound, the last one behind it.
    const std::size_t end = place / cycle + 1 + half;
    const std::size_t skipped = 2 * half - std::min(end, 2 * half);
    const std::size_t first = end + skipped - 2 * half;
    const std::span<const float> heard = sound.subspan(first, std::min(end, sound.size()) - first);
    const bool is_whole = heard.size() == filter.columns;
    result[i] = is_whole ? dot(heard, weights) : weighted_mean(heard, weights + skipped);
  }
  return result;
}

}  // namespace zembrin
