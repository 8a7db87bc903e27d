/*
 * Asks the X server's screen saver extension for the milliseconds since the last input, over a
 * connection opened for each call; without a display or an answer the result is zero.
 */
#include "system/desktop/idle_time.h"

#include <xcb/screensaver.h>

#include "system/desktop/x11_connection.h"

namespace quillvox::desktop {

std::chrono::milliseconds idle_time() {
  const auto x = X11Connection::open();
  if (!x) return {};
  const auto answer =
      x->reply(xcb_screensaver_query_info_reply, xcb_screensaver_query_info(*x, x->root()));
  return std::chrono::milliseconds(answer ? (*answer)->ms_since_user_input : 0);
}

}  // namespace quillvox::desktop
