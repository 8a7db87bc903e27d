// The form in which the history compares texts, and how many words they have.
#pragma once

#include <cstdint>
#include <string>
#include <string_view>

namespace quillvox::history {

// Lower case, with each accent a character of its own: "École" and "E\u0301COLE" become the same.
// Texts and what is searched in them are compared in this form, byte for byte.
std::string search_form(std::string_view text);

// Stretches without a space that have a letter or a digit.
std::uint32_t count_words(std::string_view text);

}  // namespace quillvox::history
