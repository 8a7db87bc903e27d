// Rules as rows. A phrase tells, word by word, what a text must have for it, and where it lacks a
// mark:
//   "VERB OBJECT , чтобы WORD"
//   "чтобы NOUN.nomn|NPRO.nomn не|уже* VERB.past . у меня|нас есть"
// Small words stand for themselves, those in capitals for what a word can be, and "|" parts what
// may stand in one place. "*": as often as it comes, also never.
#pragma once

#include <functional>
#include <optional>
#include <string_view>
#include <vector>

namespace quillvox::cleanup {

class Phrase {
 public:
  // Refers to the row, which must be constant.
  explicit Phrase(std::string_view row);

  // Whether the word at the place, counted in words, can be `what`. False behind the last word.
  using Fits = std::function<bool(std::size_t place, std::string_view what)>;
  struct Found {
    std::size_t end;                 // the place behind the phrase
    std::vector<std::size_t> marks;  // the words before which they belong
    char mark = 0;                   // all of them are the same
  };
  // For the phrase that begins at the place.
  std::optional<Found> match(const Fits& fits, std::size_t first) const;

 private:
  struct Part {
    std::vector<std::string_view> choices;
    bool repeats = false;
    char mark = 0;  // no word, but a mark
  };
  std::vector<Part> parts_;
};

}  // namespace quillvox::cleanup
