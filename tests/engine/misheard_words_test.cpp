/*
 * Puts listed words in the place of what sounds like them, with a scripted Writer instead of a
 * speech model. put_words_right asks it how likely a text is and how it would write on from a
 * beginning, and the tables fix both answers.
 */
#include "speech/engine/misheard_words.h"

#include <gtest/gtest.h>

namespace quillvox::engine {
namespace {

// Can write each of these texts, and takes what was heard for as likely as 0.
struct Model final : Writer {
  struct Version {
    std::string text;
    float likelihood;
  };
  std::vector<Version> texts;
  int asked = 0;

  std::string right(const std::string& heard) {
    const std::string words[] = {"Szymanski", "Fiorella", "Kim", "Okonkwo", "Петрович", "Зоя"};
    return put_words_right(heard, words, *this);
  }
  // Only these calls are counted, so the last test can tell that nothing was judged.
  float judge(const std::string&) override {
    ++asked;
    return 0;
  }
  // The first text that fits wins, so the order of the texts matters, and none is given when all
  // are less likely than asked.
  std::optional<std::string> write_on(const std::string& beginning, float least) override {
    for (const auto& [text, likelihood] : texts) {
      if (text.starts_with(beginning) && likelihood >= least) return text;
    }
    return {};
  }
};

TEST(MisheardWords, TakeThePlaceOfWhatSoundsLikeThem) {
  // What was heard counts as 0: a version at -1 still replaces it, one at -3 doesn't. The third
  // row needs two replacements, and its first text has only one of them.
  const struct {
    std::string heard;
    std::vector<Model::Version> texts;  // that the model would write, too
    std::string meant;
  } rows[] = {
      {"Has anybody heard from Shaman's key?",
       {{"Has anybody heard from Szymanski?", -1}},
       "Has anybody heard from Szymanski?"},
      {"Dr. Akon-Kwa-Wil-Cyu at 3",
       {{"Dr. Okonkwo will see you at 3", 5}},
       "Dr. Okonkwo will see you at 3"},
      {"We met via Relo, and Akon-Kwa too.",
       {{"We met Fiorella, and Akon-Kwa too.", 0}, {"We met Fiorella, and Okonkwo too.", 0}},
       "We met Fiorella, and Okonkwo too."},
      {"Это дом Зои", {{"Это дом Зоя", 1}}, "Это дом Зоя"},
      // Not likely enough; it leaves out the rest; two sentences; other letters.
      {"We met via Relo.", {{"We met Fiorella.", -3}}, "We met via Relo."},
      {"We met via Relo at the old station.",
       {{"We met Fiorella.", 2}},
       "We met via Relo at the old station."},
      {"It went via. Relo sat.", {{"It went Fiorella sat.", 2}}, "It went via. Relo sat."},
      {"Call Petrovich", {{"Call Петрович", 2}}, "Call Petrovich"},
  };
  for (const auto& [heard, texts, meant] : rows) {
    // A new model for each row keeps the texts of one row out of the next.
    Model model;
    model.texts = texts;
    EXPECT_EQ(model.right(heard), meant);
  }
}

TEST(MisheardWords, CostNothingWhereNothingSoundsLikeThem) {
  Model model;
  EXPECT_EQ(model.right("We stay here."), "We stay here.");
  EXPECT_EQ(model.right("Call Szymanski."), "Call Szymanski.");
  EXPECT_EQ(model.right(""), "");
  EXPECT_EQ(model.asked, 0);
}

}  // namespace
}  // namespace quillvox::engine
