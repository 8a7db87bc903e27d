/*
 * Cleans texts with parts that may not change and checks that only the words around them do. Each
 * case marks its parts with brackets, which are taken out and become spans of bytes before the
 * cleaning starts. Where the function gives no value, a word takes its place, so that a refusal
 * can stand in the table like a result.
 */
#include "text/cleanup/protected_text.h"

#include <gtest/gtest.h>

namespace quillvox::cleanup {
namespace {

// Brackets ⟦ ⟧ stand around the protected parts.
struct MarkedText {
  std::string text;
  std::vector<Span> spans;

  // Moves the text over part by part and notes where each bracketed one lands. Offsets are those
  // of the text without brackets: "⟦um⟧" gives "um" and the span 0 to 2. Brackets must come in
  // pairs and not within each other.
  explicit MarkedText(std::string_view marked) {
    constexpr std::string_view kOpen = "⟦", kClose = "⟧";
    for (std::size_t open; (open = marked.find(kOpen)) != marked.npos;) {
      const std::size_t close = marked.find(kClose);
      text += marked.substr(0, open);
      const std::size_t start = text.size();
      text += marked.substr(open + kOpen.size(), close - open - kOpen.size());
      spans.push_back({start, text.size()});
      marked.remove_prefix(close + kClose.size());
    }
    text += marked;
  }
};

std::string cleaned(const MarkedText& marked) {
  Piece piece{marked.text};
  piece.protected_spans = marked.spans;
  return clean_around_protected_spans(piece, Level::Full).value_or("nothing");
}

TEST(ProtectedText, OnlyWhatStandsAroundItChanges) {
  const std::pair<const char*, const char*> cases[] = {
      {"um open the file ⟦src/um_um.cpp⟧", "Open the file src/um_um.cpp"},
      {"um i can see ⟦\"um. so\"⟧ there", "I can see \"um. so\" there."},
      {"he said ⟦«да.»⟧ um and left again", "He said «да.» and left again."},
      {"we read ⟦um, so.⟧ um we go on now", "We read um, so. We go on now."},
      {"㐀 um and ⟦a_b⟧⟦c_d⟧ here now", "㐀 and a_bc_d here now."},
      {"⟦um⟧", "um"},
      {"um ⟦don't⟧ go there now", "don't go there now."},
      {"um ⟦\"open⟧ go there now", "nothing"},
  };
  for (const auto& [text, result] : cases) EXPECT_EQ(cleaned(MarkedText(text)), result) << text;
}

TEST(ProtectedText, RefusesSpansThatDontFit) {
  // One span ends behind the text, one begins in the middle of a letter (each Cyrillic one takes
  // two bytes), one ends before it starts, and the last two overlap.
  const std::vector<Span> cases[] = {{{0, 99}}, {{1, 2}}, {{4, 2}}, {{0, 4}, {2, 6}}};
  for (const auto& spans : cases) {
    Piece piece{"если да"};
    piece.protected_spans = spans;
    EXPECT_FALSE(clean_around_protected_spans(piece, Level::Full));
  }
}

}  // namespace
}  // namespace quillvox::cleanup
