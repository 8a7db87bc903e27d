// Whatever comes in, a text that can be shown comes out, and what is protected stays.
#include <gtest/gtest.h>

#include <fstream>
#include <random>

#include "base/encoding.h"
#include "text/cleanup/cleanup.h"

namespace quillvox::cleanup {
namespace {

using Random = std::mt19937;

// The distribution includes its upper bound, hence the "- 1". `end` must be at least 1: with 0 the
// subtraction would wrap round to the largest number.
std::size_t below(std::size_t end, Random& random) {
  return std::uniform_int_distribution<std::size_t>(0, end - 1)(random);
}

// The words of the table of cases are those that the rules look for. Markup would only stop them.
std::vector<std::string> known_words() {
  std::ifstream file(FOLDER "cases.tsv");
  // Reads between white space, so tabs split the cells as spaces split the words, and the names of
  // the rules come in too.
  std::vector<std::string> words{std::istream_iterator<std::string>(file), {}};
  std::erase_if(words, contains_protected_markup);
  return words;
}

std::string random_text(const std::vector<std::string>& words, Random& random) {
  // Four of the 13 gaps are a single space, so that words often follow each other plainly and the
  // rules find their phrases. The others break them up, two with characters outside ASCII.
  static const std::string kGaps[] = {" ",  " ",  " ",  " ", ", ",     ". ",    "  ",
                                      "\n", ": ", "? ", "-", "\u00a0", "\u3400"};
  std::string text;
  // From 0 to 29 words, so an empty text comes up too.
  for (std::size_t count = below(30, random); count > 0; --count) {
    text += words[below(words.size(), random)] + kGaps[below(std::size(kGaps), random)];
  }
  return text;
}

TEST(Robustness, AnyBytesBecomeValidText) {
  // A fixed seed gives the same texts in each run, though another standard library may spread the
  // numbers differently.
  Random random(1);
  const auto words = known_words();
  for (int i = 0; i < 5000; ++i) {
    std::string text = random_text(words, random);
    // Every second text gets up to three random bytes, which can break a character in the middle.
    // The others stay as they were built.
    if (i % 2) {
      for (std::size_t k = below(4, random); k > 0 && !text.empty(); --k) {
        text[below(text.size(), random)] = static_cast<char>(below(256, random));
      }
    }
    Piece piece{text};
    // Declared outside the block below so that they live as long as the piece that is given them.
    std::string before, after;
    // Of every eight rounds, four have text around the piece, and the last two of these also say
    // that it starts and ends the whole. Both halves include texts with random bytes and texts
    // without.
    if (i % 4 > 1) {
      piece.before = before = random_text(words, random);
      piece.after = after = random_text(words, random);
      piece.starts_text = piece.ends_text = i % 8 > 3;
    }
    for (Level level : {Level::Light, Level::Full}) {
      EXPECT_TRUE(base::is_utf8(clean(piece, level))) << text;
    }
  }
}

TEST(Robustness, ProtectedSpansStay) {
  Random random(2);
  const auto words = known_words();
  for (int i = 0; i < 5000; ++i) {
    const std::string text = random_text(words, random);
    // Up to three spans, each some whole characters.
    std::vector<std::size_t> ends;
    // next_character moves `place` on by a whole character, so every offset kept is the start of
    // one, and they come in rising order.
    for (std::size_t place = 0; place < text.size(); next_character(text, place)) {
      if (below(20, random) == 0) ends.push_back(place);
    }
    Piece piece{text};
    // Offsets are used in pairs, and one left over is dropped: 3, 8 and 12 give the single span 3
    // to 8. As they rise, no span is empty and none overlaps the next.
    for (std::size_t k = 0; k + 1 < std::min<std::size_t>(ends.size(), 6); k += 2) {
      piece.protected_spans.push_back({ends[k], ends[k + 1]});
    }
    const std::string result = clean(piece, Level::Full);
    std::size_t place = 0;
    for (auto [start, end] : piece.protected_spans) {
      const std::string span = text.substr(start, end - start);
      // The search goes on behind the span found last, so the spans must keep their order, and two
      // with the same text must both be there.
      place = result.find(span, place);
      // ASSERT ends the test here, as `place` would be no position to go on from.
      ASSERT_NE(place, result.npos) << "Lost: " << span << "\nof: " << text << "\nin: " << result;
      place += span.size();
    }
  }
}

}  // namespace
}  // namespace quillvox::cleanup
