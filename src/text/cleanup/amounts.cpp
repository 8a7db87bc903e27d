/*
 * Turns a spoken number and the money word, percent word or unit behind it into figures, or
 * declines so that the words stay. parse_amount leads: it reads the whole number, lets
 * read_decimals add a fraction, then looks for a row of kSigns with optional cents or, failing
 * that, for a unit. A token index moves forward through these steps, each helper starting where
 * the last one stopped. No state outlives a call, and when parse_amount returns nothing, whatever
 * it had built is dropped.
 */
#include "text/cleanup/amounts.h"

#include <algorithm>
#include <array>

namespace quillvox::cleanup {
namespace {

using std::string_view;
using Forms = std::array<string_view, 3>;

// in_front and behind are added exactly as they stand, so a space before the sign has to be part
// of behind: " €" gives "5 €", "%" gives "5%".
struct Sign {
  Language language;
  Forms words;
  string_view in_front, behind;
  Forms cents = {};  // none where the first is empty
};
constexpr Forms kEnglishCents = {"cent", "cents"}, kRussianCents = {"цент", "цента", "центов"};
constexpr Sign kSigns[] = {
    {Language::English, {"dollar", "dollars"}, "$", "", kEnglishCents},
    {Language::English, {"euro", "euros"}, "€", "", kEnglishCents},
    {Language::English, {"pound", "pounds"}, "£", ""},  // only before "sterling"
    {Language::English, {"percent"}, "", "%"},
    {Language::Russian, {"евро"}, "", " €", kRussianCents},
    {Language::Russian, {"доллар", "доллара", "долларов"}, "", " $", kRussianCents},
    {Language::Russian, {"рубль", "рубля", "рублей"}, "", " ₽", {"копейка", "копейки", "копеек"}},
    {Language::Russian, {"процент", "процента", "процентов"}, "", "%"}};

// Forms with fewer than three words are padded with empty strings. Without the test for an empty
// word, that padding would match a place where there is no word.
bool contains(const Forms& forms, string_view word) {
  return !word.empty() && std::ranges::find(forms, word) != forms.end();
}

// "Point one four" and "целых пять десятых" behind the number. False for something else that begins
// like them.
bool read_decimals(const NumberTokens& tokens, Language language, std::size_t& next,
                   std::string& amount) {
  if (language == Language::English) {
    if (word_at(tokens, next) != "point") return true;
    const std::size_t first = ++next;
    amount += '.';
    // Digits are read one by one, at most six: "point one four" adds ".14". A word worth more than
    // 9 ends the fraction, and "point" without any digit behind it makes the whole amount fail.
    for (; next < first + 6; ++next) {
      auto digit = number_word_value(word_at(tokens, next), language);
      if (!digit || *digit > 9) break;
      amount += std::to_string(*digit);
    }
    return next > first;
  }
  if (!is_one_of(word_at(tokens, next), {"целая", "целых"})) return true;
  if (word_at(tokens, ++next) == "и") ++next;
  auto fraction = parse_number_phrase(tokens, next, language);
  if (!fraction) return false;
  string_view part = word_at(tokens, fraction->next);
  const int digits = is_one_of(part, {"десятая", "десятых"}) ? 1
                     : is_one_of(part, {"сотая", "сотых"})   ? 2
                                                             : 0;
  // The fraction has to fit its places: "двенадцать десятых" is refused because 12 is more than 9.
  // Hundredths are padded, so "пять сотых" becomes ",05" while "пять десятых" becomes ",5".
  if (fraction->value > (digits == 2 ? 99 : digits == 1 ? 9 : 0) || digits == 0) return false;
  amount +=
      ',' + (digits == 2 ? with_two_digits(fraction->value) : std::to_string(fraction->value));
  next = fraction->next + 1;
  return true;
}

struct Cents {
  std::size_t word;  // their token
  std::uint32_t value;
};
// "(And) fifty cents" right behind a token.
std::optional<Cents> read_cents(string_view text, const NumberTokens& tokens, std::size_t behind,
                                Language language) {
  std::size_t place = behind + 1;
  if (word_at(tokens, place) == (language == Language::English ? "and" : "и")) ++place;
  string_view word = word_at(tokens, place);
  std::optional<SpokenNumber> number;
  if (digits_only(word) && word.size() == 2) {  // "05" as well
    number = {place + 1, std::uint32_t(word[0] - '0') * 10 + std::uint32_t(word[1] - '0')};
  } else {
    number = parse_number_phrase(tokens, place, language);
  }
  // Punctuation or a line break between the money word and the cents word means that they aren't
  // one sum, so "ten dollars. Fifty cents" isn't joined to $10.50.
  if (!number || !is_cents_word(word_at(tokens, number->next)) ||
      contains_any(text_between(text, tokens, behind, number->next), "\n\r!:;?,.")) {
    return {};
  }
  return Cents{number->next, number->value};
}

// The last token of a unit, such as "square feet".
std::optional<std::size_t> end_of_unit(const NumberTokens& tokens, std::size_t i,
                                       Language language) {
  static constexpr string_view kDimensions[] = {"square",     "cubic",       "квадратный",
                                                "квадратных", "квадратного", "кубический",
                                                "кубических", "кубического"};
  static constexpr string_view kEnglishLengths[] = {"inches", "yards", "foot",
                                                    "feet",   "inch",  "yard"};
  string_view word = word_at(tokens, i);
  if (is_unit_word(word, language)) return i;
  string_view unit = word_at(tokens, i + 1);
  if (!is_one_of(word, kDimensions) || !is_unit_word(unit, language)) return {};
  // Only lengths can be squared or cubed. Searching for a part of the word also catches plurals,
  // case endings and compounds such as "kilometers".
  bool is_length = unit.contains("meter") || unit.contains("metre") || unit.contains("метр") ||
                   is_one_of(unit, kEnglishLengths);
  if (!is_length) return {};
  return i + 1;
}

}  // namespace

std::optional<Replacement> parse_amount(string_view text, const NumberTokens& tokens, std::size_t i,
                                        Language language) {
  auto number = parse_number_phrase(tokens, i, language);
  if (!number) return {};
  // "Two million dollars" is easier to read than seven figures.
  if (number->value >= 1'000'000 && number->value % 1'000'000 == 0) return {};
  std::size_t next = number->next;
  std::string amount = std::to_string(number->value);
  if (!read_decimals(tokens, language, next, amount)) return {};

  string_view counted = word_at(tokens, next);
  const Sign* sign = std::ranges::find_if(kSigns, [&](const Sign& each) {
    return each.language == language && contains(each.words, counted);
  });
  if (sign == std::end(kSigns)) sign = nullptr;
  const bool is_pound = counted.starts_with("pound");
  // Without "sterling" the word gets no sign and is tried as a unit below. With it, two tokens are
  // consumed instead of one.
  if (is_pound && word_at(tokens, next + 1) != "sterling") sign = nullptr;

  std::size_t end;
  if (sign) {
    end = next + (is_pound ? 2 : 1);
    auto cents = sign->cents[0].empty() ? std::nullopt : read_cents(text, tokens, next, language);
    if (cents) {
      const bool fits = contains(sign->cents, word_at(tokens, cents->word)) && cents->value <= 99;
      // Cents must belong to this currency, be at most 99 and follow a whole number. "Two dollars
      // and five cents" gives "2" + ".05" and then "$2.05", but "two point five dollars and five
      // cents" stays in words.
      if (!fits || contains_any(amount, ".,")) return {};
      amount += (language == Language::English ? '.' : ',') + with_two_digits(cents->value);
      end = cents->word + 1;
    }
    amount.insert(0, sign->in_front).append(sign->behind);
  } else {
    auto unit = end_of_unit(tokens, next, language);
    if (!unit) return {};
    // "He stood on one foot", "we walk on two feet"
    const bool stands = (number->value == 1 && counted == "foot") ||
                        (counted == "feet" && i > 0 && word_at(tokens, i - 1) == "on");
    if (stands) return {};
    if (is_uppercase(first_character(text.substr(tokens[next].start))))
      return {};  // "Seven Mile Beach"
    end = *unit + 1;
    // The unit is copied from the text together with the space before it, so its spelling is kept:
    // "five square feet" becomes "5 square feet".
    amount += text.substr(tokens[next - 1].end, tokens[*unit].end - tokens[next - 1].end);
  }

  // Cents that belong to it and couldn't be written with it: then all stays in words.
  if (is_cents_word(word_at(tokens, end))) return {};
  // read_cents turns down "two dollars, and fifty cents" for its comma. This second look finds
  // those cents behind "and" and prevents a mix of "$2" and spoken cents.
  if (is_one_of(word_at(tokens, end), {"and", "и"})) {
    auto more = parse_number_phrase(tokens, end + 1, language);
    if (more && is_cents_word(word_at(tokens, more->next))) return {};
  }
  // end is the first token behind the amount; the tokens from i up to it are what the new text
  // replaces.
  return Replacement{end, std::move(amount)};
}

}  // namespace quillvox::cleanup
