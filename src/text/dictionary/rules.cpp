/*
 * Stores the user's rules as rows of dictionary_rule and reads them back, with Row as the bridge
 * from a rule to its columns and key. The content of a rule is written through upsert, which
 * validates, compares revisions, looks for another rule with the same kind and key, and only then
 * inserts or updates. save_rule builds on it and adds the aliases of a hint. Entries are read
 * through select and entry, which depend on the same column order. The checks and the writes after
 * them are separate statements, so they hold together only within the caller's transaction.
 */
#include "text/dictionary/rules.h"

#include <algorithm>
#include <ranges>

#include "text/cleanup/text.h"
#include "text/dictionary/aliases.h"
#include "text/dictionary/keys.h"

namespace quillvox::dictionary {
namespace {

using base::Sqlite;
using enum DictionaryConflict;

// Both count bytes and bind phrases only. A Cyrillic letter takes two in UTF-8, so a source may
// have 2048 of them.
constexpr std::size_t kLongestPhrase = 4096;
constexpr std::size_t kLongestPhraseText = 65536;

// What others made may hold characters that nobody sees, and on which a program acts.
bool is_plain(std::string_view text) {
  // Tab, line feed and carriage return pass. The other characters below 0x20 and those from 0x7F
  // to 0x9F fail, as does whatever turns_text reports.
  return cleanup::all_characters(text, [](char32_t each) {
    const bool is_control = each < 0x20 || (each >= 0x7F && each < 0xA0);
    return !cleanup::turns_text(each) &&
           (!is_control || each == '\t' || each == '\n' || each == '\r');
  });
}

// How a rule lies in its table: phrases are replacements there, too, so that both never claim the
// same words.
struct Row {
  // Source and replacement are views into the rule, so the rule must outlive the Row. Only the key
  // is a string of its own.
  explicit Row(const DictionaryRule& rule) {
    if (const auto* hint = std::get_if<Hint>(&rule)) {
      kind = "hint";
      source = hint->text;
      key = to_nfc(source);
    } else if (const auto* replace = std::get_if<Replace>(&rule)) {
      source = replace->source;
      replacement = replace->replacement;
      key = to_nfc(source);
    } else {
      const auto& phrase = std::get<Phrase>(rule);
      source = phrase.source;
      replacement = phrase.replacement;
      is_phrase = true;
      // This key, which isn't made by to_nfc alone as for the other two, is also what
      // read_enabled_rules later files the phrase under.
      key = normalize_rule_source(source);
    }
  }

  bool is_valid() const {
    const auto has_text = [](std::string_view text) {
      return !cleanup::trim(text).empty() && is_plain(text);
    };
    const bool fits = !is_phrase || (source.size() <= kLongestPhrase &&
                                     replacement->size() <= kLongestPhraseText);
    // A replacement of blanks alone is refused, so a rule can't serve to delete words. The key is
    // checked too, in case normalisation leaves nothing of the source.
    return fits && has_text(source) && (!replacement || has_text(*replacement)) && !key.empty();
  }

