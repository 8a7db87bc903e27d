// What the user teaches the program, as it is stored, shown and exported.
#pragma once

#include <cstdint>
#include <optional>
#include <string>
#include <variant>
#include <vector>

#include "base/records.h"
#include "store/profile/refused.h"

namespace quillvox::dictionary {

// A word or name that the recogniser should know, and that texts should spell like this.
struct Hint {
  std::string text;
  bool operator==(const Hint&) const = default;
};
// Wherever the source is recognised, the replacement is written.
struct Replace {
  std::string source, replacement;
  bool operator==(const Replace&) const = default;
};
// Whoever dictates the source, and nothing else, gets the replacement.
struct Phrase {
  std::string source, replacement;
  bool operator==(const Phrase&) const = default;
};
RECORD_AS(Hint, "DictionaryRule::Hint", Strict, FIELD(text))
RECORD_AS(Replace, "DictionaryRule::Replace", Strict, FIELD(source), FIELD(replacement))
RECORD_AS(Phrase, "DictionaryRule::Phrase", Strict, FIELD(source), FIELD(replacement))
using DictionaryRule = std::variant<Hint, Replace, Phrase>;
UNION(DictionaryRule, "kind", "hint", "replace", "phrase")

// What the rule is for: the word, or what is replaced.
inline const std::string& words_of(const DictionaryRule& rule) {
  if (const auto* hint = std::get_if<Hint>(&rule)) return hint->text;
  if (const auto* replace = std::get_if<Replace>(&rule)) return replace->source;
  return std::get<Phrase>(rule).source;
}

// What a word of the user's is heard as.
struct WordAlias {
  std::string source;
  bool confirmed = false;  // learned ones wait for the user's consent
  std::string context;     // a word that must stand nearby; empty: none
  bool operator==(const WordAlias&) const = default;
};
RECORD_AS(WordAlias, "WordAlias", Strict, FIELD(source), FIELD(confirmed),
          FIELD(context, Defaulted | Present))
using WordAliases = std::vector<WordAlias>;

struct DictionaryEntry {
  base::Uuid id;
  records::Counter revision;  // 1 for a new one
  bool enabled = true;
  bool learned = false;  // the program made it of the user's corrections
  DictionaryRule rule;
  WordAliases aliases;  // of a hint
};
RECORD(DictionaryEntry, FIELD(id), FIELD(revision), FIELD(enabled), FIELD(learned), FIELD(rule),
       FIELD(aliases, Omit))

struct DictionaryPage {
  std::vector<DictionaryEntry> entries;
  std::optional<base::Uuid> next_cursor;  // absent on the last one
};
RECORD(DictionaryPage, FIELD(entries), FIELD(next_cursor, "nextCursor"))

enum class DictionaryConflict : std::uint8_t {
  InvalidRequest,
  NotFound,
  StaleRevision,   // it has changed since the caller read it
  SourceOccupied,  // another rule says something else of the same words
  Storage,
};
TEXTS(DictionaryConflict, {InvalidRequest, "invalid_request"}, {NotFound, "not_found"},
      {StaleRevision, "stale_revision"}, {SourceOccupied, "source_occupied"}, {Storage, "storage"})

}  // namespace quillvox::dictionary
