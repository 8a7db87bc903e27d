// On Wayland: what stands between X, where the program's own windows live, and the windows that X
// doesn't know.
#pragma once

#include "system/desktop/active_window.h"

namespace quillvox::desktop {

// Whether this is the user's kind of session. There, X sees no key but those for its own windows.
bool is_wayland();

struct Compositor {
  // It fetches what was copied for the programs that X doesn't know.
  WindowOwner owner;
  // X hears of what those programs copy.
  bool tells_copies = false;
};
Compositor compositor(X11Connection& x);

}  // namespace quillvox::desktop
