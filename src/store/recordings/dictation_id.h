// What a dictation is called in all that is stored of it.
#pragma once

#include "base/records.h"

namespace quillvox::recordings {

// Names a dictation, and everything that came of it. Later ones have higher generations.
struct DictationId {
  base::Uuid id;
  records::Counter generation;
  auto operator<=>(const DictationId&) const = default;
};
RECORD(DictationId, FIELD(id), FIELD(generation))

}  // namespace quillvox::recordings
