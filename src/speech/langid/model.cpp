/*
 * Builds a model from its image in one pass, front to back. Reader remembers a failure, so
 * load_model() can make many reads in a row and check before it divides, before it builds the
 * filters and at the end. The sizes in the header fix the shape that each tensor must declare. The
 * order of the reads is the format itself: moving one makes existing images unreadable.
 */
#include "speech/langid/model.h"

#include <bit>
#include <cmath>
#include <cstring>
#include <numbers>

namespace zembrin {
namespace {

// Numbers are copied from the image byte for byte, which suits just this byte order.
static_assert(std::endian::native == std::endian::little);

constexpr std::uint32_t kMagic = 0x5242'4d5a;  // "ZMBR"
constexpr std::uint32_t kVersion = 1;

// Reads one thing after the other. What doesn't hold makes it fail, and from then on all that it
// reads is empty. It never asks for more memory than what is left of the image can fill.
class Reader {
 public:
  explicit Reader(std::span<const std::uint8_t> image) : rest_(image) {}

  bool failed() const { return failed_; }
  bool is_at_end() const { return !failed_ && rest_.empty(); }
  void require(bool holds) { failed_ = failed_ || !holds; }

  // Null when it failed.
  const std::uint8_t* take(std::size_t size) {
    require(size <= rest_.size());
    if (failed_) return nullptr;
    const std::uint8_t* start = rest_.data();
    rest_ = rest_.subspan(size);
    return start;
  }

  template <class Number>
  Number number() {
    Number number{};
    if (const auto* bytes = take(sizeof(number))) std::memcpy(&number, bytes, sizeof(number));
    return number;
  }

  // A number over the limit becomes 0, so that a vector of that size stays empty.
  std::uint32_t number_up_to(std::uint32_t limit) {
    const auto result = number<std::uint32_t>();
    require(result <= limit);
    return failed_ ? 0 : result;
  }

  // The label points into the image, which has to last until languages_of() has copied the code.
  std::string_view label() {
    const std::size_t size = number<std::uint8_t>();
    const auto* bytes = take(size);
    const std::string_view label(reinterpret_cast<const char*>(bytes), bytes ? size : 0);
    require(is_utf8(label));
    return label;
  }

  Floats floats(std::size_t count) {
    // The bytes are taken before the vector is made, so a false count can't make it allocate.
    const auto* bytes = take(count * sizeof(float));
    Floats values(bytes ? count : 0);
    if (!values.empty()) std::memcpy(values.data(), bytes, count * sizeof(float));
    return values;
  }

  Floats tensor(std::size_t rows, std::size_t columns) {
    const auto kind = number<std::uint8_t>();
    require(number<std::uint32_t>() == rows);
    require(number<std::uint32_t>() == columns);
    require(kind <= 1);
    return kind == 0 ? floats(rows * columns) : small_numbers(rows * columns);
  }

  Weights weights(std::size_t outputs, std::size_t inputs) {
    const Floats values = tensor(outputs, inputs);
    // After a failure the values can be empty, but the constructor would still read outputs *
    // inputs of them.
    return failed_ ? Weights() : Weights(values.data(), outputs, inputs, inputs, 1);
  }

  // Braces, unlike a call's parentheses, evaluate from left to right.
  Linear linear(std::size_t outputs, std::size_t inputs) {
    return {weights(outputs, inputs), tensor(outputs, 1)};
  }
  Norm norm(std::size_t width) { return {tensor(width, 1), tensor(width, 1)}; }

 private:
  Floats small_numbers(std::size_t count) {
    const std::size_t group = number<std::uint32_t>();
    // Groups must fill the tensor evenly, and two numbers share a byte. 64 numbers in groups of 32
    // take 2 scales and 32 bytes of codes, 36 bytes together.
    require(group != 0 && count % group == 0 && count % 2 == 0);
    if (failed_) return {};
    const auto* scales = take(count / group * sizeof(_Float16));
    const auto* pairs = take(count / 2);
    if (failed_) return {};
    Floats values(count);
    for (std::size_t first = 0; first < count; first += group) {
      _Float16 scale;
      std::memcpy(&scale, scales, sizeof(scale));
      scales += sizeof(scale);
      const auto factor = static_cast<float>(scale);
      for (std::size_t i = first; i < first + group; ++i) {
        // Halves are counted through the whole tensor, not within the group. The byte 0xf0 holds
        // 0, then 15; with a scale of 0.5 they become -4 and 3.5.
        const int code = i % 2 == 0 ? pairs[i / 2] & 15 : pairs[i / 2] >> 4;
        values[i] = static_cast<float>(code - 8) * factor;
      }
    }
    return values;
  }

