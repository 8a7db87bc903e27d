/*
 * Splits a row into parts once, then lays them over the words of a text from a given place. The
 * walk only goes forward: a part doesn't give back words that it has taken. What fits a place is
 * up to the caller's test, or to `is_word`.
 */
#include "text/cleanup/phrase.h"

#include <algorithm>

namespace quillvox::cleanup {

bool is_word(std::string_view word, std::string_view what) {
  if (what.starts_with('-')) return word.ends_with(what.substr(1));
  if (!names_kind(what)) return word == what;
  if (what == "END") return word.empty();
  if (what == "LETTERS") return !word.empty() && letters_only(word);
  return what == "WORD" && !word.empty();
}

Phrase::Phrase(std::string_view row) {
  for (std::string_view word : split_words(row)) {
    Part& part = parts_.emplace_back();
    if (word == "," || word == ".") {
      part.mark = word[0];
      continue;
    }
    part.excludes = word.starts_with('!');
    if (part.excludes) word.remove_prefix(1);
    if (word.ends_with('*') || word.ends_with('?')) {
      part.times = word.back();
      word.remove_suffix(1);
    }
    // For "a|bc", `end` is 1 and two characters go; then it is 2, and `min` stops at the end of
    // the word.
    for (std::size_t end; !word.empty(); word.remove_prefix(std::min(end + 1, word.size()))) {
      end = std::min(word.find('|'), word.size());
      part.choices.push_back(word.substr(0, end));
    }
  }
}

std::optional<Phrase::Found> Phrase::match(const Fits& fits, std::size_t first) const {
  Found found{first, {}};
  for (const Part& part : parts_) {
    if (part.mark) {
      found.marks.push_back(found.end);
      found.mark = part.mark;
      continue;
    }
    const auto stands_here = [&] {
      return part.excludes != std::ranges::any_of(part.choices, [&](std::string_view what) {
               return fits(found.end, what);
             });
    };
    // Such a part must not fit the empty word behind the text, or the loop wouldn't end: with
    // `is_word`, neither END nor "!" goes with "*".
    if (part.times == '*') {
      while (stands_here()) ++found.end;
    } else if (stands_here()) {
      ++found.end;
    } else if (part.times != '?') {
      return {};
    }
  }
  return found;
}

std::optional<Phrase::Found> Phrase::match(const WordTokens& words, std::size_t first) const {
  return match(
      [&](std::size_t i, std::string_view what) {
        return is_word(i < words.size() ? std::string_view(words[i].lower) : "", what);
      },
      first);
}

}  // namespace quillvox::cleanup
