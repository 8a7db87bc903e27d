#include "text/cleanup/russian.h"

#include <algorithm>
#include <array>
#include <charconv>
#include <optional>
#include <vector>

#include "text/cleanup/morphology.h"
#include "text/cleanup/phrase.h"
#include "text/cleanup/text.h"
#include "text/cleanup/vocabulary.h"

namespace quillvox::cleanup {
namespace {

struct ProseWord {
  std::string_view text;  // a part of the whole text
  std::size_t start = 0, end = 0;
  bool starts_sentence = false;
  bool in_quotes = false;
  bool small = false;    // nothing but small Russian letters
  bool follows = false;  // nothing but blanks stand between it and the word before
};

bool is_blank(char32_t character) {
  return is_space(character) && character != '\n' && character != '\r';
}

std::vector<ProseWord> tokenize_prose(std::string_view text) {
  const auto belongs_to_word = [](char32_t c) {
    return is_alphanumeric(c) || c == '-' || c == '/' || c == '_' || c == 0x2010 || c == 0x2011;
  };
  constexpr std::pair<char32_t, char32_t> kQuotes[] = {{'"', '"'},   {'\'', '\''}, {U'«', U'»'},
                                                       {U'‘', U'’'}, {U'“', U'”'}, {U'„', U'“'}};
  std::vector<ProseWord> words;
  std::vector<char32_t> open;  // the marks that close what is open
  bool starts_sentence = true, only_blanks = false;
  char32_t before = 0;
  for (std::size_t place = 0; place < text.size();) {
    const std::size_t start = place;
    char32_t character = next_character(text, place);
    if (!belongs_to_word(character)) {
      only_blanks = only_blanks && is_blank(character);
      const auto quote =
          std::ranges::find(kQuotes, character, &std::pair<char32_t, char32_t>::first);
      if (before == '\\' && (character == '"' || character == '\'')) {
        // A mark that is spoken of quotes nothing.
      } else if (!open.empty() && open.back() == character) {
        open.pop_back();
      } else if (quote != std::end(kQuotes)) {
        open.push_back(quote->second);
      } else if (open.empty() && (character == '.' || character == '!' || character == '?' ||
                                  character == '\n' || character == '\r')) {
        starts_sentence = true;
      }
      before = character;
      continue;
    }
    std::size_t end = place;
    while (end < text.size() && belongs_to_word(next_character(text, place))) end = place;
    place = end;
    const std::string_view word = text.substr(start, end - start);
    const bool quoted = !open.empty();
    const bool follows = only_blanks && !words.empty() && !quoted && !words.back().in_quotes;
    words.push_back({word, start, end, starts_sentence, quoted,
                     all_characters(word, is_small_russian_letter), follows});
    starts_sentence = false;
    only_blanks = true;
    before = 0;
  }
  return words;
}

// What a subject asks of its verb.
struct Agreement {
  std::string_view number, person;
  std::string_view gender = {};
};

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
  const std::string lower = " " + lower_case(word) + " ";
  for (const Row& row : kRows) {
    if (row.words.find(lower) != row.words.npos) return row.value;
  }
  return std::nullopt;
}

std::string join(std::initializer_list<std::string_view> names) {
  std::string joined;
  for (std::string_view name : names) {
    if (!name.empty()) joined.append(joined.empty() ? "" : " ").append(name);
  }
  return joined;
}

// The verb in the form that its subject asks for. Nothing when it has it, and when the word could
// be put right in two ways.
std::optional<std::string> inflect_verb(const Parses& verb, const Agreement& subject,
                                        bool may_be_imperative, bool may_change_person) {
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
      if (subject.number == "sing" && subject.gender.empty()) return std::nullopt;
      if (subject.number == "sing") gender = subject.gender;
    } else if (parse.tag.has(subject.person) || (may_change_person && parse.tag.has("3per"))) {
      person = subject.person;
    } else {
      return std::nullopt;
    }
    const std::string names = join({"VERB", "indc", tense, subject.number, gender, person});
    if (parse.tag.has(names)) return std::nullopt;
    const auto form = inflect(parse, names);
    if (!form || (right && *right != form->word)) return std::nullopt;
    right = form->word;
  }
  return right;
}

