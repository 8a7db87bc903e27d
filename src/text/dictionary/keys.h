// The forms by which the dictionary compares texts.
#pragma once

#include <string>
#include <string_view>

#include "base/digest.h"
#include "base/uuid.h"

namespace quillvox::dictionary {

// Unicode's composed form: what looks the same has the same bytes.
std::string to_nfc(std::string_view text);

// Phrases are the same whatever their case, spaces and final marks. Empty for marks alone.
std::string normalize_rule_source(std::string_view text);

// The same for what a word is heard as; "ё" and "е" are one letter there.
std::string alias_key(std::string_view text);

// What the profile remembers of a pair that the user corrected or turned down, in place of its
// texts.
base::Sha256Digest bind_to_profile(const base::Uuid& profile, const base::Sha256Digest& pair);
base::Sha256Digest correction_pair_digest(const base::Uuid& profile, std::string_view source,
                                          std::string_view word);

}  // namespace quillvox::dictionary
