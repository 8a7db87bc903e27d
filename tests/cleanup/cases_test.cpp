// Every row of cases.tsv and heard.tsv: a rule, what it gets and what it makes of it. Those of
// heard.tsv are as the speech model writes them. What stands in right_texts.txt stays as it is.
#include <gtest/gtest.h>

#include <fstream>
#include <functional>
#include <map>
#include <set>
#include <sstream>

#include "text/cleanup/addresses.h"
#include "text/cleanup/cleanup.h"
#include "text/cleanup/english.h"
#include "text/cleanup/enumeration.h"
#include "text/cleanup/fillers.h"
#include "text/cleanup/numbers.h"
#include "text/cleanup/punctuation.h"
#include "text/cleanup/repairs.h"
#include "text/cleanup/repetitions.h"
#include "text/cleanup/russian.h"
#include "text/cleanup/sentences.h"
#include "text/cleanup/spoken_lists.h"

namespace quillvox::cleanup {
namespace {

using Rule = std::function<std::string(const std::string&)>;

// The text comes by value, so the rule edits a copy, and the caller's text is still unchanged when
// a failure has to print it.
Rule in_place(void (*rule)(std::string&)) {
  return [rule](std::string text) {
    rule(text);
    return text;
  };
}
// A test's answer becomes a word, so that the table can hold it as plain text and check() compares
// it like any other output.
Rule answering(bool (*test)(std::string_view)) {
  return [test](const std::string& text) { return test(text) ? "yes" : "no"; };
}
// For rules that answer with nothing where they change nothing.
template <class Change>
Rule perhaps(Change change) {
  // Only a missing value falls back to the text that came in; an empty string that a rule returns
  // stays empty. A row where nothing should happen therefore repeats its input as its output.
  return [change](const std::string& text) { return change(text).value_or(text); };
}
Rule cleaning(Level level) {
  return [level](const std::string& text) { return clean({text}, level); };
}
Rule repairing(Level level) {
  return perhaps([level](const std::string& text) { return apply_self_repair(text, level); });
}
// The words are split from the very text that goes in beside them, so both arguments speak of the
// same places.
Rule without_fillers(Level level) {
  return [level](const std::string& text) {
    return remove_fillers(text, tokenize_words(text), {text}, level);
  };
}

// The keys are what the first column of the tables may say. A row with a name that is neither here
// nor in kOthersRules fails the test, so a new rule needs its entry before its rows.
const std::map<std::string, Rule> kRules = {
    {"clean full", cleaning(Level::Full)},
    {"clean light", cleaning(Level::Light)},
    {"markup", answering(contains_protected_markup)},
    {"repetitions",
     [](const std::string& text) { return remove_repeated_sentences(text, "", ""); }},
    {"fillers", without_fillers(Level::Full)},
    {"fillers light", without_fillers(Level::Light)},
    {"self-repair", repairing(Level::Full)},
    {"self-repair light", repairing(Level::Light)},
    {"numbers", convert_spoken_numbers},
    {"agreement", in_place(fix_subject_verb_agreement)},
    {"noun number", in_place(fix_noun_number_after_quantity)},
    {"russian prose", in_place(apply_russian_prose_rules)},
    {"web address", perhaps(rewrite_spoken_web_addresses)},
    {"address", perhaps(format_spoken_address)},
    {"punctuation", apply_spoken_punctuation},
    {"list", format_spoken_list},
    {"enumeration", perhaps([](const std::string& text) { return format_enumerations({text}); })},
    {"instruction", answering([](std::string_view text) {
       // The first byte picks the language. Where char is signed, a Cyrillic letter begins with a
       // negative byte in UTF-8 (0xD0 or 0xD1), so the text counts as Russian, while "Open" begins
       // with a positive one and counts as English.
       const bool english = is_letter(text[0]) && text[0] > 0;
       return is_action_instruction(text, english ? Language::English : Language::Russian);
     })},
    {"alternative question", in_place(mark_alternative_question)},
    {"contrast comma", in_place(insert_contrast_commas)},
    {"russian sentences", in_place(punctuate_russian_sentences)},
    {"split request", in_place(repair_and_split_request)},
    {"complete sentence", in_place(complete_sentence)},
    {"is question", answering(looks_like_question)},
};
// These belong to the editing of a selected text.
const std::set<std::string> kOthersRules = {"voice edit"};

// A row takes one line of its table, so a line break within a cell is written as a backslash and
// an "n". Each round puts one character in place of these two, which shortens the text, so the
// loop comes to an end.
std::string with_line_feeds(std::string text) {
  for (std::size_t place; (place = text.find("\\n")) != text.npos;) text.replace(place, 2, 1, '\n');
  return text;
}

// Gives back how many rows ran through a rule, whether they held or not. Rows of other rules and
// of unknown ones don't count. A table that can't be opened gives 0 and no failure of its own,
// which is why the caller asks for a least number.
int check(const char* table) {
  std::ifstream file(std::string(FOLDER) + table);
  std::string line;
  std::getline(file, line);  // the header
  int count = 0;
  while (std::getline(file, line)) {
    std::istringstream cells(line);
    // New strings for each row: where a line has fewer than four cells, the others stay empty
    // instead of keeping those of the row before. The language is read only to get to the cells
    // behind it.
    std::string name, language, input, output;
    for (std::string* cell : {&name, &language, &input, &output}) std::getline(cells, *cell, '\t');
    // This must come before the search in kRules, which would report these names as unknown.
    if (kOthersRules.contains(name)) continue;
    auto rule = kRules.find(name);
    if (rule == kRules.end()) {
      // This failure doesn't end the test, so one misspelt name leaves the other rows checked.
      ADD_FAILURE() << "Nobody knows the rule " << name;
      continue;
    }
    std::string result = rule->second(with_line_feeds(input));
    EXPECT_TRUE(result == with_line_feeds(output))
        << name << " of: " << input << "\n  should be: " << output << "\n  but is: " << result;
    ++count;
  }
  return count;
}

TEST(Cases, AllHold) {
  // The numbers guard against a table that is missing or cut short, where too few rows would run
  // for their success to mean anything.
  EXPECT_GT(check("cases.tsv"), 400);
  EXPECT_GT(check("heard.tsv"), 30);
}

TEST(Cases, OtherLanguagesStayAsTheyWereHeard) {
  // Each text has something that a rule for English or Russian could take for its own: the German
  // "um" looks like a filler, "de de" and "no no" like a slip, "period" and "точка" like spoken
  // marks.
  const std::pair<const char*, const char*> texts[] = {
      {"de", "Es geht um einen Hund, um zwei Katzen und um, ja, um alles"},
      {"es", "La casa de de mi hermano está en Colon Nuevo"},
      {"pt", "eu moro em um apartamento no no centro"},
      {"uk", "Це наша перша точка А ви де"},
      {"it", "sono are due"},
      {"nl", "Hij heeft een period"}};
  for (const auto& [language, text] : texts) {
    EXPECT_EQ(clean({.text = text, .language = language}, Level::Full), text);
  }
}

TEST(Cases, RightTextsStayAsTheyAre) {
  std::ifstream file(std::string(FOLDER) + "right_texts.txt");
  int count = 0;
  // Counting belongs to the loop's step, so it goes on after a line that fails.
  for (std::string line; std::getline(file, line); ++count)
    EXPECT_EQ(clean({line}, Level::Full), line);
  // Without this a missing file would pass, as the loop would never run.
  EXPECT_GT(count, 100);
}

}  // namespace
}  // namespace quillvox::cleanup
