// Bytes as text: lower-case hexadecimal digits, and base64url without padding.
#pragma once

#include <optional>
#include <string>
#include <string_view>

#include "base/bytes.h"

namespace quillvox::base {

std::string to_hex(ByteView bytes);
std::optional<Bytes> from_hex(
    std::string_view text);  // an even number of lower-case digits, nothing else

std::string to_base64url(ByteView bytes);
std::optional<Bytes> from_base64url(std::string_view text);  // refuses padding and any stray bit

}  // namespace quillvox::base
