// Finds the window that a dictation is meant for, and watches it until the text is there.
#pragma once

#include <expected>
#include <memory>

#include "dictation/delivery/target_watch.h"
#include "system/desktop/session_watch.h"

namespace quillvox::delivery {

// What mustn't change meanwhile.
enum class Watching : std::uint8_t {
  Window,
  Place,  // also the field with the focus, but not what stands in it
  Text,   // all of it
};

// Finds the window that a dictation is meant for and watches it until the text is delivered. One
// for the program; any thread may call it.
class TargetObserver {
 public:
  // While the session is locked, keys would go to the screen lock: there is no target then. The
  // session's state must outlive the observer.
  static std::expected<std::unique_ptr<TargetObserver>, desktop::X11Error> start(
      const base::Watch<desktop::SessionState>& session);
  ~TargetObserver();  // retires every watch that still runs

  // The window in front now. Takes less than a millisecond.
  std::expected<TargetWindow, PasteFailure> window_in_front();

  // Watches the target, which was in front when the dictation key went down. Doesn't wait for the
  // target's program. When the user already works elsewhere, the watch is retired at once.
  // The watching ends when the last holder lets go of the watch.
  std::shared_ptr<TargetWatch> observe(const TargetWindow& target,
                                       Watching watching = Watching::Text);

  // Looks at everything anew, as is done right before a paste, and retires the watch when the
  // target is not the same or takes no text. May wait up to a second for the target's program.
  std::optional<PasteFailure> check(TargetWatch& watch);

  // Whether the user is in a terminal now, where Ctrl+V doesn't paste. May wait as long.
  bool is_in_terminal();

  // Reads and writes texts in the target; none when the desktop has no accessibility.
  desktop::Accessibility* accessibility();

 private:
  struct State;
  explicit TargetObserver(std::shared_ptr<State> state);

  std::shared_ptr<State> state_;
};

}  // namespace quillvox::delivery
