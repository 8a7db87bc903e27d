// The user's words, ready for a dictation: which of them the recogniser is told of, and where a
// recognised text means one of them.
#pragma once

#include <cstdint>
#include <map>
#include <memory>
#include <mutex>
#include <optional>
#include <set>
#include <span>
#include <string>
#include <string_view>
#include <unordered_map>
#include <unordered_set>
#include <vector>

#include "base/time.h"
#include "base/uuid.h"

namespace quillvox::dictionary {

struct HintWord {
  base::Uuid id;
  std::string text;
};
// A confirmed alias of a word.
struct HeardAs {
  HintWord word;
  std::string source, context;
};
struct WordRule {
  std::string source, replacement;
  base::Uuid id;
};

// Where a text has the key of such an entry, the user may mean the word.
struct VocabularyEntry {
  std::string source;   // as the word is written
  std::string context;  // a word that must stand nearby; empty: none
  base::Uuid target;
  bool risky = false;            // the key means something else, too
  bool codex = false;            // it may be a code of law
  bool vocabulary_only = false;  // only if the word was to be expected
};

// For one dictation.
struct RecognizerVocabulary {
  std::vector<std::string> words;
  std::set<std::string> matched;  // those that stand around the caret, in lower case
};

// In lower case, and with "е" for "ё".
std::string normalize_vocabulary_word(std::string_view text);

// Doesn't change, but for what it remembers of the last dictations. Any thread may call it.
class VocabularyIndex {
 public:
  // `hints`: the newest first.
  VocabularyIndex(const std::vector<HintWord>& hints, const std::vector<HeardAs>& aliases,
                  const std::vector<WordRule>& rules);

  // As many as the recogniser can be told of: those that stand around the caret, then the newest.
  // `context_words` are given the nearest first; `place` tells where that is.
  RecognizerVocabulary select_recognizer_vocabulary(std::span<const std::string> context_words = {},
                                                    std::optional<std::uint64_t> place = {}) const;

  bool empty() const { return entries_.empty(); }
  const std::vector<VocabularyEntry>* find(const std::string& key) const;
  bool begins_key(const std::string& word) const { return first_words_.contains(word); }
  std::size_t longest_key() const { return longest_key_; }

 private:
  using Word = std::size_t;  // its place in words_
  struct RecentPick {
    base::MonotonicTime time;
    Word word;
    int count;
  };

  void add_entry(const HintWord& word, std::string_view heard, std::string_view context = {},
                 bool vocabulary_only = false);
  void prefer_recent(std::span<Word> matches, std::optional<std::uint64_t> place) const;

  std::vector<std::string> words_;
  std::vector<Word> newest_words_;  // as many as can be needed
  std::unordered_map<std::string, std::vector<Word>> word_keys_;
  std::unordered_map<std::string, std::optional<Word>> by_sound_;  // nothing: several words
  std::unordered_set<std::string> aliased_words_;

  std::unordered_map<std::string, std::vector<VocabularyEntry>> entries_;
  std::unordered_set<std::string> first_words_;
  std::size_t longest_key_ = 0;

  mutable std::mutex mutex_;
  mutable std::optional<std::uint64_t> last_place_;
  mutable std::vector<RecentPick> recent_picks_;
};

}  // namespace quillvox::dictionary
