// Words that the program learns when the user corrects them in two dictations. Like `rules`, in a
// transaction of the caller's.
#pragma once

#include <expected>
#include <optional>

#include "base/sqlite.h"
#include "text/dictionary/correction_pair.h"
#include "text/dictionary/rule.h"

namespace quillvox::dictionary {

// What was learned, so that it can be undone while nobody has changed it.
struct LearnedAlias {
  std::string source, word;
  base::Uuid id;
  std::uint64_t revision = 0;
  bool created = false;  // the word was new
};

// Each start calls it: older versions noted corrections in another form, and none is kept long.
void migrate_learning_tables(base::Sqlite& db);

bool reads_word_learning(base::Sqlite& db);
void set_word_learning(base::Sqlite& db, bool enabled);  // switching it off forgets what was noted

// Nothing: the pair was noted, or isn't to be learned.
std::expected<std::optional<LearnedAlias>, DictionaryConflict> learn_correction_pair(
    base::Sqlite& db, const base::Uuid& dictation, const CorrectionPair& pair);
// False: there is nothing to undo any more.
std::expected<bool, DictionaryConflict> undo_learned_alias(base::Sqlite& db,
                                                           const LearnedAlias& learned);

}  // namespace quillvox::dictionary
