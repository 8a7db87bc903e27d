/*
 * Multiplies rows of floats by packed weights and applies softmax, GELU and normalisation in
 * place. Weights repacks a plain matrix into panels of sixteen outputs, which multiply_rows()
 * walks through and multiply_panel() turns into sums. run() chooses the code that suits the
 * processor, and the multiply() with a pool splits rows, but no sum, among threads. The results
 * depend on the order of the additions, so reordering them changes the last bits.
 */
#include "speech/langid/kernels.h"

#include <algorithm>
#include <cmath>
#include <cstdint>
#include <cstring>
#include <limits>
#include <numeric>

namespace zembrin {
namespace {

using Four [[gnu::vector_size(16)]] = float;
using Eight [[gnu::vector_size(32)]] = float;
using EightInts [[gnu::vector_size(32)]] = std::int32_t;

// The body has to end up inside run_with_avx2() to be compiled for AVX2; a separate function, even
// a lambda, would keep the default target.
#define INLINE __attribute__((always_inline))

#ifdef __x86_64__
// The target names AVX2 without FMA: a fused product and sum is rounded once instead of twice and
// could give other bits.
template <auto code, class... Arguments>
[[gnu::target("avx2")]] void run_with_avx2(Arguments... arguments) {
  code(arguments...);
}
#endif

// Runs an INLINE function, which is compiled for processors with AVX2 and for all others. What
// suits these can be another function with the same results.
template <auto code, auto code_for_others = code, class... Arguments>
void run(Arguments... arguments) {
#ifdef __x86_64__
  static const bool has_avx2 = __builtin_cpu_supports("avx2");
  if (has_avx2) return run_with_avx2<code>(arguments...);
#endif
  code_for_others(arguments...);
}

template <class Vector>
INLINE inline Vector load(const float* from) {
  Vector values;
  std::memcpy(&values, from, sizeof(values));
  return values;
}

constexpr std::size_t kLanes = Weights::kLanes;
constexpr std::size_t kBlock = 64;  // rows for which a panel of weights stays in the cache
constexpr std::size_t kWorthSharing = 1 << 19;
constexpr std::size_t kFewestShared = 16;

template <class Vector, std::size_t count>
INLINE inline void multiply_panel(Rows<const float> in, const float* panel, std::size_t inputs,
                                  const float* bias, Rows<float> out, std::size_t lanes) {
  constexpr std::size_t kSize = sizeof(Vector) / sizeof(float), kVectors = kLanes / kSize;
  Vector sums[count][kVectors];
  // The bias opens each sum; added at the end, it would be rounded differently.
  for (auto& sum : sums) std::memcpy(&sum, bias, sizeof(sum));
  for (std::size_t i = 0; i < inputs; ++i) {
#pragma GCC unroll 4
    for (std::size_t row = 0; row < count; ++row) {
#pragma GCC unroll 4
      for (std::size_t part = 0; part < kVectors; ++part) {
        // Each lane adds up a single output, input after input, so neither the vector size nor the
        // number of rows at once alters the order.
        sums[row][part] += in[row][i] * load<Vector>(panel + i * kLanes + part * kSize);
      }
    }
  }
  for (std::size_t row = 0; row < count; ++row) {
    // The padded lanes of the last panel would land behind the row: of 20 outputs the second panel
    // writes 4.
    std::memcpy(out[row], &sums[row], lanes * sizeof(float));
  }
}

// As many rows at once as the processor has registers for.
template <class Vector, std::size_t rows_at_once>
INLINE inline void multiply_rows(Rows<const float> in, std::size_t rows, const Linear* linear,
                                 Rows<float> out) {
  const Weights& weights = linear->weights;
  for (std::size_t begin = 0; begin < rows; begin += kBlock) {
    const std::size_t end = std::min(begin + kBlock, rows);
    for (std::size_t first = 0; first < weights.outputs(); first += kLanes) {
      const std::size_t lanes = std::min(kLanes, weights.outputs() - first);
      const float* panel = weights.panel(first / kLanes);
      // multiply_panel() reads sixteen values, so zeros fill up a short last panel or stand in for
      // a missing bias.
      float bias[kLanes] = {};
      if (!linear->bias.empty()) std::memcpy(bias, &linear->bias[first], lanes * sizeof(float));
      const Rows<float> place{out.data + first, out.stride};
      std::size_t row = begin;
      for (; row + rows_at_once <= end; row += rows_at_once) {
        multiply_panel<Vector, rows_at_once>(in.from(row), panel, weights.inputs(), bias,
                                             place.from(row), lanes);
      }
      for (; row < end; ++row) {
        multiply_panel<Vector, 1>(in.from(row), panel, weights.inputs(), bias, place.from(row),
                                  lanes);
      }
    }
  }
}

// 2 to the power of each: exact for the whole part, a polynomial for the rest.
INLINE inline Eight power_of_two(Eight exponent) {
  // The limits keep whole + 127 between 1 and 253, the exponents of normal floats.
  exponent = exponent < -126.0f ? Eight{} - 126.0f : exponent;
  exponent = exponent > 126.0f ? Eight{} + 126.0f : exponent;
  // The conversion cuts towards zero, and the next line turns that into rounding down: -1.25
  // becomes -1, then -2. With the rest of 0.75 the result is 0.25 times 2 to the power of 0.75.
  EightInts whole = __builtin_convertvector(exponent, EightInts);
  whole += exponent < __builtin_convertvector(whole, Eight);  // true is -1
  const Eight rest = exponent - __builtin_convertvector(whole, Eight);
  const EightInts bits = (whole + 127) << 23;
  Eight power;
  std::memcpy(&power, &bits, sizeof(power));
  return power *
         (1.0f +
          rest * (0.6931472f +
                  rest * (0.2402265f +
                          rest * (0.05550411f + rest * (0.009618129f + rest * 0.001333355f)))));
}

constexpr float kLog2OfE = 1.442695f;

// Calls the function with eight values after the other, which it may change. Padding fills up the
// last eight.
template <class Function>
INLINE inline void for_each_eight(std::span<float> values, float padding,
                                  const Function& function) {
  // What the function makes of the padding isn't written back, but it does see the padding, which
  // therefore must not disturb a maximum or a sum.
  auto change = [&](float* place, std::size_t count) INLINE {
    Eight eight = Eight{} + padding;
    std::memcpy(&eight, place, count * sizeof(float));
    function(eight);
    std::memcpy(place, &eight, count * sizeof(float));
  };
  std::size_t i = 0;
  for (; i + 8 <= values.size(); i += 8) change(&values[i], 8);
  if (i < values.size()) change(&values[i], values.size() - i);
}

float sum_of(const Eight& values) {
  float sum = values[0];
  for (int i = 1; i < 8; ++i) sum += values[i];
  return sum;
}

INLINE inline void softmax_of(std::span<float> values) {
  constexpr float kLowest = std::numeric_limits<float>::lowest();
  Eight highest = Eight{} + kLowest;
  for_each_eight(values, kLowest, [&](Eight& x) INLINE { highest = x > highest ? x : highest; });
  float top = kLowest;
  for (int i = 0; i < 8; ++i) top = std::max(top, highest[i]);
  // Subtracting the highest value makes the largest power 1, so that finite values can't overflow.
  // For 0 and 0.6931 the powers are about 0.5 and 1, and the shares 1/3 and 2/3.
  for_each_eight(values, 0, [&](Eight& x) INLINE { x = power_of_two((x - top) * kLog2OfE); });
  Eight sums{};
  for_each_eight(values, 0, [&](Eight& x) INLINE { sums += x; });
  const float share = 1 / sum_of(sums);
  for_each_eight(values, 0, [&](Eight& x) INLINE { x *= share; });
}

// Half of x times 1 + erf(x / sqrt(2)), with the error function of Abramowitz and Stegun, 7.1.26.
INLINE inline void gelu_of(std::span<float> values) {
  for_each_eight(values, 0, [](Eight& x) INLINE {
    const Eight z = x * 0.70710677f;
    // The series holds from 0 upwards, so it gets the absolute value; the sign returns below, as
    // erf(-z) is -erf(z).
    const Eight t = 1.0f / (1.0f + 0.3275911f * (z < 0.0f ? -z : z));
    const Eight series =
        ((((1.0614054f * t - 1.453152f) * t + 1.4214137f) * t - 0.28449675f) * t + 0.2548296f) * t;
    const Eight error = 1.0f - power_of_two(z * z * -kLog2OfE) * series;
    x = ((z < 0.0f ? -error : error) + 1.0f) * (x * 0.5f);
  });
}

}  // namespace

// Outputs are rounded up to whole panels: 20 take the room of 32, and the unused lanes stay 0.
// Within a panel the weights of one input lie side by side.
Weights::Weights(const float* data, std::size_t outputs, std::size_t inputs,
                 std::size_t output_stride, std::size_t input_stride)
    : outputs_(outputs), inputs_(inputs), data_((outputs + kLanes - 1) / kLanes * kLanes * inputs) {
  float* place = data_.data();
  for (std::size_t first = 0; first < outputs; first += kLanes) {
    const std::size_t lanes = std::min(kLanes, outputs - first);
    for (std::size_t input = 0; input < inputs; ++input, place += kLanes) {
      for (std::size_t lane = 0; lane < lanes; ++lane) {
        place[lane] = data[(first + lane) * output_stride + input * input_stride];
      }
    }
  }
}

void multiply(Rows<const float> in, std::size_t rows, const Linear& linear, Rows<float> out) {
  // run() takes its arguments by value; the pointer avoids a copy of the weights.
  run<multiply_rows<Eight, 4>, multiply_rows<Four, 2>>(in, rows, &linear, out);
}

Matrix multiply(Rows<const float> in, std::size_t rows, const Linear& linear, WorkerPool& pool) {
  Matrix result(rows, linear.weights.outputs());
  std::size_t part = rows;
  // A small product stays in one part. With 7 threads, 1500 rows make parts of 215, rounded up to
  // 216, and the last part gets the remaining 204.
  if (rows * linear.weights.outputs() * linear.weights.inputs() >= kWorthSharing) {
    part = std::max((rows + pool.threads() - 1) / pool.threads(), kFewestShared);
    part = (part + 3) / 4 * 4;  // that many are multiplied at once
  }
  pool.run((rows + part - 1) / part, [&](std::size_t index) {
    const std::size_t first = index * part;
    multiply(in.from(first), std::min(part, rows - first), linear,
             result.from_column(0).from(first));
  });
  return result;
}

float dot(std::span<const float> a, const float* b) {
  // Eight sums run side by side, and up to seven leftover values have a sum of their own. There
  // must be as many values in b as in a.
  Eight sums{};
  std::size_t i = 0;
  for (; i + 8 <= a.size(); i += 8) {
    sums += load<Eight>(&a[i]) * load<Eight>(&b[i]);
  }
  // Adding negative zero changes nothing, not even another negative zero.
  float rest = -0.0f;
  for (; i < a.size(); ++i) rest += a[i] * b[i];
  return rest + sum_of(sums);
}

void softmax(std::span<float> values) {
  run<softmax_of>(values);
}
void gelu(std::span<float> values) {
  run<gelu_of>(values);
}

void normalise(Matrix& x, const Norm& norm) {
  const auto width = static_cast<float>(x.columns);
  for (std::size_t i = 0; i < x.rows; ++i) {
    const std::span<float> row = x[i];
    const float mean = std::accumulate(row.begin(), row.end(), 0.0f) / width;
    float squares = 0;
    for (const float value : row) squares += (value - mean) * (value - mean);
    // The small addend keeps the factor finite when all values of a row are equal. A row of 1 and
    // 3 has the mean 2 and the variance 1, and becomes about -1 and 1 before scale and shift.
    const float factor = 1 / std::sqrt(squares / width + 1e-5f);
    for (std::size_t column = 0; column < x.columns; ++column) {
      row[column] = (row[column] - mean) * factor * norm.scale[column] + norm.shift[column];
    }
  }
}

}  // namespace zembrin
