#include "speech/engine/misheard_words.h"

#include <gtest/gtest.h>

namespace quillvox::engine {
namespace {

TEST(MisheardWords, TakeThePlaceOfWhatSoundsLikeThem) {
  const std::string words[] = {"Szymanski", "Fiorella", "Kim", "Okonkwo", "Петрович", "Зоя"};
  const struct {
    std::string heard, meant;
    float likelihood = 0;  // of what is meant; what was heard has 0, and all others -100
  } rows[] = {
      {"Has anybody heard from Shaman's key?", "Has anybody heard from Szymanski?"},
      {"We met via Relo, and Akon-Kwa too.", "We met Fiorella, and Okonkwo too.", -1},
      {"Call Simansky, Szymanski.", "Call Szymanski, Szymanski."},
      {"Это дом Зои", "Это дом Зоя"},
      {"We met via Relo.", "We met via Relo.", -3},       // not likely enough
      {"Ask the chairman.", "Ask the chairman."},         // nothing sounds like it
      {"It went via. Relo came.", "It went via. Relo came."},  // two sentences
      {"Call Petrovich", "Call Petrovich"},               // in other letters
      {"", ""},
  };
  for (const auto& row : rows) {
    const auto likelihood = [&](const std::string& text) {
      // On the way to two names, one of them is there.
      const bool is_half = row.meant.contains("Fiorella") && row.meant.contains("Okonkwo") &&
                           (text.contains("Fiorella") || text.contains("Okonkwo"));
      return text == row.heard ? 0 : text == row.meant || is_half ? row.likelihood : -100;
    };
    EXPECT_EQ(put_words_right(row.heard, words, likelihood), row.meant);
  }
}

TEST(MisheardWords, CostNothingWhereNothingSoundsLikeThem) {
  const std::string words[] = {"Szymanski"};
  put_words_right("We go home now.", words, [](const auto&) -> float {
    ADD_FAILURE() << "the model was asked";
    return 0;
  });
}

}  // namespace
}  // namespace quillvox::engine
