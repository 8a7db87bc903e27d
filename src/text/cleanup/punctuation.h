// Marks, line breaks and numbered lists that the speaker asked for.
#pragma once

#include <string>
#include <string_view>

namespace quillvox::cleanup {

// "Hello comma World", "новый абзац". Only where the next word begins a sentence or nothing
// follows: elsewhere "a period" is a word.
std::string apply_spoken_punctuation(std::string_view text);

// "Plan: first, call John, second, book a table, third, send it" becomes a list with a line for
// each item; any other text stays as it is.
std::string format_spoken_list(std::string_view text);

}  // namespace quillvox::cleanup