constexpr std::size_t kNowhere = std::string_view::npos;

// The rules see a text word by word. They name words by their place in the list; outside of the
// list (place - 1 wraps) stand empty words, which are nothing.
class Prose {
 public:
  explicit Prose(std::string_view text)
      : text_(text), words_(tokenize_prose(text)), parses_(words_.size()) {}

  // Breaks between sentences and clauses, then words in the wrong form.
  void correct(Edits& edits);
  // Commas around "наверное" and "я думаю".
  void set_apart_asides(Edits& edits) const;

 private:
  const ProseWord& word(std::size_t i) const {
    static const ProseWord none;
    return i < words_.size() ? words_[i] : none;
  }
  bool exists(std::size_t i) const { return i < words_.size(); }
  bool follows(std::size_t i) const { return word(i).follows; }
  template <std::size_t N>
  bool is_any(std::size_t i, const std::string_view (&words)[N]) const {
    return is_one_of(word(i).text, words);
  }
  bool is(std::size_t i, std::string_view text) const { return word(i).text == text; }
  std::string lower(std::size_t i) const { return lower_case(word(i).text); }
  std::string_view between(std::size_t from, std::size_t to) const {
    return text_.substr(from, to - from);
  }

  const Parses& parses(std::size_t i) const {
    static const Parses none;
    if (!exists(i)) return none;
    if (!parses_[i]) parses_[i] = parse_russian_word(word(i).text);
    return *parses_[i];
  }
  // One of its parses has all these names.
  bool can_be(std::size_t i, std::string_view names) const {
    return std::ranges::any_of(parses(i), [&](const Parse& parse) { return parse.tag.has(names); });
  }
  bool can_be_noun(std::size_t i, std::string_view names) const {
    return std::ranges::any_of(parses(i), [&](const Parse& parse) {
      return is_common_noun(parse) && parse.tag.has(names);
    });
  }
  bool can_be_object(std::size_t i) const {
    return can_be_noun(i, "accs") || can_be_noun(i, "gent");
  }
  bool can_be_verb(std::size_t i) const { return can_be(i, "VERB") || can_be(i, "INFN"); }
  // What rows of words ask: a word itself, or in capitals what it can be.
  bool fits(std::size_t i, std::string_view what) const;
  // Only blanks stand between the words that it finds.
  std::optional<Phrase::Found> match(const Phrase& phrase, std::size_t first) const {
    return phrase.match(
        [&](std::size_t i, std::string_view what) {
          return (i == first || follows(i)) && fits(i, what);
        },
        first);
  }

  void break_at_capital(std::size_t i, Edits& edits) const;
  bool needs_comma_before(std::size_t i) const;
  bool needs_comma_before_relative(std::size_t i) const;
  void find_clause_end(std::size_t i);
  bool join_conjunctions(std::size_t i, Edits& edits) const;

  struct Count {
    std::uint64_t value;      // of its last word
    std::size_t first, last;  // its words
    bool in_figures;
  };
  std::optional<Count> count_before(std::size_t i) const;
  bool counts(const Count& count, std::size_t i) const;
  std::optional<std::string> agree_with_count(std::size_t i) const;
  std::optional<std::string> singular_counted(std::size_t i, const Count& count) const;
  std::optional<std::string> counted_form(std::size_t i, std::string_view names,
                                          std::string_view cases) const;
  std::optional<std::string> agree_with_preposition(std::size_t i) const;
  std::optional<std::string> agree_with_subject(std::size_t i) const;
  std::optional<std::string> agree_with_pronoun(std::size_t i, std::size_t subject,
                                                const Agreement& agreement, bool negated) const;
  std::optional<std::string> agree_with_noun(std::size_t i, std::size_t subject,
                                             bool negated) const;

