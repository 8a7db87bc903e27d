// What a user says about a text that they have selected: "замени во всём тексте слово «кот» на
// «пёс»". Six requests are understood, in Russian; each has one exact result.
#pragma once

#include <cstdint>
#include <expected>
#include <optional>
#include <string>
#include <string_view>
#include <variant>

#include "text/editor/failure.h"

namespace quillvox::editor {

struct ReplaceWordEverywhere {
  bool keep_case = false;
  std::string from, to;
};
struct ReplaceInFirstSentence {
  std::string from, to;
};
struct MoveOnly {
  std::string item, day, month;
};
struct ChangePrice {
  std::string item, amount, currency;
};
struct DateOnSeparateLine {};
struct ArrangeParagraphsByTimeOfDay {};
using VoiceInstruction =
    std::variant<ReplaceWordEverywhere, ReplaceInFirstSentence, MoveOnly, ChangePrice,
                 DateOnSeparateLine, ArrangeParagraphsByTimeOfDay>;

std::optional<VoiceInstruction> parse_voice_instruction(std::string_view spoken);

// The selection as the user wants it. The language model was told the same, and its reply, to the
// segment with this number, must agree. Refused: the request doesn't fit the selection, or the
// model sees it otherwise.
std::expected<std::string, Failure> apply_voice_instruction(const VoiceInstruction& instruction,
                                                            std::string_view selection,
                                                            std::string_view reply,
                                                            std::uint64_t segment);

}  // namespace quillvox::editor
