// The commas of Russian clauses, which recognition leaves out.
#include <array>

#include "text/cleanup/russian_prose.h"

namespace quillvox::cleanup {
namespace {

struct Relative {
  std::string_view word;
  std::string_view number;
  std::string_view noun;  // what the noun before it must be
};
constexpr Relative kRelatives[] = {{"который", "sing", "sing masc"},
                                   {"которая", "sing", "sing femn"},
                                   {"которую", "sing", "sing femn"},
                                   {"которое", "sing", "sing neut"},
                                   {"которые", "plur", "plur"}};
// Finds small letters only and gives nullptr for any other word. The result points into the
// constant table, so it stays valid.
const Relative* find_relative(std::string_view word) {
  const auto found = std::ranges::find(kRelatives, word, &Relative::word);
  return found == std::end(kRelatives) ? nullptr : found;
}

}  // namespace

// Before "не" with a gerund, "чтобы" and "который".
bool Prose::needs_comma_before(std::size_t i) const {
  // The comma in a pattern is the place where one is missing. The patterns are static so that they
  // are built only once.
  static const Phrase kClauses[] = {
      Phrase("VERB|INFN OBJECT , не GRND.tran OBJECT"),  // "читал книгу, не замечая времени"
      Phrase("VERB|INFN OBJECT , не GRND.tran при этом OBJECT"), Phrase("VERBONLY , чтобы WORD"),
      Phrase("VERB|INFN OBJECT|это , чтобы WORD")};
  if (!follows(i + 1)) return false;
  if (is_any(i, {"не", "чтобы"})) {
    // Here the conjunction is spoken of, as in "слово чтобы", and opens no clause.
    if (is_any(i - 1, {"союз", "слово"})) return false;
    return std::ranges::any_of(kClauses, [&](const Phrase& clause) {
      // The patterns begin one or two words before the conjunction: "пришёл чтобы" at i - 1,
      // "читал книгу чтобы" at i - 2. The mark must fall on this very word.
      return std::ranges::any_of(std::array{i - 1, i - 2}, [&](std::size_t first) {
        const auto found = match(clause, first);
        return found && found->marks[0] == i;
      });
    });
  }
  return needs_comma_before_relative(i);
}

bool Prose::needs_comma_before_relative(std::size_t i) const {
  const Relative* relative = find_relative(word(i).text);
  if (!relative || !can_be_noun(i - 1, relative->noun)) return false;
  // "Которая" can only be the subject of its clause and "которую" only the object, so each skips
  // the tests for the other part. The remaining forms can be both and go through all of them.
  const bool subject_only = relative->word == "которая", object_only = relative->word == "которую";
  const bool third_follows = follows(i + 2);
  if (!subject_only && third_follows) {
    // "который нужно сделать", "который мы сделали"
    if (is_any(i + 1,
               {"надо", "можно", "нужно", "легко", "сложно", "удобно", "трудно", "приятно"}) &&
        can_be(i + 2, "INFN")) {
      return true;
    }
    const auto pronoun = pronoun_agreement(word(i + 1).text);
    if (pronoun && can_be(i + 2, join_names({"VERB", pronoun->number}))) return true;
  }
  if (object_only) return is(i + 1, "все") && third_follows && can_be(i + 2, "VERB plur");
  // The pronoun is the subject and the verb shares its number: "дом который стоит" has a singular
  // masculine noun in front and a singular verb behind, and gets its comma.
  return can_be(i + 1, join_names({"VERB", relative->number}));
}

// The clause that begins at the word may end inside of what follows: "чтобы он пришёл у меня есть
// …".
void Prose::find_clause_end(std::size_t i) {
  static const Phrase kPurposes[] = {
      Phrase("чтобы NOUN.nomn|NPRO.nomn не|уже|ещё|еще|тоже|сразу|просто|больше* VERB.past "
             ". у меня|тебя|него|неё|нее|нас|вас|них нет|есть WORD"),
      Phrase("чтобы NOUN.nomn|NPRO.nomn не|уже|ещё|еще|тоже|сразу|просто|больше* VERB.past "
             ". у меня|тебя|него|неё|нее|нас|вас|них не было|будет|хватает WORD")};
  static const Phrase kShortClauses[] = {
      Phrase("чтобы NOUN|NPRO VERB.past . у меня|тебя|нас|вас|них есть NOUN|ADJF"),
      Phrase("который|которая|которое|которую|которые WORD INFN . можно INFN"),
      Phrase("который|которая|которое|которую|которые WORD INFN . можно ADVB INFN")};
  constexpr std::size_t kLookedBack = 6;
  // The stretch may hold nothing but blanks and the given letters, so any mark or figure in it
  // rules the pattern out.
  const auto only = [&](std::size_t from, std::size_t to, auto test) {
    return all_characters(between(word(from).start, word(to).end),
                          [&](char32_t c) { return test(c) || is_blank(c); });
  };
  const auto find_back = [&](auto test) {
    for (std::size_t back = 1; back <= kLookedBack && back <= i; ++back) {
      if (test(i - back)) return i - back;
    }
    return kNowhere;
  };

  // A break from an earlier clause must not outlive the search for a new one.
  break_before_ = kNowhere;
  for (const Phrase& purpose : kPurposes) {
    const auto found = match(purpose, i);
    if (!found || !only(i, found->end - 2, is_small_russian_letter)) continue;
    // A full stop needs a main clause before "чтобы", and a verb within the last six words shows
    // that there is one.
    const std::size_t verb =
        find_back([&](std::size_t k) { return !word(k).in_quotes && can_be_verb(k); });
    if (verb == kNowhere) continue;
    break_before_ = found->marks[0];
    break_mark_ = '.';
    return;
  }

  const std::size_t start = find_back([&](std::size_t k) { return word(k).starts_sentence; });
  if (start == kNowhere) return;
  for (const Phrase& clause : kShortClauses) {
    const auto found = match(clause, i);
    if (!found || !only(start, found->end - 1, is_letter)) continue;
    // With a single word before the clause, that word still waits for its verb, so a comma closes
    // the clause: "Дом который нужно сделать можно купить" becomes "Дом, который нужно сделать,
    // можно купить".
    const bool opens_sentence = start == i - 1;
    if (opens_sentence && is(i, "чтобы")) return;
    const std::string subject = lower(start);
    const bool has_verb = (subject == "не" && is(i + 3, "у"))
                              ? can_be(start + 1, "VERB")
                              : pronoun_agreement(subject) && can_be(start + 1, "VERB tran past");
    // A longer beginning must show a verb of its own, as "я купил" does, before a full stop may
    // end the sentence.
    if (!opens_sentence && !has_verb) return;
    break_before_ = found->marks[0];
    break_mark_ = opens_sentence ? ',' : '.';
    return;
  }
}

// "документы и или справки"
bool Prose::join_conjunctions(std::size_t i, Edits& edits) const {
  // follows(i - 1) has to come before word(i - 2), which does not exist when "и" opens the text.
  if (!is(i, "или") || !is(i - 1, "и") || !follows(i - 1) || !follows(i + 1) ||
      !word(i - 2).small || !word(i + 1).small ||
      is_any(i - 2, {"союз", "союзы", "слово", "слова"})) {
    return false;
  }
  // Both nouns must share a case and a number in one reading. "Документы" and "справки" are both
  // nominative plural, so the text becomes "документы и/или справки".
  const bool alike = std::ranges::any_of(parses(i - 2), [&](const Parse& parse) {
    const auto grammatical_case = parse.tag.one_of(kCases), number = parse.tag.one_of(kNumbers);
    return is_common_noun(parse) && !grammatical_case.empty() && !number.empty() &&
           can_be_noun(i + 1, join_names({grammatical_case, number}));
  });
  if (alike) edits.replace(word(i - 1).end, word(i).start, "/");
  return alike;
}

void Prose::set_apart_asides(Edits& edits) const {
  std::size_t comma = kNowhere;
  // Remembers the last place, so that two asides side by side do not put two commas between them.
  const auto add_comma = [&](std::size_t place) {
    if (place != comma) edits.insert(place, ",");
    comma = place;
  };
  static const Phrase kRemark(
      "у|У нас|вас|них , я думаю|считаю|заметил|заметила , не было|будет|хватает|получится");
  for (std::size_t i = 0; i < words_.size(); ++i) {
    if (const auto remark = match(kRemark, i)) {
      // A mark names the word it stands before, so the comma goes to the end of the previous one:
      // "у нас, я думаю, не было".
      for (std::size_t next : remark->marks) add_comma(word(next - 1).end);
    }
    if (!is_any(i, {"наверное", "Наверное", "наверно", "Наверно"}) || word(i).in_quotes ||
        !follows(i + 1) || !word(i + 1).small) {
      continue;
    }
    // At the start of a sentence only the comma behind is needed: "Наверное, он придёт". Elsewhere
    // both are set or neither.
    if (!word(i).starts_sentence) {
      if (!follows(i) || is_any(i - 1, {"и", "а", "но", "не", "или", "пиши", "слово", "слова",
                                        "слову", "скажи", "напиши", "говори"})) {
        continue;
      }
      add_comma(word(i - 1).end);
    }
    add_comma(word(i).end);
  }
}

}  // namespace quillvox::cleanup
