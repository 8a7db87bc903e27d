#include "text/cleanup/phrase.h"

#include <algorithm>

#include "text/cleanup/text.h"

namespace quillvox::cleanup {

Phrase::Phrase(std::string_view row) {
  for (std::string_view word : split_words(row)) {
    Part& part = parts_.emplace_back();
    if (word == "," || word == ".") {
      part.mark = word[0];
      continue;
    }
    part.repeats = word.ends_with('*');
    if (part.repeats) word.remove_suffix(1);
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
      return std::ranges::any_of(part.choices,
                                 [&](std::string_view what) { return fits(found.end, what); });
    };
    if (part.repeats) {
      while (stands_here()) ++found.end;
    } else if (stands_here()) {
      ++found.end;
    } else {
      return {};
    }
  }
  return found;
}

}  // namespace quillvox::cleanup
