// What a user's correction of a dictated text teaches about a single word.
#pragma once

#include <optional>
#include <string>
#include <string_view>

namespace quillvox::dictionary {

struct CorrectionPair {
  std::string source;       // what was written: one to seven words
  std::string replacement;  // the word that stands there now
};

// Nothing unless one word was misheard, and all else is as it was. Never what may be a secret, a
// common word, or a change of the meaning: a number, a unit, another ending.
std::optional<CorrectionPair> learn_pair_from_correction(std::string_view delivered,
                                                         std::string_view corrected);

// Whether one word, in lower case, may be the other one misspelt, and not one with another meaning.
bool is_plausible_spelling_correction(std::string_view one, std::string_view other);

}  // namespace quillvox::dictionary