  std::string_view text_;
  std::vector<ProseWord> words_;
  mutable std::vector<std::optional<Parses>> parses_;

  // A mark that belongs in front of a later word.
  std::size_t break_before_ = kNowhere;
  char break_mark_ = 0;
};

void Prose::correct(Edits& edits) {
  for (std::size_t i = 1; i < words_.size(); ++i) {
    const ProseWord &last = words_[i - 1], &current = words_[i];
    if (i >= 3 && !last.in_quotes && !current.in_quotes) break_at_capital(i, edits);
    if (!current.follows || !current.small) continue;

    const char mark = break_before_ == i ? break_mark_ : 0;
    if (mark == '.') {
      edits.replace(last.end, current.end, ". " + with_upper_first(current.text));
    } else {
      if (mark) edits.insert(last.end, std::string(1, mark));
      if (needs_comma_before(i)) {
        edits.insert(last.end, ",");
        find_clause_end(i);
      }
    }
    if (join_conjunctions(i, edits)) continue;

    auto form = agree_with_count(i);
    if (!form) form = agree_with_preposition(i);
    if (!form) form = agree_with_subject(i);
    if (!form) continue;
    if (current.text.find("ё") == current.text.npos) {
      for (std::size_t yo; (yo = form->find("ё")) != form->npos;) form->replace(yo, 2, "е");
    }
    if (*form != current.text) edits.replace(current.start, current.end, std::move(*form));
  }
}

// "пришли. потом" gets its capital, "устал И она" its full stop.
void Prose::break_at_capital(std::size_t i, Edits& edits) const {
  const ProseWord &last = words_[i - 1], &current = words_[i];
  if (!last.small || !follows(i + 1)) return;
  const auto letters = [](const ProseWord& word) { return word.text.size() / 2; };

  if (current.starts_sentence && trim_end(between(last.end, current.start)) == ".") {
    const bool can_begin = can_be(i, "PRCL") || can_be(i, "NPRO") || can_be(i, "VERB") ||
                           can_be(i, "ADVB") || can_be(i, "CONJ");
    if (letters(last) >= 4 && current.small && !parses(i - 1).empty() && can_begin) {
      edits.replace(current.start, current.end, with_upper_first(current.text));
    }
    return;
  }

  if (!current.follows || !is_uppercase(first_character(current.text)) || letters(last) < 3 ||
      last.starts_sentence || words_[i - 2].starts_sentence) {
    return;
  }
  // Behind these words a capital begins a quotation, or is a letter that is spoken of.
  if (is_any(i - 1, {"или", "как", "что", "союз", "слово", "буква", "букву", "буквы", "класс",
                     "вопрос", "вариант", "сказать", "спросил", "спросила", "пожалуйста"})) {
    return;
  }
  const std::size_t end = text_.find_first_of(kSentenceEnds, current.start);
  const bool question = end != text_.npos && text_[end] == '?';
  const bool new_clause =
      is_any(i, {"И", "Но"}) && (is_any(i + 1, {"она", "они", "это", "мы", "он", "я"}) ||
                                 (is(i + 1, "в") && is(i + 2, "этом")));
  const bool new_question =
      question && ((is_any(i, {"Как", "Где", "Когда", "Зачем", "Почему"}) &&
                    is_any(i + 1, {"они", "это", "ты", "вы", "мы"})) ||
                   (is(i, "В") && is_any(i + 1, {"каком", "какой", "чем", "чём"})));
  if (new_clause || new_question) edits.insert(last.end, ".");
}

bool Prose::fits(std::size_t i, std::string_view what) const {
  if (!exists(i) || what == "WORD") return exists(i);
  if (what == "OBJECT") return word(i).small && can_be_object(i);
  if (what == "VERBONLY") {
    return !parses(i).empty() && std::ranges::all_of(parses(i), [](const Parse& parse) {
      return parse.tag.has("VERB") || parse.tag.has("INFN");
    });
  }
  return names_kind(what) ? can_be(i, what) : is_word(word(i).text, what);
}

