/*
 * Tells the spoken names of marks from the same words used in their own sense, and spoken lists
 * from sentences that only count. Both tables hold the text and what must come out, and many rows
 * expect no change at all. Marks and lists have a function each, which get the text as it was
 * heard.
 */
#include "text/cleanup/punctuation.h"

#include <gtest/gtest.h>

#include "text/cleanup/spoken_lists.h"

namespace quillvox::cleanup {
namespace {

TEST(Punctuation, WritesMarksOnlyWhereTheyWereAskedFor) {
  // A mark that is both said and written comes out once: "full stop." at the end gives a single
  // stop, and "here. New line" doesn't get a second one.
  const std::pair<const char*, const char*> cases[] = {
      {"One full stop Two full stop Three full stop", "One. Two. Three."},
      {"One full stop Two full stop.", "One. Two."},
      {"Is it so question mark Yes exclamation point", "Is it so? Yes!"},
      {"Room 5 colon Two beds", "Room 5: Two beds"},
      {"We end here. New line  Next", "We end here.\nNext"},
      {"We end here new paragraph Next", "We end here.\n\nNext"},
      {"Мы готовы точка С ним тоже", "Мы готовы. С ним тоже"},
      {"hello comma how are you", "hello, how are you"},
      {"The Jurassic period lasted long", "The Jurassic period lasted long"},
      {"email anna at mail dot ru", "email anna@mail.ru"},
      {"", ""},
  };
  for (const auto& [text, result] : cases) EXPECT_EQ(apply_spoken_punctuation(text), result);
}

TEST(Punctuation, NumbersTheItemsOfAListThatIsOne) {
  // It takes a list whose numbers go up and whose items have words: "second" said twice, or "item
  // one" with nothing behind it, leaves the text alone. "iPhone" keeps its small letter while
  // "tea" gets a capital.
  const std::pair<const char*, const char*> cases[] = {
      {"Buy: item one iPhone, item two 5 pens, item three tea.",
       "Buy:\n1. iPhone\n2. 5 pens\n3. Tea."},
      {"First, call John; second, book a table; second, send it",
       "First, call John; second, book a table; second, send it"},
      {"Plan: item one item two call John", "Plan: item one item two call John"},
      {"Each item is new", "Each item is new"},
      {"The last item", "The last item"},
      {"first, the weather, second, the food, third, the price",
       "first, the weather, second, the food, third, the price"},
  };
  for (const auto& [text, result] : cases) EXPECT_EQ(format_spoken_list(text), result);
}

}  // namespace
}  // namespace quillvox::cleanup
