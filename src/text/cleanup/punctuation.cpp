#include "text/cleanup/punctuation.h"

#include <algorithm>
#include <array>
#include <span>
#include <vector>

#include "text/cleanup/addresses.h"
#include "text/cleanup/lexicon.h"
#include "text/cleanup/text.h"
#include "text/cleanup/vocabulary.h"

namespace quillvox::cleanup {
namespace {

using std::string_view;
using namespace std::string_view_literals;

struct Command {
  std::array<string_view, 3> words;  // the last ones can be empty
  string_view mark;

  std::size_t size() const {
    return static_cast<std::size_t>(std::ranges::find(words, string_view()) - words.begin());
  }
  bool breaks_line() const { return mark[0] == '\n'; }
};
// Of two that begin alike, the longer one comes first.
constexpr Command kCommands[] = {{{"comma"}, ","},
                                 {{"period"}, "."},
                                 {{"full", "stop"}, "."},
                                 {{"colon"}, ":"},
                                 {{"semicolon"}, ";"},
                                 {{"question", "mark"}, "?"},
                                 {{"exclamation", "point"}, "!"},
                                 {{"exclamation", "mark"}, "!"},
                                 {{"new", "line"}, "\n"},
                                 {{"new", "paragraph"}, "\n\n"},
                                 {{"запятая"}, ","},
                                 {{"точка", "с", "запятой"}, ";"},
                                 {{"точка"}, "."},
                                 {{"двоеточие"}, ":"},
                                 {{"вопросительный", "знак"}, "?"},
                                 {{"восклицательный", "знак"}, "!"},
                                 {{"новая", "строка"}, "\n"},
                                 {{"с", "новой", "строки"}, "\n"},
                                 {{"новый", "абзац"}, "\n\n"}};

const Command* command_at(const WordTokens& tokens, std::size_t first) {
  for (const Command& command : kCommands) {
    std::size_t count = command.size();
    if (first + count <= tokens.size() &&
        std::equal(command.words.begin(), command.words.begin() + count, tokens.begin() + first,
                   [](string_view word, const WordToken& token) { return word == token.lower; })) {
      return &command;
    }
  }
  return nullptr;
}

// "A comma", "say comma", "trial period", "the prenatal period"
bool is_literal(const WordTokens& tokens, std::size_t i) {
  static constexpr string_view kWords[] = {
      "a",      "an",      "my",         "the",       "say",     "her",       "said",
      "word",   "type",    "year",       "time",      "write",   "month",     "trial",
      "grace",  "insert",  "моя",        "эта",       "billing", "menstrual", "знак",
      "скажи",  "слово",   "напиши",     "опорная",   "поставь", "конечная",  "warranty",
      "notice", "waiting", "transition", "probation", "exam",    "reporting", "accounting"};
  if (i == 0) return false;
  string_view word = tokens[i - 1].lower;
  if (is_one_of(word, kWords)) return true;
  // No sentence ends behind an article and an adjective.
  bool is_adjective =
      (has_class(word, 'j') && !has_class(word, 'n')) || ordinal_day_value(word, Language::English);
  return is_adjective && i > 1 && is_one_of(tokens[i - 2].lower, {"a", "an", "the"});
}

class CommandPass {
 public:
  explicit CommandPass(string_view text) : text_(text), tokens_(tokenize_words(text)) {}

  std::string run() {
    for (std::size_t i = 0; i < tokens_.size();) {
      const Command* command = command_at(tokens_, i);
      if (!command || !applies(*command, i)) {
        ++i;
        continue;
      }
      result_.append(pending(i)).append(command->mark);
      i += command->size();
      copied_to_ = tokens_[i - 1].end;
      if (command->breaks_line()) {  // the next line starts without a blank
        copied_to_ = std::min(text_.find_first_not_of(" \t", copied_to_), text_.size());
      }
    }
    return result_.append(text_.substr(copied_to_));
  }

 private:
  // What stands between the last command and this word, without the blanks behind it.
  string_view pending(std::size_t i) const {
    return trim_end(text_.substr(copied_to_, tokens_[i].start - copied_to_), U" \t");
  }

