#include "dictation/delivery/join.h"

#include <gtest/gtest.h>

#include <string>

namespace quillvox::delivery {
namespace {

std::string joined(std::string_view text, const Surroundings& around, const Seams& seams = {}) {
  auto result = base::secret_copy(base::as_bytes(text));
  join(result, seams, around);
  return std::string(base::as_text(result));
}

TEST(JoinTest, PartsWordsAndSentencesButNotWhatBelongsTogether) {
  struct Case {
    std::string before, text;
    bool space;
  };
  const Case cases[] = {
      {"word", "next", true},
      {"слово", "дальше", true},
      {"end.", "Next", true},
      {"(see)", "(this)", true},
      {"end…", "«Да»", true},
      {"5", "6", true},
      {"word", "𐐀", true},
      {"²", "x", true},
      {"(", "next", false},
      {"word", ", next", false},
      {"word ", "next", false},
      {"line\n", "next", false},
      {"word", "😀", false},
      {"“", "next", false},
      {"", "next", false},
      {"word",
       "\xff"
       "x",
       false},
      {"word", "", false},
  };
  for (auto& [before, text, space] : cases) {
    EXPECT_EQ(joined(text, {.before = before}), (space ? " " : "") + text) << before << "|" << text;
  }
}

TEST(JoinTest, WritesOneSentenceBehindTheOther) {
  const struct {
    std::string before;  // "|" begins the last text, if that lacks its full stop
    std::string text, after, result;
  } rows[] = {
      // Behind a dictated sentence.
      {"Hi. |The weather was nice", "We went to the lake", "", ". We went to the lake"},
      {"|The weather was nice", "iPhones were there", "", " iPhones were there"},
      {"|The weather was nice ", "We went to the lake", "", "We went to the lake"},
      {"|I bought bread and", "Butter", "", " butter"},
      {"|Погода была хорошая", "Мы поехали на озеро", "", ". Мы поехали на озеро"},
      // Within a sentence.
      {"I think that ", "We should go home now", "", "we should go home now"},
      {"We bought bread, ", "Butter and some cheese", "", "butter and some cheese"},
      {"We bought bread,", "I'm sure", "", " I'm sure"},
      {"Room 5", "Is free", "", " is free"},
      {"I met", "Anna", "", " Anna"},
      {"We leave on", "March 5", "", " March 5"},
      {"Я думаю, ", "Мы поедем", "", "мы поедем"},
      {"Он живёт в ", "Москве", "", "Москве"},
      {"The first one.\n", "We agree", "", "We agree"},
      {"The first one\n", "We agree", "", "We agree"},
      {"Look: ", "We agree", "", "We agree"},
      // Before other words.
      {"at the station ", "Early.", "tomorrow", "early "},
      {"at the station ", "Early.", " tomorrow", "early"},
      {"at the station ", "Early", "(at 5)", "early "},
      {"at the station ", "Early.", ", or late", "early"},
      {"", "We went to the lake", "Then it rained", "We went to the lake. "},
      {"Hello. ", "We went to the lake", " Then it rained", "We went to the lake."},
      {"|Hello", "We went to the lake", " Then it rained", ". We went to the lake."},
      {"Hello. ", "Did we go?", "Then it rained", "Did we go? "},
      {"I met ", "Anna", "Smith", "Anna "},
      {"", "We went to the lake", "\nThen it rained", "We went to the lake"},
  };
  for (const auto& [before, text, after, result] : rows) {
    const std::size_t ours = before.find('|');
    Surroundings around{.before = before, .after = after};
    if (ours != before.npos) {
      around.before.erase(ours, 1);
      around.open = std::string_view(before).substr(ours + 1);
      around.open = around.open.substr(0, around.open.find_last_not_of(' ') + 1);
    }
    EXPECT_EQ(joined(text, around,
                     {.lacks_stop = text.find_last_of(".?") == text.npos, .may_go_on = true}),
              result)
        << before << "…" << after;
  }
  EXPECT_EQ(joined("Die Hand", {.before = "Ich sehe "}), "Die Hand") << "no language of ours";
}

TEST(JoinTest, KeepsALineBreakThatWasSaidFirstOnlyBehindSomething) {
  EXPECT_EQ(joined("\n\nNext", {.before = "We agree."}), "\n\nNext");
  EXPECT_EQ(joined("\n\nNext", {}), "Next");
  EXPECT_EQ(joined("\n\n", {}), "\n\n") << "nothing else was said";
  EXPECT_EQ(joined("\n\n", {.before = "$ ls"}), "\n\n") << "a terminal, too";

  // The line above gets its full stop, unless it needs none.
  EXPECT_EQ(
      joined("\n\nKind regards,", {.before = "We come on Monday", .open = "We come on Monday"}),
      ".\n\nKind regards,");
  EXPECT_EQ(joined("\n", {.before = "We come on Monday", .open = "We come on Monday"}), ".\n");
  EXPECT_EQ(joined("\n\nThank you", {.before = "Dear Anna", .open = "Dear Anna"}),
            ",\n\nThank you");
  EXPECT_EQ(joined("\nThree apples", {.before = "Two onions", .open = "Two onions"}),
            "\nThree apples");
}

TEST(JoinTest, KnowsWhatWasDictatedInSeveralPlaces) {
  OpenLines lines;
  lines.add("Hello.\n\nWe agree");
  lines.add(". We went home");
  EXPECT_EQ(lines.end_of("Hello.\n\nWe agree "), "We agree");
  EXPECT_EQ(lines.end_of("We agree. We went home"), "We went home");
  EXPECT_EQ(lines.end_of("We agree."), "");
  EXPECT_EQ(lines.end_of(""), "");
}

}  // namespace
}  // namespace quillvox::delivery
