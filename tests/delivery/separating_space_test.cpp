#include "dictation/delivery/separating_space.h"

#include <gmock/gmock.h>

#include <string>

namespace quillvox::delivery {
namespace {

TEST(SeparatingSpaceTest, PartsWordsAndSentencesButNotWhatBelongsTogether) {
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
    auto result = base::secret_copy(base::as_bytes(text));
    insert_separating_space(result, last_character(before));
    EXPECT_EQ(base::as_text(result), (space ? " " : "") + text) << before << "|" << text;
  }
}

TEST(SeparatingSpaceTest, KeepsALineBreakThatWasSaidFirstOnlyBehindSomething) {
  const auto inserted = [](std::string_view before, std::string_view text) {
    auto result = base::secret_copy(base::as_bytes(text));
    insert_separating_space(result, last_character(before));
    return std::string(base::as_text(result));
  };
  EXPECT_EQ(inserted("We agree.", "\n\nNext"), "\n\nNext");
  EXPECT_EQ(inserted("", "\n\nNext"), "Next");
  EXPECT_EQ(inserted("", "\n\n"), "\n\n") << "nothing else was said";
}

}  // namespace
}  // namespace quillvox::delivery
