/*
 * Runs whole texts through the editor with no language model, so what is seen here is the work of
 * the rules alone. Tests choose settings, put a dictionary snapshot into words, and then compare
 * the edited text or the name of the fallback. Where the language, the budget or further fields of
 * the edit matter, they call the editor directly.
 */
#include <gtest/gtest.h>

#include <algorithm>

#include "editor_fixture.h"

namespace quillvox::editor {
namespace {

using settings::ProductTextStyle;
using namespace std::chrono_literals;

using LocalEditor = EditorTest;

// The settings add up from step to step. At first the filler goes, the first letter is raised and
// no full stop is added; the stop appears once its omission is turned off. The business style
// leaves the filler and the case alone without a model, yet the omission of a short text's stop
// still works in it.
TEST_F(LocalEditor, WritesInTheStyleThatWasChosen) {
  const std::string said = "so um we go home";
  EXPECT_EQ(edited(said), "So we go home");
  EXPECT_EQ(edited("So we go home"), "unchanged");
  choose({.omit_short_period = false});
  EXPECT_EQ(edited("we go home"), "We go home.");
  choose({.text_style = ProductTextStyle::YourVoice});
  EXPECT_EQ(edited(said), "So we go home.");
  choose({.text_style = ProductTextStyle::Business});
  EXPECT_EQ(edited(said), "unchanged");
  choose({.omit_short_period = true});
  EXPECT_EQ(edited("We go home."), "We go home");
}

// A single stop at the end goes from a text of up to ten words and up to 80 letters: ten words
// lose it and eleven keep it, as do 81 letters. It stays after a single letter, which may be an
// initial, in an ellipsis, after an address, where there are several sentences, and where nothing
// else would be left.
TEST_F(LocalEditor, OmitsOnlyFullStopsThatNobodyMisses) {
  choose({.text_style = ProductTextStyle::Friendly});
  const std::string ten = "one two three four five six seven eight nine ten";
  for (const auto& [text, expected] : std::initializer_list<std::pair<std::string, std::string>>{
           {"I agree.", "I agree"},
           {ten + ".", ten},
           {ten + " eleven.", "unchanged"},
           {"Ask Mr. J.", "unchanged"},
           {"Ask Mr. Brown.", "unchanged"},
           {"Dear Mr. Brown.", "Dear Mr. Brown"},
           {"Hello. Thank you.", "unchanged"},
           {"Call J.", "unchanged"},
           {"Спроси Я.", "unchanged"},
           {"We wait. He comes.", "unchanged"},
           {"It goes on...", "unchanged"},
           {"See example.org/news.", "unchanged"},
           {std::string(80, 'a') + ".", std::string(80, 'a')},
           {std::string(81, 'a') + ".", "unchanged"},
           {".", "unchanged"}}) {
    EXPECT_EQ(edited(text), expected) << text;
  }
}

// A choice between two days, or a phrase whose sense hangs on a missing comma, is handed back as a
// fallback instead of being cleaned.
TEST_F(LocalEditor, LeavesWhatItCouldTurnAround) {
  EXPECT_EQ(edited("приходи в среду или пятницу"), "meaning_uncertain");
  EXPECT_EQ(edited("открывать нельзя закрывать"), "meaning_uncertain");
  EXPECT_EQ(edited("um"), "incomplete") << "nothing would be left";
}

// Sentence 51 of 300 offers a choice and has to keep even its filler, while the others are still
// cleaned. Only the first and last sentences are compared, which leaves open how much around the
// doubtful one stays as it was.
TEST_F(LocalEditor, EditsTheRestOfATextWithSuchWords) {
  const std::string doubtful = "Приходи, эм, в среду или пятницу. ";
  std::string said;
  for (int i = 0; i < 300; ++i) said += i == 50 ? doubtful : "Мы, эм, едем в дом 7. ";
  const std::string text = edited(said);
  EXPECT_TRUE(text.contains(doubtful));
  EXPECT_TRUE(text.starts_with("Мы едем") && text.ends_with("Мы едем в дом 7. "));
}

// The German and Portuguese "um" are real words, so English fillers must not be removed there. The
// user's replacements still apply: the Spanish row gets "ACME" but keeps its doubled "de". A
// region doesn't matter, as en-GB is cleaned like English.
TEST_F(LocalEditor, LeavesOtherLanguagesAlone) {
  dictionary::EnabledRules rules;
  rules.replacements = {{"acme", "ACME", {}}};
  words.rules = std::make_shared<const dictionary::DictionarySnapshot>(rules);
  for (const auto& [language, said, expected] : std::initializer_list<std::array<const char*, 3>>{
           {"de", "Es geht um einen Hund.", "unchanged"},
           {"pt", "Eu tenho um carro.", "unchanged"},
           {"es", "La casa de de acme", "La casa de de ACME"},
           {"uk", "Це наша нова точка", "unchanged"},
           {"en-GB", "so um we go home", "So we go home"}}) {
    const Edit edit = editor.edit(said, words, base::OperationBudget(), language);
    EXPECT_EQ(edit.text.value_or("unchanged"), expected);
  }
}

// Replacements work inside a text, while a phrase stands for the whole of it and is found despite
// case and a stop. Its text is given out as written, so the "um" in it survives. A doubtful text
// still gets its replacements, but no capital at its start.
TEST_F(LocalEditor, WritesTheUsersOwnWords) {
  dictionary::EnabledRules rules;
  rules.replacements = {{"среду", "Среду", {}}, {"acme", "ACME corp", {}}};
  rules.phrases["my signature"] = "um, bye";
  words.rules = std::make_shared<const dictionary::DictionarySnapshot>(rules);
  EXPECT_EQ(edited("so um we go to acme"), "So we go to ACME corp");
  EXPECT_EQ(edited("My signature."), "um, bye");
  EXPECT_EQ(edited("приходи в среду или пятницу"), "приходи в Среду или пятницу")
      << "nothing else of it may be changed";
}

// The breaks are byte offsets in the edited text. In "One.\nThe x\ny\n" the break at 4 was in the
// input and isn't listed; those at 10 and 12 came from the replacement. A phrase is treated alike:
// "Bye\nAnna" gives 3.
TEST_F(LocalEditor, TellsWhichLineBreaksNobodySpoke) {
  dictionary::EnabledRules rules;
  rules.replacements = {{"meeting", "x\ny\n", {}}};
  rules.phrases["sign"] = "Bye\nAnna";
  words.rules = std::make_shared<const dictionary::DictionarySnapshot>(rules);
  const Edit edit = editor.edit("One.\nthe meeting", words, base::OperationBudget());
  EXPECT_EQ(edit.text, "One.\nThe x\ny\n");
  EXPECT_EQ(edit.rule_breaks, (std::vector<std::size_t>{10, 12}));
  EXPECT_EQ(editor.edit("sign", words, base::OperationBudget()).rule_breaks,
            std::vector<std::size_t>{3});
}

// A text lacks its stop when the editor has left it out, so a question and a text of two sentences
// don't. It may not go on when it is German, or when its first word comes from a replacement or is
// among the expected words.
TEST_F(LocalEditor, TellsHowATextCanBeJoinedToOthers) {
  dictionary::EnabledRules rules;
  rules.replacements = {{"Acme", "Apple", {}}};
  words.rules = std::make_shared<const dictionary::DictionarySnapshot>(rules);
  words.expected.words = {"Bread"};
  const struct {
    const char *said, *language;
    bool lacks_stop, may_go_on;
  } rows[] = {{"We agree.", "en", true, true},
              {"New paragraph. We agree.", "en", true, true},
              {"Do you agree?", "en", false, true},
              {"We agree. We will come on Monday.", "en", false, true},
              {"Die Hand ist hier.", "de", false, false},
              {"Acme is a company.", "en", true, false},
              {"Bread is my neighbour.", "en", true, false}};
  for (const auto& [said, language, lacks_stop, may_go_on] : rows) {
    const Edit edit = editor.edit(said, words, base::OperationBudget(), language);
    EXPECT_EQ(edit.lacks_stop, lacks_stop) << said;
    EXPECT_EQ(edit.may_go_on, may_go_on) << said;
  }
}

TEST_F(LocalEditor, LosesNothingOfALongText) {
  std::string said, expected;
  // The running number makes each pair of sentences unique, so a piece lost or doubled anywhere
  // shows up.
  for (int i = 100; said.size() < 100'000; ++i) {
    const std::string number = std::to_string(i);
    said += "So um we saw house " + number + ". I don't know who lives there, uh, in it. ";
    expected += "So we saw house " + number + ". I don't know who lives there in it. ";
  }
  const auto start = std::chrono::steady_clock::now();
  const std::string text = edited(said);
  // Comparing from the first difference on keeps a failure readable: equal texts leave two empty
  // strings.
  const auto [place, wanted] = std::ranges::mismatch(text, expected);
  EXPECT_EQ(std::string(place, text.end()), std::string(wanted, expected.end()));
  EXPECT_LT(std::chrono::steady_clock::now() - start, 1s);
}

TEST_F(LocalEditor, BreaksTheLinesOfALongText) {
  std::string said, expected;
  for (int i = 100; said.size() < 10'000; ++i) {
    const std::string sentence = "We saw house " + std::to_string(i) + " and went on.";
    // The spoken command stands only between sentences, and together with the spaces around it
    // becomes one blank line.
    said += (said.empty() ? "" : " New paragraph. ") + sentence;
    expected += (expected.empty() ? "" : "\n\n") + sentence;
  }
  EXPECT_EQ(edited(said), expected);
}

TEST_F(LocalEditor, EndsWithItsBudget) {
  // A deadline of now has passed by the time the editor looks at it, so it gives up with no
  // partial text.
  const base::OperationBudget budget(std::chrono::steady_clock::now());
  EXPECT_EQ(editor.edit("so um we go home", words, budget).fallback, Fallback::Deadline);
}

}  // namespace
}  // namespace quillvox::editor
