// What the user's dictionary makes of recognised texts, and which words the recogniser is told of.
#include "text/dictionary/matching.h"

#include <gtest/gtest.h>

namespace quillvox::dictionary {
namespace {

// Ids differ in their first byte alone, which is enough to tell rules apart within a test.
base::Uuid id(std::uint8_t number) {
  base::Uuid id;
  id.bytes[0] = number;
  return id;
}

class Matching : public testing::Test {
 protected:
  // Each pair in heard is an alias and the context it needs; an empty context asks for none.
  void hint(const std::string& word,
            const std::vector<std::pair<std::string, std::string>>& heard = {}) {
    const HintWord added{id(++last_), word};
    rules.hints.push_back(added);
    for (const auto& [source, context] : heard) rules.aliases.push_back({added, source, context});
  }
  void replace(const std::string& source, const std::string& replacement) {
    rules.replacements.push_back({source, replacement, id(++last_)});
  }
  // Builds a new snapshot at every call, so nothing is remembered from one text to the next. The
  // expected words are chosen before the snapshot is moved into the result.
  JobDictionary dictionary(const std::vector<std::string>& around = {}) const {
    auto snapshot = std::make_shared<const DictionarySnapshot>(rules);
    auto expected = snapshot->vocabulary.select_recognizer_vocabulary(around);
    return {std::move(snapshot), std::move(expected)};
  }
  std::string written(std::string text, const std::vector<std::string>& around = {}) const {
    const auto found = find_dictionary_replacements(dictionary(around), text);
    if (!found) return "too long";
    // Goes from the last match to the first, because the positions refer to the text as it was.
    // Replacing the first one first would shift all those behind it.
    for (auto each = found->rbegin(); each != found->rend(); ++each) {
      text.replace(each->start, each->end - each->start, each->text);
    }
    return text;
  }
  std::vector<std::string> told(const std::vector<std::string>& around = {}) const {
    return dictionary(around).expected.words;
  }

  EnabledRules rules;