// Before "не" with a gerund, "чтобы" and "который".
bool Prose::needs_comma_before(std::size_t i) const {
  static const Phrase kClauses[] = {
      Phrase("VERB|INFN OBJECT , не GRND.tran OBJECT"),  // "читал книгу, не замечая времени"
      Phrase("VERB|INFN OBJECT , не GRND.tran при этом OBJECT"), Phrase("VERBONLY , чтобы WORD"),
      Phrase("VERB|INFN OBJECT|это , чтобы WORD")};
  if (!follows(i + 1)) return false;
  if (is_any(i, {"не", "чтобы"})) {
    if (is_any(i - 1, {"союз", "слово"})) return false;
    return std::ranges::any_of(kClauses, [&](const Phrase& clause) {
      return std::ranges::any_of(std::array{i - 1, i - 2}, [&](std::size_t first) {
        const auto found = match(clause, first);
        return found && found->marks[0] == i;
      });
    });
  }
  return needs_comma_before_relative(i);
}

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
const Relative* find_relative(std::string_view word) {
  const auto found = std::ranges::find(kRelatives, word, &Relative::word);
  return found == std::end(kRelatives) ? nullptr : found;
}

bool Prose::needs_comma_before_relative(std::size_t i) const {
  const Relative* relative = find_relative(word(i).text);
  if (!relative || !can_be_noun(i - 1, relative->noun)) return false;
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
    if (pronoun && can_be(i + 2, join({"VERB", pronoun->number}))) return true;
  }
  if (object_only) return is(i + 1, "все") && third_follows && can_be(i + 2, "VERB plur");
  return can_be(i + 1, join({"VERB", relative->number}));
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

  break_before_ = kNowhere;
  for (const Phrase& purpose : kPurposes) {
    const auto found = match(purpose, i);
    if (!found || !only(i, found->end - 2, is_small_russian_letter)) continue;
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
    const bool opens_sentence = start == i - 1;
    if (opens_sentence && is(i, "чтобы")) return;
    const std::string subject = lower(start);
    const bool has_verb = (subject == "не" && is(i + 3, "у"))
                              ? can_be(start + 1, "VERB")
                              : pronoun_agreement(subject) && can_be(start + 1, "VERB tran past");
    if (!opens_sentence && !has_verb) return;
    break_before_ = found->marks[0];
    break_mark_ = opens_sentence ? ',' : '.';
    return;
  }
}

// "документы и или справки"
bool Prose::join_conjunctions(std::size_t i, Edits& edits) const {
  if (!is(i, "или") || !is(i - 1, "и") || !follows(i - 1) || !follows(i + 1) ||
      !word(i - 2).small || !word(i + 1).small ||
      is_any(i - 2, {"союз", "союзы", "слово", "слова"})) {
    return false;
  }
  const bool alike = std::ranges::any_of(parses(i - 2), [&](const Parse& parse) {
    const auto grammatical_case = parse.tag.one_of(kCases), number = parse.tag.one_of(kNumbers);
    return is_common_noun(parse) && !grammatical_case.empty() && !number.empty() &&
           can_be_noun(i + 1, join({grammatical_case, number}));
  });
  if (alike) edits.replace(word(i - 1).end, word(i).start, "/");
  return alike;
}

// The word that all forms with these names share, in one of the cases. Nothing for "год", of which
// there are "годов" and "лет".
std::optional<std::string> only_form(const Parse& parse, std::string_view names,
                                     std::string_view cases = kCases) {
  std::optional<std::string> only;
  for (const Parse& form : forms_of(parse)) {
    if (!form.tag.has(names) || form.tag.one_of(cases).empty()) continue;
    if (only && *only != form.word) return std::nullopt;
    only = form.word;
  }
  return only;
}

