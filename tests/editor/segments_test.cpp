/*
 * Cuts long dictated texts into segments and checks that their sources, joined, give back the text
 * byte for byte. Each segment also carries a prepared form, in which the dictionary's replacements
 * stand, with offsets of its own. Sizes and offsets count bytes, so a Cyrillic letter counts as
 * two.
 */
#include "text/editor/segments.h"

#include <gtest/gtest.h>

#include <random>

namespace quillvox::editor {
namespace {

using Texts = std::vector<std::string>;

// Appends whole parts, so the result may overshoot the length by up to one byte less than a part.
// An empty part would never end the loop.
std::string repeated(std::string_view part, std::size_t length) {
  std::string text;
  while (text.size() < length) text += part;
  return text;
}

TEST(Segments, FollowOneAnotherAndEndWithSentences) {
  const std::string text = repeated(
      "Мы не успели к поезду. Don't forget the keys!\nThe meeting was long, and nobody knew why it "
      "had been called at all. ",
      100'000);
  const auto segments = cut_into_segments(text);
  ASSERT_TRUE(segments);
  std::string joined;
  for (const Segment& each : *segments) {
    EXPECT_EQ(each.start, joined.size());
    EXPECT_EQ(each.prepared_start, joined.size());
    EXPECT_TRUE(text.substr(0, each.start).ends_with(each.before));
    joined += each.source;
    EXPECT_TRUE(std::string_view(text).substr(joined.size()).starts_with(each.after));
    EXPECT_TRUE(each.quotes.is_outside());
    EXPECT_LE(each.source.size(), 2800);
    // The last segment takes what is left, so it may be short and need not end a sentence.
    if (&each == &segments->back()) break;
    EXPECT_GE(each.source.size(), 700);
    EXPECT_TRUE(cleanup::ends_sentence(each.source));
  }
  EXPECT_EQ(joined, text);
  EXPECT_TRUE(segments->front().starts_text);
  EXPECT_TRUE(segments->back().ends_text);
  EXPECT_TRUE(segments->back().after.empty());
}

// Recognisers that write no marks.
TEST(Segments, EndBetweenWordsWhereThereAreNoSentences) {
  const std::string words = repeated("we go on and on ", 1392);
  // The 1392 bytes and "at five " make 1400, so a cut at exactly that size would part the
  // correction from what it corrects.
  const std::string text = words + "at five ой нет at six " + words + words;
  const auto segments = cut_into_segments(text);
  ASSERT_TRUE(segments);
  EXPECT_GE(segments->front().source.size(), 1400);
  EXPECT_TRUE(segments->front().source.contains("at five ой нет at six "));
  EXPECT_EQ(cut_into_segments(std::string(2801, 'a')).error(), Failure::Inconsistent);
  EXPECT_TRUE(cut_into_segments(std::string(2800, 'a')));
}

TEST(Segments, TakeTheWordsOfTheDictionary) {
  // 78 times nine bytes make 702, where a sentence ends, and "four" starts at 708. The second
  // replacement covers 699 to 708, so the cut has to move on to 708.
  const std::string text = repeated("one two. ", 702) + "three four. Five";
  const std::size_t four = text.find("four");
  const auto segments = cut_into_segments(
      text + repeated(" six", 2800),
      {{.start = 0, .end = 3, .text = "The first"}, {.start = 699, .end = four, .text = "3 and "}});
  ASSERT_TRUE(segments);
  const Segment& first = segments->front();
  EXPECT_EQ(first.source.size(), four) << "a cut never falls inside a replacement";
  EXPECT_TRUE(first.prepared.starts_with("The first two. one"));
  EXPECT_TRUE(first.prepared.ends_with("one tw3 and "));
  ASSERT_EQ(first.replaced.size(), 2);
  EXPECT_EQ(first.prepared.substr(first.replaced[1].start), "3 and ");
  // Offsets in the prepared text drift from those in the source: 9 bytes for 3 and 6 for 9 make
  // 708 + 6 - 3 = 711.
  EXPECT_EQ((*segments)[1].prepared_start, first.prepared.size());
}

TEST(Segments, BeginWithTheRequestAndNotWithTheHesitation) {
  const auto prepared = [](std::string_view text, const std::vector<Replacement>& words = {}) {
    return cut_into_segments(text, words).value().front().prepared;
  };
  // The hesitation goes only before a request in its own language; before a statement, in capitals
  // or with nothing after it, it stays.
  for (const auto& [said, expected] : std::initializer_list<std::array<const char*, 2>>{
           {"um, could you call me", "Could you call me"},
           {"Uh Please wait", "Please wait"},
           {"Э-э, передай соль", "Передай соль"},
           {"um, we could", "um, we could"},
           {"UM, could you call me", "UM, could you call me"},
           {"um, передай соль", "um, передай соль"},
           {"um, ", "um, "}}) {
    EXPECT_EQ(prepared(said), expected);
  }
  EXPECT_EQ(prepared("um, could you call Ann", {{.start = 19, .end = 22, .text = "Anne"}}),
            "Could you call Anne");
  // The replacement covers the very word that makes this a request, so the hesitation stays.
  EXPECT_EQ(prepared("um, please wait", {{.start = 4, .end = 10, .text = "pls"}}), "um, pls wait");
}

}  // namespace
}  // namespace quillvox::editor
