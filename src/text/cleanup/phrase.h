// Rules as rows. A phrase tells, word by word, what a text must have for it, and where it lacks a
// mark:
//   "VERB OBJECT , чтобы WORD"
//   "чтобы NOUN.nomn|NPRO.nomn не|уже* VERB.past . у меня|нас есть"
// Small words stand for themselves, those in capitals for what a word can be, and "|" parts what
// may stand in one place. "*": as often as it comes, also never. "?": once or never. "!": a place
// for anything else, or for nothing.
#pragma once

#include <functional>
#include <optional>
#include <string_view>
#include <vector>

#include "text/cleanup/text.h"

namespace quillvox::cleanup {

// What a row asks is in capitals: no word, but a kind of words.
constexpr bool names_kind(std::string_view what) {
  return !what.empty() && what[0] >= 'A' && what[0] <= 'Z';
}
// What rows can ask of any word: "что" is that word, "-ть" one with this ending, LETTERS one of
// letters alone, WORD any. END is none: behind the last word stands an empty one.
bool is_word(std::string_view word, std::string_view what);

class Phrase {
 public:
  // Refers to the row, which must be constant.
  explicit Phrase(std::string_view row);

  // Whether the word at the place, counted in words, can be `what`. There may be none.
  using Fits = std::function<bool(std::size_t place, std::string_view what)>;
  struct Found {
    std::size_t end;                 // the place behind the phrase
    std::vector<std::size_t> marks;  // the words before which they belong
    char mark = 0;                   // all of them are the same
  };
  // For the phrase that begins at the place.
  std::optional<Found> match(const Fits& fits, std::size_t first) const;
  // For rows that ask nothing but what `is_word` knows.
  std::optional<Found> match(const WordTokens& words, std::size_t first = 0) const;

 private:
  struct Part {
    std::vector<std::string_view> choices;
    char times = 0;  // '*', '?', or once
    bool excludes = false;
    char mark = 0;  // no word, but a mark
  };
  std::vector<Part> parts_;
};

}  // namespace quillvox::cleanup
