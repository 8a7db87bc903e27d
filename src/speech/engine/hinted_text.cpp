/*
 * Removes commas that came into a text from the list of words given to the model. It lines the
 * text up with the plain one by the longest run of words they share in order, then looks at what
 * the plain text has in the place of each doubtful comma. The comma goes unless a word there ends
 * with one, too.
 */
#include "speech/engine/hinted_text.h"

#include <algorithm>
#include <ranges>
#include <vector>

namespace quillvox::engine {
namespace {

using std::string_view;

std::vector<string_view> split(string_view text) {
  std::vector<string_view> words;
  for (auto part : text | std::views::split(' ')) {
    if (!part.empty()) words.emplace_back(part.begin(), part.end());
  }
  return words;
}

string_view without_marks(string_view word) {
  // A word of nothing but marks becomes empty: npos + 1 is 0.
  return word.substr(0, word.find_last_not_of(",.!?:;") + 1);
}

// The words that both texts have in common, in their order, as the places in each.
std::vector<std::pair<std::size_t, std::size_t>> common_words(
    const std::vector<string_view>& one, const std::vector<string_view>& other) {
  const auto is_same = [&](std::size_t i, std::size_t k) {
    return without_marks(one[i]) == without_marks(other[k]);
  };
  // How many they have in common from these places on.
  std::vector<std::vector<int>> most(one.size() + 1, std::vector<int>(other.size() + 1));
  // Filled from the ends, as each place needs the ones after it; the extra row and column of zeros
  // stand for a text that is used up. Time and memory grow with the product of both word counts.
  for (std::size_t i = one.size(); i-- > 0;) {
    for (std::size_t k = other.size(); k-- > 0;) {
      most[i][k] =
          is_same(i, k) ? most[i + 1][k + 1] + 1 : std::max(most[i + 1][k], most[i][k + 1]);
    }
  }
  std::vector<std::pair<std::size_t, std::size_t>> common;
  for (std::size_t i = 0, k = 0; i < one.size() && k < other.size();) {
    if (is_same(i, k)) {
      common.emplace_back(i++, k++);
    } else {
      // Skips a word on the side that leaves more in common.
      ++(most[i + 1][k] >= most[i][k + 1] ? i : k);
    }
  }
  return common;
}

}  // namespace

std::string without_list_commas(string_view text, string_view plain,
                                std::span<const std::string> words) {
  const auto written = split(text), heard = split(plain);
  const auto common = common_words(written, heard);
  const auto is_listed = [&](std::size_t place) {
    // The check of the place lets callers ask for the word after the last. An entry of several
    // words counts for each of them.
    return place < written.size() && std::ranges::any_of(words, [&](const std::string& word) {
             return std::ranges::count(split(word), without_marks(written[place])) > 0;
           });
  };
  std::string result(text);
  // From the back, so that erasing a comma doesn't move those still to come; their places are
  // worked out in the untouched text.
  for (std::size_t i = written.size(); i-- > 0;) {
    if (!written[i].ends_with(',') || !(is_listed(i) || is_listed(i + 1))) continue;
    std::size_t from = 0, to = heard.size();  // what the plain text has in the same place
    for (const auto& [here, there] : common) {
      if (here > i) {
        to = there;
        break;
      }
      // "Grzegorz, Kowalczyk, about" against "Gregor Kowalczyk about": Kowalczyk is shared, so its
      // range is just itself. Grzegorz isn't, so its range runs from the beginning to Kowalczyk
      // and holds "Gregor". Neither has a comma, so both commas go.
      from = here == i ? there : there + 1;
    }
    const bool has_comma = std::any_of(heard.begin() + from, heard.begin() + to,
                                       [](string_view word) { return word.ends_with(','); });
    if (!has_comma) result.erase(std::size_t(written[i].end() - text.begin()) - 1, 1);
  }
  return result;
}

}  // namespace quillvox::engine
