/*
 * Checks how the library narrows its probabilities to a list of language codes, and which labels
 * it takes. Each Case loads a network without hidden blocks, restricts given probabilities through
 * the C interface and compares the result. A label may carry the codes of its siblings behind a
 * null byte.
 */
#include "langid/model.h"

namespace langid {
namespace {

using testing::FloatEq;
using testing::Pointwise;
using namespace std::string_literals;

struct Case {
  const char* what;
  // Whole strings, as a null byte can stand inside a label.
  std::vector<std::string> labels;
  std::vector<float> probabilities;
  const char* codes;
  std::vector<float> expected;
};

TEST(ZembrinLanguages, ImpossibleOnesGiveWhatTheyHaveToTheirSiblings) {
  const std::vector<std::string> slavic = {"uk", "ru", "be", "de"},
                                 nordic = {"da", "no", "nb", "nn"};
  // Without a usable list the values come back unscaled, here with a sum of 0.7. Otherwise a
  // language left out passes its share to a sibling, and what is kept is scaled to a sum of 1: for
  // "ru", uk and be raise .2 to .6, the .4 of de is dropped, and .6 / .6 is 1.
  for (const auto& [what, labels, probabilities, codes, expected] : std::vector<Case>{
           {"none given", slavic, {.1, .2, .3, .1}, nullptr, {.1, .2, .3, .1}},
           {"none named", slavic, {.1, .2, .3, .1}, " , ,", {.1, .2, .3, .1}},
           {"none known", slavic, {.1, .2, .3, .1}, "fr,r", {.1, .2, .3, .1}},
           {"no UTF-8", slavic, {.1, .2, .3, .1}, "ru,\xc0\xb2", {.1, .2, .3, .1}},
           {"siblings", slavic, {.1, .2, .3, .4}, "ru", {0, 1, 0, 0}},
           {"case, region and spaces",
            slavic,
            {.1, .2, .3, .4},
            "\u00a0RU-ru\u3000,de_AT",
            {0, .6, 0, .4}},
           {"nothing left", slavic, {0, 0, 0, .4}, "ru", {0, 0, 0, 0}},
           {"the likeliest sibling", nordic, {.2, .1, .3, .4}, "no,nb", {0, .1, .9, 0}},
           {"the later of two", nordic, {.2, .3, .3, .2}, "no,nb", {0, .3, .7, 0}},
           {"the rest", {"ru", "Other", "other", "de"}, {.1, .2, .3, .4}, "ru", {.1, 0, .9, 0}},
           {"siblings of its own",
            {"PT\0x,,GL"s, "gl", "uk", "ru"},
            {.3, .3, .2, .2},
            "gl,ru",
            {0, .75, 0, .25}},
           {"the first of two", {"en", "en", "de\0en"s}, {.1, .2, .7}, "en", {.8, .2, 0}}}) {
    const Model model = load(Image{.hidden = {}, .labels = labels});
    ASSERT_TRUE(model) << what;
    std::vector<float> result(labels.size(), -1);
    EXPECT_EQ(zembrin_restrict(model.get(), probabilities.data(), codes, result.data()), 0);
    EXPECT_THAT(result, Pointwise(FloatEq(), expected)) << what;
    // The name ends at the null byte, so a label "PT\0x,,GL" reads PT.
    EXPECT_STREQ(zembrin_language(model.get(), 0), labels[0].c_str()) << what;
  }
}

TEST(ZembrinLanguages, LabelsAreUtf8) {
  for (const char* label : {"é", "語", "😀", ""})
    EXPECT_TRUE(load(Image{.hidden = {}, .labels = {label}})) << label;
  // A stray continuation, a missing one, two overlong forms, a surrogate, a value above U+10FFFF
  // and a form of five bytes.
  for (const char* label : {"\x80", "\xc3", "\xc0\xaf", "\xe0\x80\xaf", "\xed\xa0\x80",
                            "\xf4\x90\x80\x80", "\xf8\x88\x80\x80\x80"}) {
    EXPECT_FALSE(load(Image{.hidden = {}, .labels = {label}})) << label;
  }
}

}  // namespace
}  // namespace langid
