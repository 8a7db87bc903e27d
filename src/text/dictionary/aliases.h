// What the user's words are heard as. Like `rules`, in a transaction of the caller's.
#pragma once

#include "base/sqlite.h"
#include "text/dictionary/rule.h"

namespace quillvox::dictionary {

bool validate_word_aliases(const WordAliases& aliases);

// To which the digests of its pairs belong.
base::Uuid read_profile_id(base::Sqlite& db);

WordAliases read_aliases(base::Sqlite& db, const base::Uuid& word);

// The word comes with the aliases that it had. An unconfirmed one that goes was turned down, and
// isn't learned again.
void replace_word_aliases(base::Sqlite& db, const DictionaryEntry& word, const WordAliases& now);

}  // namespace quillvox::dictionary
