// What the user's dictionary makes of a recognised text.
#pragma once

#include <memory>
#include <optional>
#include <string>
#include <string_view>
#include <unordered_map>
#include <vector>

#include "text/dictionary/vocabulary.h"

namespace quillvox::dictionary {

struct EnabledRules {
  std::int64_t revision = -1;   // grows with every change of a rule
  std::vector<HintWord> hints;  // the newest first
  std::vector<HeardAs> aliases;
  std::vector<WordRule> replacements;
  std::unordered_map<std::string, std::string> phrases;  // by their normalised source
};

// The same, made for searching. It doesn't change; whoever holds it keeps it.
struct DictionarySnapshot {
  explicit DictionarySnapshot(EnabledRules rules);

  const std::int64_t revision;
  const std::unordered_map<std::string, std::string> phrases;
  const VocabularyIndex vocabulary;
  // By the first character of their source, the longest first.
  std::unordered_map<char32_t, std::vector<WordRule>> replacements;
};

// What one dictation needs of the dictionary, from its first word to its last.
struct JobDictionary {
  std::shared_ptr<const DictionarySnapshot> rules;  // null: there is no dictionary
  RecognizerVocabulary expected;
};

// A part of a text that one of the user's rules replaces.
struct Replacement {
  base::Uuid rule;
  std::size_t start = 0, end = 0;
  std::string text;
};

// In the order of the text. Nothing: they would be longer than any text can be.
std::optional<std::vector<Replacement>> find_dictionary_replacements(
    const JobDictionary& dictionary, std::string_view text);

// The whole text is the name of a phrase.
std::optional<std::string> find_phrase_replacement(const JobDictionary& dictionary,
                                                   std::string_view text);

}  // namespace quillvox::dictionary
