/*
 * Compares a text written with a word list in mind with one heard without it, and drops commas
 * that only the list explains.
 */
#include "speech/engine/hinted_text.h"

#include <gtest/gtest.h>

namespace quillvox::engine {
namespace {

TEST(HintedText, LosesTheCommasThatCameWithTheList) {
  const std::string words[] = {"Grzegorz", "Kowalczyk", "Anna Maria"};
  // In the third row the comma after the listed name goes, as nothing was heard there, but the one
  // after "came" stays, as no listed word precedes it.
  const struct {
    std::string written, heard, kept;
  } rows[] = {
      {"Call Grzegorz, Kowalczyk, about it.", "Call Gregor's Kowalchik about it.",
       "Call Grzegorz Kowalczyk about it."},
      {"Anna, Grzegorz, Kowalczyk and Tom, too", "Anna, Gregor, Kowalchik and Tom, too",
       "Anna, Grzegorz, Kowalczyk and Tom, too"},
      {"Yesterday, Grzegorz, came, but late.", "Yesterday, Gregor came but late.",
       "Yesterday, Grzegorz came, but late."},
      {"Anna, Maria, Kowalczyk", "Anna Maria, call Chick", "Anna Maria, Kowalczyk"},
      {"Kowalczyk,", "", "Kowalczyk"},
      {"", "Gregor", ""},
  };
  for (const auto& [written, heard, kept] : rows) {
    EXPECT_EQ(without_list_commas(written, heard, words), kept);
  }
}

}  // namespace
}  // namespace quillvox::engine
