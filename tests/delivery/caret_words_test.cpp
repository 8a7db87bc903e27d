/*
 * A table of texts on both sides of the caret checks which words words_near_caret returns, nearest
 * first, and that nothing comes back where the text speaks of a password or PIN.
 */
#include "dictation/delivery/caret_words.h"

#include <gtest/gtest.h>

namespace quillvox::delivery {
namespace {

TEST(CaretWords, AreTheNearestAndNoSecrets) {
  using Words = std::vector<std::string>;
  // A true flag marks a side that was cut off, whose outermost word is dropped: "nna at " leaves
  // "at". A word that the caret splits, as in "th" and "e office", is left out too.
  const struct {
    SideText before, after;
    Words words;
  } rows[] = {
      {{"Meet Anna at the "},
       {"office (room 12)"},
       {"the", "office", "at", "room", "Anna", "Meet"}},
      {{"Meet Anna at th"}, {"e office"}, {"at", "office", "Anna", "Meet"}},
      {{"nna at ", true}, {"the offi", true}, {"at", "the"}},
      {{"Password: hunter "}, {""}, {}},
      {{"ab--cd -ab a 1234567 wi-fi6 "}, {""}, {"wi-fi6"}},
      {{"кода ПИН "}, {""}, {}},
  };
  for (const auto& [before, after, words] : rows) {
    EXPECT_EQ(words_near_caret(before, after), words) << before.text << "|" << after.text;
  }
}

}  // namespace
}  // namespace quillvox::delivery
