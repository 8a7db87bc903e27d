/*
 * Turns runs of tokens into numbers: cardinals up to the millions, and days of the month as
 * ordinals. Each parser returns the value with the index of the first token it didn't use, or
 * nothing if no number starts at the given token. parse_number_phrase takes a group below a
 * thousand, or digits, and multiplies it by the scale word behind it. The parsers look ahead
 * freely because word_at gives an empty word behind the last token.
 */
#include "text/cleanup/number_words.h"

#include <charconv>

namespace quillvox::cleanup {
namespace {

using std::string_view;

std::optional<SpokenNumber> parse_digits(const NumberTokens& tokens, std::size_t i) {
  string_view word = word_at(tokens, i);
  // Nine digits at most always fit in 32 bits, so the conversion can't overflow. "0" is a number,
  // but "05" is not, since its zero would be lost.
  if (!digits_only(word) || word.size() > 9 || (word[0] == '0' && word.size() > 1)) return {};
  std::uint32_t value = 0;
  std::from_chars(word.data(), word.data() + word.size(), value);
  return SpokenNumber{i + 1, value};
}

std::optional<SpokenNumber> parse_words_below_thousand(const NumberTokens& tokens, std::size_t i,
                                                       Language language) {
  auto value_at = [&](std::size_t place) {
    return number_word_value(word_at(tokens, place), language);
  };
  // `number.next` equal to `i` means that nothing has been read yet; the checks below rely on it.
  SpokenNumber number{i, 0};
  std::size_t place = i;
  if (auto hundreds = value_at(i); hundreds >= 100u) {
    number = {++place, *hundreds};
  } else if (hundreds >= 1u && hundreds <= 9u && word_at(tokens, i + 1) == "hundred") {
    number = {place += 2, *hundreds * 100};
    // Moves only `place`, not `number.next`, so an "and" with no number behind it isn't used up:
    // "two hundred and five" gives 205, "two hundred and then" gives 200 and stops before "and".
    if (word_at(tokens, place) == "and") ++place;
  }
  // Zero counts only as a number of its own, not behind hundreds.
  if (auto tens = value_at(place); tens && *tens < 100 && (*tens > 0 || number.next == i)) {
    number = {place + 1, number.value + *tens};
    auto units = value_at(place + 1);
    // Units join only from twenty up: "twenty five" is 25, but "ten five" is 10 and stops before
    // "five".
    if (*tens >= 20 && units >= 1u && units <= 9u) number = {place + 2, number.value + *units};
  }
  if (number.next == i) return {};
  return number;
}

}  // namespace

string_view word_at(const NumberTokens& tokens, std::size_t i) {
  return i < tokens.size() ? string_view(tokens[i].text) : string_view();
}
string_view text_between(string_view text, const NumberTokens& tokens, std::size_t left,
                         std::size_t right) {
  // Both indices must be valid, with `left` before `right`; neither is checked.
  return text.substr(tokens[left].end, tokens[right].start - tokens[left].end);
}

std::string with_two_digits(std::uint32_t number) {
  return (number < 10 ? "0" : "") + std::to_string(number);
}

std::optional<SpokenNumber> parse_number_phrase(const NumberTokens& tokens, std::size_t i,
                                                Language language) {
  auto group = parse_digits(tokens, i);
  if (!group) group = parse_words_below_thousand(tokens, i, language);
  // A thousand without a count stands for one thousand, but only with a number behind it; alone it
  // gives nothing.
  if (!group && is_one_of(word_at(tokens, i), {"тысяча", "тысячу"})) {  // "тысячу двести"
    group = parse_words_below_thousand(tokens, i + 1, language);
    if (group) return SpokenNumber{group->next, 1000 + group->value};
  }
  if (!group) return {};

  const bool english = language == Language::English;
  auto is_scale = [&](string_view word, std::uint32_t scale) {
    if (english) return word == (scale == 1000 ? "thousand" : "million");
    return scale == 1000 ? is_one_of(word, {"тысяча", "тысячи", "тысяч"})
                         : is_one_of(word, {"миллион", "миллиона", "миллионов"});
  };
  std::uint32_t total = 0;
  // The larger scale comes first and each is used at most once. "two million three hundred
  // thousand five" adds 2,000,000, then 300 * 1000, and leaves 5 for the last line: 2,300,005.
  for (std::uint32_t scale : {1'000'000u, 1000u}) {
    // "1500 тысяч" isn't multiplied: the result is 1500, with `next` on the scale word.
    if (group->value < 1 || group->value > 999) break;
    if (!is_scale(word_at(tokens, group->next), scale)) continue;
    total += group->value * scale;
    std::size_t next = group->next + 1;
    bool has_link = english && word_at(tokens, next) == "and";
    group = parse_words_below_thousand(tokens, next + has_link, language);
    // `next` still points at the "and" if there was one, so the link stays in the text when no
    // number follows it.
    if (!group || group->value == 0) return SpokenNumber{next, total};
  }
  return SpokenNumber{group->next, total + group->value};
}

std::optional<SpokenNumber> parse_ordinal_day(const NumberTokens& tokens, std::size_t i,
                                              Language language) {
  auto tens = number_word_value(word_at(tokens, i), language);
  if (tens == 20u || tens == 30u) {
    auto day = ordinal_day_value(word_at(tokens, i + 1), language);
    // Days end at 31, so "twenty" takes first to ninth and "thirty" only first. "thirty second"
    // gives nothing, and so does a bare "twenty".
    if (!day || *day > (tens == 20u ? 9 : 1)) return {};
    return SpokenNumber{i + 2, *tens + *day};
  }
  auto day = ordinal_day_value(word_at(tokens, i), language);
  if (!day) return {};
  return SpokenNumber{i + 1, *day};
}

// Knows more scales than parse_number_phrase multiplies by: "five billion" is read there as 5 with
// `next` on "billion", which a caller can recognise here.
bool is_scale_word(string_view word) {
  static constexpr string_view kWords[] = {"hundred",  "thousand",  "million",   "billion",
                                           "trillion", "тысяча",    "тысячу",    "тысячи",
                                           "тысяч",    "миллион",   "миллиона",  "миллионов",
                                           "миллиард", "миллиарда", "миллиардов"};
  return is_one_of(word, kWords);
}

bool is_range_or_negation_word(string_view word) {
  static constexpr string_view kWords[] = {
      "no", "or", "to", "not", "from", "minus", "until", "through", "between", "negative",
      "с",  "не", "ни", "до",  "по",   "от",    "или",   "либо",    "минус",   "между"};
  return is_one_of(word, kWords);
}

}  // namespace quillvox::cleanup
