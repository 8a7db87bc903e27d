/*
 * Turns dictated text with announced points into a numbered list, or hands it back unchanged. The
 * first word that matches an opener picks the list style, and what stands before it becomes the
 * header. One pass over the words then looks for markers in strict order and cuts out the items
 * between them. Before an item gets its line it must pass a test, which is looser when the list
 * was clearly announced. A failed check at whatever stage drops the whole attempt, so no half-made
 * list comes out.
 */
#include "text/cleanup/spoken_lists.h"

#include <algorithm>
#include <array>
#include <optional>
#include <vector>

#include "text/cleanup/lexicon.h"
#include "text/cleanup/morphology.h"
#include "text/cleanup/sentences.h"
#include "text/cleanup/text.h"

namespace quillvox::cleanup {
namespace {

using std::string_view;

// How the items of a list are announced.
struct ListStyle {
  string_view opener;
  string_view companion;  // the other word of "item one" and "первый пункт"; empty for none
  std::array<string_view, 5> ordinals;
  bool english;

  bool has_pairs() const { return !companion.empty(); }
};
// The opener is the word heard first: "item" in "item one", but the ordinal itself in "первый
// пункт". An ordinal's position in its array is its number.
constexpr ListStyle kListStyles[] = {
    {"item", "item", {"one", "two", "three", "four", "five"}, true},
    {"first", "", {"first", "second", "third", "fourth", "fifth"}, true},
    {"первый", "пункт", {"первый", "второй", "третий", "четвёртый", "пятый"}, false},
    {"во-первых", "", {"во-первых", "во-вторых", "в-третьих", "в-четвёртых", "в-пятых"}, false}};

struct Marker {
  std::size_t size;     // in words
  std::size_t ordinal;  // counted from 0; 5 for something that isn't one
};
// For "item two" the swap makes "two" the ordinal and "item" the companion, which gives size 2 and
// ordinal 1.
std::optional<Marker> marker_at(const ListStyle& style, const WordTokens& tokens, std::size_t i) {
  string_view ordinal = tokens[i].lower;
  if (style.has_pairs()) {
    if (i + 1 == tokens.size()) return {};
    string_view companion = tokens[i + 1].lower;
    if (style.english) std::swap(ordinal, companion);
    if (companion != style.companion) return {};
  } else if (style.english && ordinal == "finally") {
    // "First, second, finally" closes a list of three. After a single item the ordinal 2 doesn't
    // fit the count 1, and read_list gives up.
    ordinal = "third";
  }
  auto found = std::ranges::find(style.ordinals, ordinal);
  if (style.has_pairs() && found == style.ordinals.end() && ordinal.size() == 1) {
    // "item 2" gives '2' - '1' = 1. For '0' the difference -1 becomes a huge unsigned number, and
    // min brings it, like '7', down to 5, which is the place of end().
    found = style.ordinals.begin() + std::min<std::size_t>(ordinal[0] - '1', style.ordinals.size());
  }
  // In a style with pairs an unknown ordinal still makes a marker, so that read_list drops a text
  // with "item six" instead of taking those words into the fifth item.
  if (!style.has_pairs() && found == style.ordinals.end()) return {};
  return Marker{style.has_pairs() ? 2u : 1u,
                static_cast<std::size_t>(found - style.ordinals.begin())};
}

// Without a header, only things to do make a list.
bool can_be_item(string_view item, bool has_header, bool english) {
  static constexpr string_view kEnglishVerbs[] = {"book",   "call",    "copy",   "keep",  "open",
                                                  "read",   "save",    "send",   "check", "write",
                                                  "verify", "archive", "reserve"};
  static constexpr string_view kRussianVerbs[] = {
      "сверь",     "купить",    "открой",    "забрать",      "открыть",  "сверить",
      "отправь",   "позвони",   "проверь",   "сохрани",      "записать", "отправить",
      "позвонить", "проверить", "сохранить", "забронировать"};
  const auto words = split_words(item);
  // An announced list takes whatever begins with a letter or digit; the verbs below matter without
  // an announcement.
  if (has_header) return !words.empty() && is_alphanumeric(first_character(words[0]));
  if (words.size() < 2) return false;
  std::string verb = lower_case(words[0]);
  return english ? is_one_of(verb, kEnglishVerbs) : is_one_of(verb, kRussianVerbs);
}

// "Water the plants", "позвони маме"
bool is_instruction(string_view item) {
  const auto words = split_words(item);
  if (words.size() < 2) return false;
  const std::string verb = lower_case(words[0]);
  // One reading as an imperative or infinitive is enough, even if the word has others.
  return is_verb(verb) || std::ranges::any_of(parse_russian_word(verb), [](const Parse& parse) {
           return parse.tag.has("VERB impr") || parse.tag.has("INFN");
         });
}

bool announces_list(string_view header) {
  const WordTokens words = tokenize_words(header);
  return lower_case(header) == "to do" ||
         (is_note(header) && any_token_in(words, {"list", "plan", "agenda", "steps", "список",
                                                  "план", "повестка", "шаги"}));
}

// `is_line`: the speaker has asked for a new line before it.
std::optional<std::string> read_list(string_view text, bool is_line) {
  if (contains_any(text, "\r\n")) return {};
  const WordTokens tokens = tokenize_words(text);
  const ListStyle* style = nullptr;
  string_view header;
  for (const WordToken& token : tokens) {
    style = std::ranges::find(kListStyles, token.lower, &ListStyle::opener);
    header = trim_end(text.substr(0, token.start));
    if (style != std::end(kListStyles)) break;
  }
  // The style is still null if the text has no words.
  if (style == nullptr || style == std::end(kListStyles)) return {};
  // The recogniser may have heard another mark than a colon: "Plan for today. First, call John".
  const bool has_colon = header.ends_with(':');
  header = trim_end(header, U":,.");
  const bool is_announced =
      has_colon || announces_list(header) || (is_line && header.empty() && style->has_pairs());
  if (!header.empty() && !is_announced && !is_note(header)) return {};

  std::vector<string_view> items;
  std::size_t count = 0, item_start = 0;
  for (std::size_t i = 0; i < tokens.size();) {
    auto marker = marker_at(*style, tokens, i);
    if (!marker) {
      ++i;
      continue;
    }
    // Without pairs three is the limit, though the arrays go on: "fourth" has to be recognised to
    // drop the list, or it would end up inside the third item.
    const std::size_t most = style->has_pairs() ? 5 : 3;
    if (marker->ordinal != count || count == most) return {};
    if (count++ > 0) {
      string_view item = trim(text.substr(item_start, tokens[i].start - item_start));
      // Ordinals also occur in ordinary sentences, so one without a companion needs a mark before
      // it or a comma behind it.
      bool is_set_apart =
          style->has_pairs() || ends_with_any(item, ",.!;?") || tokens[i].raw.ends_with(',');
      if (!is_set_apart) return {};
      items.push_back(trim_end(item, U",;"));
    }
    i += marker->size;
    // The end includes the marker's own marks, so the item behind "first," doesn't begin with a
    // comma.
    item_start = tokens[i - 1].end;
  }
  if (count < (style->has_pairs() ? 2 : 3)) return {};
  items.push_back(trim(text.substr(item_start)));

  std::string result = has_colon ? std::string(header) : capitalized(header);
  if (!header.empty()) result += ':';
  for (std::size_t i = 0; i < items.size(); ++i) {
    // An unannounced "item one" is distinctive enough to accept any instruction; an unannounced
    // "first" needs a verb from the short lists.
    const bool fits = is_announced || !style->has_pairs()
                          ? can_be_item(items[i], is_announced, style->english)
                          : is_instruction(items[i]);
    if (!fits) return {};
    if (!result.empty()) result += '\n';
    result += std::to_string(i + 1) + ". " + capitalized(items[i]);
  }
  return result;
}

}  // namespace

std::string format_spoken_list(string_view text) {
  // For a text of nothing but line breaks the search gives npos, which min turns into the size, so
  // that substr stays in range.
  const std::size_t breaks = std::min(text.find_first_not_of('\n'), text.size());
  const auto list = read_list(text.substr(breaks), breaks > 0);
  return list ? std::string(text.substr(0, breaks)) + *list : std::string(text);
}

}  // namespace quillvox::cleanup
