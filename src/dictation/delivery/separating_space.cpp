/*
 * Decides by two characters, the one before the caret and the first of the text, whether a space
 * must part them. An absent previous character means that nothing is known to stand there, and
 * then leading line breaks are removed instead. ICU decodes the UTF-8 on both sides.
 */
#include "dictation/delivery/separating_space.h"

#include <unicode/uchar.h>
#include <unicode/utf8.h>

#include <algorithm>
#include <string_view>

namespace quillvox::delivery {
namespace {

bool is_alphanumeric(char32_t character) {
  auto point = static_cast<UChar32>(character);
  // The mask covers all number categories, so "½" counts as well as "5".
  return u_hasBinaryProperty(point, UCHAR_ALPHABETIC) || (U_MASK(u_charType(point)) & U_GC_N_MASK);
}

}  // namespace

std::optional<char32_t> last_character(std::string_view text) {
  auto end = static_cast<int32_t>(text.size());
  UChar32 character = U_SENTINEL;
  if (end > 0) U8_PREV(reinterpret_cast<const std::uint8_t*>(text.data()), 0, end, character);
  // Negative for an empty text and for one that ends in malformed UTF-8.
  if (character < 0) return {};
  return static_cast<char32_t>(character);
}

void insert_separating_space(base::SecretBytes& text, std::optional<char32_t> previous) {
  static constexpr std::u32string_view kEndings = U"!%),.:;?]}—”…»";
  static constexpr std::u32string_view kBeginnings = U"([{\"«—“";
  if (text.empty()) return;
  if (!previous) {  // a line break that was said first parts the text from nothing
    const auto words = std::ranges::find_if(text, [](auto byte) { return byte != '\n'; });
    // "\nHello" becomes "Hello", but a text of line breaks alone keeps them.
    if (words != text.end()) text.erase(text.begin(), words);
    return;
  }
  int32_t next = 0;
  UChar32 first;
  U8_NEXT(text.data(), next, static_cast<int32_t>(text.size()), first);
  // A malformed beginning leaves the text as it is.
  if (first < 0) return;
  auto wants_space = [](char32_t character, std::u32string_view others) {
    return is_alphanumeric(character) || others.find(character) != others.npos;
  };
  if (wants_space(*previous, kEndings) && wants_space(static_cast<char32_t>(first), kBeginnings)) {
    text.insert(text.begin(), ' ');
  }
}

}  // namespace quillvox::delivery