  bool applies(const Command& command, std::size_t first) const {
    const std::size_t next = first + command.size();
    const WordToken& last_word = tokens_[next - 1];
    string_view written = text_.substr(tokens_[first].start, last_word.end - tokens_[first].start);
    if (contains_any(written, "\r\n")) return false;
    if (is_literal(tokens_, first)) return false;

    // A mark that the recogniser has written already makes ours needless.
    bool stop_at_end = command.mark == "." && next == tokens_.size() &&
                       last_word.raw.ends_with('.') && copied_to_ > 0;
    if (!is_letter(last_character(last_word.raw)) && !stop_at_end) return false;

    bool behind_greeting = command.mark == "," && first == 1 &&
                           is_one_of(tokens_[0].lower, {"hi", "hello", "привет", "здравствуйте"});
    if (next < tokens_.size() && !is_uppercase(first_character(tokens_[next].raw)) &&
        !behind_greeting) {
      return false;
    }

    string_view before = pending(first);
    char32_t previous = last_character(before.empty() ? string_view(result_) : before);
    bool behind_end = U"\n.!?"sv.contains(previous);
    if (command.breaks_line() && behind_end) return true;
    if (command.breaks_line() && next == tokens_.size()) return false;
    return is_alphanumeric(previous) || previous == ')' || previous == ']';
  }

  string_view text_;
  WordTokens tokens_;
  std::string result_;
  std::size_t copied_to_ = 0;
};

// How the items of a list are announced.
struct ListStyle {
  string_view opener;
  string_view companion;  // the other word of "item one" and "первый пункт"; empty for none
  std::array<string_view, 5> ordinals;
  bool english;

  bool has_pairs() const { return !companion.empty(); }
};
constexpr ListStyle kListStyles[] = {
    {"item", "item", {"one", "two", "three", "four", "five"}, true},
    {"first", "", {"first", "second", "third", "fourth", "fifth"}, true},
    {"первый", "пункт", {"первый", "второй", "третий", "четвёртый", "пятый"}, false},
    {"во-первых", "", {"во-первых", "во-вторых", "в-третьих", "в-четвёртых", "в-пятых"}, false}};

struct Marker {
  std::size_t size;     // in words
  std::size_t ordinal;  // counted from 0; 5 for something that isn't one
};
std::optional<Marker> marker_at(const ListStyle& style, const WordTokens& tokens, std::size_t i) {
  string_view ordinal = tokens[i].lower;
  if (style.has_pairs()) {
    if (i + 1 == tokens.size()) return {};
    string_view companion = tokens[i + 1].lower;
    if (style.english) std::swap(ordinal, companion);
    if (companion != style.companion) return {};
  } else if (style.english && ordinal == "finally") {
    ordinal = "third";
  }
  auto found = std::ranges::find(style.ordinals, ordinal);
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
  if (has_header) return !words.empty() && is_alphanumeric(first_character(words[0]));
  if (words.size() < 2) return false;
  std::string verb = lower_case(words[0]);
  return english ? is_one_of(verb, kEnglishVerbs) : is_one_of(verb, kRussianVerbs);
}

std::optional<std::string> read_list(string_view text) {
  if (contains_any(text, "\r\n")) return {};
  const WordTokens tokens = tokenize_words(text);
  const ListStyle* style = nullptr;
  string_view header;
  for (const WordToken& token : tokens) {
    style = std::ranges::find(kListStyles, token.lower, &ListStyle::opener);
    header = trim_end(text.substr(0, token.start));
    if (style != std::end(kListStyles)) break;
  }
  if (style == nullptr || style == std::end(kListStyles)) return {};
  if (!header.empty() && !header.ends_with(':')) return {};

  std::vector<string_view> items;
  std::size_t count = 0, item_start = 0;
  for (std::size_t i = 0; i < tokens.size();) {
    auto marker = marker_at(*style, tokens, i);
    if (!marker) {
      ++i;
      continue;
    }
    const std::size_t most = style->has_pairs() ? 5 : 3;
    if (marker->ordinal != count || count == most) return {};
    if (count++ > 0) {
      string_view item = trim(text.substr(item_start, tokens[i].start - item_start));
      bool is_set_apart =
          style->has_pairs() || ends_with_any(item, ",.!;?") || tokens[i].raw.ends_with(',');
      if (!is_set_apart) return {};
      items.push_back(trim_end(item, U",;"));
    }
    i += marker->size;
    item_start = tokens[i - 1].end;
  }
  if (count < (style->has_pairs() ? 2 : 3)) return {};
  items.push_back(trim(text.substr(item_start)));

  std::string result(header);
  for (std::size_t i = 0; i < items.size(); ++i) {
    if (!can_be_item(items[i], !header.empty(), style->english)) return {};
    if (!result.empty()) result += '\n';
    result += std::to_string(i + 1) + ". " + capitalized(items[i]);
  }
  return result;
}

}  // namespace

std::string apply_spoken_punctuation(string_view text) {
  if (auto address = format_spoken_address(text)) return *address;
  return format_spoken_list(CommandPass(text).run());
}

std::string format_spoken_list(string_view text) {
  return read_list(text).value_or(std::string(text));
}

}  // namespace quillvox::cleanup
