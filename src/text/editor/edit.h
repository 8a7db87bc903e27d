// What the editor makes of a dictated text.
#pragma once

#include <optional>
#include <string>
#include <vector>

#include "base/records.h"

namespace quillvox::editor {

// Why a dictation keeps the text that was recognised.
enum class Fallback : std::uint8_t {
  MeaningUncertain,
  Incomplete,
  WorkerUnavailable,
  CandidateUnavailable,
  Deadline
};
TEXTS(Fallback, {MeaningUncertain, "meaning_uncertain"}, {Incomplete, "incomplete"},
      {WorkerUnavailable, "worker_unavailable"}, {CandidateUnavailable, "candidate_unavailable"},
      {Deadline, "deadline"})

// Neither text nor fallback: there was nothing to change.
struct Edit {
  std::optional<std::string> text = {};
  std::optional<Fallback> fallback = {};
  // For whoever joins the text to others: it ends without a mark, as short texts do, and its first
  // word may lose the capital.
  bool lacks_stop = false, may_go_on = false;
  // Where line breaks stand in the text that nobody spoke: one of the user's rules has brought
  // them.
  std::vector<std::size_t> rule_breaks = {};
};

}  // namespace quillvox::editor
