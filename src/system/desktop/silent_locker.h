// Screen lockers that tell the session service nothing, such as i3lock and slock.
#pragma once

#include <chrono>
#include <optional>
#include <vector>

#include "base/time.h"
#include "system/desktop/x11_connection.h"

namespace quillvox::desktop {

// Such a locker covers the screen with a window that the window manager doesn't know, and holds the
// keyboard. Menus and virtual machines do one of the two. Belongs to one thread.
class SilentLocker {
 public:
  static constexpr std::chrono::seconds kPatience{5};

  // Nothing: there is no X server.
  static std::optional<SilentLocker> watch(std::chrono::nanoseconds patience = kPatience);

  // Whether one has held the keyboard for that long, and its window still stands. To be asked each
  // second, and whenever there is something to read at `descriptor`. It costs nothing while no
  // window covers the screen.
  bool is_there();
  int descriptor() const { return x_.descriptor(); }

 private:
  SilentLocker(X11Connection x, std::chrono::nanoseconds patience)
      : x_(std::move(x)), patience_(patience) {}

  std::chrono::nanoseconds pause() const;  // between two looks at the keyboard
  void follow_windows();
  bool covers_screen(xcb_window_t window) const;
  bool keyboard_is_held() const;

  X11Connection x_;
  std::chrono::nanoseconds patience_;
  std::vector<xcb_window_t> covers_;
  base::MonotonicTime next_look_;
  int times_held_ = 0;  // in a row
};

}  // namespace quillvox::desktop
