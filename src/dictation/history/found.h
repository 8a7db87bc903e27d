// An entry of the history while it is being listed or exported. Private to this folder.
#pragma once

#include <algorithm>

#include "dictation/history/history.h"

namespace quillvox::history {

// Its texts stay where they are for as long as this lives.
struct Found {
  Entry entry;
  results::PinnedText original;
  std::optional<results::PinnedText> ready;
  bool is_counted = false;             // its words
  std::optional<base::Bytes> picture;  // its digest
};

inline void sort_newest_first(std::vector<Found>& found) {
  std::ranges::sort(found, std::greater(), [](const Found& one) {
    return std::pair(one.entry.place.created_at, one.entry.place.operation_id);
  });
}

}  // namespace quillvox::history
