// The rules in the profile database. All functions run in a transaction of the caller's, which has
// to be rolled back when one answers an error.
#pragma once

#include <expected>

#include "base/sqlite.h"
#include "text/dictionary/matching.h"
#include "text/dictionary/rule.h"

namespace quillvox::dictionary {

struct RuleChange {
  std::optional<base::Uuid> id;  // none: a new rule
  DictionaryRule rule;
  bool enabled = true;
  std::optional<std::uint64_t> expected_revision;  // of an existing one
  std::optional<WordAliases> aliases;              // none: they stay as they are
};

// Without the aliases. A new rule that is there already is answered as it stands.
std::expected<DictionaryEntry, DictionaryConflict> upsert_rule(base::Sqlite& db,
                                                               const RuleChange& change);
std::expected<DictionaryEntry, DictionaryConflict> save_rule(base::Sqlite& db,
                                                             const RuleChange& change);
std::expected<void, DictionaryConflict> remove_rule(base::Sqlite& db, const base::Uuid& id,
                                                    std::uint64_t expected_revision);

// The one that stands for the same words, whatever it says of them.
std::optional<DictionaryEntry> find_rule(base::Sqlite& db, const DictionaryRule& rule);
// The word, with its aliases.
std::optional<DictionaryEntry> find_hint(base::Sqlite& db, std::string_view word);

// In the order of their identifiers.
DictionaryPage read_dictionary_rules_page(base::Sqlite& db, const std::optional<base::Uuid>& cursor,
                                          std::uint32_t limit);
std::vector<DictionaryEntry> read_all_dictionary_entries(base::Sqlite& db);

// Grows with every change of a rule.
std::int64_t read_vocabulary_revision(base::Sqlite& db);
EnabledRules read_enabled_rules(base::Sqlite& db);

}  // namespace quillvox::dictionary
