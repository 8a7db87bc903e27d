/*
 * Looks up Russian words, compares all their readings with what is expected, and puts them into
 * other forms. One helper turns every parse of a word into the text of its tag, the other picks
 * the first parse of a kind and inflects that one. Words that no dictionary needs to hold are
 * judged by their ending, and what isn't a plain Russian word must give no parse.
 */
#include "text/cleanup/morphology.h"

#include <gmock/gmock.h>

namespace quillvox::cleanup {
namespace {

using testing::Contains;
using testing::ElementsAre;
using testing::IsEmpty;
using testing::Not;

std::vector<std::string> tags(std::string_view word) {
  std::vector<std::string> tags;
  for (const Parse& parse : parse_russian_word(word)) tags.emplace_back(parse.tag.text());
  return tags;
}

// The first parse that is `kind`, in the form `names`.
std::string inflected(std::string_view word, std::string_view kind, std::string_view names) {
  for (const Parse& parse : parse_russian_word(word)) {
    if (!parse.tag.has(kind)) continue;
    const auto form = inflect(parse, names);
    return form ? form->word : "";
  }
  // Kept apart from the empty string above: "unknown" means that no parse is of this kind, an
  // empty string that there is one but it lacks the form.
  return "unknown";
}

TEST(Morphology, TellsWhatAWordCanBe) {
  EXPECT_THAT(tags("книга"), ElementsAre("NOUN,inan,femn sing,nomn"));
  EXPECT_THAT(tags("Стали"), Contains("VERB,perf,intr plur,past,indc"));
  EXPECT_THAT(tags("стали"), Contains("NOUN,inan,femn sing,gent"));
  EXPECT_THAT(tags("в"), ElementsAre("PREP")) << "and no abbreviation";
  // Written with "е" or "ё", the word has the same readings; the parse gives it with "ё".
  EXPECT_THAT(tags("пошел"), tags("пошёл"));
  EXPECT_EQ(parse_russian_word("пошел").front().word, "пошёл");
  EXPECT_EQ(parse_russian_word("книгами").front().normal_form, "книга");
  // The last of these ends in a Latin "a", so it mixes two alphabets.
  for (const char* word : {"", "книга1", "кое-как", "book", "книгa"})
    EXPECT_THAT(tags(word), IsEmpty()) << word;
}

TEST(Morphology, JudgesWordsThatItDoesNotKnowByTheirEnding) {
  EXPECT_THAT(tags("загуглила"), Contains(testing::HasSubstr("femn,sing,past")));
  EXPECT_EQ(inflected("загуглила", "VERB", "plur past"), "загуглили");
  EXPECT_THAT(tags("ъъъ"), IsEmpty());
}

TEST(Morphology, Inflects) {
  EXPECT_EQ(inflected("рубль", "NOUN", "plur gent"), "рублей");
  EXPECT_EQ(inflected("книга", "NOUN", "sing gent"), "книги");
  EXPECT_EQ(inflected("пошла", "VERB", "masc sing past"), "пошёл");
  EXPECT_EQ(inflected("иду", "VERB", "3per plur pres"), "идут");
  // A noun has no form that is a verb.
  EXPECT_EQ(inflected("книга", "NOUN", "VERB"), "");
}

TEST(Morphology, TellsNamesFromOtherNouns) {
  const Parses parses = parse_russian_word("машина");  // also whose: Машин's
  ASSERT_THAT(parses, Not(IsEmpty()));
  // The two answers may come from different parses of the one word.
  EXPECT_TRUE(std::ranges::any_of(parses, is_common_noun));
  EXPECT_TRUE(std::ranges::any_of(parses, is_proper_name));
}

}  // namespace
}  // namespace quillvox::cleanup
