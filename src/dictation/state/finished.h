// How a dictation went, for whoever has to tell of it: identifiers, times and names, never a text.
#pragma once

#include <chrono>
#include <string>
#include <vector>

#include "base/time.h"
#include "dictation/state/notices.h"

namespace quillvox::state {

// What happened on its way, and how long that took or had to be waited for.
struct Step {
  std::string_view name;  // as reports on the program have it
  std::optional<std::chrono::nanoseconds> time = {};
};

struct Finished {
  recordings::DictationId id;
  bool is_practice = false;
  base::MonotonicTime began = {};
  TranscriptionCompleteEvent outcome = {};

  std::string language = {};             // that the user had chosen: "auto" stands for any
  std::string heard = {};                // that the recogniser told
  std::vector<std::uint64_t> cuts = {};  // where it was cut to be recognised, in samples
  std::vector<Step> steps = {};
};

}  // namespace quillvox::state
