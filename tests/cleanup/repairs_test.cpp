/*
 * Lets speakers correct themselves: the words taken back and the phrase that says so go, the later
 * ones stay. The first rows have the correction among the words, the others between commas. Where
 * it isn't clear what is being replaced, the text must stay whole, since a wrong guess would lose
 * something that was said.
 */
#include "text/cleanup/repairs.h"

#include <gtest/gtest.h>

namespace quillvox::cleanup {
namespace {

TEST(Repairs, TheLastWordCountsWhereItIsClearWhatItCorrects) {
  // What replaces must be like what it replaces: "May 5" gives way to "May 6", but "Monday" not to
  // "at 5". With "at 6 or 7" the new value is open, so nothing goes. A correction that comes to
  // open the sentence takes over its capital: "tuesday at noon" becomes "Tuesday at noon".
  const std::pair<const char*, const char*> cases[] = {
      // Among the words
      {"The train leaves on May 5, sorry, I mean on May 6", "The train leaves on May 6"},
      {"We need 5 tickets, no, 6 tickets for the show", "We need 6 tickets for the show"},
      {"We need 5 correction 6 apples", "We need 6 apples"},
      {"нам нужно 5 поправка 6 яблок", "нам нужно 6 яблок"},
      {"созвон через 10 минут точнее через 20 минут", "созвон через 20 минут"},
      {"On Monday, correction, on tuesday", "On tuesday"},
      {"Monday, no, tuesday at noon", "Tuesday at noon"},
      {"my number 5 correction 6 boxes", "my number 5 correction 6 boxes"},
      {"we met at 5, no, at 6 or 7", "we met at 5, no, at 6 or 7"},
      {"we met at 5, no, at 5", "we met at 5, no, at 5"},
      {"we met on Monday, no, at 5", "we met on Monday, no, at 5"},
      {"Are you sorry", "Are you sorry"},
      // Between commas
      {"Please call him on Monday, i mean Tuesday.", "Please call him on Tuesday."},
      {"позвони ему во вторник, точнее, в среду, если сможешь",
       "позвони ему в среду, если сможешь"},
      {"скажи Маше, точнее, Пете прийти", "скажи Маше, точнее, Пете прийти"},
      {"попроси Машу, точнее, Петю прийти.", "попроси Петю прийти."},
      {"meet me at 5, i mean, at 6 near the station", "meet me at 6 near the station"},
      {"Отправь письмо в Москву, ой, то есть в Тверь", "Отправь письмо в Тверь"},
      {"write it in English, sorry, in ink", "write it in English, sorry, in ink"},
      {"I am, sorry, late", "I am, sorry, late"},
      {"sorry, no", "sorry, no"},
      {",,", ",,"},
      {"", ""},
  };
  for (const auto& [text, result] : cases) {
    // No value means no repair, so the text itself is what the row expects.
    EXPECT_EQ(apply_self_repair(text, Level::Full).value_or(text), result);
  }
}

}  // namespace
}  // namespace quillvox::cleanup
