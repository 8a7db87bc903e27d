/*
 * Rewrites a label and the number dictated behind it into the usual written form, or returns
 * nothing, which leaves the text as it stands. Field::convert looks at the label's token and picks
 * one of three ways: telephone numbers, requisites of a fixed length, or "номер" turned into "№"
 * behind the name of a document. The first two gather their digits through collect_digits, which
 * asks ends_number at the end whether the number really stops there. Any doubt on the way gives an
 * empty result for the whole field, not a shortened number. Positions are token indices, and
 * punctuation is judged from the text between two tokens.
 */
#include "text/cleanup/number_fields.h"

#include <algorithm>
#include <vector>

namespace quillvox::cleanup {
namespace {

using std::string_view;
using namespace std::string_view_literals;

// Line breaks are left out on purpose, so a gap with one in it isn't blank after trimming, and a
// label isn't joined to digits on the next line.
constexpr std::u32string_view kBlanks = U" \t\u00A0\u202F";
string_view trim_blanks(string_view text) {
  return trim_start(trim_end(text, kBlanks), kBlanks);
}

// The lookup form, the form to write and the two lengths that are accepted. Where only one length
// is right, both hold the same number, so the check needs no special case.
struct TaxLabel {
  string_view word, written;
  std::size_t digits, or_digits;
};
constexpr TaxLabel kTaxLabels[] = {{"инн", "ИНН", 10, 12},
                                   {"кпп", "КПП", 9, 9},
                                   {"бик", "БИК", 9, 9},
                                   {"огрн", "ОГРН", 13, 13},
                                   {"огрнип", "ОГРНИП", 15, 15}};
// Points into the static table, so the result stays valid; null when the word isn't there. The
// comparison is exact, and the table is in lower case.
const TaxLabel* tax_label(string_view word) {
  auto found = std::ranges::find(kTaxLabels, word, &TaxLabel::word);
  return found == std::end(kTaxLabels) ? nullptr : found;
}

// "ИНН" as recognisers may write it: "inn", "ihh", "нн" with a letter in front.
bool is_inn_lookalike(string_view word) {
  // Counts characters, not bytes, since a Cyrillic letter takes two bytes in UTF-8. The sets below
  // mix Latin and Cyrillic letters that look alike. So loose a match needs support from the
  // context, which convert_requisite asks of has_requisites_before.
  if (count_characters(word) != 3) return false;
  std::size_t place = 0;
  if (!U"inин"sv.contains(next_character(word, place))) return false;
  return all_characters(word.substr(place), [](char32_t c) { return U"hnн"sv.contains(c); });
}

bool is_phone_word(string_view word) {
  return is_one_of(word, {"phone", "telephone", "тел", "телефон", "телефона", "телефону"});
}

bool is_document_word(string_view word) {
  static constexpr string_view kWords[] = {
      "акт",          "акта",       "акту",       "акте",         "счет",         "счёт",
      "счета",        "счёта",      "счету",      "счёту",        "заказ",        "заказа",
      "заказу",       "заказе",     "заявка",     "заявки",       "заявке",       "заявку",
      "приказ",       "приказа",    "приказу",    "приказе",      "договор",      "договора",
      "договору",     "договоре",   "фактура",    "фактуры",      "фактуре",      "документ",
      "документа",    "документу",  "документе",  "протокол",     "протокола",    "протоколу",
      "протоколе",    "накладная",  "накладной",  "накладную",    "квитанция",    "квитанции",
      "квитанцию",    "соглашение", "соглашения", "доверенность", "доверенности", "допсоглашение",
      "допсоглашения"};
  return is_one_of(word, kWords);
}

// A label with what stands around it.
class Field {
 public:
  Field(string_view text, const NumberTokens& tokens, std::size_t label)
      : text_(text), tokens_(tokens), label_(label) {}

  std::optional<Replacement> convert() const;

 private:
  // The groups view either the text or the static digit strings in collect_digits, so they outlive
  // the call that gathered them. `next` is the first token behind the number.
  struct Digits {
    std::size_t next;
    std::vector<string_view> groups;  // as dictated
    std::string joined;
  };

