// Which window the user works in, and which program it belongs to.
#pragma once

#include <sys/types.h>

#include <cstdint>
#include <string>

#include "system/desktop/x11_connection.h"

namespace quillvox::desktop {

// The program behind a window. A program's helper windows, the one that asks for the clipboard
// among them, have the same owner as the window that the user sees.
struct WindowOwner {
  std::uint32_t client = 0;  // its connection to the X server; 0: it has ended
  pid_t process = 0;         // 0: not known, as for a program on another machine

  bool operator==(const WindowOwner&) const = default;
};
WindowOwner window_owner(const X11Connection& x, xcb_window_t window);

// What kind of program a window says it belongs to, as in "XTerm"; empty when it says nothing.
std::string window_class(X11Connection& x, xcb_window_t window);

// The one that the window manager names there; 0: none.
xcb_window_t window_on_root(X11Connection& x, std::string_view property);

struct ActiveWindow {
  xcb_window_t active = 0;  // 0: none, or there is no window manager
  // The window that gets the keys: the active one, or a window inside it; 0: none.
  xcb_window_t focus = 0;
  // The focus lies in the active window. While a window closes or another one is activated, the
  // two differ for some 20 ms.
  bool focus_in_active = false;
  WindowOwner owner;  // of the focus, or of the active window while nothing has the focus
  // On Wayland, a window that X doesn't know: its name on the accessibility bus.
  std::string native = {};

  bool operator==(const ActiveWindow&) const = default;
};
ActiveWindow active_window(X11Connection& x);

}  // namespace quillvox::desktop
