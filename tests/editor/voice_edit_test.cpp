/*
 * Takes spoken editing instructions through parsing and then through the check of a model's reply.
 * No model runs: the replies are written here, so the tests show which of them are let through.
 */
#include "text/editor/voice_edit.h"

#include <gtest/gtest.h>

#include <fstream>

#include "text/cleanup/text.h"
#include "text/editor/replies.h"

namespace quillvox::editor {
namespace {

// The default segment is the 3 that the tests pass to apply_voice_instruction; another number
// makes the reply one to a different question.
std::string replacing(const std::string& text, std::uint64_t segment = 3) {
  return records::to_json(SelectionReply{
      .version = 1, .segment = segment, .decision = SelectionDecision::Replace, .text = text});
}

// The rows "voice edit": a selection, what becomes of it, and what was said.
TEST(VoiceEdit, DoesExactlyWhatWasSaid) {
  std::ifstream table(CASES);
  int rows = 0;
  for (std::string line; std::getline(table, line);) {
    if (!line.starts_with("voice edit\t")) continue;
    std::vector<std::string> fields;
    // The last field has no tab after it: find gives npos, substr takes the rest, and the loop
    // ends.
    for (std::size_t start = 0, end = 0; end != line.npos; start = end + 1) {
      end = line.find('\t', start);
      fields.push_back(cleanup::replace_all(line.substr(start, end - start), "\\n", "\n"));
    }
    const std::string &selection = fields[2], &expected = fields[3];
    const auto instruction =
        parse_voice_instruction(fields[4].substr(std::string("said: ").size()));
    std::string result = selection;
    if (instruction) {
      // The reply proposes the expected text itself. Where the instruction isn't understood or the
      // reply is turned down, the selection stays as it was.
      result = apply_voice_instruction(*instruction, selection, replacing(expected), 3)
                   .value_or(selection);
    }
    EXPECT_EQ(result, expected) << line;
    ++rows;
  }
  // Without this count a table that can't be opened would pass, as the loop would never run.
  EXPECT_EQ(rows, 11);
}

TEST(VoiceEdit, NeedsTheModelToAgree) {
  const auto instruction = *parse_voice_instruction("Поставь дату на отдельную строку.");
  const auto failure = [&](const std::string& reply) {
    return apply_voice_instruction(instruction, "Акт. Дата: 5 мая", reply, 3).error();
  };
  // The instruction only moves the date, so a reply that also turns 5 into 6 is refused.
  EXPECT_EQ(failure(replacing("Акт.\nДата: 6 мая")), Failure::Refused);
  EXPECT_EQ(failure(R"({"version":1,"segment":3,"decision":"unchanged"})"), Failure::Refused);
  EXPECT_EQ(failure(replacing("Акт.\nДата: 5 мая", 4)), Failure::Malformed);
  EXPECT_EQ(failure(R"({"version":1,"segment":3,"decision":"replace"})"), Failure::Malformed);
  EXPECT_FALSE(parse_voice_instruction("сделай красиво"));
}

}  // namespace
}  // namespace quillvox::editor