 private:
  // Goes on counting when a test empties the rules. The largest test gets to 4 + 104 + 104 = 212,
  // which still fits; beyond 255 the ids would start again.
  std::uint8_t last_ = 0;
};
using Words = std::vector<std::string>;

TEST_F(Matching, ReplacesWholeWordsTheLongestFirst) {
  replace("ai", "AI");
  replace("new", "NEW");
  replace("new york", "New York");
  // The rule has "é" as one character, while the text below has "e" and a combining accent. Both
  // have to match.
  replace("caf\u00e9", "Café Central");
  // "new yorker" shows both rules at work: "new york" doesn't fit, as "yorker" is another word, so
  // the shorter "new" applies and gives "NEW yorker". Within a sentence case counts, so "Ai"
  // stays.
  const struct {
    std::string said, written;
  } rows[] = {{"they said the aim is ai", "they said the aim is AI"},
              {"new york, new yorker", "New York, NEW yorker"},
              {"see Ai", "see Ai"},
              {"at the cafe\u0301, then ai.", "at the Café Central, then AI."},
              {"", ""}};
  for (const auto& [said, expected] : rows) EXPECT_EQ(written(said), expected);
}

TEST_F(Matching, ReplacesAtTheBeginningOfASentence) {
  replace("my address", "example street 5");
  // Two rules that differ only in case. At the beginning of a sentence "My shop" fits both, and
  // the exact one has to win: "Shop", not "The shop".
  replace("My shop", "Shop");
  replace("my shop", "the shop");
  replace("phone", "iPhone");
  replace("моя почта", "анна@пример.рф");
  // After a full stop, a line break or at the very beginning, a capital is accepted for a rule in
  // small letters, and the replacement gets one as well. "iPhone" and the mail address keep their
  // small first letter.
  const struct {
    std::string said, written;
  } rows[] = {{"My address.", "Example street 5."},
              {"Here. My address", "Here. Example street 5"},
              {"Here:\nMy address", "Here:\nExample street 5"},
              {"It is My address", "It is My address"},
              {"It is my address", "It is example street 5"},
              {"My shop", "Shop"},
              {"Phone it", "iPhone it"},
              {"Моя почта", "анна@пример.рф"},
              {"My addresses", "My addresses"}};
  for (const auto& [said, expected] : rows) EXPECT_EQ(written(said), expected);
}

TEST_F(Matching, WritesWordsAsTheUserSpellsThem) {
  hint("GitHub");
  hint("Tamara");
  hint("Kubernetes", {{"кубернетис", ""}, {"kuber netties", ""}});
  // Competes with the alias "kuber netties". The replacement goes first, although the alias is
  // longer.
  replace("kuber", "Kuber!");
  // A hint corrects the case of a whole word, but not inside "github-actions" or "github.com".
  // "tamara" is left as it was said.
  const struct {
    std::string said, written;
  } rows[] = {{"push it to github, Github or GitHub.", "push it to GitHub, GitHub or GitHub."},
              {"github-actions and github.com", "github-actions and github.com"},
              {"tamara", "tamara"},
              {"Кубернетис упал", "Kubernetes упал"},
              {"kuber netties", "Kuber! netties"}};
  for (const auto& [said, expected] : rows) EXPECT_EQ(written(said), expected);
}

TEST_F(Matching, LeavesCommonWordsUnlessTheTextIsAboutThem) {
  // An ordinary Russian word for a code of law. It becomes the name only if its own sentence
  // speaks for that: "открой" and "терминале" do, but "трудовой кодекс" stays even next to a
  // terminal.
  hint("Codex", {{"кодекс", ""}});
  hint("Алиса AI", {{"алиса", ""}});
  // This alias needs "сервер" in the same sentence. A comma between them is fine, a full stop
  // isn't.
  hint("Nginx", {{"энджин икс", "сервер"}});
  // "май" is also the month, so it stays as it is.
  hint("Маяк", {{"май", ""}});
  const struct {
    std::string said, written;
    Words around = {};
  } rows[] = {
      {"трудовой кодекс в терминале", "трудовой кодекс в терминале"},
      {"открой кодекс в терминале", "открой Codex в терминале"},
      {"кодекс найдёт ошибку и исправит", "Codex найдёт ошибку и исправит"},
      {"открой кодекс. Потом git", "открой кодекс. Потом git"},
      {"алиса пишет плагин", "алиса пишет плагин"},
      {"подними сервер, энджин икс", "подними сервер, Nginx"},
      {"подними сервер. энджин икс", "подними сервер. энджин икс"},
      {"в мае и май", "в мае и май"},
  };
  for (const auto& [said, expected, around] : rows) EXPECT_EQ(written(said, around), expected);
}

TEST_F(Matching, KnowsWhichOfTwoWordsIsMeantOrLeavesIt) {
  // Both names claim the same alias, and nothing in the text decides between them.
  hint("Anna", {{"энн", ""}});
  hint("Ann", {{"энн", ""}});
  EXPECT_EQ(written("энн пришла"), "энн пришла");
}

TEST_F(Matching, TellsTheRecogniserOfWordsNearbyAndOfTheNewest) {
  hint("Quillvox");
  hint("Kubernetes", {{"кубернетис", ""}});
  hint("word");
  hint("R&D");
  // With nothing nearby, the words keep the order of the rules. "word" and "R&D" are not passed on
  // at all.
  EXPECT_EQ(told(), (Words{"Quillvox", "Kubernetes"}));
  // A nearby word moves its hint to the front. Here it fits through the alias, whatever its case.
  EXPECT_EQ(told({"the", "КУБЕРНЕТИС"}), (Words{"Kubernetes", "Quillvox"}));
  EXPECT_EQ(told({"Квиллвокс", "Куиллвоx"}), (Words{"Quillvox", "Kubernetes"}));

  // Of a large dictionary, as many as there is room for.
  Words people;
  // Four times 26 gives 104 names, from "Paa" to "Pdz", far more than the 40 that are let through.
  for (char first = 'a'; first < 'e'; ++first) {
    for (char second = 'a'; second <= 'z'; ++second) people.push_back({'P', first, second});
  }
  for (const std::string& person : people) hint(person);
  const Words all = told({"nobody", people.back()});
  ASSERT_EQ(all.size(), 40u);
  // The nearby one comes first although it was added last; the others follow in their order, so
  // "Paa" stands behind Quillvox and Kubernetes.
  EXPECT_EQ(all[0], people.back());
  EXPECT_EQ(all[1], "Quillvox");
  EXPECT_EQ(all[3], people[0]);

  rules = {};
  for (const std::string& person : people) hint("Анастасия " + person);
  // Long words run out of room before they reach 40. Each takes 22 bytes, since Cyrillic letters
  // need two, and 2 more are counted per word: 400 / 24 gives 16.
  EXPECT_EQ(told().size(), 400u / (std::string_view("Анастасия Paa").size() + 2));
}

TEST_F(Matching, RemembersWhatWasWrittenInAPlace) {
  hint("Persona");
  hint("Personb");
  // One snapshot for all calls, as it is what remembers the places. The helper dictionary() would
  // begin afresh each time.
  const DictionarySnapshot snapshot(rules);
  const auto told_at = [&](const Words& around, std::optional<std::uint64_t> place) {
    return snapshot.vocabulary.select_recognizer_vocabulary(around, place).words;
  };
  (void)told_at({"persona", "personb"}, 1);
  (void)told_at({"personb"}, 1);
  // Place 1 has seen "personb" more often and more recently, so it overtakes. Place 2 has seen
  // nothing yet and keeps the order of the rules.
  EXPECT_EQ(told_at({"persona", "personb"}, 1), (Words{"Personb", "Persona"}));
  EXPECT_EQ(told_at({"persona", "personb"}, 2), (Words{"Persona", "Personb"}));
}

TEST_F(Matching, FindsPhrasesByTheWholeText) {
  rules.phrases["my signature"] = "Kind regards\nAnna";
  // Case, extra blanks and the full stop at the end don't matter, but the phrase has to be the
  // whole text.
  EXPECT_EQ(find_phrase_replacement(dictionary(), " My  signature. "), "Kind regards\nAnna");
  EXPECT_EQ(find_phrase_replacement(dictionary(), "my signature please"), std::nullopt);
  // Without a snapshot there is simply no phrase to find.
  EXPECT_EQ(find_phrase_replacement({}, "my signature"), std::nullopt);
}

}  // namespace
}  // namespace quillvox::dictionary
