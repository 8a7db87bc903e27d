// What was said or recognised twice by accident. Repetitions that carry a meaning stay.
#pragma once

#include <string>
#include <string_view>

#include "text/cleanup/text.h"

namespace quillvox::cleanup {

// A recogniser caught in a loop writes one sentence over and over: two of them are enough. Copies
// in the text before the piece count, and one right after it tells that the loop goes on.
std::string remove_repeated_sentences(std::string_view text, std::string_view before,
                                      std::string_view after);

// How many words to leave out at the given one, because they follow once more: 0 for none, 1 for
// "in in the box", up to 6 for a phrase that was begun again.
std::size_t repeated_words_at(const WordTokens& tokens, std::size_t first);

// A condition opens the clause that the word stands in: "if you want, you want".
bool follows_condition(const WordTokens& tokens, std::size_t word);

}  // namespace quillvox::cleanup
