#pragma once

#include "base/records.h"

namespace quillvox::state {

// Names a dictation for the pages, and everything that came of it. Later ones have higher
// generations.
struct OperationToken {
  base::Uuid id;
  records::Counter generation;
  auto operator<=>(const OperationToken&) const = default;
};
RECORD(OperationToken, FIELD(id), FIELD(generation))

}  // namespace quillvox::state
