// Characters, words, quotations and edits: what every rule of the clean-up stands on. Texts are
// UTF-8, places in them byte offsets that never fall inside a character.
#pragma once

#include <cstdint>
#include <string>
#include <string_view>
#include <vector>

namespace quillvox::cleanup {

// The classes have their Unicode meaning. 0 stands for "no character" and is in none of them.
bool is_space(char32_t character);
bool is_letter(char32_t character);
bool is_numeric(char32_t character);
bool is_alphanumeric(char32_t character);
bool is_uppercase(char32_t character);
bool is_lowercase(char32_t character);
constexpr bool is_digit(char32_t character) {
  return character >= '0' && character <= '9';
}
// Shows what follows in another order than it stands there.
constexpr bool turns_text(char32_t character) {
  return (character >= 0x202A && character <= 0x202E) ||
         (character >= 0x2066 && character <= 0x2069);
}
constexpr bool is_apostrophe(char32_t character) {
  return character == '\'' || character == U'’';
}

// The character at the place, which moves behind it; the one before it, which moves in front of it.
char32_t next_character(std::string_view text, std::size_t& place);
char32_t previous_character(std::string_view text, std::size_t& place);
char32_t first_character(std::string_view text);  // 0 for an empty text
char32_t last_character(std::string_view text);

// Both are places in the text where a character begins or the text ends, in this order.
bool is_range_of(std::string_view text, std::size_t start, std::size_t end);

template <class Test>
bool all_characters(std::string_view text, Test&& test) {
  for (std::size_t place = 0; place < text.size();) {
    if (!test(next_character(text, place))) return false;
  }
  return true;
}
inline bool letters_only(std::string_view text) {  // true for an empty text
  return all_characters(text, is_letter);
}
std::size_t count_characters(std::string_view text);
bool digits_only(std::string_view text);  // false for an empty text

std::string lower_case(std::string_view text);
// Raises the first letter, but leaves "iPhone" and the like: its word must be all lower case.
std::string capitalized(std::string_view text);
// Raises the first letter of any word.
std::string with_upper_first(std::string_view text);

std::string replace_all(std::string_view text, std::string_view what, std::string_view with);

// Without the white space, or the given characters, at the ends.
std::string_view trim_start(std::string_view text);
std::string_view trim_end(std::string_view text);
std::string_view trim(std::string_view text);
std::string_view trim_start(std::string_view text, std::u32string_view characters);
std::string_view trim_end(std::string_view text, std::u32string_view characters);

constexpr std::string_view kMarks = ",.!?:;";      // what a word may have behind it
constexpr std::string_view kSentenceEnds = ".!?";  // what a sentence ends with
inline std::string_view without_marks(std::string_view word) {
  return word.substr(0, word.find_last_not_of(kMarks) + 1);
}
inline bool ends_with_any(std::string_view text, std::string_view ascii) {
  return !text.empty() && ascii.find(text.back()) != ascii.npos;
}
inline bool contains_any(std::string_view text, std::string_view ascii) {
  return text.find_first_of(ascii) != text.npos;
}
// The text, white space behind it aside, ends a sentence.
inline bool ends_sentence(std::string_view text) {
  return ends_with_any(trim_end(text), kSentenceEnds);
}

// A word between white space.
struct WordToken {
  std::string lower;     // in lower case and without the marks behind it; can be empty
  std::string_view raw;  // as written; a part of the text
  std::size_t start = 0, end = 0;
};
using WordTokens = std::vector<WordToken>;
WordTokens tokenize_words(std::string_view text);
std::vector<std::string_view> split_words(std::string_view text);
std::string_view last_word(std::string_view text);  // empty if there is none

// A run of letters and digits; whatever else stands between belongs to none.
struct NumberToken {
  std::string text;  // in lower case
  std::size_t start = 0, end = 0;
};
using NumberTokens = std::vector<NumberToken>;
NumberTokens tokenize_number_words(std::string_view text);

// Lists of words are arrays of string_view; name them constexpr where they are long.
template <std::size_t N>
constexpr bool is_one_of(std::string_view word, const std::string_view (&words)[N]) {
  for (std::string_view each : words) {
    if (each == word) return true;
  }
  return false;
}
template <std::size_t N>
bool any_token_in(const WordTokens& tokens, const std::string_view (&words)[N]) {
  for (const WordToken& token : tokens) {
    if (is_one_of(token.lower, words)) return true;
  }
  return false;
}

// Which quotations are open behind a text.
struct QuoteDepth {
  std::uint32_t guillemets = 0, double_quotes = 0, single_quotes = 0;
  bool straight_double = false, straight_single = false;

  // Reads on. An apostrophe between two letters is no quotation mark.
  void scan(std::string_view text);
  bool is_outside() const { return *this == QuoteDepth(); }
  bool operator==(const QuoteDepth&) const = default;
};

// The text holds code, a path, an address or a quotation, which the rules would spoil.
bool contains_protected_markup(std::string_view text);

// Changes to one text, collected while it's read and made together. Of two that overlap, the one
// that begins further behind is made.
class Edits {
 public:
  void replace(std::size_t start, std::size_t end, std::string text) {
    edits_.push_back({start, end, std::move(text)});
  }
  void insert(std::size_t place, std::string text) { replace(place, place, std::move(text)); }
  bool empty() const { return edits_.empty(); }
  void apply(std::string& text);

 private:
  struct Edit {
    std::size_t start, end;
    std::string text;
  };
  std::vector<Edit> edits_;
};

}  // namespace quillvox::cleanup
