#pragma once

#include <array>
#include <cstdint>
#include <span>

namespace quillvox::base {

// Fills the buffer with random bytes fit for keys and tokens.
void fill_random(std::span<std::uint8_t> buffer);

template <std::size_t Size>
std::array<std::uint8_t, Size> random_bytes() {
  std::array<std::uint8_t, Size> bytes;
  fill_random(bytes);
  return bytes;
}

}  // namespace quillvox::base
