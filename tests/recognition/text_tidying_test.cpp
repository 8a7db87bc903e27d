/*
 * Checks by example how the text of a transcript is cleaned: filler words go, stutters are mended
 * and Chinese is written in the chosen script. The filler cases pass through remove_filler_words
 * and then tidy_transcript_text, so they expect the joint result, spaces and capitals included.
 */
#include "speech/recognition/text_tidying.h"

#include <gtest/gtest.h>

#include "speech/recognition/chinese_script.h"

namespace quillvox::recognition {
namespace {

TEST(TextTidying, RemovesFillerWords) {
  struct Case {
    const char* text;
    const char* language;
    const char* result;
  };
  const Case cases[] = {
      {"I uh think so", "", "I think so"},
      {"Um, so we start.", "en-GB", "So we start."},
      {"We start. Uh, then we go", "", "We start. Then we go"},
      {"Is it? Hmm. yes", "", "Is it? Yes"},
      {"Uh... what is it? Uh-huh.", "en", "What is it? Uh-huh."},
      {"hmmm umbrella humming", "en", "hmmm umbrella humming"},
      {"Ähm ja", "de-AT", "Ja"},
      {"Ähm ja", "en", "Ähm ja"},
      {"Ну хм, да", "ru", "Ну да"},
  };
  for (const auto& [text, language, result] : cases) {
    EXPECT_EQ(tidy_transcript_text(remove_filler_words(text, language)), result);
  }
  // The user's own words replace ours; a blank one removes nothing, and none is a pattern.
  const std::vector<std::string> own = {"like", " ", "c++", "."};
  // "uh" stays although the language is "en", because the given list stands in place of the
  // built-in words. Read as a pattern, "." would match each character.
  EXPECT_EQ(tidy_transcript_text(remove_filler_words("I like uh, cats.", "en", own)),
            "I uh, cats.");
}

TEST(TextTidying, MendsStutters) {
  // Three in a row are mended, two are left, and numbers may repeat. Case doesn't count: "The the
  // THE" keeps its first spelling.
  const std::pair<const char*, const char*> cases[] = {
      {"the the the cat", "the cat"},
      {"the the cat", "the the cat"},
      {" The the THE\n end ", "The end"},
      {"no, no, no, no", "no, no, no, no"},
      {"1 1 1 1", "1 1 1 1"},
      {" \n ", ""},
  };
  for (const auto& [text, result] : cases) EXPECT_EQ(tidy_transcript_text(text), result);
}

TEST(TextTidying, WritesChineseInTheChosenScript) {
  using enum base::ChineseScript;
  EXPECT_EQ(convert_chinese_script("皇后在里面", "zh", AsTranscribed), "皇后在里面");
  // Only 里 changes here; 后 in 皇后 has to stay, though a conversion character by character could
  // make it 後.
  EXPECT_EQ(convert_chinese_script("皇后在里面", "zh", TraditionalTw), "皇后在裡面");
  EXPECT_EQ(convert_chinese_script("皇后在里面", "zh", TraditionalHk), "皇后在裏面");
  EXPECT_EQ(convert_chinese_script("皇后在裡面", "zh", Simplified), "皇后在里面");
}

}  // namespace
}  // namespace quillvox::recognition
