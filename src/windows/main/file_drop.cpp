/*
 * Collects the paths when GTK delivers the data of a drag, tells them at once, and tells them
 * again as dropped when the user lets go. Since leaving also comes before a drop, it keeps the
 * paths and only reports that nothing is over the window.
 */
#include "windows/main/file_drop.h"

#include <gtk/gtk.h>

namespace quillvox::windows {

FileDrop::FileDrop(GtkWidget* page, Tell tell) : tell_(std::move(tell)) {
  auto entered = +[](GtkWidget*, GdkDragContext*, int, int, GtkSelectionData* data, guint, guint,
                     FileDrop* self) {
    char** addresses = gtk_selection_data_get_uris(data);
    if (!addresses) return;
    self->paths_.clear();
    for (char** address = addresses; *address; ++address) {
      // Null for an address that is no local file, such as one on the web; it is left out.
      char* path = g_filename_from_uri(*address, nullptr, nullptr);
      // Names in an older encoding can't travel to the page.
      if (path && g_utf8_validate(path, -1, nullptr)) self->paths_.emplace_back(path);
      g_free(path);
    }
    g_strfreev(addresses);
    if (!self->paths_.empty()) self->tell_({self->paths_});
  };
  // Also right before a drop.
  auto left = +[](GtkWidget*, GdkDragContext*, guint, FileDrop* self) {
    if (!self->paths_.empty()) self->tell_({});
  };
  auto dropped =
      +[](GtkWidget*, GdkDragContext* context, int, int, guint time, FileDrop* self) -> gboolean {
    if (self->paths_.empty()) return FALSE;  // the page's own matter
    // Emptied here, so that the next drag doesn't begin with these files.
    self->tell_({std::exchange(self->paths_, {}), true});
    gtk_drag_finish(context, TRUE, FALSE, time);
    // Keeps the page's own handler from taking the same drop.
    return TRUE;
  };
  g_signal_connect(page, "drag-data-received", G_CALLBACK(entered), this);
  g_signal_connect(page, "drag-leave", G_CALLBACK(left), this);
  g_signal_connect(page, "drag-drop", G_CALLBACK(dropped), this);
}

}  // namespace quillvox::windows
