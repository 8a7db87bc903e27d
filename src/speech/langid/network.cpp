/*
 * Turns a stretch of sound into a probability for each language. The free function listen() cuts
 * or pads the samples to whole positions and hands them to a Listener, which makes band levels of
 * them, runs two convolutions and the model's blocks, and condenses the result into a single row
 * for the classifier. Between these steps the sound is a matrix with a row for each position,
 * which the blocks change in place. The Listener holds nothing but references to the model and the
 * pool.
 */
#include "speech/langid/network.h"

#include <algorithm>
#include <cmath>

namespace zembrin {
namespace {

// The second convolution has a stride of two, so a position covers two steps of the band levels.
constexpr std::size_t kPosition = 2 * kStep;  // samples
constexpr std::size_t kQueriesAtOnce = 64;    // so that their scores stay in the cache

// For each position the three rows around it side by side, channel by channel. Before and behind
// the sound is nothing.
Matrix neighbours(const Matrix& x, std::size_t stride) {
  Matrix result(x.rows / stride, x.columns * 3);
  for (std::size_t row = 0; row < result.rows; ++row) {
    for (std::size_t tap = 0; tap < 3; ++tap) {
      // With a stride of 2, row 1 has the sources 2, 3 and 4, which are the rows 1, 2 and 3 of
      // `x`, centred on row 2. Source 0 would lie before the sound and anything above x.rows
      // behind it.
      const std::size_t source = row * stride + tap;  // counted from one row before the first
      if (source == 0 || source > x.rows) continue;
      const float* from = x.from_column(0)[source - 1];
      // The three neighbours of a channel stand next to each other, so that a convolution becomes
      // one multiplication of matrices. Its weights must have the same order.
      for (std::size_t i = 0; i < x.columns; ++i) result[row][i * 3 + tap] = from[i];
    }
  }
  return result;
}

void add(Matrix& x, const Matrix& y) {
  // This stops at the end of the shorter one. A short window therefore takes just the first rows
  // of the model's table of positions.
  std::ranges::transform(x.data, y.data, x.data.begin(), std::plus());
}

// Some columns of the positions' queries and of what they find, with what they look through.
struct Head {
  Rows<const float> queries;
  Linear keys, values;
  Rows<float> found;
};

void attend_with(const Head& head, std::size_t queries) {
  // The same rows serve every batch: 150 queries go through as 64, 64 and 22.
  Matrix scores(std::min(queries, kQueriesAtOnce), head.keys.weights.outputs());
  for (std::size_t first = 0; first < queries; first += kQueriesAtOnce) {
    const std::size_t count = std::min(queries - first, kQueriesAtOnce);
    multiply(head.queries.from(first), count, head.keys, scores.from_column(0));
    // A query's scores become shares with a sum of 1, so what it finds is a weighted mean of the
    // values.
    for (std::size_t i = 0; i < count; ++i) softmax(scores[i]);
    multiply(scores.from_column(0), count, head.values, head.found.from(first));
  }
}

class Listener {
 public:
  Listener(const Model& model, WorkerPool& pool) : model_(model), pool_(pool) {}

  // Only the first positions have sound; silence follows.
  Floats listen(std::span<const float> window, std::size_t sounding) const {
    Matrix x = convolve(model_.bands.levels(window, pool_), model_.first_convolution, 1);
    x = convolve(x, model_.second_convolution, 2);
    add(x, model_.positions);
    for (const Block& block : model_.blocks) {
      // What comes after the last one looks only at positions with sound.
      attend(x, block, &block == &model_.blocks.back() ? sounding : x.rows);
      feed_forward(x, block);
    }
    normalise(x, model_.last_norm);
    return classify(x, sounding);
  }

 private:
  Matrix apply(const Linear& linear, const Matrix& x, std::size_t rows) const {
    return multiply(x.from_column(0), rows, linear, pool_);
  }
  Matrix apply(const Linear& linear, const Matrix& x) const { return apply(linear, x, x.rows); }

