/*
 * Checks which proposals of a language model may change a text. Helpers find the units that a
 * piece of text takes, build a reply from them, turn it into JSON and apply it to the first
 * segment, so that the edits pass through the same parsing as a model's answer. The result is the
 * changed text or "refused". Positions are looked up from left to right, which is why the helpers
 * start each new text from its beginning.
 */
#include "text/editor/policy.h"

#include <gtest/gtest.h>

#include <algorithm>

#include "text/cleanup/units.h"
#include "text/editor/replies.h"

namespace quillvox::editor {
namespace {

using settings::ProductTextStyle;
using enum EditKind;
using enum ProductTextStyle;

class Policy : public testing::Test {
 protected:
  // The units that a part of the text takes, from the last edit on. An empty one is at the end.
  Range units(const std::string& text, const std::string& part) {
    const auto boundaries = cleanup::unit_boundaries(text);
    const std::size_t start = part.empty() ? text.size() : text.find(part, searched_);
    EXPECT_NE(start, text.npos) << part;
    // Remembers the start of the piece, not its end, so the same piece can be found once more by
    // the next call. Chained repairs rely on this.
    searched_ = start;
    const auto number = [&](std::size_t place) -> std::uint64_t {
      const auto found = std::ranges::find(boundaries, place);
      EXPECT_NE(found, boundaries.end()) << part;
      return found - boundaries.begin();
    };
    // Both numbers are indices into the list of boundaries, so the range excludes its second one,
    // and an empty part gives the same number twice.
    return {number(start), number(start + part.size())};
  }
  // "refused", or the text after the edits.
  static std::string after(const std::string& text, std::vector<ProposedEdit> edits,
                           ProductTextStyle style = SoftEdit) {
    auto segments = *cut_into_segments(text);
    // The segment number 7 is arbitrary; it only has to equal the one given to apply_reply.
    const Reply reply{.version = 1, .segment = 7, .decision = Decision::Propose, .edits = edits};
    const bool is_done = apply_reply(segments[0], 7, style, records::to_json(reply));
    // A refusal must leave the segment exactly as it was, whatever was wrong with the reply.
    EXPECT_TRUE(is_done || segments[0].prepared == text);
    return is_done ? segments[0].prepared : "refused";
  }
  std::string replaced(const std::string& text, EditKind kind, const std::string& old,
                       const std::string& with, ProductTextStyle style = SoftEdit) {
    searched_ = 0;
    return after(text, {{.kind = kind, .span = units(text, old), .text = with}}, style);
  }
  // Takes old, marker, chosen, marker, chosen and so on, at least three parts. Each chosen part is
  // also the old one of the next step: "5 мая", "нет", "6 мая", "точнее", "7 мая" makes two steps
  // that share "6 мая". The edit spans from the first old part to the last chosen one.
  std::string repaired(const std::string& text, const std::vector<std::string>& parts) {
    searched_ = 0;
    ProposedEdit edit{.kind = SelfRepair, .span = {}, .steps = std::vector<RepairStep>()};
    for (std::size_t i = 0; i + 2 < parts.size(); i += 2) {
      // Braces evaluate from left to right, as the search in units() needs.
      edit.steps->push_back(
          {units(text, parts[i]), units(text, parts[i + 1]), units(text, parts[i + 2])});
    }
    edit.span = {edit.steps->front().old[0], edit.steps->back().chosen[1]};
    return after(text, {edit});
  }

