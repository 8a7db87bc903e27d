// A piece of a long text, for reading it page by page. All positions are bytes of its UTF-8.
#pragma once

#include <cstdint>
#include <expected>
#include <string>
#include <vector>

#include "dictation/results/result_error.h"
#include "store/texts/text_artifact.h"

namespace quillvox::results {

struct ResultTextWindow {
  std::string text;
  // Where a user would see a new character begin, from the window's start to its end inclusive.
  std::vector<std::uint64_t> boundaries;
  std::uint64_t start = 0, end = 0;
  bool more = false;  // the text goes on
};

// At most `length` bytes from `start` on, and never more than 4096. InvalidSpan when no character
// begins there.
std::expected<ResultTextWindow, ResultError> read_text_window(texts::TextArtifact& text,
                                                              std::uint64_t start,
                                                              std::uint64_t length);

}  // namespace quillvox::results
