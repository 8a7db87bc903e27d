/*
 * Checks, reads and replaces the aliases stored for a dictionary word. Two aliases are the same if
 * the alias_key forms of their source and context match; the check, the stored rows and the
 * removal all go by that pair. Replacing first writes the new list over the old rows, then deletes
 * what is gone and records a digest for an unconfirmed pair whose source has disappeared.
 */
#include "text/dictionary/aliases.h"

#include <algorithm>
#include <set>

#include "text/cleanup/text.h"
#include "text/dictionary/keys.h"

namespace quillvox::dictionary {
namespace {

using base::Sqlite;

constexpr std::size_t kMostAliases = 16;
constexpr std::size_t kLongestSource = 64, kLongestContext = 32;  // characters

using Key = std::pair<std::string, std::string>;
Key key(const WordAlias& alias) {
  return {alias_key(alias.source), alias_key(alias.context)};
}

// Outer spaces fail because trimming would change the text. An empty text has no letter and fails
// too, so the caller lets an empty context through itself.
bool is_valid_alias_text(std::string_view text, std::size_t longest, bool may_have_spaces) {
  bool has_letter = false;
  return cleanup::trim(text) == text && cleanup::count_characters(text) <= longest &&
         cleanup::all_characters(text,
                                 [&](char32_t character) {
                                   // Set during the scan, so has_letter must be read after
                                   // all_characters.
                                   has_letter |= cleanup::is_letter(character);
                                   return cleanup::is_alphanumeric(character) || character == '-' ||
                                          (character == ' ' && may_have_spaces);
                                 }) &&
         has_letter;
}

}  // namespace

bool validate_word_aliases(const WordAliases& aliases) {
  // Aliases that differ as written still clash if their keys are equal.
  std::set<Key> keys;
  return aliases.size() <= kMostAliases && std::ranges::all_of(aliases, [&](const auto& alias) {
           return is_valid_alias_text(alias.source, kLongestSource, true) &&
                  (alias.context.empty() ||
                   is_valid_alias_text(alias.context, kLongestContext, false)) &&
                  keys.insert(key(alias)).second;
         });
}

base::Uuid read_profile_id(Sqlite& db) {
  auto row = db.prepare("SELECT profile_id FROM product_profile_identity WHERE slot = 1");
  return row.step() ? base::Uuid::parse(row.text(0)).value() : base::Uuid();
}

WordAliases read_aliases(Sqlite& db, const base::Uuid& word) {
  WordAliases aliases;
  auto row = db.prepare(
                   "SELECT source, confirmed, context FROM dictionary_word_alias WHERE word_id = ? "
                   "ORDER BY position")
                 .bind(word);
  while (row.step()) aliases.push_back({row.text(0), row.integer(1) != 0, row.text(2)});
  return aliases;
}

void replace_word_aliases(Sqlite& db, const DictionaryEntry& word, const WordAliases& now) {
  std::set<Key> kept;
  std::set<std::string> sources;
  for (const WordAlias& alias : now) {
    const auto& [place, is_new] = kept.insert(key(alias));
    sources.insert(place->first);
    // confirmed_at moves only when the confirmed flag changes, so reordering keeps the old time.
    // The position is the number of distinct keys so far less one: the first alias gets 0.
    db.run(
        "INSERT INTO dictionary_word_alias (word_id, source_key, context_key, source, context, "
        "confirmed, position, confirmed_at) "
        "VALUES (?1, ?2, ?3, ?4, ?5, ?6, ?7, CASE WHEN ?6 THEN unixepoch() ELSE 0 END) "
        "ON CONFLICT (word_id, source_key, context_key) DO UPDATE SET source = excluded.source, "
        "context = excluded.context, confirmed = excluded.confirmed, position = excluded.position, "
        "confirmed_at = CASE WHEN confirmed = excluded.confirmed THEN confirmed_at "
        "ELSE excluded.confirmed_at END",
        word.id, place->first, place->second, alias.source, alias.context, alias.confirmed,
        kept.size() - 1);
  }
  for (const WordAlias& alias : word.aliases) {
    const auto [source, context] = key(alias);
    if (kept.contains({source, context})) continue;
    db.run(
        "DELETE FROM dictionary_word_alias WHERE word_id = ? AND source_key = ? "
        "AND context_key = ?",
        word.id, source, context);
    // A source that lives on under another context isn't declined: if "foo" with context "a" gives
    // way to "foo" with "b", only the row goes.
    if (alias.confirmed || sources.contains(source)) continue;
    // std::get needs the word's rule to hold a Hint, whose text is the other half of the pair.
    db.run(
        "INSERT OR IGNORE INTO dictionary_declined_alias (word_id, pair_digest) VALUES (?, ?)",
        word.id,
        correction_pair_digest(read_profile_id(db), alias.source, std::get<Hint>(word.rule).text));
  }
}

}  // namespace quillvox::dictionary
