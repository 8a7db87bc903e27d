/*
 * Makes, checks and prints 128-bit identifiers, going through plain hex digits between the bytes
 * and the hyphenated text.
 */
#include "base/uuid.h"

#include <algorithm>

#include "base/encoding.h"
#include "base/random.h"

namespace quillvox::base {

Uuid Uuid::random() {
  Uuid id{random_bytes<16>()};
  // The version, 4, fills the upper half of byte 6, and the variant, binary 10, the top two bits
  // of byte 8.
  id.bytes[6] = (id.bytes[6] & 0x0f) | 0x40;
  id.bytes[8] = (id.bytes[8] & 0x3f) | 0x80;
  return id;
}

std::optional<Uuid> Uuid::from_bytes(ByteView bytes) {
  if (bytes.size() != 16) return {};
  Uuid id;
  std::ranges::copy(bytes, id.bytes.begin());
  return id;
}

std::optional<Uuid> Uuid::parse(std::string_view text) {
  if (text.size() != 36) return {};
  std::string digits;
  for (std::size_t i = 0; i < text.size(); ++i) {
    bool hyphen = i == 8 || i == 13 || i == 18 || i == 23;
    if (hyphen != (text[i] == '-')) return {};
    if (!hyphen) digits += text[i];
  }
  auto bytes = from_hex(digits);
  if (!bytes) return {};
  return from_bytes(*bytes);
}

std::string Uuid::hex() const {
  return to_hex(bytes);
}

std::string Uuid::text() const {
  std::string text = hex();
  // From the back, so that no insertion shifts the places still to come.
  for (std::size_t place : {20, 16, 12, 8}) text.insert(place, 1, '-');
  return text;
}

}  // namespace quillvox::base
