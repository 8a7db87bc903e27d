// Identifiers of 128 bits.
#pragma once

#include <array>
#include <compare>
#include <cstdint>
#include <functional>
#include <optional>
#include <string>
#include <string_view>

#include "base/bytes.h"

namespace quillvox::base {

// Its one textual form is lower case with hyphens.
struct Uuid {
  std::array<std::uint8_t, 16> bytes{};

  static Uuid random();  // version 4
  // The textual form above and nothing else.
  static std::optional<Uuid> parse(std::string_view text);
  static std::optional<Uuid> from_bytes(ByteView bytes);  // exactly 16

  std::string text() const;  // 36 characters
  std::string hex() const;   // the 32 digits alone, as in file names
  bool is_nil() const { return *this == Uuid{}; }

  auto operator<=>(const Uuid&) const = default;
};

}  // namespace quillvox::base

template <>
struct std::hash<quillvox::base::Uuid> {
  std::size_t operator()(const quillvox::base::Uuid& id) const noexcept {
    return std::hash<std::string_view>()(quillvox::base::as_text(id.bytes));
  }
};
