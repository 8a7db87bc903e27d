// An English sentence, and what its words can be. Private to the files called english.
#pragma once

#include <algorithm>
#include <string>
#include <string_view>
#include <vector>

#include "text/cleanup/text.h"

namespace quillvox::cleanup {

// The words of a sentence. Before its first one (place - 1 wraps) and beyond its last one stand
// empty ones.
class Sentence {
 public:
  explicit Sentence(std::string_view text) : words_(split_words(text)) {}

  std::size_t size() const { return words_.size(); }
  void keep(std::size_t count) { words_.resize(std::min(count, words_.size())); }
  std::string_view operator[](std::size_t i) const {
    return i < words_.size() ? words_[i] : std::string_view();
  }
  std::string lower(std::size_t i) const { return lower_case((*this)[i]); }

 private:
  std::vector<std::string_view> words_;
};

// The sentences of a text, each with its mark, and one without it.
std::vector<std::string_view> cut_behind_marks(std::string_view text);
std::string_view without_sentence_end(std::string_view text);

// A word of the text, and what it becomes.
struct Change {
  std::string_view word;
  std::string text;
};

void record(Edits& edits, const std::string& text, Change change);

// ---- What a word can be, in small letters ----

bool starts_with_capital(std::string_view word);
bool small_letters_only(std::string_view word);
bool is_determiner(std::string_view word);
bool is_subject_pronoun(std::string_view word);
bool is_auxiliary_verb(std::string_view word);
bool is_phrase_boundary_word(std::string_view word);  // no noun phrase goes on over these
bool is_listed_noun(std::string_view word);           // things that office people count
bool is_plural_figure(std::string_view word);         // from 2 on, as "15" or "+15", but not "02"
bool is_plural_quantity(std::string_view word);       // the same, or in words

}  // namespace quillvox::cleanup
