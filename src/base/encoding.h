// Bytes as text: lower-case hexadecimal digits, base64url without padding, and UTF-8.
#pragma once

#include <optional>
#include <string>
#include <string_view>

#include "base/bytes.h"

namespace quillvox::base {

std::string to_hex(ByteView bytes);
// An even number of lower-case digits and nothing else.
std::optional<Bytes> from_hex(std::string_view text);

// How much of the text, from its beginning, is well-formed UTF-8.
std::size_t valid_utf8_length(std::string_view text);
inline bool is_utf8(std::string_view text) {
  return valid_utf8_length(text) == text.size();
}

std::string to_base64(ByteView bytes);  // the usual one, padded
std::string to_base64url(ByteView bytes);
std::optional<Bytes> from_base64url(std::string_view text);  // refuses padding and any stray bit

}  // namespace quillvox::base