// The number in front of the word, which may have an adjective behind it: "пять новых …". "Пять
// первых" is two numbers.
std::optional<Prose::Count> Prose::count_before(std::size_t i) const {
  std::size_t last = i - 1;
  auto value = count_value(word(last).text);
  if (!value && follows(last)) {
    const bool adjective = std::ranges::any_of(parses(last), [](const Parse& parse) {
      return parse.tag.has("ADJF plur") && !parse.tag.has("Anum") &&
             !parse.tag.one_of("nomn accs gent").empty();
    });
    if (adjective) value = count_value(word(--last).text);
  }
  if (!value) return std::nullopt;

  // The words of the same number that stand before it: "сто двадцать пять".
  std::size_t first = last;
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
  return Count{*value, first, last, digits_only(word(last).text)};
}

// Not a year, a date, a decimal number, one of a list or a part of something else.
bool Prose::counts(const Count& count, std::size_t i) const {
  const std::string_view number = word(count.last).text;
  if (count_value(word(i).text) || (number.size() > 1 && number.starts_with('0')) ||
      (count.in_figures && number.size() == 4 &&
       is_any(i, {"год", "года", "году", "годе", "годом"})) ||
      match_month_name(word(i).text, Language::Russian)) {
    return false;
  }
  // "Ноль внимания", "пять плюс пять"
  if ((count.value == 0 && can_be_noun(i, "gent")) || count_value(word(i + 1).text)) return false;

  const std::size_t before = count.first - 1;
  if (follows(count.first)) {
    return !can_be(before, "PREP") && !(count.in_figures && can_be(before, "NOUN")) &&
           !is_one_of(lower(before), {"не", "нет", "более", "менее", "свыше", "около"});
  }
  if (count.first == 0 || !count_value(word(before).text)) return true;
  const std::string_view gap = between(word(before).end, word(count.first).start);
  return gap != "." && !contains_any(gap, ",:") && !gap.contains("–") && !gap.contains("—");
}

// "пять рубль", "две книга", "двадцать один рублей"
std::optional<std::string> Prose::agree_with_count(std::size_t i) const {
  const auto count = count_before(i);
  if (!count || !counts(*count, i)) return std::nullopt;
  const Parses& all = parses(i);
  const auto noun = std::ranges::find_if(all, is_common_noun);
  if (can_be(i, "ADJF") || noun == all.end() || noun->tag.has("Fixd") ||
      std::ranges::any_of(all, [&](const Parse& parse) {
        return is_common_noun(parse) && parse.normal_form != noun->normal_form;
      })) {
    return std::nullopt;
  }
  const bool feminine = noun->tag.has("femn");
  const std::string spoken = lower(count->last);
  if ((spoken == "два" && feminine) || (spoken == "две" && !feminine)) return std::nullopt;
  const bool oblique = is_one_of(spoken, {"двух", "трёх", "трех", "четырёх", "четырех"});
  if (oblique && !noun->tag.has("anim")) return std::nullopt;

  const std::uint64_t tens = count->value % 100, ones = count->value % 10;
  const bool one = ones == 1 && tens != 11,
             few = ones >= 2 && ones <= 4 && (tens < 12 || tens > 14);
  if (one) return can_be_noun(i, "sing") ? std::nullopt : singular_counted(i, *count);
  const std::string_view number = few && !oblique ? "sing" : "plur";
  const std::string names = join({"gent", number});
  if (can_be_noun(i, names) || (few && can_be_noun(i, "gent anim plur"))) return std::nullopt;
  return counted_form(i, join({"NOUN", names}), kCases);
}

// "Один" goes with "сотрудник" alone, but "21" also with "сотрудника".
std::optional<std::string> Prose::singular_counted(std::size_t i, const Count& count) const {
  const bool nominative = can_be_noun(i, "nomn"), accusative = can_be_noun(i, "accs");
  if (nominative == accusative) return counted_form(i, "NOUN sing", "accs nomn");
  if (nominative) return counted_form(i, "NOUN sing", "nomn");
  const bool animate = std::ranges::find_if(parses(i), is_common_noun)->tag.has("anim");
  if (animate && count.in_figures) return std::nullopt;
  return counted_form(i, "NOUN sing", animate ? "nomn" : "accs");
}

