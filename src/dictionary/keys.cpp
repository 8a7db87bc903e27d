/*
 * Composes UTF-8 text with ICU: an "e" and a combining acute accent, three bytes, become one
 * letter of two bytes.
 */
#include "dictionary/keys.h"

#include <unicode/bytestream.h>
#include <unicode/normalizer2.h>

namespace quillvox::dictionary {

std::string to_nfc(std::string_view text) {
  UErrorCode error = U_ZERO_ERROR;
  std::string composed;
  icu::StringByteSink<std::string> sink(&composed);
  const icu::Normalizer2* form = icu::Normalizer2::getNFCInstance(error);
  if (form) form->normalizeUTF8(0, {text.data(), int(text.size())}, sink, nullptr, error);
  // After an error the text comes back as it was, perhaps not composed.
  return U_SUCCESS(error) ? composed : std::string(text);
}

}  // namespace quillvox::dictionary
