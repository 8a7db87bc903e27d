// Writes spoken numbers as figures where they tell a time, a date, an amount or a number that
// belongs to a label: "at 7:30 PM", "25 декабря", "$25.50". "Three cats" stay three cats.
#pragma once

#include <string>
#include <string_view>

namespace quillvox::cleanup {

std::string convert_spoken_numbers(std::string_view text);

// A word that can open such a number, or count it; others are months, currencies and the like.
bool is_number_trigger_word(std::string_view word);

}  // namespace quillvox::cleanup