  std::span<const std::uint8_t> rest_;
  bool failed_ = false;
};

Block read_block(Reader& reader, std::size_t width, std::size_t hidden) {
  // Initialisers in braces run in the order written, which is that of the image. The key comes
  // without a bias.
  return {.attention_norm = reader.norm(width),
          .query = reader.linear(width, width),
          .key = {reader.weights(width, width)},
          .value = reader.linear(width, width),
          .attended = reader.linear(width, width),
          .forward_norm = reader.norm(width),
          .widen = reader.linear(hidden, width),
          .narrow = reader.linear(width, hidden)};
}

// Waves that tell the network where in the sound it is: sines first, then cosines.
Matrix positions_of(std::size_t width) {
  Matrix positions(kPositions, width);
  const std::size_t half = width / 2;
  for (std::size_t wave = 0; wave < half; ++wave) {
    // The speeds fall from 1 to 1/10000 in equal ratios. A width of 4 has just these two; with a
    // width of 2, half - 1 would be 0 and the division would fail.
    const double speed =
        std::exp(-std::log(10000.0) / static_cast<double>(half - 1) * static_cast<double>(wave));
    for (std::size_t position = 0; position < kPositions; ++position) {
      const double angle = static_cast<double>(position) * speed;
      positions[position][wave] = static_cast<float>(std::sin(angle));
      positions[position][half + wave] = static_cast<float>(std::cos(angle));
    }
  }
  return positions;
}

}  // namespace

std::unique_ptr<const Model> load_model(std::span<const std::uint8_t> image) {
  Reader reader(image);
  reader.require(reader.number<std::uint32_t>() == kMagic);
  reader.require(reader.number<std::uint32_t>() == kVersion);
  const std::size_t bands = reader.number_up_to(1024);
  // The limits also keep products small: 65536 * 8192 floats are 2^31 bytes, which a 64-bit size
  // holds.
  const std::size_t width = reader.number_up_to(8192);
  const std::size_t heads = reader.number<std::uint32_t>();
  std::vector<std::uint32_t> hidden(reader.number_up_to(64));
  std::vector<std::string_view> labels(reader.number_up_to(4096));
  // Positions take two waves at least.
  reader.require(bands > 0 && heads > 0 && width >= 4 && width % 2 == 0);
  // Failure is tested first, since heads may be 0 here and the remainder would divide by it.
  if (reader.failed() || width % heads != 0) return nullptr;
  for (std::uint32_t& each : hidden) each = reader.number_up_to(65536);
  for (std::string_view& label : labels) label = reader.label();

  auto model = std::make_unique<Model>();
  model->heads = heads;
  model->languages = languages_of(labels);
  const Floats filters = reader.floats(bands * MelBands::kFrequencies);
  if (reader.failed()) return nullptr;
  model->bands = MelBands(filters);
  model->first_convolution = reader.linear(width, bands * 3);
  model->second_convolution = reader.linear(width, width * 3);
  // No check is needed in between: after a failure the further reads give empty tensors.
  for (const std::uint32_t each : hidden) model->blocks.push_back(read_block(reader, width, each));
  model->last_norm = reader.norm(width);
  model->attention = reader.tensor(1, width);
  model->attention_bias = reader.tensor(1, 1);
  model->heard_norm = reader.norm(width);
  model->classifier = reader.linear(labels.size(), width);
  // Turns away an image with a failed read and also one with bytes left over.
  if (!reader.is_at_end()) return nullptr;
  model->positions = positions_of(width);
  return model;
}

}  // namespace zembrin
