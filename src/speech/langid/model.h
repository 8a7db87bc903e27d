// A network that tells languages apart, and the image that it comes as, all little-endian:
//
//   header      "ZMBR", the version 1, and how many bands, columns, heads, blocks and languages the
//               network has; each takes 32 bits, and so does, for each block, its hidden width
//   languages   a length in one byte, then a code; after a zero byte may follow the codes of its
//               siblings, with commas between them
//   filters     for each band 201 floats
//   tensors     in the order in which load_model() reads them
//
// A tensor has its kind in one byte, then its rows and columns in 32 bits each. Those of kind 0 go
// on with floats, row by row. Kind 1 has four bits a number, where 8 stands for 0: 32 bits say how
// many numbers share a scale; the scales follow as 16-bit floats, and then the numbers, the first
// of two in the lower half of their byte.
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
  Floats attention, attention_bias;  // tell how much a position says about the language
  Norm heard_norm;
  Linear classifier;
};

constexpr std::size_t kPositions = 1500;  // in 30 seconds

// Null unless the image is valid to its last byte. The model doesn't need it any more.
std::unique_ptr<const Model> load_model(std::span<const std::uint8_t> image);

}  // namespace zembrin
