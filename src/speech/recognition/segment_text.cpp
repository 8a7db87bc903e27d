/*
 * Joins pieces of recognised text by looking at the characters where they meet. Each piece is
 * trimmed and tested for words; then the end of the text so far and the start of the piece decide
 * whether a full stop goes and whether a space or a new paragraph comes between. Characters are
 * decoded from UTF-8 one at a time, from either end.
 */
#include "speech/recognition/segment_text.h"

#include <unicode/uchar.h>
#include <unicode/uscript.h>
#include <unicode/utf8.h>

#include <algorithm>

#include "base/pattern.h"

namespace quillvox::recognition {
namespace {

// A character at one end of a text, and the rest. -1 for none, or for bytes that are none.
struct Split {
  UChar32 character = -1;
  std::string_view rest = {};
};
// An empty text or malformed bytes give a negative character, which has none of the properties
// asked for below, so loops over splits end there.
Split split_first(std::string_view text) {
  Split split;
  std::int32_t place = 0;
  const auto length = static_cast<std::int32_t>(text.size());
  if (length > 0) U8_NEXT(text.data(), place, length, split.character);
  split.rest = text.substr(place);
  return split;
}
Split split_last(std::string_view text) {
  Split split;
  const auto* bytes = reinterpret_cast<const std::uint8_t*>(text.data());
  auto place = static_cast<std::int32_t>(text.size());
  if (place > 0) U8_PREV(bytes, 0, place, split.character);
  split.rest = text.substr(0, place);
  return split;
}

// One such character on either side of a joint is enough to leave out the space. Hangul isn't
// listed, so Korean pieces are joined with one.
bool stands_without_spaces(UChar32 character) {
  if (character < 0) return false;
  if ((character >= 0x3000 && character <= 0x303F) || (character >= 0xFF00 && character <= 0xFFEF))
    return true;  // CJK punctuation and full-width forms
  UErrorCode error = U_ZERO_ERROR;
  switch (uscript_getScript(character, &error)) {
    case USCRIPT_HAN:
    case USCRIPT_HIRAGANA:
    case USCRIPT_KATAKANA:
    case USCRIPT_BOPOMOFO:
    case USCRIPT_THAI:
    case USCRIPT_LAO:
    case USCRIPT_KHMER:
    case USCRIPT_MYANMAR:
      return true;
    default:
      return false;
  }
}

// Recognisers also write what nobody said: "[Music]", "(Bell)", "*thud*", "♪", or a mere full stop.
bool has_words(std::string_view text) {
  // The whole text must consist of sounds and of characters that are neither letters nor digits.
  // "[Music] ok" stops matching at the "o" and so has words, as has "[Music" without its closing
  // bracket. The possessive repeat never retries what it has taken, which keeps long texts cheap.
  static const base::Pattern sounds(
      R"((?:[\[【][^\]】]*[\]】]|[(（][^)）]*[)）]|\*[^*]*\*|[^\p{L}\p{N}])*+)");
  return !sounds.matches(text);
}

// That of "3 p.m." stays.
void drop_full_stop(std::string& text) {
  // Without a space the search gives npos, and adding 1 wraps to 0, so the whole text is the last
  // word. "morning." loses its stop; "p.m." and "wait..." have more than one and keep them.
  const std::string_view last_word = std::string_view(text).substr(text.find_last_of(' ') + 1);
  if (last_word.ends_with('.') && std::ranges::count(last_word, '.') == 1) text.pop_back();
}

bool ends_sentence(std::string_view text) {
  // Closing quotation marks are skipped first, so a text that ends in a full stop and a quote
  // still ends a sentence. An empty text doesn't.
  Split last = split_last(text);
  while (u_hasBinaryProperty(last.character, UCHAR_QUOTATION_MARK)) last = split_last(last.rest);
  return u_hasBinaryProperty(last.character, UCHAR_S_TERM);
}

}  // namespace

std::string_view trim_white_space(std::string_view text) {
  for (Split split = split_first(text); u_isUWhiteSpace(split.character); split = split_first(text))
    text = split.rest;
  for (Split split = split_last(text); u_isUWhiteSpace(split.character); split = split_last(text))
    text = split.rest;
  return text;
}

// The piece must not be a view into the text itself, which may be reallocated while it grows.
void join_text(std::string& text, std::string_view next) {
  next = trim_white_space(next);
  if (!has_words(next)) return;
  // A small letter means that the sentence goes on: "We met." and "and talked." give "We met and
  // talked." This must happen before the space is added, as the stop is looked for at the very
  // end.
  if (u_islower(split_first(next).character)) drop_full_stop(text);
  if (!text.empty() && !stands_without_spaces(split_last(text).character) &&
      !stands_without_spaces(split_first(next).character)) {
    text += ' ';
  }
  text += next;
}

void join_paragraphs(std::string& text, std::string_view next) {
  next = trim_white_space(next);
  // A wordless piece also takes the other branch, where it is ignored, so it never leaves an empty
  // paragraph behind.
  if (ends_sentence(text) && !u_islower(split_first(next).character) && has_words(next)) {
    text += "\n\n";
    text += next;
  } else {
    join_text(text, next);
  }
}

}  // namespace quillvox::recognition