// Nouns that are written alike can differ here: "стульев" is one of them, "стулов" the other.
std::optional<std::string> Prose::counted_form(std::size_t i, std::string_view names,
                                               std::string_view cases) const {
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
    if (!follows(preposition) || i - preposition == kFarthest) return std::nullopt;
    --preposition;
  } while (!is_any(preposition, {"для", "без", "из", "от", "Для", "Без", "Из", "От"}));
  if (preposition == i - 1 || word(preposition).starts_sentence) return std::nullopt;
  bool possessive = false;
  for (std::size_t k = preposition + 1; k < i; ++k) {
    if (!word(k).small || !can_be(k, "ADJF gent sing")) return std::nullopt;
    possessive = possessive || is_any(k, {"твоей", "своей", "нашей", "вашей", "моей"});
  }
  const auto all = [](const Parses& parses, auto test) {
    return !parses.empty() && std::ranges::all_of(parses, test);
  };
  if (!possessive || (follows(i + 1) && !all(parses(i + 1), [](const Parse& parse) {
                        return parse.tag.has("NOUN gent");
                      }))) {
    return std::nullopt;
  }

  Parses nouns = parses(i);
  std::erase_if(nouns, is_proper_name);  // "машина" may be Машин's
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
  auto form = inflect_verb(parses(i), agreement, agreement.person == "3per",
                           word(subject).starts_sentence && adverb);
  if (!form) return std::nullopt;
  if (follows(subject) && !word(subject - 1).starts_sentence && can_be(subject - 1, "CONJ"))
    return std::nullopt;

  // One more verb may be the one that the pronoun belongs to, but not in "она не пришёл и не
  // позвонила".
  const std::string past = join({"VERB past", agreement.number, agreement.gender});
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
  if (!word(subject).starts_sentence) {
    const bool introduced =
        follows(subject) && word(subject - 1).starts_sentence &&
        (can_be(subject - 1, "ADVB") ||
         can_be(subject - 1, join({"ADJF nomn", agreement->number, agreement->gender})));
    if (!introduced) return std::nullopt;
  }
  if (can_be(subject, "NOUN accs") || (negated && can_be(subject, "NOUN gent"))) {
    // It may be the object: "письмо написала Анна".
    if (can_be(i, "VERB tran")) return std::nullopt;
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

void Prose::set_apart_asides(Edits& edits) const {
  std::size_t comma = kNowhere;
  const auto add_comma = [&](std::size_t place) {
    if (place != comma) edits.insert(place, ",");
    comma = place;
  };
  static const Phrase kRemark(
      "у|У нас|вас|них , я думаю|считаю|заметил|заметила , не было|будет|хватает|получится");
  for (std::size_t i = 0; i < words_.size(); ++i) {
    if (const auto remark = match(kRemark, i)) {
      for (std::size_t next : remark->marks) add_comma(word(next - 1).end);
    }
    if (!is_any(i, {"наверное", "Наверное", "наверно", "Наверно"}) || word(i).in_quotes ||
        !follows(i + 1) || !word(i + 1).small) {
      continue;
    }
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

}  // namespace

void apply_russian_prose_rules(std::string& text) {
  bool russian = false;
  for (std::size_t place = 0; place < text.size();) {
    const char32_t character = next_character(text, place);
    if (character < 0x80 && is_letter(character)) return;
    russian = russian || is_small_russian_letter(character);
  }
  if (!russian || contains_any(text, "|<>()[]:;=/\n\r") || !has_russian_dictionary()) return;

  Edits edits;
  Prose(text).correct(edits);
  edits.apply(text);
  Edits commas;
  Prose(text).set_apart_asides(commas);
  commas.apply(text);
}

}  // namespace quillvox::cleanup
