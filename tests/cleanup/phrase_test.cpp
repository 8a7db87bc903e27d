/*
 * Matches rows of a small pattern language against the start of a text and checks how many words
 * were taken. Rows and texts are split into words, and a row that doesn't fit gives no value,
 * noted here as -1.
 */
#include "text/cleanup/phrase.h"

#include <gtest/gtest.h>

namespace quillvox::cleanup {
namespace {

TEST(Phrase, FindsWhatItsRowAsksWordByWord) {
  constexpr int kNone = -1;
  struct Case {
    const char *row, *text;
    int end;  // in words
  };
  // A place where END or a word with "!" meets the end of the text is counted too, so "in" alone
  // gives 2.
  const Case cases[] = {
      {"если будет|будут", "Если будут вопросы", 2},
      {"если будет|будут", "если есть", kNone},
      {"я не|уже* знаю", "я уже не знаю", 4},
      {"я не|уже* знаю", "я знаю", 2},
      {"я? не? знаю", "знаю", 1},
      {"я? не? знаю", "я не не знаю", kNone},
      {"что !бы|угодно WORD", "что он сделал", 3},
      {"что !бы|угодно WORD", "что угодно сделал", kNone},
      {"что !бы", "что", 2},
      {"мы -ем|-им", "мы пойдем", 2},
      {"мы -ем|-им", "мы пошли", kNone},
      {"in LETTERS", "in 5", kNone},
      {"in WORD", "in 5", 2},
      {"in WORD", "in", kNone},
      {"in END|may", "in", 2},
      {"in END", "in may", kNone},
  };
  for (const auto& [row, text, end] : cases) {
    const auto found = Phrase(row).match(tokenize_words(text));
    EXPECT_EQ(found ? static_cast<int>(found->end) : kNone, end) << row << ": " << text;
  }
  // The mark's place counts the words of the text, not of the row: without "я" the comma falls
  // before word 1.
  EXPECT_EQ(Phrase("я? думаю , что").match(tokenize_words("думаю что"))->marks[0], 1u);
}

}  // namespace
}  // namespace quillvox::cleanup
