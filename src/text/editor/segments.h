// A dictated text is edited in segments: a long one is cut at the ends of sentences.
#pragma once

#include <expected>
#include <string>
#include <string_view>
#include <vector>

#include "text/cleanup/cleanup.h"
#include "text/dictionary/matching.h"
#include "text/editor/failure.h"

namespace quillvox::editor {

// In the recognised text. No edit may change them again.
using dictionary::Replacement;

struct Segment {
  std::string_view source;  // the part of the recognised text
  std::size_t start = 0;    // where it begins there
  std::string prepared;     // with the dictionary's replacements, and no "um" before a request
  std::size_t prepared_start = 0;  // the length of all that was prepared before
  std::string_view before, after;  // what stands around it in the recognised text, some 400 bytes
  std::vector<Replacement> replacements = {};
  std::vector<cleanup::Span> replaced = {};  // where they stand in `prepared`
  cleanup::QuoteDepth quotes = {};           // of all that stands in front of `before`
  bool starts_text = false,
       ends_text = false;  // nothing stands in front of `before`, behind `after`

  cleanup::Piece piece() const;  // as the rules of the clean-up see it
};

// The segments follow one another without a gap and refer to the text. None is cut within a
// replacement or a spoken correction ("at five, no, at six"). The replacements stand in their
// order. Inconsistent: there is no place to cut, since no word ends for 2,800 bytes.
std::expected<std::vector<Segment>, Failure> cut_into_segments(
    std::string_view text, const std::vector<Replacement>& replacements = {});

}  // namespace quillvox::editor
