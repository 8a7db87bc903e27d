// A network that tells languages apart, and the image that it comes as. The image is little-endian:
//
//   "ZMBR", version 1
//   bands, width, heads, number of blocks, number of languages     32 bits each, as the version
//   for each block   the width of its feed-forward layer           32 bits
//   for each language   one byte with the length of its label, and the label: the code, after which
//   may come a
//                       zero byte and the codes of languages close to it, with commas between them
//   filters          bands x 201 floats
//   tensors          in the order in which load_model() reads them
//
// A tensor says its kind in one byte, its rows and its columns in 32 bits each. Kind 0 goes on with
// floats, row by row. Kind 1 has 4 bits for each number: 32 bits say how many numbers share a
// scale; then come the scales as 16-bit floats and the numbers, two in a byte, the first in its
// lower half. 8 stands for 0.
#pragma once

#include <cstdint>
#include <memory>
#include <span>
#include <vector>

#include "speech/langid/kernels.h"
#include "speech/langid/languages.h"
#include "speech/langid/mel_bands.h"

namespace zembrin {

struct Block {
  Norm attention_norm;
  Linear query, key, value, attended;
  Norm forward_norm;
  Linear widen, narrow;
};

struct Model {
  std::size_t heads = 0;
  std::vector<Language> languages;
  MelBands bands;
  Linear first_convolution, second_convolution;
  Matrix positions;
  std::vector<Block> blocks;
  Norm last_norm;
  Floats attention, attention_bias;  // how much a position tells of the language
  Norm heard_norm;
  Linear classifier;
};

constexpr std::size_t kPositions = 1500;  // in 30 seconds

// Null unless the image is sound to its last byte. It is then needed no more.
std::unique_ptr<const Model> load_model(std::span<const std::uint8_t> image);

}  // namespace zembrin
