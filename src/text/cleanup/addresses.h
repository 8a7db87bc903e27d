// Spoken mail and web addresses.
#pragma once

#include <optional>
#include <string>
#include <string_view>

namespace quillvox::cleanup {

// "My email is anna at mail dot ru": an address that the text ends with and, but for such an
// introduction, consists of.
std::optional<std::string> format_spoken_address(std::string_view text);

// "Visit alpha dot com", "три дабл ю альфа точка ру": web addresses anywhere in the text. Nothing
// if there are none.
std::optional<std::string> rewrite_spoken_web_addresses(std::string_view text);

}  // namespace quillvox::cleanup
