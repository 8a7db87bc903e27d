#pragma once

#include <optional>

#include "base/bytes.h"

namespace quillvox::delivery {

// Puts a space before a text (UTF-8) that would otherwise stick to the character before the caret,
// as when one dictation follows another. Where nothing is known to stand there, the line breaks go
// that the text begins with.
void insert_separating_space(base::SecretBytes& text, std::optional<char32_t> previous);

// The last character of a text, if it is one.
std::optional<char32_t> last_character(std::string_view text);

}  // namespace quillvox::delivery
