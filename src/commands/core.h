// What the commands need of the rest of the program. Each class is implemented where the program is
// put together, on top of the objects that do the work. Any thread may call any member, and several
// at a time.
#pragma once

#include <expected>
#include <filesystem>
#include <optional>
#include <string>
#include <vector>

#include "base/records.h"
#include "base/result_view.h"
#include "base/window_action.h"
#include "commands/product_state.h"
#include "results/result_repository.h"

namespace quillvox::commands {

enum class IndicatorAction : std::uint8_t { Dismiss, Settings };
TEXTS(IndicatorAction, {Dismiss, "dismiss"}, {Settings, "settings"})

// The program has learned a word from the user, who may undo it.
struct LearningNotice {
  static constexpr std::string_view event_name = "dictation-learning-notice";
  base::Uuid id;
  std::string source, target;  // as it was recognised, and as the user wrote it
};
RECORD(LearningNotice, FIELD(id), FIELD(source), FIELD(target))
enum class LearningAction : std::uint8_t { Ready, Undo, Expire };
TEXTS(LearningAction, {Ready, "ready"}, {Undo, "undo"}, {Expire, "expire"})

// What the recording indicator's page tells. A revision that is no longer current does nothing.
class IndicatorControls {
 public:
  virtual ~IndicatorControls() = default;
  // The page shows a button beside a result, or no longer does.
  virtual void copy_surface(std::uint64_t revision, bool active) = 0;
  virtual void act(std::uint64_t revision, IndicatorAction action) = 0;
  // Takes away a notice that it shows now, and nothing else.
  virtual void dismiss_notice() = 0;
  // The page shows what was learned, or is through with it.
  virtual void act(const base::Uuid& notice, LearningAction action) = 0;
};

class MainWindowControls {
 public:
  virtual ~MainWindowControls() = default;
  virtual void show_main_window() = 0;
  virtual bool is_maximized() = 0;
  virtual void act(base::WindowAction action) = 0;
  // Asks the user for a JSON file that exists or, with a name, for one to write. Waits for the
  // answer. Nothing: they want none.
  virtual std::optional<std::filesystem::path> choose_file(
      const std::optional<std::string>& new_name) = 0;
};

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

// What was dictated.
class Results {
 public:
  virtual ~Results() = default;
  virtual std::expected<base::ResultView, results::ResultError> view(const base::Uuid& id) = 0;
  virtual std::expected<std::optional<base::ResultView>, results::ResultError> last() = 0;
  virtual std::expected<ResultTextPage, results::ResultError> read(const ResultReference& result,
                                                                   base::ResultVariant variant,
                                                                   std::uint64_t offset,
                                                                   std::uint32_t limit) = 0;
  // Onto the clipboard. From the indicator only the result that it shows may be copied.
  virtual std::expected<void, results::ResultError> copy(const ResultReference& result,
                                                         base::ResultVariant variant,
                                                         bool from_indicator) = 0;
  // Waits until the window has shown the pasted text, or for as long as that may take.
  virtual bool confirm_paste(const ResultReference& result) = 0;
  // The text that could not be inserted lies on the clipboard.
  virtual bool on_clipboard(const ResultReference& result) = 0;
};

}  // namespace quillvox::commands
