/*
 * Hands tasks to GLib's main loop as sources that fire once. Each task moves into a heap object
 * that belongs to its source: run calls it, and forget deletes it when GLib drops the source.
 */
#include "windows/web/main_thread.h"

#include <glib.h>

#include <exception>

#include "base/hand_over.h"
#include "base/log.h"

namespace quillvox::windows {
namespace {

gpointer handed_over(std::function<void()> task) {
  auto* data = new std::function(std::move(task));
  base::hand_over(data);
  return data;
}

gboolean run(gpointer data) {
  base::take_over(data);
  try {
    (*static_cast<std::function<void()>*>(data))();
  } catch (const std::exception& error) {
    // The exception must not unwind through GLib's C code, so it ends here and the loop goes on
    // with the next task.
    base::log_diagnostic(base::LogLevel::Error,
                         std::string("A task on the main thread failed: ") + error.what());
  }
  return G_SOURCE_REMOVE;
}

void forget(gpointer data) {
  delete static_cast<std::function<void()>*>(data);
}

}  // namespace

void post(std::function<void()> task) {
  // Before GTK's own drawing (which comes after 100), or a busy page would hold the answers back.
  g_idle_add_full(G_PRIORITY_DEFAULT, run, handed_over(std::move(task)), forget);
}

void post_after(std::chrono::milliseconds delay, std::function<void()> task) {
  g_timeout_add_full(G_PRIORITY_DEFAULT, guint(delay.count()), run, handed_over(std::move(task)),
                     forget);
}

}  // namespace quillvox::windows
