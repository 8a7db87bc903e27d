// Random bytes, fit for keys and tokens.
#pragma once

#include <array>
#include <cstdint>
#include <span>

namespace quillvox::base {

void fill_random(std::span<std::uint8_t> buffer);

template <std::size_t Size>
std::array<std::uint8_t, Size> random_bytes() {
  std::array<std::uint8_t, Size> bytes;
  fill_random(bytes);
  return bytes;
}

}  // namespace quillvox::base
