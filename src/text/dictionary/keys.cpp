/*
 * Brings texts to one form, so that different writings of the same words compare equal, and makes
 * digests that stand for a correction within one profile.
 */
#include "text/dictionary/keys.h"

#include <unicode/bytestream.h>
#include <unicode/normalizer2.h>

#include "base/sqlite.h"
#include "text/cleanup/text.h"

namespace quillvox::dictionary {

// If ICU fails, the text comes back unchanged.
std::string to_nfc(std::string_view text) {
  UErrorCode error = U_ZERO_ERROR;
  std::string composed;
  icu::StringByteSink<std::string> sink(&composed);
  const icu::Normalizer2* form = icu::Normalizer2::getNFCInstance(error);
  if (form) form->normalizeUTF8(0, {text.data(), int(text.size())}, sink, nullptr, error);
  return U_SUCCESS(error) ? composed : std::string(text);
}

// " Git  Hub!" becomes "git hub".
std::string normalize_rule_source(std::string_view text) {
  std::string joined;
  for (const std::string_view word :
       cleanup::split_words(cleanup::trim_end(cleanup::trim(text), U".!?…"))) {
    if (!joined.empty()) joined += ' ';
    joined += word;
  }
  return to_nfc(cleanup::lower_case(joined));
}

std::string alias_key(std::string_view text) {
  // Relies on the NFC form: "е" with a separate diaeresis has become the single character "ё" by
  // now.
  return cleanup::replace_all(normalize_rule_source(text), "ё", "е");
}

base::Sha256Digest bind_to_profile(const base::Uuid& profile, const base::Sha256Digest& pair) {
  base::Sha256 digest;
  digest.update(base::as_bytes("dictionary-learning-v2"));
  digest.update(profile.bytes);
  digest.update(pair);
  return digest.finish();
}

base::Sha256Digest correction_pair_digest(const base::Uuid& profile, std::string_view source,
                                          std::string_view word) {
  base::Sha256 pair;
  pair.update(base::as_bytes("dictionary-learning-v1"));
  for (const std::string& text : {alias_key(source), to_nfc(word)}) {
    // The length marks where each text ends; without it, "ab" with "c" and "a" with "bc" would
    // give the same digest.
    pair.update(base::counter_blob(text.size()));
    pair.update(base::as_bytes(text));
  }
  return bind_to_profile(profile, pair.finish());
}

}  // namespace quillvox::dictionary