  string_view word(std::size_t i) const { return word_at(tokens_, i); }
  // Unlike word(), which is empty behind the last token, this and between() index the tokens
  // directly: `first` must be below `next`, and `next` at most the token count.
  string_view raw(std::size_t first, std::size_t next) const {
    return text_.substr(tokens_[first].start, tokens_[next - 1].end - tokens_[first].start);
  }
  string_view between(std::size_t left, std::size_t right) const {
    return text_between(text_, tokens_, left, right);
  }
  string_view word_before(std::size_t distance) const;
  bool has_requisites_before() const;
  bool ends_number(std::size_t next) const;
  std::optional<Digits> collect_digits(std::size_t start, std::size_t most, bool is_phone,
                                       bool bracket_open) const;
  std::optional<Replacement> convert_phone() const;
  std::optional<Replacement> convert_requisite() const;

  // A view and a reference to the caller's data, so a Field must not outlive either.
  string_view text_;
  const NumberTokens& tokens_;
  std::size_t label_;
};

// Empty unless only blanks stand behind that word.
string_view Field::word_before(std::size_t distance) const {
  // Without this the unsigned subtraction would wrap near the start of the text. Only the gap
  // directly behind the word is checked, so a phrase of several words has to ask for each distance
  // in turn.
  if (distance > label_) return {};
  std::size_t i = label_ - distance;
  return trim_blanks(between(i, i + 1)).empty() ? word(i) : string_view();
}

// Within the sentence and a few words. The full stops of initials don't end it.
bool Field::has_requisites_before() const {
  auto is_initial = [&](std::size_t i) {
    string_view written = raw(i, i + 1);
    return count_characters(written) == 1 && is_uppercase(first_character(written));
  };
  // Walks back from the token before the label, over eight tokens at most.
  for (std::size_t i = label_, seen = 0; i-- > 0 && seen < 8; ++seen) {
    string_view gap = between(i, i + 1);
    if (contains_any(gap, "\n\r!.?")) {
      // A full stop is passed over only between initials or behind the last of several. In "ИП
      // Иванов И. И. ihh" the second "И" has an initial before it and the first has one behind it,
      // so the walk reaches "ИП". With a single "И." it stops there.
      bool among_initials =
          is_initial(i + 1) || (i > 0 && is_initial(i - 1) && between(i - 1, i).starts_with('.'));
      if (!is_initial(i) || trim_blanks(gap) != "." || !among_initials) return false;
    }
    if (tax_label(word(i)) ||
        is_one_of(word(i), {"ип", "ао", "ооо", "пао", "поставщик", "реквизиты", "покупатель"})) {
      return true;
    }
  }
  return false;
}

// What follows doesn't make the digits a part of something longer, or one of two numbers.
bool Field::ends_number(std::size_t next) const {
  string_view rest = trim_start(text_.substr(tokens_[next - 1].end), kBlanks);
  if (U"-‐‑–—()%+/\\_"sv.contains(first_character(rest))) return false;
  // A comma or full stop ends the number unless a digit follows, even after blanks: "7701234567,
  // 15" is refused, while a full stop before a word is fine.
  if (ends_with_any(rest.substr(0, 1), ",.") &&
      is_digit(first_character(trim_start(rest.substr(1), kBlanks)))) {
    return false;
  }
  // "или" right behind the digits announces a second number; with punctuation in between it starts
  // something new. The word is compared first, which also ensures that token `next` exists before
  // between() reads it.
  return !is_one_of(word(next), {"or", "to", "до", "или", "либо"}) ||
         !trim_blanks(between(next - 1, next)).empty();
}

std::optional<Field::Digits> Field::collect_digits(std::size_t start, std::size_t most,
                                                   bool is_phone, bool bracket_open) const {
  static constexpr string_view kDigits[] = {"0", "1", "2", "3", "4", "5", "6", "7", "8", "9"};
  // The digits that a token stands for, empty if none. Only telephone numbers may be dictated in
  // words, one digit to a word.
  auto group_at = [&](std::size_t i) -> string_view {
    if (digits_only(word(i))) return raw(i, i + 1);
    if (!is_phone) return {};
    if (word(i) == "нуль") return kDigits[0];
    for (Language language : {Language::English, Language::Russian}) {
      auto digit = number_word_value(word(i), language);
      // An empty optional compares as less than 9, so the second test is needed. The excluded
      // forms agree with a noun, so they count something and aren't dictated digits.
      if (digit <= 9u && digit && !is_one_of(word(i), {"одна", "одно", "две"})) {
        return kDigits[*digit];
      }
    }
    return {};
  };

  Digits digits{start, {}, {}};
  for (; digits.next < tokens_.size(); ++digits.next) {
    string_view joint, bare_joint;
    if (digits.next > start) {
      joint = bare_joint = trim_blanks(between(digits.next - 1, digits.next));
      // Takes the brackets off a joint such as ") (" or ")-", so that only a dash or nothing may
      // remain. For requisites the brackets stay, end the loop, and make ends_number refuse.
      if (is_phone) bare_joint = trim_blanks(trim_end(trim_start(joint, U")"), U"("));
      if (!bare_joint.empty() && !is_one_of(bare_joint, {"-", "‐", "‑", "–"})) break;
    }
    string_view group = group_at(digits.next);
    if (group.empty()) {
      // A word that begins with a digit, or a dash or bracket left hanging before this word, means
      // that the number was not read to its end. Any other word simply ends it.
      bool goes_on = is_numeric(first_character(word(digits.next))) || !bare_joint.empty() ||
                     joint.ends_with('(');
      if (goes_on) return {};
      break;
    }
    if (digits.next > start) {
      // Brackets hold one group, which isn't the "(0)" that callers from abroad leave out.
      bool closes = joint.starts_with(')');
      if (closes != bracket_open || joint.contains("))") || joint.contains("((")) return {};
      if (closes && digits.groups.back() == "0") return {};
      bracket_open = joint.ends_with('(');
    }
    digits.groups.push_back(group);
    digits.joined += group;
    if (digits.joined.size() > most) return {};
  }
  // The test for no groups comes first because ends_number reads the token before `next`. A
  // bracket still open here was never closed before another group.
  if (digits.groups.empty() || bracket_open || !ends_number(digits.next)) return {};
  return digits;
}

std::optional<Replacement> Field::convert_phone() const {
  const std::size_t next = label_ + 1;
  string_view gap = between(label_, next);
  std::size_t start = next;
  bool plus = false, bracket_open = false;
  const bool spoken_plus = is_one_of(word(next), {"plus", "плюс"});
  if (spoken_plus) {
    // "плюс" was the last word, with no digits behind it.
    if (++start == tokens_.size()) return {};
    string_view behind = trim_blanks(between(next, start));
    bracket_open = behind == "(";
    if (!bracket_open && !behind.empty()) return {};
  } else {
    // Takes the sign off the end of the gap and leaves the rest, which is later written back
    // behind the label: ": +" becomes ": ".
    auto cut = [&](char sign) {
      string_view trimmed = trim_end(gap, kBlanks);
      if (!trimmed.ends_with(sign)) return false;
      gap = trimmed.substr(0, trimmed.size() - 1);
      return true;
    };
    // The gap is read from its right end, so in "+(" the bracket has to go before the plus can be
    // seen.
    bracket_open = cut('(');
    plus = cut('+');
  }
  string_view mark = trim_blanks(gap);
  // A full stop may follow a shortened label, as in "тел. 8", but not before a spoken plus.
  if (!mark.empty() && mark != ":" && (spoken_plus || mark != ".")) return {};

  auto digits = collect_digits(start, 15, true, bracket_open);
  if (!digits) return {};
  // A view of `joined`, so it must not be read after the inserts below have changed that string.
  string_view number = digits->joined;
  const bool international = plus || spoken_plus;
  std::string written(raw(label_, next));
  written += gap;
  if (international) written += '+';
  // Eleven digits count as a Russian number with "+7", or with "8" and no plus. "+7" with another
  // count fails the next condition too, and so does any other number without a plus.
  if (number.size() == 11 && number[0] == (international ? '7' : '8')) {
    // Inserts from the back so that the earlier offsets still hold: 79123456789 becomes
    // 791234567-89, 7912345-67-89, 7912) 345-67-89 and then 7 (912) 345-67-89.
    written += digits->joined.insert(9, "-").insert(7, "-").insert(4, ") ").insert(1, " (");
  } else if (international && number.size() >= 8 && number[0] != '0' && number[0] != '7') {
    string_view as_dictated = raw(start, digits->next);
    // Behind a written plus, digits without letters or brackets keep their own separators.
    // Otherwise the groups are set apart by single spaces: "+49 (30) 123456" becomes "+49 30
    // 123456".
    bool in_digits = all_characters(
        as_dictated, [](char32_t each) { return !is_letter(each) && each != '(' && each != ')'; });
    if (plus && in_digits) {
      written += as_dictated;
    } else {
      for (string_view group : digits->groups) written.append(group) += ' ';
      written.pop_back();
    }
  } else {
    return {};
  }
  return Replacement{digits->next, std::move(written)};
}

std::optional<Replacement> Field::convert_requisite() const {
  string_view label = word(label_), gap = between(label_, label_ + 1), mark = trim_blanks(gap);
  if (!mark.empty() && mark != ":") return {};

  const TaxLabel* tax = tax_label(label);
  if (!tax && is_inn_lookalike(label) && has_requisites_before()) tax = &kTaxLabels[0];
  // By default the label stays as written. The zero lengths are placeholders that a branch below
  // replaces, or the function returns.
  TaxLabel field = {label, raw(label_, label_ + 1), 0, 0};
  if (tax) {
    field = *tax;
  } else if (label == "индекс" || (label == "адрес" && word_before(1) == "почтовый")) {
    field.digits = field.or_digits = 6;
  } else if (label == "с" ? label_ > 0 && is_one_of(word(label_ - 1), {"р", "к"}) &&
                                between(label_ - 1, label_) == "/"
                          : is_one_of(label, {"счет", "счёт"}) &&
                                is_one_of(word_before(1), {"корр", "корреспондентский", "расчетный",
                                                           "расчётный"})) {
    // "р/с" is met here as two tokens with the label on "с". What stands before the label is
    // outside the replacement and stays in the text.
    field.digits = field.or_digits = 20;
  } else {
    return {};
  }

  auto digits = collect_digits(label_ + 1, 20, false, false);
  if (!digits) return {};
  const std::size_t count = digits->joined.size();
  // The total must match exactly, however the digits were grouped: "инн: 7701 234567" has 4 + 6 =
  // 10 and becomes "ИНН: 7701234567", while 11 digits are refused.
  if (count != field.digits && count != field.or_digits) return {};
  if (field.written == "ИНН" && count == 12 && digits->groups.back().size() == 2) {
    // "ИНН 1234567890 12 рублей": the last two count something.
    static constexpr string_view kCounted[] = {
        "euros",  "руб",    "dollars", "percent", "евро",     "рубль",    "рубля",
        "рублей", "доллар", "доллара", "процент", "долларов", "процента", "процентов"};
    string_view counted = word(digits->next);
    if (is_unit_word(counted, Language::English) || is_unit_word(counted, Language::Russian) ||
        is_one_of(counted, kCounted)) {
      // The whole field is left alone, not converted with the first ten digits.
      return {};
    }
  }
  return Replacement{digits->next, std::string(field.written).append(gap) + digits->joined};
}

std::optional<Replacement> Field::convert() const {
  string_view label = word(label_);
  // The converters read the gap behind the label, so a token must follow. "с" is let in separately
  // because it is also a common preposition; convert_requisite accepts it only behind "р/" or
  // "к/".
  if (label_ + 1 >= tokens_.size() || (label != "с" && !is_field_label_word(label))) return {};
  if (is_phone_word(label)) return convert_phone();
  // "номер" alone isn't enough: it needs the name of a document or "счёт на оплату" directly
  // before it, and a digit behind it.
  if (label != "номер") return convert_requisite();

  // Only the word is replaced; the digits behind it stay as they are.
  bool of_document =
      is_document_word(word_before(1)) || (word_before(1) == "оплату" && word_before(2) == "на" &&
                                           is_one_of(word_before(3), {"счет", "счёт"}));
  bool has_number = trim_blanks(between(label_, label_ + 1)).empty() &&
                    is_digit(first_character(word(label_ + 1)));
  if (!of_document || !has_number) return {};
  return Replacement{label_ + 1, "№"};
}

}  // namespace

std::optional<Replacement> convert_number_field(string_view text, const NumberTokens& tokens,
                                                std::size_t i) {
  return Field(text, tokens, i).convert();
}

// Says only that a field may begin here. It also accepts words that convert() may still refuse for
// their context, such as "адрес" without "почтовый" or a lookalike of "инн".
bool is_field_label_word(string_view word) {
  return is_one_of(word, {"р/с", "к/с", "счет", "счёт", "номер", "адрес", "индекс"}) ||
         tax_label(word) || is_inn_lookalike(word) || is_phone_word(word);
}

}  // namespace quillvox::cleanup
