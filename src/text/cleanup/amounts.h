// Money, percentages and measures: "twenty five dollars and fifty cents" is $25.50.
#pragma once

#include "text/cleanup/number_words.h"

namespace quillvox::cleanup {

// Reads a number with what it counts; one that counts nothing listed is no amount.
std::optional<Replacement> parse_amount(std::string_view text, const NumberTokens& tokens,
                                        std::size_t i, Language language);

}  // namespace quillvox::cleanup
