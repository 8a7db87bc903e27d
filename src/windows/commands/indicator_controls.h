// What the recording indicator tells the program, and hears of learned words. Any thread may call
// any member, and several at a time.
#pragma once

#include <string>

#include "base/records.h"
#include "base/uuid.h"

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

}  // namespace quillvox::commands
