/*
 * Computes the network's answer step by step in plain loops, as a reference for the library. The
 * sound becomes rows of band levels, two convolutions halve their number, and blocks of attention
 * and linear layers refine them. A weighted mean over the positions then gives the probabilities.
 * The tensors are read strictly in the order in which the image holds them, so the order of the
 * calls in probabilities() is part of the format.
 */
#include "langid/second_version.h"

#include <algorithm>
#include <cmath>
#include <complex>
#include <numbers>

namespace langid {
namespace {

constexpr double kPi = std::numbers::pi;

// The length of a counts; b must have at least as many values.
double sum_of_products(const Row& a, const Row& b) {
  double sum = 0;
  for (std::size_t i = 0; i < a.size(); ++i) sum += a[i] * b[i];
  return sum;
}

// Biases, scales and shifts are tables with one value in a row.
Row column(const Table& tensor) {
  Row result;
  for (const Row& row : tensor) result.push_back(row[0]);
  return result;
}

Table linear(const Table& x, const Table& weights, const Row& bias) {
  Table result;
  for (const Row& row : x) {
    Row& outputs = result.emplace_back();
    for (std::size_t i = 0; i < weights.size(); ++i)
      outputs.push_back(bias[i] + sum_of_products(row, weights[i]));
  }
  return result;
}

void softmax(Row& row) {
  double sum = 0;
  // Each value is replaced by its exponential before it is added. Values of 0 and ln 3 become 1
  // and 3, then 0.25 and 0.75.
  for (double& x : row) sum += x = std::exp(x);
  for (double& x : row) x /= sum;
}

void gelu(Table& x) {
  for (Row& row : x) {
    for (double& value : row) value *= 0.5 * (1 + std::erf(value / std::sqrt(2)));
  }
}

Row norm(const Row& x, const Row& scale, const Row& shift) {
  double mean = 0, variance = 0;
  const auto size = static_cast<double>(x.size());
  for (double value : x) mean += value / size;
  for (double value : x) variance += (value - mean) * (value - mean) / size;
  Row result;
  for (std::size_t i = 0; i < x.size(); ++i) {
    // The small addend keeps a row of equal values from dividing by zero; such a row becomes the
    // shift.
    result.push_back((x[i] - mean) / std::sqrt(variance + 1e-5) * scale[i] + shift[i]);
  }
  return result;
}

Table norm(const Table& x, const Row& scale, const Row& shift) {
  Table result;
  for (const Row& row : x) result.push_back(norm(row, scale, shift));
  return result;
}

void add(Table& x, const Table& y) {
  for (std::size_t i = 0; i < x.size(); ++i) {
    for (std::size_t j = 0; j < x[i].size(); ++j) x[i][j] += y[i][j];
  }
}

// Three taps, with nothing before and behind the sound.
Table convolve(const Table& x, const Table& weights, const Row& bias, std::size_t stride) {
  Table result;
  // With a stride of 2, four rows have centres 0 and 2 and so give two.
  for (std::size_t centre = 0; centre < x.size(); centre += stride) {
    Row& outputs = result.emplace_back(bias);
    for (std::size_t output = 0; output < weights.size(); ++output) {
      for (std::size_t channel = 0; channel < x[0].size(); ++channel) {
        // The weights of an output lie flat, three taps for each channel in turn.
        const double* taps = &weights[output][channel * 3];
        if (centre > 0) outputs[output] += taps[0] * x[centre - 1][channel];
        outputs[output] += taps[1] * x[centre][channel];
        if (centre + 1 < x.size()) outputs[output] += taps[2] * x[centre + 1][channel];
      }
    }
  }
  gelu(result);
  return result;
}

Table attend(const Table& queries, const Table& keys, const Table& values, std::size_t heads) {
  // Reads the first row, so there must be at least one query. The heads must divide the width
  // evenly: 64 values and 8 heads make slices of 8.
  Table result(queries.size(), Row(queries[0].size()));
  const std::size_t size = queries[0].size() / heads;
  for (std::size_t position = 0; position < queries.size(); ++position) {
    for (std::size_t first = 0; first < queries[0].size(); first += size) {
      Row shares(keys.size());
      for (std::size_t other = 0; other < keys.size(); ++other) {
        for (std::size_t i = first; i < first + size; ++i) {
          shares[other] +=
              queries[position][i] * keys[other][i] / std::sqrt(static_cast<double>(size));
        }
      }
      softmax(shares);
      for (std::size_t other = 0; other < keys.size(); ++other) {
        for (std::size_t i = first; i < first + size; ++i)
          result[position][i] += shares[other] * values[other][i];
      }
    }
  }
  return result;
}

}  // namespace

Table levels(const Table& filters, const Row& sound) {
  const auto size = static_cast<int>(sound.size());
  std::vector<std::complex<double>> turns;
  // The 400 roots of unity are enough for the whole transform, as the angles repeat: frequency 200
  // at sample 3 is turn 600, the same as 200.
  for (int i = 0; i < 400; ++i) turns.push_back(std::polar(1.0, -2 * kPi * i / 400));
  Table result;
  double loudest = -1e9;
  for (int centre = 0; centre + 160 <= size; centre += 160) {
    Row window;
    for (int i = 0; i < 400; ++i) {
      // The window reaches 200 samples before the centre. Beyond either end the sound is mirrored
      // without repeating the outermost sample: of 640 samples, place 640 reads 638 and place -1
      // reads 1.
      const int place = std::abs(centre - 200 + i);
      const double sample = sound[place < size ? place : 2 * size - 2 - place];
      window.push_back(sample * std::pow(std::sin(kPi * i / 400), 2));
    }
    Row power;
    // The sound is real, so frequencies above 200 would only mirror these.
    for (int frequency = 0; frequency <= 200; ++frequency) {
      std::complex<double> sum = 0;
      for (int i = 0; i < 400; ++i) sum += window[i] * turns[frequency * i % 400];
      power.push_back(std::norm(sum));
    }
    Row& row = result.emplace_back();
    for (const Row& filter : filters) {
      // The floor gives silence a level of -10 in place of minus infinity.
      row.push_back(std::log10(std::max(sum_of_products(filter, power), 1e-10)));
      loudest = std::max(loudest, row.back());
    }
  }
  // A second pass, since the loudest level of the whole sound must be known first. Nothing stays
  // more than 8 below it. Silence becomes (-10 + 4) / 4 = -1.5.
  for (Row& row : result) {
    for (double& level : row) level = (std::max(level, loudest - 8) + 4) / 4;
  }
  return result;
}

Row probabilities(const Image& image, const Row& sound, bool full_window) {
  auto tensor = image.tensors.begin();
  // Each call moves on by one tensor. Where two are needed, they are fetched in separate
  // statements, because the order in which arguments are evaluated isn't fixed.
  auto next = [&]() -> const Table& { return *tensor++; };
  auto next_column = [&] { return column(next()); };

  Row window = sound;
  // Filled up with silence to whole positions of 320 samples: 9000 become 9280, or 29 positions.
  // Only the 28 that are full of sound count at the end.
  window.resize(full_window ? 480000 : (sound.size() + 319) / 320 * 320);
  const std::size_t sounding = sound.size() / 320;

  Table x = levels(image.filters, window);
  for (std::size_t stride : {1, 2}) {
    const Table& weights = next();
    x = convolve(x, weights, next_column(), stride);
  }
  const std::size_t half = image.width / 2;
  for (std::size_t position = 0; position < x.size(); ++position) {
    for (std::size_t i = 0; i < half; ++i) {
      const double angle = static_cast<double>(position) /
                           std::pow(10000, static_cast<double>(i) / static_cast<double>(half - 1));
      x[position][i] += std::sin(angle);
      x[position][half + i] += std::cos(angle);
    }
  }
  auto next_norm = [&](const auto& rows) {
    const Row scale = next_column(), shift = next_column();
    return norm(rows, scale, shift);
  };
  auto next_linear = [&](const Table& rows) {
    const Table& weights = next();
    return linear(rows, weights, next_column());
  };
  for (std::size_t block = 0; block < image.hidden.size(); ++block) {
    const Table normal = next_norm(x);
    const Table queries = next_linear(normal);
    // Keys have no bias in the image, so zeros stand in and just one tensor is read.
    const Table keys = linear(normal, next(), Row(image.width));
    const Table values = next_linear(normal);
    add(x, next_linear(attend(queries, keys, values, image.heads)));
    Table wide = next_linear(next_norm(x));
    gelu(wide);
    add(x, next_linear(wide));
  }
  x = next_norm(x);
  // Cut only after the blocks, so the positions behind the sound still take part in their
  // attention but have no share in the mean.
  x.resize(sounding);
  const Row attention = next()[0];
  // Adding the same number to each share changes nothing after the softmax, but the tensor must be
  // read to reach the next one.
  const double bias = next()[0][0];
  Row shares;
  for (const Row& row : x) shares.push_back(sum_of_products(row, attention) + bias);
  softmax(shares);
  Row heard(image.width);
  for (std::size_t i = 0; i < x.size(); ++i) {
    for (std::size_t j = 0; j < heard.size(); ++j) heard[j] += shares[i] * x[i][j];
  }
  Row result = next_linear({next_norm(heard)})[0];
  softmax(result);
  return result;
}

}  // namespace langid
