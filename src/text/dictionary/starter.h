// The replacements that every dictionary begins with: brands and abbreviations as they are said.
#pragma once

#include <expected>

#include "base/sqlite.h"
#include "text/dictionary/rule.h"

namespace quillvox::dictionary {

// Adds them once, each unless the user has a rule for the same words. Each start calls it, in a
// transaction of its own.
std::expected<void, DictionaryConflict> apply_starter_dictionary(base::Sqlite& db);

}  // namespace quillvox::dictionary
