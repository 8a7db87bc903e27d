/*
 * Brings texts into one form for comparing, and counts words, by the rules of Unicode.
 */
#include "dictation/history/text_form.h"

#include <unicode/locid.h>
#include <unicode/normalizer2.h>
#include <unicode/uchar.h>
#include <unicode/unistr.h>
#include <unicode/utf8.h>

namespace quillvox::history {

std::string search_form(std::string_view text) {
  icu::UnicodeString form = icu::UnicodeString::fromUTF8({text.data(), int(text.size())});
  // The root locale makes the result the same for every user's language; Turkish rules would turn
  // "I" into a dotless letter.
  form.toLower(icu::Locale::getRoot());
  // Which sigma a capital one becomes depends on where its word ends, and that isn't typed yet.
  form.findAndReplace(icu::UnicodeString(UChar32(0x3C2)), icu::UnicodeString(UChar32(0x3C3)));
  UErrorCode error = U_ZERO_ERROR;
  const icu::Normalizer2* decomposed = icu::Normalizer2::getNFDInstance(error);
  // Without the normalizer, the text stays in lower case only.
  if (U_SUCCESS(error)) form = decomposed->normalize(form, error);
  std::string bytes;
  form.toUTF8String(bytes);
  return bytes;
}

std::uint32_t count_words(std::string_view text) {
  std::uint32_t words = 0;
  bool in_word = false;
  for (std::size_t place = 0; place < text.size();) {
    UChar32 character;
    // Moves `place` on by a whole character. In "it's 5 - ok" there are three words, as the hyphen
    // has no letter or digit.
    U8_NEXT(text.data(), place, text.size(), character);
    if (u_isUWhiteSpace(character)) {
      in_word = false;
    } else if (!in_word &&
               (u_isUAlphabetic(character) || (U_MASK(u_charType(character)) & U_GC_N_MASK) != 0)) {
      in_word = true;
      ++words;
    }
  }
  return words;
}

}  // namespace quillvox::history
