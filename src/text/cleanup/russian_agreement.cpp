// Russian words in the form that their neighbours ask for.
#include <charconv>

#include "text/cleanup/russian_prose.h"

namespace quillvox::cleanup {
namespace {

// Only a nominative noun can be a subject, and as a noun it is always third person. The gender
// stays empty where the tag names none.
std::optional<Agreement> subject_agreement(const Parse& parse) {
  const auto number = parse.tag.one_of(kNumbers);
  if (!parse.tag.has("NOUN nomn") || number.empty()) return std::nullopt;
  return Agreement{number, "3per", parse.tag.one_of(kGenders)};
}

// What a count asks of its noun depends on its last digit alone: 10 stands for all teens, 20 for
// all tens, 100 for all hundreds. Digits give their value.
std::optional<std::uint64_t> count_value(std::string_view word) {
  std::string_view digits = word;
  if (digits.starts_with('+')) digits.remove_prefix(1);
  // Figures too large for 64 bits fall through to the table, match no row and give nothing.
  if (digits_only(digits)) {
    std::uint64_t value = 0;
    if (std::from_chars(digits.data(), digits.data() + digits.size(), value).ec == std::errc())
      return value;
  }
  struct Row {
    std::uint64_t value;
    std::string_view words;  // each between blanks
  };
  constexpr Row kRows[] = {
      {0, " ноль нуль "},
      {1, " один одна одно "},
      {2, " два две двух полтора полторы "},
      {3, " три трёх трех "},
      {4, " четыре четырёх четырех "},
      {5, " пять "},
      {6, " шесть "},
      {7, " семь "},
      {8, " восемь "},
      {9, " девять "},
      {10,
       " десять одиннадцать двенадцать тринадцать четырнадцать пятнадцать шестнадцать семнадцать "
       "восемнадцать девятнадцать "},
      {20, " двадцать тридцать сорок пятьдесят шестьдесят семьдесят восемьдесят девяносто "},
      {100, " сто двести триста четыреста пятьсот шестьсот семьсот восемьсот девятьсот "}};
  if (word.empty()) return std::nullopt;
  // The blanks on both sides make whole words match: "пять" is not found inside of "пятьдесят".
  const std::string lower = " " + lower_case(word) + " ";
  for (const Row& row : kRows) {
    if (row.words.find(lower) != row.words.npos) return row.value;
  }
  return std::nullopt;
}

// The verb in the form that its subject asks for. Nothing when it has it, and when the word could
// be put right in two ways.
std::optional<std::string> inflect_verb(const Parses& verb, const Agreement& subject,
                                        bool may_be_imperative, bool may_change_person) {
  // One reading as a proper name is enough to leave the word alone, and so is an imperative unless
  // the caller allows it. This has to be known before any form is built, so it takes a loop of its
  // own.
  for (const Parse& parse : verb) {
    if (is_proper_name(parse) || (!may_be_imperative && parse.tag.has("impr"))) return std::nullopt;
  }
  std::optional<std::string> right;
  for (const Parse& parse : verb) {
    if (!parse.tag.has("VERB") || parse.tag.has("impr")) continue;
    const std::string_view tense = parse.tag.one_of(kTenses);
    if (tense.empty() || !parse.tag.has("indc")) return std::nullopt;
    std::string_view gender, person;
    if (tense == "past") {
      // The past tense shows gender in the singular. "Я" and "ты" do not tell theirs, so "я
      // пришла" and "я пришёл" both stay; in the plural no gender is asked for.
      if (subject.number == "sing" && subject.gender.empty()) return std::nullopt;
      if (subject.number == "sing") gender = subject.gender;
    } else if (parse.tag.has(subject.person) || (may_change_person && parse.tag.has("3per"))) {
      person = subject.person;
    } else {
      return std::nullopt;
    }
    const std::string names = join_names({"VERB", "indc", tense, subject.number, gender, person});
    // A single reading that already agrees ends the search, even when an earlier one has given a
    // form.
    if (parse.tag.has(names)) return std::nullopt;
    const auto form = inflect(parse, names);
    if (!form || (right && *right != form->word)) return std::nullopt;
    right = form->word;
  }
  return right;
}

// The word that all forms with these names share, in one of the cases. Nothing for "год", of which
// there are "годов" and "лет".
std::optional<std::string> only_form(const Parse& parse, std::string_view names,
                                     std::string_view cases = kCases) {
  std::optional<std::string> only;
  for (const Parse& form : forms_of(parse)) {
    // Forms without one of the cases are passed over. With "NOUN gent plur", "рубль" gives
    // "рублей"; when no form fits, the result is empty.
    if (!form.tag.has(names) || form.tag.one_of(cases).empty()) continue;
    if (only && *only != form.word) return std::nullopt;
    only = form.word;
  }
  return only;
}

}  // namespace

// The table holds small letters and is compared exactly, so a word that may have a capital must be
// passed through lower() first. The first and second person carry no gender, which inflect_verb()
// relies on.
std::optional<Agreement> pronoun_agreement(std::string_view word) {
  constexpr std::pair<std::string_view, Agreement> kPronouns[] = {
      {"я", {"sing", "1per"}},           {"ты", {"sing", "2per"}},
      {"он", {"sing", "3per", "masc"}},  {"она", {"sing", "3per", "femn"}},
      {"оно", {"sing", "3per", "neut"}}, {"мы", {"plur", "1per"}},
      {"вы", {"plur", "2per"}},          {"они", {"plur", "3per"}}};
  for (const auto& [pronoun, agreement] : kPronouns) {
    if (pronoun == word) return agreement;
  }
  return std::nullopt;
}

// The number in front of the word, which may have an adjective behind it: "пять новых …". "Пять
// первых" is two numbers.
std::optional<Prose::Count> Prose::count_before(std::size_t i) const {
  // The word must not be the first of the text, or i - 1 wraps round. correct() begins at 1 for
  // this reason too.
  std::size_t last = i - 1;
  auto value = count_value(word(last).text);
  if (!value && follows(last)) {
    // One adjective may stand between, if it is plural, no ordinal, and in a case that goes with a
    // count. In "пять новых рубль" the search then moves from "новых" to "пять".
    const bool adjective = std::ranges::any_of(parses(last), [](const Parse& parse) {
      return parse.tag.has("ADJF plur") && !parse.tag.has("Anum") &&
             !parse.tag.one_of("nomn accs gent").empty();
    });
    if (adjective) value = count_value(word(--last).text);
  }
  if (!value) return std::nullopt;

  // The words of the same number that stand before it: "сто двадцать пять".
  std::size_t first = last;
  // In "сто двадцать пять" the walk starts with 5, takes 20 because 5 is below 10, then 100
  // because 20 is below 100, and first ends at "сто". Neighbours that do not add up, as in "пять
  // десять", or that mix in figures, as in "сто 5", give no count at all.
  for (std::uint64_t joined = *value; follows(first); --first) {
    const auto higher = count_value(word(first - 1).text);
    if (!higher) break;
    const bool joins = (*higher == 20 && joined >= 1 && joined <= 9) ||
                       (*higher == 100 && joined >= 1 && joined <= 99);
    if (!joins || is_digit(first_character(word(last).text)) ||
        is_digit(first_character(word(first - 1).text))) {
      return std::nullopt;
    }
    joined = *higher;
  }
  // The value stays that of the last word, 5 for "сто двадцать пять", because the noun depends on
  // nothing else. The first word is kept so that counts() can look at what stands before the whole
  // number.
  return Count{*value, first, last, digits_only(word(last).text)};
}

// Not a year, a date, a decimal number, one of a list or a part of something else.
bool Prose::counts(const Count& count, std::size_t i) const {
  const std::string_view number = word(count.last).text;
  // "2021 год" names a year, so four figures before a form of "год" are no count, while "21 год"
  // still is one. Neither are "05" and a number before the name of a month.
  if (count_value(word(i).text) || (number.size() > 1 && number.starts_with('0')) ||
      (count.in_figures && number.size() == 4 &&
       is_any(i, {"год", "года", "году", "годе", "годом"})) ||
      match_month_name(word(i).text, Language::Russian)) {
    return false;
  }
  // "Ноль внимания", "пять плюс пять"
  if ((count.value == 0 && can_be_noun(i, "gent")) || count_value(word(i + 1).text)) return false;

  // This wraps round when the number opens the text, so count.first must be compared with 0 below
  // before the word is read.
  const std::size_t before = count.first - 1;
  if (follows(count.first)) {
    // A preposition or a word like "около" may ask for another case than the bare count does.
    // Figures behind a noun can be its number, as in "дом 5", and count nothing.
    return !can_be(before, "PREP") && !(count.in_figures && can_be(before, "NOUN")) &&
           !is_one_of(lower(before), {"не", "нет", "более", "менее", "свыше", "около"});
  }
  if (count.first == 0 || !count_value(word(before).text)) return true;
  // Two numbers with a mark between them belong together in "3,5", "10:30" and "5–7". A full stop
  // joins them only without a blank: "3.5" is one number, but in "3. 5" the second begins anew.
  const std::string_view gap = between(word(before).end, word(count.first).start);
  return gap != "." && !contains_any(gap, ",:") && !gap.contains("–") && !gap.contains("—");
}

// "пять рубль", "две книга", "двадцать один рублей"
std::optional<std::string> Prose::agree_with_count(std::size_t i) const {
  const auto count = count_before(i);
  if (!count || !counts(*count, i)) return std::nullopt;
  const Parses& all = parses(i);
  // The readings as a common noun must share one dictionary form, as nobody can tell otherwise
  // which word to inflect. A possible adjective and a noun that is never declined are left out
  // too.
  const auto noun = std::ranges::find_if(all, is_common_noun);
  if (can_be(i, "ADJF") || noun == all.end() || noun->tag.has("Fixd") ||
      std::ranges::any_of(all, [&](const Parse& parse) {
        return is_common_noun(parse) && parse.normal_form != noun->normal_form;
      })) {
    return std::nullopt;
  }
  const bool feminine = noun->tag.has("femn");
  const std::string spoken = lower(count->last);
  // In "два книга" either word may be the wrong one, so neither is changed.
  if ((spoken == "два" && feminine) || (spoken == "две" && !feminine)) return std::nullopt;
  // "Двух" and its like are kept for living beings here: they ask for the genitive plural, "двух
  // сотрудников", where "два" asks for the singular.
  const bool oblique = is_one_of(spoken, {"двух", "трёх", "трех", "четырёх", "четырех"});
  if (oblique && !noun->tag.has("anim")) return std::nullopt;

  // 22 gives tens 22 and ones 2, so it is few and asks for "рубля"; 12 also ends in 2 but lies
  // among the teens and asks for "рублей". 21 is one, 11 is not. A spoken teen arrives as 10 and
  // has ones 0, which leads to the same plural.
  const std::uint64_t tens = count->value % 100, ones = count->value % 10;
  const bool one = ones == 1 && tens != 11,
             few = ones >= 2 && ones <= 4 && (tens < 12 || tens > 14);
  if (one) return can_be_noun(i, "sing") ? std::nullopt : singular_counted(i, *count);
  const std::string_view number = few && !oblique ? "sing" : "plur";
  const std::string names = join_names({"gent", number});
  // The noun may already be right in one of its readings. After 2 to 4 a living being in the
  // genitive plural stays as well, as in "вижу 3 сотрудников".
  if (can_be_noun(i, names) || (few && can_be_noun(i, "gent anim plur"))) return std::nullopt;
  return counted_form(i, join_names({"NOUN", names}), kCases);
}

// "Один" goes with "сотрудник" alone, but "21" also with "сотрудника".
std::optional<std::string> Prose::singular_counted(std::size_t i, const Count& count) const {
  const bool nominative = can_be_noun(i, "nomn"), accusative = can_be_noun(i, "accs");
  // "Рублей" is neither nominative nor accusative, so both cases are tried, and they agree on
  // "рубль". "Книг" gets nothing, because "книга" and "книгу" would both do.
  if (nominative == accusative) return counted_form(i, "NOUN sing", "accs nomn");
  if (nominative) return counted_form(i, "NOUN sing", "nomn");
  // The search cannot fail: agree_with_count() has found a common noun among the same readings
  // before it calls this.
  const bool animate = std::ranges::find_if(parses(i), is_common_noun)->tag.has("anim");
  if (animate && count.in_figures) return std::nullopt;
  return counted_form(i, "NOUN sing", animate ? "nomn" : "accs");
}

// Nouns that are written alike can differ here: "стульев" is one of them, "стулов" the other.
std::optional<std::string> Prose::counted_form(std::size_t i, std::string_view names,
                                               std::string_view cases) const {
  // A word that can be nominative or accusative is judged by those readings alone, any other by
  // its genitive. A word that is only dative has neither, so nothing is returned.
  const bool direct = can_be_noun(i, "nomn") || can_be_noun(i, "accs");
  std::optional<std::string> right;
  for (const Parse& parse : parses(i)) {
    if (!is_common_noun(parse) || parse.tag.one_of(direct ? "accs nomn" : "gent").empty()) continue;
    const auto form = only_form(parse, names, cases);
    if (!form || (right && *right != *form)) return std::nullopt;
    right = form;
  }
  return right;
}

// "для моей машина"
std::optional<std::string> Prose::agree_with_preposition(std::size_t i) const {
  constexpr std::size_t kFarthest = 4;
  std::size_t preposition = i;
  do {
    // The distance is tested before the step, so the preposition stands at most four words back,
    // with up to three words between.
    if (!follows(preposition) || i - preposition == kFarthest) return std::nullopt;
    --preposition;
  } while (!is_any(preposition, {"для", "без", "из", "от", "Для", "Без", "Из", "От"}));
  // Something must stand between the two, and a preposition that opens the sentence is not used.
  if (preposition == i - 1 || word(preposition).starts_sentence) return std::nullopt;
  bool possessive = false;
  for (std::size_t k = preposition + 1; k < i; ++k) {
    if (!word(k).small || !can_be(k, "ADJF gent sing")) return std::nullopt;
    possessive = possessive || is_any(k, {"твоей", "своей", "нашей", "вашей", "моей"});
  }
  const auto all = [](const Parses& parses, auto test) {
    return !parses.empty() && std::ranges::all_of(parses, test);
  };
  // A word behind the noun must be a genitive noun in every reading, as in "для моей машина
  // брата". Any other might be what the possessive belongs to.
  if (!possessive || (follows(i + 1) && !all(parses(i + 1), [](const Parse& parse) {
                        return parse.tag.has("NOUN gent");
                      }))) {
    return std::nullopt;
  }

  // The readings are copied because proper names are taken out of them.
  Parses nouns = parses(i);
  std::erase_if(nouns, is_proper_name);  // "машина" may be Машин's
  // The test reads nouns.front(), which holds only because all() turns down an empty list first.
  const bool clear = all(nouns, [&](const Parse& parse) {
    return parse.tag.has("NOUN inan sing") && !parse.tag.one_of("accs nomn").empty() &&
           parse.word == nouns.front().word && parse.normal_form == nouns.front().normal_form;
  });
  if (!clear || nouns.front().tag.one_of(kGenders).empty()) return std::nullopt;
  return only_form(nouns.front(), "sing gent");
}

// "мы пошёл", "она пришёл"
std::optional<std::string> Prose::agree_with_subject(std::size_t i) const {
  if (!can_be(i, "VERB")) return std::nullopt;
  std::size_t subject = i;
  bool negated = false;
  // Walks left over adverbs and particles to the word that may be the subject. In "она уже не
  // пришёл" it passes "не", which sets negated, then "уже", and stops at "она". A word counts as
  // an adverb only if no reading is more than an adverb or a short adjective.
  for (bool passed = true; passed;) {
    if (!follows(subject)) return std::nullopt;
    --subject;
    const Parses& all = parses(subject);
    const bool adverb = can_be(subject, "ADVB") && std::ranges::all_of(all, [](const Parse& parse) {
                          return parse.tag.has("ADVB") || parse.tag.has("ADJS");
                        });
    const std::string passing = lower(subject);
    negated = negated || passing == "не";
    passed = adverb || is_one_of(passing, {"уже", "ещё", "еще", "не", "же", "бы"});
  }
  if (const auto agreement = pronoun_agreement(lower(subject))) {
    return agree_with_pronoun(i, subject, *agreement, negated);
  }

  // Only an intransitive verb gets here. Having two words before the subject keeps subject - 2
  // below within the text.
  if (subject >= 2 && !word(subject).starts_sentence && can_be(i, "VERB intr") &&
      !can_be(i, "VERB tran")) {
    if (!follows(subject)) return std::nullopt;
    if (is(subject - 1, "и")) {
      // "Анна и Пётр пришёл"
      if (!follows(subject - 1)) return std::nullopt;
      const auto is_subject = [&](std::size_t k) {
        return std::ranges::any_of(
            parses(k), [](const Parse& parse) { return subject_agreement(parse).has_value(); });
      };
      // Both names must be possible nominatives and the first must open the sentence. The verb
      // then gets the plural whatever the gender: "пришли".
      if (word(subject - 2).starts_sentence && is_subject(subject - 2) && is_subject(subject)) {
        return inflect_verb(parses(i), {"plur", "3per"}, false, false);
      }
    }
    if (can_be(subject, "NOUN gent") || can_be(subject, "NOUN datv") ||
        can_be(subject, "NOUN ablt") || can_be(subject, "NOUN loct")) {
      // "Письмо от брата пришёл": the subject stands in front of the preposition.
      std::size_t preposition = subject - 1;
      if (can_be(preposition, "ADJF")) {
        if (!follows(preposition)) return std::nullopt;
        --preposition;
      }
      if (is_any(preposition, {"к", "в", "у", "от", "из", "на", "за", "для", "под", "над", "без",
                               "возле", "около", "между"})) {
        if (!follows(preposition)) return std::nullopt;
        // "Письмо" opens the sentence and becomes the subject, which gives "пришло". Anywhere else
        // the subject stays at "брата", for agree_with_noun() to turn down.
        if (word(preposition - 1).starts_sentence) subject = preposition - 1;
      }
    }
  }
  return agree_with_noun(i, subject, negated);
}

std::optional<std::string> Prose::agree_with_pronoun(std::size_t i, std::size_t subject,
                                                     const Agreement& agreement,
                                                     bool negated) const {
  bool adverb = false;
  for (std::size_t k = subject + 1; k < i; ++k) adverb = adverb || can_be(k, "ADVB");
  // A pronoun of the third person cannot command, so an imperative reading of the verb does no
  // harm there. The person may change only behind a pronoun that opens the sentence and an adverb:
  // "Мы быстро идёт" becomes "идём".
  auto form = inflect_verb(parses(i), agreement, agreement.person == "3per",
                           word(subject).starts_sentence && adverb);
  if (!form) return std::nullopt;
  // Behind a conjunction within the sentence the pronoun may belong to a clause of its own, so
  // "сказал что она пришёл" stays.
  if (follows(subject) && !word(subject - 1).starts_sentence && can_be(subject - 1, "CONJ"))
    return std::nullopt;

  // One more verb may be the one that the pronoun belongs to, but not in "она не пришёл и не
  // позвонила".
  const std::string past = join_names({"VERB past", agreement.number, agreement.gender});
  if (!agreement.gender.empty() && negated && can_be(i + 1, "CONJ") && can_be(i + 2, past) &&
      can_be(i, past))
    return form;
  for (std::size_t k = i + 1; exists(k) && !word(k).starts_sentence; ++k) {
    if (!word(k).in_quotes && can_be(k, "VERB")) return std::nullopt;
  }
  return form;
}

std::optional<std::string> Prose::agree_with_noun(std::size_t i, std::size_t subject,
                                                  bool negated) const {
  std::optional<Agreement> agreement;
  for (const Parse& parse : parses(subject)) {
    // Nobody knows a guessed noun's gender for sure, nor that of "коллега" and "Саша".
    if (parse.guessed || parse.tag.has("Ms-f") ||
        (!parse.tag.has("NOUN") && !parse.tag.has("ADJF")))
      return std::nullopt;
    const auto other = subject_agreement(parse);
    // Readings in other cases say nothing about the subject. Those in the nominative must agree on
    // number and gender, or the noun is left alone.
    if (!other) continue;
    if (!agreement) agreement = other;
    if (agreement->number != other->number || agreement->gender != other->gender)
      return std::nullopt;
  }
  if (!agreement) return std::nullopt;
  // "врач пришла"
  if (can_be_noun(subject, "masc sing anim") && can_be(i, "VERB past femn")) return std::nullopt;
  // "Куча дел", "цена стали": what looks like the verb is a noun that belongs to the subject.
  if (can_be_noun(i, "gent")) return std::nullopt;
  // "Дочери исполнилось", "связи не было", "машин хватает": the noun is no subject.
  if (can_be(subject, "NOUN gent") || can_be(subject, "NOUN datv")) return std::nullopt;
  // "большинство согласились" is as right as "согласилось".
  const bool many = std::ranges::any_of(parses(subject), [](const Parse& parse) {
    return is_one_of(parse.normal_form, {"большинство", "меньшинство", "множество", "половина",
                                         "треть", "часть", "ряд", "пара"});
  });
  if (many && can_be(i, "VERB plur")) return std::nullopt;
  // The subject must open the sentence or be its second word, behind an adverb or an adjective
  // that agrees with it. "Новая книга вышел" passes, as "новая" is nominative, singular and
  // feminine, and becomes "вышла".
  if (!word(subject).starts_sentence) {
    const bool introduced =
        follows(subject) && word(subject - 1).starts_sentence &&
        (can_be(subject - 1, "ADVB") ||
         can_be(subject - 1, join_names({"ADJF nomn", agreement->number, agreement->gender})));
    if (!introduced) return std::nullopt;
  }
  if (can_be(subject, "NOUN accs") || (negated && can_be(subject, "NOUN gent"))) {
    // It may be the object: "письмо написала Анна".
    if (can_be(i, "VERB tran")) return std::nullopt;
    // An intransitive verb can have its subject behind it: in "письмо пришёл брат" the nominative
    // "брат" forbids "пришло". The search ends at a preposition or at the first gap that is more
    // than blanks.
    for (std::size_t k = i + 1; follows(k) && !can_be(k, "PREP"); ++k) {
      const bool other_subject =
          pronoun_agreement(lower(k)) || std::ranges::any_of(parses(k), [](const Parse& parse) {
            return subject_agreement(parse).has_value();
          });
      if (other_subject) return std::nullopt;
    }
  }
  return inflect_verb(parses(i), *agreement, false, false);
}

}  // namespace quillvox::cleanup
