// When the recording indicator is shown, where, and when it takes the mouse. What it looks like is
// its page's matter.
#pragma once

#include <functional>
#include <memory>
#include <optional>
#include <string>

#include "dictation/state/dictation_view.h"
#include "windows/commands/indicator_controls.h"
#include "windows/indicator/indicator_window.h"

namespace quillvox::windows {

// What a state of the dictation means for the window.
struct IndicatorUpdate {
  std::uint64_t revision = 0;
  bool hidden = false;         // there is nothing to show
  bool click_through = false;  // it has no buttons by itself
  bool awaiting_user = false;  // its page may offer to copy the result, or to start again
  std::optional<base::Uuid> dictation = {};

  bool operator==(const IndicatorUpdate&) const = default;
};
IndicatorUpdate indicator_update(const state::DictationView& view);

// Built and destroyed on the main thread; any thread may call the members.
class Indicator final : public commands::IndicatorControls {
 public:
  struct Core {
    std::function<std::string()> position;  // the setting, such as "top-left"
    // The user answered the feedback of that revision. False: it was no longer the current one.
    std::function<bool(std::uint64_t revision, commands::IndicatorAction action)> answer;
    std::function<void()> open_settings;
    // The result of that revision can be copied from now on, or was copied.
    std::function<void(std::uint64_t revision)> offers_result;
    // To the page; nothing takes it away.
    std::function<void(const std::optional<commands::LearningNotice>& notice)> show_learned;
    std::function<void()> undo_learned;
    // By the settings: the indicator, and the words beside it.
    std::function<bool()> is_wanted = [] { return true; };
    std::function<bool()> wants_words = [] { return true; };
  };

  Indicator(std::unique_ptr<windows::IndicatorSurface> surface, Core core);
  ~Indicator() override;

  // Each new state of the dictation, in their order. One that is overtaken on its way to the main
  // thread is skipped.
  void follow(const state::DictationView& view);
  void place_again();  // after the setting changed
  // Tells what was learned, unless a dictation needs the window.
  void learned(const commands::LearningNotice& notice);

  void copy_surface(std::uint64_t revision, bool active) override;
  void act(std::uint64_t revision, commands::IndicatorAction action) override;
  void dismiss_notice() override;
  void act(const base::Uuid& notice, commands::LearningAction action) override;

 private:
  struct State;
  std::shared_ptr<State> state_;
};

}  // namespace quillvox::windows
