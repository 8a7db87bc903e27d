// What the table of cases doesn't hold: the words behind the rules, and sentences that are right.
#include <gmock/gmock.h>

#include "text/cleanup/english.h"
#include "text/cleanup/lexicon.h"
#include "text/cleanup/russian.h"
#include "text/cleanup/sentences.h"

namespace quillvox::cleanup {
namespace {

using Rule = void (*)(std::string&);

// Lets a rule that edits in place be used within an expectation: the literal becomes a string of
// its own, which the rule may change.
std::string after(Rule rule, std::string text) {
  rule(text);
  return text;
}

// The classes come as letters in one string, so a word that can be several things has several:
// "team" gives "nv". An empty string means that nothing is known of the word.
TEST(Lexicon, KnowsWhatWordsCanBe) {
  EXPECT_EQ(word_classes("aardvark"), "n");
  EXPECT_EQ(word_classes("zymurgy"), "n");
  EXPECT_EQ(word_classes("team"), "nv");
  EXPECT_EQ(word_classes("went"), "x");
  // What must not be found: the empty word, two words at once, one with a capital, a name, and two
  // that would sort just outside "aardvark" and "zymurgy", the ends tried above.
  for (const char* word : {"", "a word", "Team", "sarah", "aaa", "zzz"})
    EXPECT_EQ(word_classes(word), "") << word;
  EXPECT_EQ(irregular_base_form("gone"), "go");
  // "lay" is a base form too, but here it counts as the past of "lie".
  EXPECT_EQ(irregular_base_form("lay"), "lie");
  // "put" is the same in the past as in its base form, and the answer is no value rather than the
  // word itself.
  EXPECT_EQ(irregular_base_form("put"), std::nullopt);
}

TEST(Lexicon, KnowsWhatKeepsItsCapitalWithinASentence) {
  // Common words stay common with an apostrophe, straight or curly, and with a comma still
  // attached. "Will" is here although it can be a name.
  for (const char* word : {"We", "The", "Will", "Don't", "It's", "Can’t", "Butter", "Early", "And,",
                           "Мы", "Дом", "Или", "Машина", "Завтра", "Ещё", "Письмо"}) {
    EXPECT_TRUE(is_written_small(word)) << word;
  }
  // The other side of the choice: "I" with its short forms, days, months and names, among them
  // "Вера", which is also a common noun. A figure and the empty string get a no as well.
  for (const char* word :
       {"I", "I'm", "I'll", "Monday", "July", "John", "Anna", "James", "London", "English",
        "Grzegorz", "Анна", "Москва", "Иван", "Вера", "Гжегож", "5", ""}) {
    EXPECT_FALSE(is_written_small(word)) << word;
  }
}

TEST(Lexicon, InflectsNouns) {
  const std::pair<const char*, const char*> nouns[] = {
      {"cat", "cats"},          {"box", "boxes"},       {"city", "cities"},
      {"day", "days"},          {"bus", "buses"},       {"boss", "bosses"},
      {"analysis", "analyses"}, {"knife", "knives"},    {"woman", "women"},
      {"human", "humans"},      {"movie", "movies"},    {"child", "children"},
      {"photo", "photos"},      {"potato", "potatoes"}, {"bookshelf", "bookshelves"},
      {"sheep", "sheep"},       {"clothes", "clothes"}};
  // Each pair is checked both ways, and a plural must come through plural() unchanged: "boxes" may
  // not grow another ending. Words with one form for both, such as "sheep", meet all three demands
  // with the same text.
  for (auto [one, many] : nouns) {
    EXPECT_EQ(plural(one), many);
    EXPECT_EQ(singular(many), one);
    EXPECT_EQ(plural(many), many) << "it is one already";
  }
  using enum NounNumber;
  // Undetermined stands for more than words with a single form: "news" has the ending of a plural,
  // "team" goes with either number, and "Cats" is left open for its capital although "cats" is
  // Plural.
  const std::pair<const char*, NounNumber> numbers[] = {
      {"cats", Plural},        {"children", Plural},   {"cat", Singular},
      {"sheep", Undetermined}, {"news", Undetermined}, {"team", Undetermined},
      {"cash", Undetermined},  {"Cats", Undetermined}, {"x", Undetermined}};
  for (auto [noun, number] : numbers) EXPECT_EQ(noun_number(noun), number) << noun;
}

TEST(Grammar, LeavesRightSentencesAlone) {
  // Each sentence lies close to a pattern that the rules mend. In "The rich get richer" an
  // adjective is the plural subject, in "A lot of the files are missing" the verb follows "files",
  // and "two day meeting" has a number before a singular noun. In "связи не было" the noun is a
  // genitive and no subject, and what stands in «» is someone else's words.
  const std::pair<Rule, const char*> sentences[] = {
      {fix_subject_verb_agreement, "This will save money."},
      {fix_subject_verb_agreement, "Also have a look."},
      {fix_subject_verb_agreement, "The rich get richer."},
      {fix_subject_verb_agreement, "Children acquire words quickly."},
      {fix_subject_verb_agreement, "Zoomers have phones."},
      {fix_subject_verb_agreement, "A lot of the files are missing."},
      {fix_subject_verb_agreement, "The clothes were simple."},
      {fix_subject_verb_agreement, "The phone call regarding the invoice was long."},
      {fix_subject_verb_agreement, "The office phone number just changed."},
      {fix_subject_verb_agreement, "The window frame isn't quite straight."},
      {fix_noun_number_after_quantity, "He wrote many words."},
      {fix_noun_number_after_quantity, "We lost 9 out of 10."},
      {fix_noun_number_after_quantity, "It was a good two day meeting."},
      {apply_russian_prose_rules, "связи не было"},
      {apply_russian_prose_rules, "машины не хватает"},
      {apply_russian_prose_rules, "комната в которой мы живём"},
      {apply_russian_prose_rules, "прошло пять год"},
      {apply_russian_prose_rules, "нам нужно десять стул"},
      {apply_russian_prose_rules, "коллега пришёл поздно"},
      {apply_russian_prose_rules, "большинство согласились"},
      {apply_russian_prose_rules, "он сказал «мы пошёл»"},
  };
  for (auto [rule, sentence] : sentences) EXPECT_EQ(after(rule, sentence), sentence);
}

TEST(Grammar, MendsWhatTheTableOfCasesHasNot) {
  // The rules have to find the word that decides, which is often not the nearest. "James" is
  // singular despite its "s", and "always" stands between subject and verb. After "двадцать один"
  // the last numeral asks for the singular, after "пять" the noun goes into the genitive plural
  // even behind an adjective. "пришёл" follows "письмо", not "брата", and two subjects joined by
  // "и" take the plural.
  const std::tuple<Rule, const char*, const char*> sentences[] = {
      {fix_subject_verb_agreement, "James have a car.", "James has a car."},
      {fix_subject_verb_agreement, "The teacher always give homework.",
       "The teacher always gives homework."},
      {fix_noun_number_after_quantity, "He has one children.", "He has one child."},
      {apply_russian_prose_rules, "у нас двадцать один сотрудников",
       "у нас двадцать один сотрудник"},
      {apply_russian_prose_rules, "пять новых сотрудник", "пять новых сотрудников"},
      {apply_russian_prose_rules, "брат и сестра приехал", "брат и сестра приехали"},
      {apply_russian_prose_rules, "письмо от брата пришёл", "письмо от брата пришло"},
      {apply_russian_prose_rules, "вчера они уже пришел", "вчера они уже пришли"},
      {apply_russian_prose_rules, "мы завтра придет", "мы завтра придем"},
      {apply_russian_prose_rules, "он купил хлеб чтобы сделать бутерброды",
       "он купил хлеб, чтобы сделать бутерброды"},
      {apply_russian_prose_rules, "он наверное придёт", "он, наверное, придёт"},
  };
  for (auto [rule, sentence, right] : sentences) EXPECT_EQ(after(rule, sentence), right);
}

}  // namespace
}  // namespace quillvox::cleanup
