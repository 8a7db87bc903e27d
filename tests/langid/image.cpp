#include "langid/image.h"

#include <cmath>
#include <random>

namespace langid {
namespace {

class Writer {
 public:
  template <class Number>
  void put(Number number) {
    bytes.append(reinterpret_cast<const char*>(&number), sizeof(number));
  }

  double draw(double middle, double spread) {
    return static_cast<float>(std::normal_distribution(middle, spread)(random_));
  }

  Table floats(std::size_t rows, std::size_t columns, double middle, double spread) {
    Table table(rows, Row(columns));
    for (Row& row : table) {
      for (double& number : row) put(static_cast<float>(number = draw(middle, spread)));
    }
    return table;
  }

  // Four bits a number where that goes, but for every third.
  Table tensor(std::size_t rows, std::size_t columns) {
    const bool is_small = ++tensors_ % 3 != 0 && rows * columns % kGroup == 0;
    put<std::uint8_t>(is_small);
    put<std::uint32_t>(rows);
    put<std::uint32_t>(columns);
    const double spread = 1 / std::sqrt(static_cast<double>(columns));
    return is_small ? small(rows, columns, spread) : floats(rows, columns, 0, spread);
  }

  std::string bytes;

 private:
  static constexpr std::size_t kGroup = 8;

  Table small(std::size_t rows, std::size_t columns, double spread) {
    put<std::uint32_t>(kGroup);
    std::vector<double> scales(rows * columns / kGroup);
    for (double& scale : scales) {
      const auto half = static_cast<_Float16>(draw(0, spread / 4));
      put(half);
      scale = half;
    }
    Table table(rows, Row(columns));
    for (std::size_t i = 0; i < rows * columns; i += 2) {
      const int first = static_cast<int>(random_() % 16), second = static_cast<int>(random_() % 16);
      put<std::uint8_t>(first + 16 * second);
      table[i / columns][i % columns] = (first - 8) * scales[i / kGroup];
      table[(i + 1) / columns][(i + 1) % columns] = (second - 8) * scales[i / kGroup];
    }
    return table;
  }

  std::mt19937 random_{1};
  std::size_t tensors_ = 0;
};

}  // namespace

std::string Image::bytes() {
  Writer writer;
  writer.bytes = "ZMBR";
  for (const std::size_t number : {std::size_t{1}, std::size_t{bands}, std::size_t{width},
                                   std::size_t{heads}, hidden.size(), labels.size()}) {
    writer.put<std::uint32_t>(number);
  }
  for (const std::uint32_t each : hidden) writer.put(each);
  for (const std::string& label : labels) {
    writer.put<std::uint8_t>(label.size());
    writer.bytes += label;
  }
  filters = writer.floats(bands, 201, 0.02, 0.005);

  tensors.clear();
  auto matrix = [&](std::size_t rows, std::size_t columns) {
    tensors.push_back(writer.tensor(rows, columns));
  };
  auto linear = [&](std::size_t outputs, std::size_t inputs) {
    matrix(outputs, inputs);
    matrix(outputs, 1);
  };
  auto norm = [&] {
    matrix(width, 1);
    matrix(width, 1);
  };
  linear(width, bands * 3);
  linear(width, width * 3);
  for (const std::uint32_t each : hidden) {
    norm();
    linear(width, width);
    matrix(width, width);  // the keys have no bias
    linear(width, width);
    linear(width, width);
    norm();
    linear(each, width);
    linear(width, each);
  }
  norm();
  linear(1, width);
  norm();
  linear(labels.size(), width);
  return std::move(writer.bytes);
}

}  // namespace langid
