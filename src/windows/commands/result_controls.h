// What the pages can do with dictated texts. Any thread may call any member, and several at a time.
#pragma once

#include <expected>
#include <optional>
#include <string>
#include <vector>

#include "base/records.h"
#include "dictation/results/result_repository.h"
#include "dictation/state/result_view.h"

namespace quillvox::commands {

// A part of a long text. All positions are in the same unit.
struct ResultTextPage {
  std::string text;
  records::Counter offset;
  std::optional<records::Counter> next_offset;  // absent at the end of the text
  std::vector<records::Counter> grapheme_boundaries;
};
RECORD(ResultTextPage, FIELD(text), FIELD(offset), FIELD(next_offset, "nextOffset"),
       FIELD(grapheme_boundaries, "graphemeBoundaries"))

using results::ResultReference;

class ResultControls {
 public:
  virtual ~ResultControls() = default;
  virtual std::expected<state::ResultView, results::ResultError> view(const base::Uuid& id) = 0;
  virtual std::expected<std::optional<state::ResultView>, results::ResultError> last() = 0;
  virtual std::expected<ResultTextPage, results::ResultError> read(const ResultReference& result,
                                                                   state::ResultVariant variant,
                                                                   std::uint64_t offset,
                                                                   std::uint32_t limit) = 0;
  // Onto the clipboard. From the indicator only the result that it shows may be copied.
  virtual std::expected<void, results::ResultError> copy(const ResultReference& result,
                                                         state::ResultVariant variant,
                                                         bool from_indicator) = 0;
  // Waits until the window has shown the pasted text, or for as long as that may take.
  virtual bool confirm_paste(const ResultReference& result) = 0;
  // The text that could not be inserted lies on the clipboard.
  virtual bool on_clipboard(const ResultReference& result) = 0;
};

}  // namespace quillvox::commands
