#include "dictation/results/text_window.h"

#include <algorithm>

namespace quillvox::results {
namespace {

constexpr std::uint64_t kLongest = 4096;
constexpr std::uint64_t kLookBack = 4096;  // for characters that consist of many code points
constexpr std::uint64_t kLookAhead = 4;    // the next code point takes part in the last decision

bool begins_character(std::string_view text, std::uint64_t place) {
  return place == text.size() || (text[place] & 0xC0) != 0x80;
}

}  // namespace

std::expected<ResultTextWindow, ResultError> read_text_window(texts::TextArtifact& text,
                                                              std::uint64_t start,
                                                              std::uint64_t length) {
  const std::uint64_t total = text.byte_length();
  if (length == 0 || start > total) return std::unexpected(ResultError::InvalidSpan);
  length = std::min({length, kLongest, total - start});
  auto span = text.read_span(start - std::min(start, kLookBack),
                             std::min(total, start + length + kLookAhead));
  if (!span) return std::unexpected(ResultError::ResultStorage);

  const std::string_view around = span->text();
  if (start < span->start || start > span->end() ||
      !begins_character(around, start - span->start)) {
    return std::unexpected(ResultError::InvalidSpan);
  }
  std::uint64_t end = std::min(start + length, span->end());
  while (end > start && !begins_character(around, end - span->start)) --end;
  if (end == start && start < total) return std::unexpected(ResultError::InvalidSpan);

  ResultTextWindow window{.text = std::string(around.substr(start - span->start, end - start)),
                          .start = start,
                          .end = end,
                          .more = end < total};
  for (std::uint64_t place = start; place <= end; ++place) {
    if (!begins_character(around, place - span->start)) continue;
    auto boundary = text.is_grapheme_boundary(place, *span);
    if (!boundary) return std::unexpected(ResultError::ResultStorage);
    if (*boundary) window.boundaries.push_back(place);
  }
  return window;
}

}  // namespace quillvox::results
