// What the network computes with. Each sum is formed in one order, however many threads share the
// work and whatever the processor can do: the results agree to the last bit.
#pragma once

#include <cstddef>
#include <span>
#include <type_traits>
#include <vector>

#include "speech/langid/worker_pool.h"

namespace zembrin {

using Floats = std::vector<float>;

// Rows of numbers that begin `stride` apart: those of a matrix, some columns of it, or windows of a
// sound, which overlap.
template <class Number>
struct Rows {
  Number* data;
  std::size_t stride;

  Number* operator[](std::size_t row) const { return data + row * stride; }
  Rows from(std::size_t row) const { return {(*this)[row], stride}; }
  operator Rows<const Number>() const
    requires(!std::is_const_v<Number>)
  {
    return {data, stride};
  }
};

struct Matrix {
  Matrix() = default;
  Matrix(std::size_t height, std::size_t width)
      : rows(height), columns(width), data(height * width) {}

  std::span<float> operator[](std::size_t row) { return {data.data() + row * columns, columns}; }
  Rows<float> from_column(std::size_t column) { return {data.data() + column, columns}; }
  Rows<const float> from_column(std::size_t column) const {
    return {data.data() + column, columns};
  }
  // Drops the rows behind the first ones.
  void keep(std::size_t first) {
    rows = first;
    data.resize(rows * columns);
  }

  std::size_t rows = 0, columns = 0;
  Floats data;
};

// Weights as products read them: a row for each output, sixteen rows side by side.
class Weights {
 public:
  static constexpr std::size_t kLanes = 16;

  Weights() = default;
  // The weight of an input for an output is data[output * output_stride + input * input_stride].
  Weights(const float* data, std::size_t outputs, std::size_t inputs, std::size_t output_stride,
          std::size_t input_stride);

  std::size_t outputs() const { return outputs_; }
  std::size_t inputs() const { return inputs_; }
  const float* panel(std::size_t index) const { return data_.data() + index * inputs_ * kLanes; }

 private:
  std::size_t outputs_ = 0, inputs_ = 0;
  Floats data_;
};

struct Linear {
  Weights weights;
  Floats bias = {};  // may be empty
};

struct Norm {
  Floats scale, shift;
};

// For each row of the input a row of outputs.
void multiply(Rows<const float> in, std::size_t rows, const Linear& linear, Rows<float> out);
// The same into a matrix of its own, with the rows of a large product shared among threads.
Matrix multiply(Rows<const float> in, std::size_t rows, const Linear& linear, WorkerPool& pool);

float dot(std::span<const float> a, const float* b);
// Makes probabilities of them.
void softmax(std::span<float> values);
void gelu(std::span<float> values);
// Gives each row a mean of 0 and a variance of 1, and then each column its scale and shift.
void normalise(Matrix& x, const Norm& norm);

}  // namespace zembrin
