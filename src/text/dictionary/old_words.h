// The words that the user taught older versions of the program, which kept them in the settings
// file. The dictionary takes them over once.
//
// Settings that can't be understood may still hold such words. A copy of that file is kept, as
// "settings_store.dictionary-recovery.json", before anything repairs it. Somebody can mend
// "custom_words" there: each start looks again, and until then the page with the words says so.
#pragma once

#include <expected>
#include <filesystem>
#include <optional>
#include <string>
#include <vector>

#include "base/bytes.h"
#include "store/profile/access_store.h"

namespace quillvox::dictionary {

using Words = std::vector<std::string>;

// The words in a settings document; nothing when it has no list of them. The error says why the
// document can't be understood.
std::expected<std::optional<Words>, std::string> read_old_words(base::ByteView document);

// Each start calls it before the settings are opened, since that may repair them. Answers the copy
// that somebody has to mend; empty: there is none.
std::filesystem::path take_over_old_words(profile::AccessStore& store,
                                          const std::filesystem::path& data_folder);

}  // namespace quillvox::dictionary
