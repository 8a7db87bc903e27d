#include "system/desktop/compositor.h"

#include <cstdlib>

namespace quillvox::desktop {

bool is_wayland() {
  const char* display = std::getenv("WAYLAND_DISPLAY");
  return display && *display;
}

Compositor compositor(X11Connection& x) {
  const auto own = window_on_root(x, "_NET_SUPPORTING_WM_CHECK");
  // GNOME's does. KWin waits until a window of X is in front.
  auto version = x.reply(
      xcb_get_property_reply,
      xcb_get_property(x, false, own, x.atom("_MUTTER_VERSION"), XCB_GET_PROPERTY_TYPE_ANY, 0, 1));
  return {window_owner(x, own), version && xcb_get_property_value_length(version->get()) > 0};
}

}  // namespace quillvox::desktop
