/*
 * Walks the words of a text from left to right and puts figures in place of spoken numbers. At
 * each word the readers are asked in turn: labelled fields, then numbers that the text elsewhere
 * writes in figures, then clocks, dates, amounts and appointments. A find carries its new text and
 * `next`, the word behind it. Unless a field label vouches for it, it is written only if the gaps,
 * signs and words around it leave it a number of its own. All edits refer to places in the text as
 * it came, and are applied together at the end.
 */
#include "text/cleanup/numbers.h"

#include <algorithm>

#include "text/cleanup/amounts.h"
#include "text/cleanup/number_fields.h"
#include "text/cleanup/number_words.h"

namespace quillvox::cleanup {
namespace {

using std::string_view;
using enum Language;

// The borders of what `read_appointment` looks at. A comma is none, so "call me, at five" still
// has its action.
constexpr string_view kClauseEnds = ".!?;\n\r";

// Rules that begin with a preposition leave it as it was written: their text goes behind it.
bool is_preposition(string_view word) {
  // The edit then starts at the end of this word, which is why the texts of the clocks, the
  // English date and the appointment open with a blank.
  return is_one_of(word, {"after", "at", "on", "в"});
}

// "At seven thirty pm"
std::optional<Replacement> read_english_clock(const NumberTokens& tokens, std::size_t at) {
  string_view hour_word = word_at(tokens, at + 1);
  std::optional<std::uint32_t> hour = number_word_value(hour_word, English);
  if (!hour) hour = parse_decimal_u16(hour_word);
  // The hour is a single word, spoken or in figures. "At seven thirty pm": hour 7 at the second
  // word, 30 behind it, then "pm", which gives " 7:30 PM".
  if (!hour || *hour < 1 || *hour > 12) return {};
  SpokenNumber minutes{at + 2, 0};
  // "Seven oh five": one digit must follow, here 5, and the minutes are written as "05". An "oh"
  // without a digit gives up the whole clock.
  if (word_at(tokens, minutes.next) == "oh") {
    auto digit = number_word_value(word_at(tokens, at + 3), English);
    if (!digit || *digit > 9) return {};
    minutes = {at + 4, *digit};
  } else if (auto spoken = parse_number_phrase(tokens, minutes.next, English)) {
    minutes = *spoken;
  }
  string_view half = word_at(tokens, minutes.next);
  // Without "am" or "pm" this is no clock, and "at five" is left for the later readers. Minutes
  // may be missing: they stay 0.
  if ((half != "am" && half != "pm") || minutes.value > 59) return {};
  return Replacement{minutes.next + 1, ' ' + std::to_string(*hour) + ':' +
                                           with_two_digits(minutes.value) +
                                           (half == "am" ? " AM" : " PM")};
}

// "В семь часов пять минут"
std::optional<Replacement> read_russian_clock(const NumberTokens& tokens, std::size_t at) {
  auto hour = parse_number_phrase(tokens, at + 1, Russian);
  // The word for hours is required, and behind it either "ровно" or minutes with their own word. A
  // bare "в семь часов" is not taken here.
  if (!hour || hour->value > 23 ||
      !is_one_of(word_at(tokens, hour->next), {"час", "часа", "часов"})) {
    return {};
  }
  const std::size_t next = hour->next + 1;
  if (word_at(tokens, next) == "ровно") {  // which stays
    return Replacement{next, ' ' + with_two_digits(hour->value) + ":00"};
  }
  auto minutes = parse_number_phrase(tokens, next, Russian);
  if (!minutes || minutes->value > 59 ||
      !is_one_of(word_at(tokens, minutes->next), {"минут", "минута", "минуты"})) {
    return {};
  }
  return Replacement{minutes->next + 1,
                     ' ' + with_two_digits(hour->value) + ':' + with_two_digits(minutes->value)};
}

// "On the fifth of january", "on may twenty first"
std::optional<Replacement> read_english_date(const NumberTokens& tokens, std::size_t on) {
  // Two orders of words. In "on the fifth of january" the month stands two places behind the day's
  // last word, in "on may twenty first" right behind "on". The day begins at `on + 2` in both.
  const bool day_first = word_at(tokens, on + 1) == "the";
  auto day = parse_ordinal_day(tokens, on + 2, English);
  if (!day || (day_first && word_at(tokens, day->next) != "of")) return {};
  const Month* month =
      match_month_name(word_at(tokens, day_first ? day->next + 1 : on + 1), English);
  if (!month || day->value > month->last_day) return {};
  const std::size_t next = day->next + (day_first ? 2 : 0);
  const string_view year = word_at(tokens, next);
  // A year in four digits stays where it is and only gets its comma: "on may fifth 2024" becomes
  // "on May 5, 2024".
  return Replacement{next, ' ' + std::string(month->english) + ' ' + std::to_string(day->value) +
                               (digits_only(year) && year.size() == 4 ? "," : "")};
}

// "Двадцать пятого декабря"
std::optional<Replacement> read_russian_date(const NumberTokens& tokens, std::size_t i) {
  // Starts at the day itself, not at a preposition, so the text has no blank in front.
  auto day = parse_ordinal_day(tokens, i, Russian);
  if (!day) return {};
  const Month* month = match_month_name(word_at(tokens, day->next), Russian);
  if (!month || day->value > month->last_day) return {};
  return Replacement{day->next + 1, std::to_string(day->value) + ' ' + std::string(month->russian)};
}

// "Let's meet at five": an hour, because of what the sentence asks to do then.
std::optional<Replacement> read_appointment(string_view text, const NumberTokens& tokens,
                                            std::size_t i) {
  static constexpr string_view kEnglishFollowers[] = {"near", "today", "outside", "tonight",
                                                      "tomorrow"};
  static constexpr string_view kRussianFollowers[] = {"у",      "утра",   "около",  "возле",
                                                      "завтра", "вечера", "сегодня"};
  // One of these anywhere in the clause, even behind the hour, leaves the words as they are. An
  // action counts only in front of the preposition.
  static constexpr string_view kDoubts[] = {"no",    "or",    "not", "don", "won", "can", "didn",
                                            "never", "doesn", "не",  "ни",  "или", "либо"};
  static constexpr string_view kActions[] = {
      "meet",     "call",      "start",      "begin",      "leave",      "starts",
      "begins",   "arrive",    "return",     "meeting",    "deliver",    "collect",
      "confirm",  "начнём",    "начнем",     "встреча",    "позвони",    "начнётся",
      "начнется", "позвонить", "встретимся", "начинается", "встретиться"};

  const Language language = tokens[i].text == "в" ? Russian : English;
  // The first word must be a number word by itself, whatever else the phrase parser would take.
  if (!number_word_value(word_at(tokens, i + 1), language)) return {};
  auto hour = parse_number_phrase(tokens, i + 1, language);
  if (!hour || hour->value < 1 || hour->value > (language == English ? 12 : 23)) return {};

  // With no clause end in front, `npos + 1` wraps to 0, the start of the text.
  const std::size_t start = text.substr(0, tokens[i].start).find_last_of(kClauseEnds) + 1;
  const std::size_t behind = tokens[hour->next - 1].end;
  const std::size_t end = std::min(text.find_first_of(kClauseEnds, behind), text.size());
  if (text.substr(end).starts_with('?')) return {};
  string_view rest = trim_start(text.substr(behind, end - behind));
  string_view follower = word_at(tokens, hour->next);
  bool may_follow = language == English ? is_one_of(follower, kEnglishFollowers)
                                        : is_one_of(follower, kRussianFollowers);
  // The clause must end with the hour or go on with a listed word right behind it: "meet at five
  // tomorrow" passes, "meet at five people" and "meet at five, tomorrow" don't.
  if (!rest.empty() && (!may_follow || !is_letter(first_character(rest)))) return {};

  bool has_action = false;
  for (const NumberToken& token : tokens) {
    if (token.start < start || token.start >= end) continue;
    if (is_one_of(token.text, kDoubts)) return {};
    has_action |= token.start < tokens[i].start && is_one_of(token.text, kActions);
  }
  if (!has_action) return {};
  return Replacement{hour->next, ' ' + std::to_string(hour->value)};
}

std::optional<Replacement> read_number(string_view text, const NumberTokens& tokens,
                                       std::size_t i) {
  string_view word = tokens[i].text;
  std::optional<Replacement> found;
  // The first reader to find something wins. The appointment, which has to judge by the rest of
  // the clause, comes last, and "on" never gets there.
  if (word == "at") found = read_english_clock(tokens, i);
  if (word == "в") found = read_russian_clock(tokens, i);
  if (word == "on") found = read_english_date(tokens, i);
  if (!found) found = read_russian_date(tokens, i);
  if (!found) found = parse_amount(text, tokens, i, English);
  if (!found) found = parse_amount(text, tokens, i, Russian);
  if (!found && is_preposition(word) && word != "on") found = read_appointment(text, tokens, i);
  return found;
}

bool is_spoken_number(string_view word) {
  return number_word_value(word, English) || number_word_value(word, Russian);
}
bool is_any_number(string_view word) {
  return digits_only(word) || is_spoken_number(word);
}
// Words that a number stands behind to tell which one.
bool is_numbered_word(string_view word) {
  static constexpr string_view kWords[] = {
      "press",   "dial",   "option",  "page",  "room",  "number", "line",     "gate",    "step",
      "chapter", "part",   "version", "item",  "level", "нажми",  "нажмите",  "номер",   "пункт",
      "кабинет", "строка", "шаг",     "глава", "дом",   "этаж",   "страница", "квартира"};
  return is_one_of(word, kWords);
}
bool is_possessive(string_view word) {
  return is_one_of(word, {"own", "my", "his", "her", "our", "your", "their", "its"});
}

// The words of the number stand together. Only "twenty-five" may have a hyphen.
bool is_unbroken(string_view text, const NumberTokens& tokens, std::size_t first,
                 std::size_t next) {
  for (std::size_t i = first + 1; i < next; ++i) {
    string_view gap = text_between(text, tokens, i - 1, i);
    if (gap == "-") {
      auto tens = number_word_value(tokens[i - 1].text, English);
      auto ones = number_word_value(tokens[i].text, English);
      if (!ones) ones = ordinal_day_value(tokens[i].text, English);
      // An empty optional is less than any number, so a word that is none fails at `>=`. A hyphen
      // that doesn't pass goes on to the check below, where it breaks the number, as a line break
      // does.
      if (tens >= 20u && ones >= 1u && ones <= 9u) continue;
    }
    if (contains_any(gap, "\n\r") || !all_characters(gap, is_space)) return false;
  }
  return true;
}

// A sign beside the number makes it a part of a formula, a range or an address.
bool touches_sign(string_view before, string_view after) {
  // Blanks and tabs between the sign and the number don't part them, a line break does.
  static constexpr std::u32string_view kSigns = U"$%'+-/@\\_£–—’€₽";
  return kSigns.contains(last_character(trim_end(before, U" \t"))) ||
         kSigns.contains(first_character(trim_start(after, U" \t")));
}

// The word in front takes the number into a range, a negation or a longer number.
bool belongs_to_word_before(string_view text, const NumberTokens& tokens, std::size_t first) {
  if (first == 0) return false;
  string_view gap = text_between(text, tokens, first - 1, first);
  // Anything else in the gap, such as a semicolon or a line break, parts the number from the word
  // before.
  if (gap.find_first_not_of("\t %,.:") != gap.npos) return false;
  const bool only_space = trim(gap).empty();
  string_view word = tokens[first - 1].text;
  if (only_space && (is_range_or_negation_word(word) || is_scale_word(word) ||
                     is_one_of(word, {"целая", "целых", "point"}))) {
    return true;
  }
  // Behind figures, a mark with a blank starts a new number; a mark alone, as in "5,five",
  // doesn't. Behind a number in words even ", " keeps the two together. After a percent sign the
  // number is free.
  if (is_any_number(word)) {
    // "5, five dollars" are two numbers, "ten, fifteen dollars" one guess.
    return !gap.contains('%') && (only_space || gap.size() < 2 || !digits_only(word));
  }
  if (only_space && is_possessive(word)) return true;  // "my own two feet"
  // What stands behind "and" may be only the tail of a longer number, if a number or a scale word
  // comes before it.
  return first >= 2 && (word == "and" || word == "и") &&
         (is_any_number(tokens[first - 2].text) || is_scale_word(tokens[first - 2].text));
}

bool belongs_to_word_behind(string_view text, const NumberTokens& tokens, std::size_t next) {
  // A mark between them frees the number: "five dollars, sixty five".
  if (next >= tokens.size() ||
      text_between(text, tokens, next - 1, next).find_first_not_of(" \t") != text.npos) {
    return false;
  }
  string_view word = tokens[next].text;
  // "Пять метров с половиной" is a number still, "с лишним" is not.
  bool has_remark = word == "с" && is_unit_word(tokens[next - 1].text, Russian) &&
                    next + 1 < tokens.size() &&
                    !is_one_of(tokens[next + 1].text, {"половиной", "четвертью", "третью"});
  // "Five dollars sixty five", "six foot two", "twelve feet by twenty"
  const bool goes_on =
      is_spoken_number(word) || is_scale_word(word) ||
      (word == "by" && next + 1 < tokens.size() && is_spoken_number(tokens[next + 1].text));
  // A remark lifts the refusal only for "с". With "минут", "am" or "pm" behind it, the number is a
  // piece of a time that no clock reader took whole.
  return goes_on || (is_range_or_negation_word(word) && !has_remark) ||
         is_one_of(word, {"минут", "am", "pm"});
}

// "Press one" where the same text has "press 4": recognisers write now this, now that.
std::optional<Replacement> write_like_others(const NumberTokens& tokens, std::size_t i) {
  if (i == 0 || !is_numbered_word(tokens[i - 1].text) || digits_only(tokens[i].text)) return {};
  for (Language language : {English, Russian}) {
    const auto number = parse_number_phrase(tokens, i, language);
    if (!number) continue;
    // Searches the whole text, before and behind, for the same label with figures. In "press 4 or
    // press one" the first pair is proof enough, and "one" becomes "1". Figures behind another
    // label prove nothing.
    for (std::size_t k = 1; k < tokens.size(); ++k) {
      if (tokens[k - 1].text == tokens[i - 1].text && digits_only(tokens[k].text))
        return Replacement{number->next, std::to_string(number->value)};
    }
  }
  return {};
}

}  // namespace

std::string convert_spoken_numbers(string_view text) {
  const NumberTokens tokens = tokenize_number_words(text);
  Edits edits;
  for (std::size_t i = 0; i < tokens.size();) {
    auto found = convert_number_field(text, tokens, i);
    bool stands = found.has_value();  // its label leaves no doubt
    if (!found) found = write_like_others(tokens, i);
    if (!found) found = read_number(text, tokens, i);
    if (!found) {
      ++i;
      continue;
    }
    // A reader must return a `next` beyond `i`: the word before it is the last one of the number,
    // and the loop moves on by it.
    const std::size_t end = tokens[found->next - 1].end;
    stands = stands || (is_unbroken(text, tokens, i, found->next) &&
                        !touches_sign(text.substr(0, tokens[i].start), text.substr(end)) &&
                        !belongs_to_word_before(text, tokens, i) &&
                        !belongs_to_word_behind(text, tokens, found->next));
    if (stands) {
      bool keeps_first = is_preposition(tokens[i].text);
      edits.replace(keeps_first ? tokens[i].end : tokens[i].start, end, std::move(found->text));
    }
    // A refused find is passed over whole too, so that no part of it is tried again as a number of
    // its own.
    i = found->next;
  }
  std::string result(text);
  edits.apply(result);
  return result;
}

bool is_number_trigger_word(string_view word) {
  // Unlike in `is_preposition`, "on" is missing: its own rule needs the name of a month as well.
  return is_one_of(word, {"after", "at", "в"}) || is_numbered_word(word) ||
         is_field_label_word(word) || is_unit_word(word, English) || is_unit_word(word, Russian);
}

}  // namespace quillvox::cleanup
