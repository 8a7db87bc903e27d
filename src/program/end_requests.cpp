#include "program/end_requests.h"

#include <X11/Xlib.h>
#include <glib-unix.h>
#include <unistd.h>

#include <csignal>
#include <utility>

namespace quillvox::program {
namespace {

// Neither signals nor Xlib carry an object along. Both live as long as the process.
std::function<void()> signalled;
std::function<void()> display_lost;

}  // namespace

void on_end_signals(std::function<void()> asked) {
  signalled = std::move(asked);
  for (int signal : {SIGTERM, SIGINT, SIGHUP}) {
    g_unix_signal_add(
        signal,
        +[](gpointer) -> gboolean {
          signalled();
          return G_SOURCE_CONTINUE;
        },
        nullptr);
  }
}

void on_lost_display(std::function<void()> last_steps) {
  display_lost = std::move(last_steps);
  XSetIOErrorHandler(+[](Display*) -> int {
    display_lost();
    _exit(1);
  });
}

}  // namespace quillvox::program