  std::size_t searched_ = 0;
};

TEST_F(Policy, LetsFewEditsPass) {
  // An empty old part means an insertion at the end. Formatting may not change words, double a
  // stop or close a sentence inside an open quotation. A hesitation may go along with the capital
  // of the word after it, but not when the edit covers the whole text. Style needs more than the
  // soft edit, and even the business style refuses the same swap of verbs when money is asked for.
  struct Case {
    const char *text, *old, *with;
    EditKind kind;
    const char* expected;
    ProductTextStyle style = SoftEdit;
  };
  for (const Case& it : std::initializer_list<Case>{
           {"I don't know", "", ".", Format, "I don't know."},
           {"I don't know.", "", ".", Format, "refused"},
           {"We go home", "home", "away", Format, "refused"},
           {"He said “go", "", ".", Format, "refused"},
           {"Он сказал «да», это хорошо", ", это", ". Это", Format, "Он сказал «да». Это хорошо"},
           {"скажите где он", "скажите где", "скажите, где", Format, "скажите, где он"},
           {"мы, э-э, пойдём", ", э-э, ", " ", Disfluency, "мы пойдём"},
           {"Э-э, пойдём", "Э-э, пойдём", "Пойдём", Disfluency, "refused"},
           {"Да. э-э, пойдём", "э-э, пойдём", "Пойдём", Disfluency, "Да. Пойдём"},
           {"он при… он пришёл", "он при… он", "Он", Disfluency, "Он пришёл"},
           {"Маша, скинь мне отчёт", "скинь", "пришли", Style, "Маша, пришли мне отчёт", Business},
           {"Маша, скинь мне отчёт", "скинь", "пришли", Style, "refused"},
           {"Маша, скинь мне денег", "скинь", "пришли", Style, "refused", Business},
           {"Ира, покажи мне, пожалуйста, новый план, если успеешь",
            "покажи мне, пожалуйста, новый план, если успеешь",
            "если успеешь, покажи мне новый план, пожалуйста", Style,
            "Ира, если успеешь, покажи мне новый план, пожалуйста", Friendly},
       }) {
    EXPECT_EQ(replaced(it.text, it.kind, it.old, it.with, it.style), it.expected) << it.text;
  }
}

TEST_F(Policy, LetsCorrectionsTakeThePlaceOfWhatTheyCorrect) {
  EXPECT_EQ(
      repaired("Перенеси встречу на среду, нет, на пятницу", {"на среду", "нет", "на пятницу"}),
      "Перенеси встречу на пятницу");
  EXPECT_EQ(repaired("Срок 5 мая, нет, 6 мая, точнее, 7 мая",
                     {"5 мая", "нет", "6 мая", "точнее", "7 мая"}),
            "Срок 7 мая");
  // A date can't be corrected by an amount of money: both sides have to be of the same kind.
  EXPECT_EQ(repaired("Срок 5 мая, нет, 6 рублей", {"5 мая", "нет", "6 рублей"}), "refused");
  EXPECT_EQ(repaired("Я уеду 5 мая, нет, 6 мая", {"5 мая", "нет", "6 мая"}), "refused");
}

// Edits have to come in the order of the text without overlapping or repeating, and one wrong edit
// undoes the reply. An empty proposal is fine for a plain text but refused where the text offers a
// choice.
TEST_F(Policy, MakesAllEditsOrNone) {
  const std::string text = "мы, э-э, пойдём";
  const ProposedEdit pause{.kind = Disfluency, .span = units(text, ", э-э, "), .text = " "};
  const ProposedEdit stop{.kind = Format, .span = units(text, ""), .text = "."};
  EXPECT_EQ(after(text, {}), text);
  EXPECT_EQ(after(text, {pause, stop}), "мы пойдём.");
  EXPECT_EQ(after(text, {stop, pause}), "refused") << "out of their order";
  EXPECT_EQ(after(text, {pause, pause}), "refused");
  EXPECT_EQ(after(text, {stop, stop}), "refused");
  EXPECT_EQ(after("в среду или пятницу", {}), "refused");
  EXPECT_EQ(after(text, std::vector<ProposedEdit>(129, stop)), "refused");
}

// What the dictionary has put there stays, and is found again.
TEST_F(Policy, LeavesTheDictionarysWordsAlone) {
  const std::string text = "мы, э-э, пойдём в ХХ";
  const std::size_t place = text.find("ХХ");
  // The replacement is given by its byte range in the spoken text, so the units counted there
  // before it still hold.
  auto segments = *cut_into_segments(text, {{.start = place, .end = text.size(), .text = "МГУ"}});
  const Range hesitation = units(text, ", э-э, ");
  const auto reply = [](const Range& span, const std::string& with) {
    return records::to_json(Reply{.version = 1,
                                  .segment = 0,
                                  .decision = Decision::Propose,
                                  .edits = {{{.kind = Disfluency, .span = span, .text = with}}}});
  };
  ASSERT_TRUE(apply_reply(segments[0], 0, SoftEdit, reply(hesitation, " ")));
  const Segment& segment = segments[0];
  EXPECT_EQ(segment.prepared, "мы пойдём в МГУ");
  // Nine bytes of hesitation shrink to one space, so the start of the replaced word has to move
  // from 29 to 21.
  EXPECT_EQ(segment.prepared.substr(segment.replaced[0].start), "МГУ");
}

}  // namespace
}  // namespace quillvox::editor
