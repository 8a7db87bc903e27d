// Images of small networks with random weights.
#pragma once

#include <cstdint>
#include <string>
#include <vector>

namespace langid {

// As whole rows, so that the second version of the network reads like its definition.
using Row = std::vector<double>;
using Table = std::vector<Row>;

struct Image {
  std::uint32_t bands = 5, width = 16, heads = 4;
  std::vector<std::uint32_t> hidden = {24, 40};  // of each block
  std::vector<std::string> labels = {"en", "ru", "es", "fr", "it"};

  // What the bytes hold, in their order.
  Table filters = {};
  std::vector<Table> tensors = {};

  // Draws the weights.
  std::string bytes();
};

}  // namespace langid
