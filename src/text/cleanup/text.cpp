/*
 * Walks UTF-8 text character by character with ICU and builds trimming, word splitting, tokens and
 * quotation tracking on that walk. Forward and backward loops share one pattern: a second offset
 * lags behind the reading place, so that on a break it still stands before the character that
 * ended the run. Trimmed texts, words and the raw part of tokens are views into the caller's text,
 * which must outlive them and stay unchanged. Rules that change a text collect their edits first
 * and apply them together, because the places they hold refer to the text as it was read.
 */
#include "text/cleanup/text.h"

#include <unicode/bytestream.h>
#include <unicode/casemap.h>
#include <unicode/uchar.h>
#include <unicode/utf8.h>

#include <algorithm>
#include <utility>

namespace quillvox::cleanup {
namespace {

// ICU counts bytes in 32 signed bits, so a text has to be shorter than 2 GiB.
std::int32_t length_of(std::string_view text) {
  return static_cast<std::int32_t>(text.size());
}

// The word's own first letter may be raised: "hello", "don't" and "из-за", but not "iPhone".
bool is_plain_lowercase_word(std::string_view word) {
  // The first character is tested on its own because the second test alone would accept an empty
  // word or a lone "-".
  return is_lowercase(first_character(word)) && all_characters(word, [](char32_t character) {
           return is_lowercase(character) || is_apostrophe(character) || character == '-';
         });
}

// Empty if the text begins with white space, which is why split_words trims before it calls this.
std::string_view first_word(std::string_view text) {
  std::size_t end = 0;
  for (std::size_t place = 0; place < text.size(); end = place) {
    if (is_space(next_character(text, place))) break;
  }
  return text.substr(0, end);
}

}  // namespace

bool is_space(char32_t character) {
  // The range from '\t' to '\r' takes in the line breaks too, so a new line parts words as a blank
  // does.
  if (character < 0x80) return character == ' ' || (character >= '\t' && character <= '\r');
  return u_isUWhiteSpace(static_cast<UChar32>(character));
}
bool is_letter(char32_t character) {
  // Setting bit 0x20 maps 'A' to 'a'. The neighbours stay outside the range: '@' becomes '`', and
  // '[' becomes '{'.
  if (character < 0x80) return (character | 0x20) >= 'a' && (character | 0x20) <= 'z';
  return u_isUAlphabetic(static_cast<UChar32>(character));
}
bool is_numeric(char32_t character) {
  if (character < 0x80) return is_digit(character);
  // The mask covers more than decimal digits: "½" and "Ⅳ" are numeric as well, unlike for
  // is_digit.
  return U_MASK(u_charType(static_cast<UChar32>(character))) & U_GC_N_MASK;
}
bool is_alphanumeric(char32_t character) {
  return is_letter(character) || is_numeric(character);
}
bool is_uppercase(char32_t character) {
  return u_isUUppercase(static_cast<UChar32>(character));
}
bool is_lowercase(char32_t character) {
  return u_isULowercase(static_cast<UChar32>(character));
}

// The place must lie before the end, as the macro reads a byte without asking. Malformed bytes
// come out as U+FFFD and the place still moves on, so loops over broken text end.
char32_t next_character(std::string_view text, std::size_t& place) {
  auto next = static_cast<std::int32_t>(place);
  UChar32 character;
  U8_NEXT_OR_FFFD(reinterpret_cast<const std::uint8_t*>(text.data()), next, length_of(text),
                  character);
  place = static_cast<std::size_t>(next);
  return static_cast<char32_t>(character);
}
// The place must be greater than 0; the character read is the one that ends there.
char32_t previous_character(std::string_view text, std::size_t& place) {
  auto previous = static_cast<std::int32_t>(place);
  UChar32 character;
  U8_PREV_OR_FFFD(reinterpret_cast<const std::uint8_t*>(text.data()), 0, previous, character);
  place = static_cast<std::size_t>(previous);
  return static_cast<char32_t>(character);
}
char32_t first_character(std::string_view text) {
  std::size_t place = 0;
  return text.empty() ? 0 : next_character(text, place);
}
char32_t last_character(std::string_view text) {
  std::size_t place = text.size();
  return text.empty() ? 0 : previous_character(text, place);
}

bool is_range_of(std::string_view text, std::size_t start, std::size_t end) {
  auto is_place = [&](std::size_t place) {
    return place == text.size() || !U8_IS_TRAIL(text[place]);
  };
  // The order of the tests matters: both places are known to lie within the text before is_place
  // reads a byte. In "дом", with two bytes a letter, 0, 2, 4 and 6 are places, and 3 is not.
  return start <= end && end <= text.size() && is_place(start) && is_place(end);
}

// A character has exactly one byte that isn't a trail byte, so the six bytes of "дом" count as 3.
std::size_t count_characters(std::string_view text) {
  return static_cast<std::size_t>(
      std::ranges::count_if(text, [](char each) { return !U8_IS_TRAIL(each); }));
}

bool digits_only(std::string_view text) {
  return !text.empty() && std::ranges::all_of(text, [](char each) { return is_digit(each); });
}

std::string lower_case(std::string_view text) {
  std::string result;
  icu::StringByteSink<std::string> sink(&result, length_of(text));
  UErrorCode error = U_ZERO_ERROR;
  // The empty locale is ICU's root, so "I" becomes "i" even on a Turkish system. The result can
  // differ in length from the source; places in one don't hold in the other.
  icu::CaseMap::utf8ToLower("", 0, {text.data(), length_of(text)}, sink, nullptr, error);
  return result;
}

std::string with_upper_first(std::string_view text) {
  std::size_t place = 0;
  if (text.empty() || !is_lowercase(next_character(text, place))) return std::string(text);
  std::string result;
  icu::StringByteSink<std::string> sink(&result, length_of(text));
  UErrorCode error = U_ZERO_ERROR;
  // After the test above, the place stands behind the first character, so just that one is mapped
  // and the rest is copied as it is.
  icu::CaseMap::utf8ToUpper("", 0, {text.data(), static_cast<std::int32_t>(place)}, sink, nullptr,
                            error);
  return result.append(text.substr(place));
}

std::string capitalized(std::string_view text) {
  // Marks are taken off for the test, so that "hello," still counts as a plain word.
  if (!is_plain_lowercase_word(without_marks(first_word(text)))) return std::string(text);
  return with_upper_first(text);
}

// Replacements aren't searched again: "aaa" with "aa" turned into "a" gives "aa". The searched
// text needs at least one byte, since the loop moves on by its size.
std::string replace_all(std::string_view text, std::string_view what, std::string_view with) {
  std::string result;
  for (std::size_t found; (found = text.find(what)) != text.npos;) {
    result.append(text.substr(0, found)).append(with);
    text.remove_prefix(found + what.size());
  }
  return result.append(text);
}

std::string_view trim_start(std::string_view text) {
  std::size_t start = 0;
  for (std::size_t place = 0; place < text.size(); start = place) {
    if (!is_space(next_character(text, place))) break;
  }
  return text.substr(start);
}
std::string_view trim_end(std::string_view text) {
  std::size_t end = text.size();
  for (std::size_t place = end; place > 0; end = place) {
    if (!is_space(previous_character(text, place))) break;
  }
  return text.substr(0, end);
}
std::string_view trim(std::string_view text) {
  return trim_start(trim_end(text));
}
std::string_view trim_start(std::string_view text, std::u32string_view characters) {
  std::size_t start = 0;
  for (std::size_t place = 0; place < text.size(); start = place) {
    if (characters.find(next_character(text, place)) == characters.npos) break;
  }
  return text.substr(start);
}
// White space stops it unless it's among the characters: "Plan :." without U":,." leaves "Plan "
// with its blank.
std::string_view trim_end(std::string_view text, std::u32string_view characters) {
  std::size_t end = text.size();
  for (std::size_t place = end; place > 0; end = place) {
    if (characters.find(previous_character(text, place)) == characters.npos) break;
  }
  return text.substr(0, end);
}

std::vector<std::string_view> split_words(std::string_view text) {
  std::vector<std::string_view> words;
  // Trimming before each round makes sure that the next word has at least one byte, so the text
  // shrinks and the loop ends.
  for (text = trim_start(text); !text.empty(); text = trim_start(text)) {
    words.push_back(first_word(text));
    text.remove_prefix(words.back().size());
  }
  return words;
}

std::string_view last_word(std::string_view text) {
  text = trim_end(text);
  std::size_t start = text.size();
  for (std::size_t place = start; place > 0; start = place) {
    if (is_space(previous_character(text, place))) break;
  }
  return text.substr(start);
}

WordTokens tokenize_words(std::string_view text) {
  WordTokens tokens;
  for (std::string_view word : split_words(text)) {
    // The word is a view into the same text, so the distance of the pointers is its byte offset.
    // In "Plan: first," the second token is "first" with raw "first,", from 6 to 12.
    auto start = static_cast<std::size_t>(word.data() - text.data());
    tokens.push_back({lower_case(without_marks(word)), word, start, start + word.size()});
  }
  return tokens;
}

// "7:30" gives "7" from 0 to 1 and "30" from 2 to 4. A run is closed by the first other character
// or by the end of the text.
NumberTokens tokenize_number_words(std::string_view text) {
  NumberTokens tokens;
  std::size_t start = 0;
  for (std::size_t place = 0; place < text.size();) {
    std::size_t end = place;
    bool inside = is_alphanumeric(next_character(text, place));
    if (inside && place < text.size()) continue;
    if (inside) end = place;
    // Two separators in a row leave an empty run between them, which is skipped.
    if (end > start) tokens.push_back({lower_case(text.substr(start, end - start)), start, end});
    start = place;
  }
  return tokens;
}

// Can be called piece by piece, as the depths stay in the object. The previous character doesn't,
// so a piece shouldn't begin inside a word such as "don't".
void QuoteDepth::scan(std::string_view text) {
  char32_t previous = 0;
  for (std::size_t place = 0; place < text.size();) {
    char32_t character = next_character(text, place);
    bool within_word = is_apostrophe(character) && is_letter(previous) &&
                       is_letter(first_character(text.substr(place)));
    previous = character;
    if (within_word) continue;
    // The counters stop at their limits instead of wrapping, so a stray closing mark leaves the
    // depth at 0.
    auto open = [](std::uint32_t& depth) { depth += depth != UINT32_MAX; };
    auto close = [](std::uint32_t& depth) { depth -= depth != 0; };
    switch (character) {
      case U'«':
        open(guillemets);
        break;
      case U'»':
        close(guillemets);
        break;
      case U'„':
        open(double_quotes);
        break;
      case U'“':  // opens in English, closes what „ opened in Russian
        double_quotes == 0 ? open(double_quotes) : close(double_quotes);
        break;
      case U'”':
        close(double_quotes);
        break;
      case U'‘':
        open(single_quotes);
        break;
      case U'’':
        close(single_quotes);
        break;
      case '"':
        // Straight marks look the same on both sides, so each one switches between open and
        // closed.
        straight_double = !straight_double;
        break;
      case '\'':
        straight_single = !straight_single;
        break;
    }
  }
}

bool contains_protected_markup(std::string_view text) {
  static constexpr std::u32string_view kMarkup = U"`{}#\\_@\"«»‘„“”";
  char32_t previous = 0;
  for (std::size_t place = 0; place < text.size();) {
    char32_t character = next_character(text, place);
    if (kMarkup.find(character) != kMarkup.npos) return true;
    // An apostrophe without a letter on both sides may be a quotation mark, so the text counts as
    // protected.
    if (is_apostrophe(character) &&
        !(is_letter(previous) && is_letter(first_character(text.substr(place))))) {
      return true;
    }
    previous = character;
  }
  if (text.find('/') == text.npos) return false;

  // "р/с" is an abbreviation and "номер 15/2" a house; any other slash belongs to a path.
  std::string last_word;
  for (std::string_view word : split_words(text)) {
    std::size_t slash = word.find('/');
    // The colon goes so that "р/с:" is still known as the abbreviation.
    std::string lower = lower_case(trim_end(word, U":"));
    if (slash != word.npos && lower != "р/с" && lower != "к/с") {
      std::string_view part = without_marks(word.substr(slash + 1));
      // "номер 15/2," passes, with "2" left as the part. "15/2/3" doesn't, because the part "2/3"
      // has a slash in it.
      bool is_house = last_word == "номер" && digits_only(word.substr(0, slash)) && !part.empty() &&
                      all_characters(part, is_alphanumeric);
      if (!is_house) return true;
    }
    last_word = lower_case(word);
  }
  return false;
}

// With edits at 2 to 5 and 4 to 6, the second is made, and the first is skipped since its end 5
// lies beyond 4. Edits that merely touch are both made. The sort is stable, so two insertions at
// one place end up in the order in which they were added.
void Edits::apply(std::string& text) {
  // From the last to the first, so that the places of the others stay right.
  std::ranges::stable_sort(edits_, {},
                           [](const Edit& edit) { return std::pair(edit.start, edit.end); });
  std::size_t free_until = text.size();
  for (auto edit = edits_.rbegin(); edit != edits_.rend(); ++edit) {
    if (edit->end > free_until) continue;
    text.replace(edit->start, edit->end - edit->start, edit->text);
    free_until = edit->start;
  }
  // The places are used up with the change; emptied, the object can collect edits for the new
  // text.
  edits_.clear();
}

}  // namespace quillvox::cleanup