  Matrix convolve(const Matrix& x, const Linear& convolution, std::size_t stride) const {
    Matrix result = apply(convolution, neighbours(x, stride));
    gelu(result.data);
    return result;
  }

  // The first `wanted` positions take from all others what they look for. The rest is dropped.
  void attend(Matrix& x, const Block& block, std::size_t wanted) const {
    // The copy is normalised while `x` stays as it is, since the result is added to it at the end.
    Matrix normal = x;
    normalise(normal, block.attention_norm);
    const std::size_t size = x.columns / model_.heads;
    Matrix queries = apply(block.query, normal, wanted);
    const float factor = 1 / std::sqrt(static_cast<float>(size));
    // Scaling the queries once gives the same scores as scaling each product of query and key.
    // With a size of 64 the factor is 1/8.
    for (float& query : queries.data) query *= factor;
    const Matrix keys = apply(block.key, normal), values = apply(block.value, normal);

    Matrix found(wanted, x.columns);
    // Each head writes only its own `size` columns of `found`, so the threads need no lock.
    pool_.run(model_.heads, [&](std::size_t head) {
      const std::size_t first = head * size;
      const float *key = keys.from_column(first)[0], *value = values.from_column(first)[0];
      // The keys turn a query of `size` numbers into a score for each position. The values are
      // laid out the other way round, with rows and columns swapped, and turn those scores back
      // into `size` numbers.
      attend_with({.queries = queries.from_column(first),
                   .keys = {Weights(key, keys.rows, size, keys.columns, 1)},
                   .values = {Weights(value, size, values.rows, 1, values.columns)},
                   .found = found.from_column(first)},
                  wanted);
    });
    // From here on the block's second half works on the remaining rows only.
    x.keep(wanted);
    add(x, apply(block.attended, found));
  }

  void feed_forward(Matrix& x, const Block& block) const {
    Matrix normal = x;
    normalise(normal, block.forward_norm);
    Matrix wide = apply(block.widen, normal);
    gelu(wide.data);
    add(x, apply(block.narrow, wide));
  }

  Floats classify(Matrix& x, std::size_t sounding) const {
    Floats shares(sounding);
    for (std::size_t i = 0; i < sounding; ++i) {
      // One number for each position with sound says how much it counts. With shares of 0.25 and
      // 0.75 after the softmax, `heard` is a quarter of the first row and three quarters of the
      // second.
      shares[i] = dot(x[i], model_.attention.data()) + model_.attention_bias[0];
    }
    softmax(shares);
    Matrix heard(1, x.columns);
    for (std::size_t i = 0; i < sounding; ++i) {
      std::ranges::transform(heard.data, x[i], heard.data.begin(),
                             [&](float sum, float value) { return sum + shares[i] * value; });
    }
    normalise(heard, model_.heard_norm);
    Matrix languages = apply(model_.classifier, heard);
    softmax(languages.data);
    // Without the move the data would be copied, as it is a member and not a local variable.
    return std::move(languages.data);
  }

  const Model& model_;
  WorkerPool& pool_;
};

}  // namespace

Floats listen(const Model& model, std::span<const float> sound, bool full_window,
              WorkerPool& pool) {
  sound = sound.first(std::min(sound.size(), kLongest));
  // The window is rounded up to whole positions, but the sounding ones are rounded down: two and a
  // half positions of sound give a window of three, of which two count. Both are at least 1, so
  // that even an empty sound leaves classify() something to weigh.
  const std::size_t positions =
      std::max<std::size_t>((sound.size() + kPosition - 1) / kPosition, 1);
  Floats window(full_window ? kLongest : positions * kPosition);
  std::ranges::copy(sound, window.begin());
  return Listener(model, pool).listen(window, std::max<std::size_t>(sound.size() / kPosition, 1));
}

}  // namespace zembrin
