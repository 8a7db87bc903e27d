// Numbers as they are spoken, over several words: "two hundred and five thousand", "двадцать
// пятого".
#pragma once

#include <cstddef>
#include <cstdint>
#include <optional>
#include <string>
#include <string_view>

#include "text/cleanup/text.h"
#include "text/cleanup/vocabulary.h"

namespace quillvox::cleanup {

// A number, and the first token behind it.
struct SpokenNumber {
  std::size_t next;
  std::uint32_t value;
};
// What to write for the tokens from the one that was asked about up to `next`.
struct Replacement {
  std::size_t next;
  std::string text;
};

// Empty behind the last token.
std::string_view word_at(const NumberTokens& tokens, std::size_t i);
std::string_view text_between(std::string_view text, const NumberTokens& tokens, std::size_t left,
                              std::size_t right);

std::string with_two_digits(std::uint32_t number);  // "05"

// Up to 999,999,999, in words or beginning with digits.
std::optional<SpokenNumber> parse_number_phrase(const NumberTokens& tokens, std::size_t i,
                                                Language language);
// 1 to 31: "twenty first", "первого".
std::optional<SpokenNumber> parse_ordinal_day(const NumberTokens& tokens, std::size_t i,
                                              Language language);

bool is_scale_word(std::string_view word);              // "hundred", "тысяч"
bool is_range_or_negation_word(std::string_view word);  // "from", "или", "not"

}  // namespace quillvox::cleanup
