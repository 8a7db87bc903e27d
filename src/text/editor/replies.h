// What the language model answers, as its grammars make it write.
#pragma once

#include <optional>
#include <string>
#include <vector>

#include "base/records.h"

namespace quillvox::editor {

using Range = std::vector<std::uint64_t>;  // start and end: numbers of boundaries between units

struct RepairStep {
  Range old;     // what is taken back
  Range cue;     // what announces it
  Range chosen;  // what takes its place
};
RECORD_AS(RepairStep, "RepairStep", Strict, FIELD(old), FIELD(cue), FIELD(chosen))

enum class EditKind : std::uint8_t { Format, Style, Disfluency, SelfRepair };
TEXTS(EditKind, {Format, "format"}, {Style, "style"}, {Disfluency, "disfluency"},
      {SelfRepair, "self_repair"})

struct ProposedEdit {
  EditKind kind{};
  Range span;
  std::optional<std::string> text = {};               // of all but a self-repair
  std::optional<std::vector<RepairStep>> steps = {};  // of a self-repair
};
RECORD_AS(ProposedEdit, "Edit", Strict, FIELD(kind), FIELD(span), FIELD(text, Omit | NotNull),
          FIELD(steps, Omit | NotNull))

// To a part of a dictation.
enum class Decision : std::uint8_t { KeepSource, Propose };
TEXTS(Decision, {KeepSource, "keep_source"}, {Propose, "propose"})
struct Reply {
  std::uint8_t version = 0;
  std::uint64_t segment = 0;
  Decision decision{};
  std::optional<std::vector<ProposedEdit>> edits = {};  // of a proposal
};
RECORD_AS(Reply, "Reply", Strict, FIELD(version), FIELD(segment), FIELD(decision),
          FIELD(edits, Omit | NotNull))

// To a text that the user has selected and told what to do with.
enum class SelectionDecision : std::uint8_t { Unchanged, Replace };
TEXTS(SelectionDecision, {Unchanged, "unchanged"}, {Replace, "replace"})
struct SelectionReply {
  std::uint8_t version = 0;
  std::uint64_t segment = 0;
  SelectionDecision decision{};
  std::optional<std::string> text = {};  // of a replacement
};
RECORD_AS(SelectionReply, "Response", Strict, FIELD(version), FIELD(segment), FIELD(decision),
          FIELD(text, Omit | NotNull))

inline constexpr std::uint8_t kReplyVersion = 1;

}  // namespace quillvox::editor