  std::string_view kind = "replace";
  std::string_view source;
  std::optional<std::string_view> replacement;
  bool is_phrase = false;
  std::string key;
};

// entry reads these columns by number, so a change of their order must be made there as well.
// Learned is true either by the rule's own flag or by a row in dictionary_learned_word. The
// condition becomes part of the SQL, so it must be fixed text, with the values bound to its
// question marks.
base::Statement select(Sqlite& db, const std::string& condition) {
  return db.prepare(
      "SELECT id, kind, source, replacement, enabled, revision, "
      "learned OR EXISTS(SELECT 1 FROM dictionary_learned_word w WHERE w.word_id = r.id), "
      "is_phrase FROM dictionary_rule r " +
      condition);
}

// Leaves the aliases empty; entries fills them in for hints.
DictionaryEntry entry(const base::Statement& row) {
  DictionaryEntry entry{.id = row.uuid(0),
                        .revision = {row.counter(5)},
                        .enabled = row.integer(4) != 0,
                        .learned = row.integer(6) != 0};
  if (row.text(1) == "hint") {
    entry.rule = Hint{row.text(2)};
  } else if (row.integer(7)) {
    entry.rule = Phrase{row.text(2), row.text(3)};
  } else {
    entry.rule = Replace{row.text(2), row.text(3)};
  }
  return entry;
}

// The rows are read to the end before the first alias query, so the two statements don't
// interleave. Each hint costs one query more.
std::vector<DictionaryEntry> entries(Sqlite& db, base::Statement rows) {
  std::vector<DictionaryEntry> all;
  while (rows.step()) all.push_back(entry(rows));
  for (DictionaryEntry& each : all) {
    if (std::holds_alternative<Hint>(each.rule)) each.aliases = read_aliases(db, each.id);
  }
  return all;
}

template <class... Values>
std::optional<DictionaryEntry> find(Sqlite& db, const std::string& condition,
                                    const Values&... values) {
  auto row = select(db, condition).bind(values...);
  return row.step() ? std::optional(entry(row)) : std::nullopt;
}

std::optional<DictionaryEntry> find(Sqlite& db, const Row& row) {
  return find(db, "WHERE kind = ? AND source_nfc = ?", row.kind, row.key);
}

// is_new tells save_rule that the row was inserted just now: there are no aliases to read yet, and
// none that adding could overwrite.
struct Upserted {
  DictionaryEntry entry;
  bool is_new = false;
};

// Without an identifier this inserts at revision 1, or answers an identical rule that is there.
// With one it updates and raises the revision, provided the caller knew the current one: of two
// callers who both saw revision 3, the first makes it 4 and the second gets StaleRevision.
std::expected<Upserted, DictionaryConflict> upsert(Sqlite& db, const RuleChange& change) {
  const Row row(change.rule);
  if (!row.is_valid() || change.id.has_value() != change.expected_revision.has_value()) {
    return std::unexpected(InvalidRequest);
  }
  std::optional<DictionaryEntry> before;
  if (change.id) {
    before = find(db, "WHERE id = ?", *change.id);
    if (!before) return std::unexpected(NotFound);
    if (before->revision.value != *change.expected_revision) return std::unexpected(StaleRevision);
  }
  const auto is_same = [&](const DictionaryEntry& other) {
    // New rules may differ from the one that is there in the way the source is written.
    const Row its(other.rule);
    return other.enabled == change.enabled && its.is_phrase == row.is_phrase &&
           its.replacement == row.replacement;
  };
  // A rule that keeps its words finds itself here, so the identifiers are compared. Another rule
  // with the key blocks a change even if it is switched off, as find doesn't look at enabled.
  if (auto other = find(db, row); other && (!before || other->id != before->id)) {
    // Adding the same rule twice is no error: the second time gives back the first row, unchanged.
    // With another replacement or another enabled it is SourceOccupied.
    if (!before && is_same(*other)) return Upserted{std::move(*other)};
    return std::unexpected(SourceOccupied);
  }

  if (!before) {
    DictionaryEntry added{.id = base::Uuid::random(),
                          .revision = {1},
                          .enabled = change.enabled,
                          .rule = change.rule};
    db.run(
        "INSERT INTO dictionary_rule (id, kind, source, source_nfc, replacement, enabled, "
        "revision, "
        "is_phrase) VALUES (?, ?, ?, ?, ?, ?, ?, ?)",
        added.id, row.kind, row.source, row.key, row.replacement, added.enabled,
        base::counter_blob(added.revision.value), row.is_phrase);
    return Upserted{std::move(added), true};
  }
  // Saving what is there already leaves the revision alone, so nobody else's copy becomes stale.
  if (before->rule == change.rule && before->enabled == change.enabled) {
    return Upserted{std::move(*before)};
  }

  DictionaryEntry changed{.id = before->id,
                          .revision = {before->revision.value + 1},
                          .enabled = change.enabled,
                          .rule = change.rule};
  const bool was_hint = std::holds_alternative<Hint>(before->rule);
  const bool is_hint = std::holds_alternative<Hint>(change.rule);
  // The learned mark is lost when a hint becomes a replacement or the reverse, and when the result
  // is a phrase.
  changed.learned = before->learned && was_hint == is_hint && !row.is_phrase;
  // A hint gets 0 in the learned column even if the mark is kept; select then finds it through
  // dictionary_learned_word alone.
  db.run(
      "UPDATE dictionary_rule SET kind = ?, source = ?, source_nfc = ?, replacement = ?, "
      "enabled = ?, revision = ?, learned = ?, is_phrase = ? WHERE id = ?",
      row.kind, row.source, row.key, row.replacement, changed.enabled,
      base::counter_blob(changed.revision.value), changed.learned && !is_hint, row.is_phrase,
      changed.id);
  return Upserted{std::move(changed)};
}

}  // namespace

std::expected<DictionaryEntry, DictionaryConflict> upsert_rule(Sqlite& db,
                                                               const RuleChange& change) {
  auto done = upsert(db, change);
  if (!done) return std::unexpected(done.error());
  return std::move(done->entry);
}

std::expected<DictionaryEntry, DictionaryConflict> save_rule(Sqlite& db, const RuleChange& change) {
  const bool is_hint = std::holds_alternative<Hint>(change.rule);
  const bool has_aliases = change.aliases && !change.aliases->empty();
  // Checked before upsert, so a bad list is refused before anything is written. An empty list
  // passes for any kind of rule; for an existing word given by its identifier it removes the
  // aliases.
  if (has_aliases && (!is_hint || !validate_word_aliases(*change.aliases))) {
    return std::unexpected(InvalidRequest);
  }
  auto done = upsert(db, change);
  if (!done) return std::unexpected(done.error());
  DictionaryEntry& saved = done->entry;
  if (!is_hint) return std::move(saved);
  if (!done->is_new) saved.aliases = read_aliases(db, saved.id);
  if (!change.aliases || saved.aliases == *change.aliases) return std::move(saved);
  if (!change.id && !done->is_new) {
    // Whoever adds a word mustn't lose how an existing one is heard.
    auto confirmed = saved.aliases | std::views::filter(&WordAlias::confirmed);
    // Adding a word that exists with a confirmed alias A and an unconfirmed B succeeds with the
    // list A, and the answer holds both. A list that differs, even an empty one, is refused.
    if (has_aliases && std::ranges::equal(confirmed, *change.aliases)) return std::move(saved);
    return std::unexpected(SourceOccupied);
  }

  // A change of the aliases alone counts as one of the rule.
  if (change.expected_revision == saved.revision.value) {
    ++saved.revision.value;
    db.run("UPDATE dictionary_rule SET revision = ? WHERE id = ?",
           base::counter_blob(saved.revision.value), saved.id);
  }
  replace_word_aliases(db, saved, *change.aliases);
  saved.aliases = *change.aliases;
  return std::move(saved);
}

// The revision is part of the condition, so comparing and deleting are one statement. Only when no
// row went does a second query tell a stale revision from a missing rule.
std::expected<void, DictionaryConflict> remove_rule(Sqlite& db, const base::Uuid& id,
                                                    std::uint64_t expected_revision) {
  if (db.run("DELETE FROM dictionary_rule WHERE id = ? AND revision = ?", id,
             base::counter_blob(expected_revision)) > 0) {
    return {};
  }
  return std::unexpected(find(db, "WHERE id = ?", id) ? StaleRevision : NotFound);
}

// Compares kind and key only, and fills in no aliases. A replacement may therefore find a phrase,
// as both lie under the same kind.
std::optional<DictionaryEntry> find_rule(Sqlite& db, const DictionaryRule& rule) {
  return find(db, Row(rule));
}

std::optional<DictionaryEntry> find_hint(Sqlite& db, std::string_view word) {
  auto found = entries(db, select(db, "WHERE kind = 'hint' AND source_nfc = ?").bind(to_nfc(word)));
  return found.empty() ? std::nullopt : std::optional(std::move(found.front()));
}

// One row more than asked shows whether another page follows. With a limit of 50 and 51 rows read,
// the last is dropped and the cursor is the 50th identifier, so the next page starts with the
// 51st. Without a cursor, the empty blob sorts before every longer one. The limit must be at least
// 1, as the cursor comes from an entry that remains.
DictionaryPage read_dictionary_rules_page(Sqlite& db, const std::optional<base::Uuid>& cursor,
                                          std::uint32_t limit) {
  DictionaryPage page{
      .entries = entries(
          db,
          select(db, "WHERE id > coalesce(?, x'') ORDER BY id LIMIT ?").bind(cursor, limit + 1))};
  if (page.entries.size() > limit) {
    page.entries.pop_back();
    page.next_cursor = page.entries.back().id;
  }
  return page;
}

std::vector<DictionaryEntry> read_all_dictionary_entries(Sqlite& db) {
  return entries(db, select(db, "ORDER BY id"));
}

// Answers 0 while the table has no such row.
std::int64_t read_vocabulary_revision(Sqlite& db) {
  auto row = db.prepare("SELECT revision FROM vocabulary_version WHERE id = 1");
  return row.step() ? row.integer(0) : 0;
}

EnabledRules read_enabled_rules(Sqlite& db) {
  EnabledRules rules{.revision = read_vocabulary_revision(db)};
  // The left join keeps rules that have no place in dictionary_rule_order. SQLite takes null for
  // the smallest value, so in descending order they come last, sorted by identifier.
  // VocabularyIndex relies on this order of the hints.
  auto rule = db.prepare(
      "SELECT id, kind, source, source_nfc, replacement, is_phrase FROM dictionary_rule r "
      "LEFT JOIN dictionary_rule_order o ON o.rule_id = r.id "
      "WHERE enabled = 1 ORDER BY o.place DESC, id");
  while (rule.step()) {
    if (rule.text(1) == "hint") {
      rules.hints.push_back({rule.uuid(0), rule.text(2)});
    } else if (rule.integer(5)) {
      rules.phrases[rule.text(3)] = rule.text(4);
    } else {
      rules.replacements.push_back({rule.text(3), rule.text(4), rule.uuid(0)});
    }
  }
  // An alias counts only when it is confirmed and its word is enabled. The latest confirmed comes
  // first.
  auto alias = db.prepare(
      "SELECT w.id, w.source, a.source, a.context FROM dictionary_word_alias a "
      "JOIN dictionary_rule w ON a.word_id = w.id "
      "WHERE w.kind = 'hint' AND w.enabled = 1 AND a.confirmed = 1 "
      "ORDER BY a.confirmed_at DESC, w.id, a.position");
  while (alias.step()) {
    rules.aliases.push_back({{alias.uuid(0), alias.text(1)}, alias.text(2), alias.text(3)});
  }
  return rules;
}

}  // namespace quillvox::dictionary
