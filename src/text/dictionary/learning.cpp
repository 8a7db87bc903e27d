/*
 * Turns a correction that comes back in a second dictation into an alias of the word it was
 * corrected to, and can take that alias back. learn_correction_pair screens the pair against the
 * setting, the stored rules and what was declined; a new pair leaves only a digest and its
 * dictation in the pending table, and one that is pending from another dictation goes on to
 * learn_word_alias. The LearnedAlias this returns carries the revision that undo_learned_alias
 * compares later, so a rule changed in between stays as it is.
 */
#include "text/dictionary/learning.h"

#include <algorithm>

#include "text/dictionary/aliases.h"
#include "text/dictionary/keys.h"
#include "text/dictionary/rules.h"

namespace quillvox::dictionary {
namespace {

using base::Sqlite;

// The first bounds the aliases of one word, wherever they came from; the second bounds the rows of
// the pending table.
constexpr std::size_t kMostAliases = 16, kMostPending = 200;

// Runs before each lookup of a pair too, so a correction repeated after 31 days counts as a first
// one.
void forget_expired(Sqlite& db) {
  db.run("DELETE FROM dictionary_learning_pending WHERE observed_at < unixepoch() - 30 * 86400");
}

std::expected<std::optional<LearnedAlias>, DictionaryConflict> learn_word_alias(
    Sqlite& db, const CorrectionPair& pair) {
  auto known = find_hint(db, pair.replacement);
  const bool created = !known;
  if (created) {
    auto added = upsert_rule(db, {.rule = Hint{pair.replacement}});
    if (!added) return std::unexpected(added.error());
    db.run("INSERT INTO dictionary_learned_word (word_id) VALUES (?)", added->id);
    known = std::move(*added);
  }
  WordAliases aliases = known->aliases;
  const std::string key = alias_key(pair.source);
  // Keys are compared, not spellings: "ёлка" isn't added beside "елка". A word with 16 aliases
  // gets no 17th.
  if (aliases.size() >= kMostAliases || std::ranges::count(aliases, key, [](const WordAlias& each) {
                                          return alias_key(each.source);
                                        }) > 0) {
    return std::nullopt;
  }
  // undo_learned_alias looks for exactly this value at the back of the list, so it has to be
  // appended, and in this form.
  aliases.push_back({pair.source, true, ""});
  auto saved = save_rule(db, {.id = known->id,
                              .rule = known->rule,
                              .enabled = known->enabled,
                              .expected_revision = known->revision.value,
                              .aliases = aliases});
  if (!saved) return std::unexpected(saved.error());
  return LearnedAlias{pair.source, std::get<Hint>(saved->rule).text, saved->id,
                      saved->revision.value, created};
}

}  // namespace

void migrate_learning_tables(Sqlite& db) {
  // Collected first, so that no row changes while the query still walks the table.
  std::vector<std::pair<std::int64_t, base::Sha256Digest>> older;
  auto row =
      db.prepare("SELECT id, pair_digest FROM dictionary_learning_pending WHERE observed_at = 0");
  while (row.step()) older.emplace_back(row.integer(0), row.digest(1));
  for (const auto& [id, pair] : older) {
    db.run(
        "UPDATE dictionary_learning_pending SET pair_digest = ?, observed_at = unixepoch() "
        "WHERE id = ?",
        bind_to_profile(read_profile_id(db), pair), id);
  }
  // Has to come last: a row with observed_at = 0 counts as noted in 1970 and would be deleted
  // before it got its new digest and time.
  forget_expired(db);
}

bool reads_word_learning(Sqlite& db) {
  auto row = db.prepare("SELECT enabled FROM dictionary_learning_settings WHERE id = 1");
  // Without a settings row, learning is off.
  return row.step() && row.integer(0) != 0;
}

void set_word_learning(Sqlite& db, bool enabled) {
  db.run("UPDATE dictionary_learning_settings SET enabled = ? WHERE id = 1", enabled);
  if (!enabled) db.run("DELETE FROM dictionary_learning_pending");
}

std::expected<std::optional<LearnedAlias>, DictionaryConflict> learn_correction_pair(
    Sqlite& db, const base::Uuid& dictation, const CorrectionPair& pair) {
  const std::string source = to_nfc(pair.source), word = to_nfc(pair.replacement);
  // Composed forms are compared, so a pair that differs only in how its accents are encoded is no
  // correction.
  if (source == word || !reads_word_learning(db)) return std::nullopt;
  forget_expired(db);
  const auto digest = correction_pair_digest(read_profile_id(db), pair.source, word);
  const auto forget = [&] {
    db.run("DELETE FROM dictionary_learning_pending WHERE pair_digest = ?", digest);
  };

  // Nothing is learned when the source is already an alias of some word, the pair was declined, a
  // replacement rule has this source, or the word is a hint that is switched off. An earlier note
  // of the pair goes as well.
  auto taken = db.prepare(
                     "SELECT EXISTS(SELECT 1 FROM dictionary_word_alias WHERE source_key = ?1) "
                     "OR EXISTS(SELECT 1 FROM dictionary_declined_alias WHERE pair_digest = ?2) "
                     "OR EXISTS(SELECT 1 FROM dictionary_rule WHERE kind = 'replace' "
                     "AND source_nfc IN (?3, ?4)) "
                     "OR EXISTS(SELECT 1 FROM dictionary_rule WHERE kind = 'hint' "
                     "AND source_nfc = ?5 AND enabled = 0)")
                   .bind(alias_key(source), digest, source, normalize_rule_source(source), word);
  taken.step();
  if (taken.integer(0)) {
    forget();
    return std::nullopt;
  }

  auto before =
      db.prepare("SELECT first_job FROM dictionary_learning_pending WHERE pair_digest = ?")
          .bind(digest);
  if (before.step()) {
    // Repeating a correction within one dictation proves nothing new; the row stays and waits for
    // another dictation.
    if (before.uuid(0) == dictation) return std::nullopt;
    // Ends the read before forget() deletes the row it stands on.
    before.reset();
    forget();
    return learn_word_alias(db, pair);
  }
  db.run(
      "INSERT INTO dictionary_learning_pending (pair_digest, first_job, observed_at) "
      "VALUES (?, ?, unixepoch())",
      digest, dictation);
  // SQLite takes OFFSET only after a LIMIT, and -1 means no limit. With 201 rows, the 200 highest
  // ids are skipped and the lowest is deleted.
  db.run(
      "DELETE FROM dictionary_learning_pending WHERE id IN "
      "(SELECT id FROM dictionary_learning_pending ORDER BY id DESC LIMIT -1 OFFSET ?)",
      kMostPending);
  return std::nullopt;
}

std::expected<bool, DictionaryConflict> undo_learned_alias(Sqlite& db,
                                                           const LearnedAlias& learned) {
  auto known = find_hint(db, learned.word);
  if (!known || known->id != learned.id || known->revision.value != learned.revision ||
      !known->enabled || known->aliases.empty() ||
      known->aliases.back() != WordAlias{learned.source, true, ""}) {
    return false;
  }
  // A word that learning created goes altogether, but only while this alias is its only one. Any
  // other word loses just the alias.
  if (learned.created) {
    if (!known->learned || known->aliases.size() != 1) return false;
    const auto removed = remove_rule(db, learned.id, learned.revision);
    return removed ? std::expected<bool, DictionaryConflict>(true)
                   : std::unexpected(removed.error());
  }
  known->aliases.pop_back();
  const auto saved = save_rule(db, {.id = known->id,
                                    .rule = known->rule,
                                    .enabled = true,
                                    .expected_revision = learned.revision,
                                    .aliases = known->aliases});
  return saved ? std::expected<bool, DictionaryConflict>(true) : std::unexpected(saved.error());
}

}  // namespace quillvox::dictionary
