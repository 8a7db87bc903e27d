// The built pages, as a GResource bundle inside the executable. The build passes the bundle's path.
#include "windows/web/pages.h"

#include <gtk/gtk.h>

asm(".section .rodata\n"
    ".balign 16\n"
    "quillvox_pages_begin: .incbin \"" QUILLVOX_PAGES
    "\"\n"
    "quillvox_pages_end:\n"
    ".previous");

extern "C" const char quillvox_pages_begin[], quillvox_pages_end[];

namespace quillvox::windows {

GResource* built_pages() {
  static GResource* const pages = [] {
    GBytes* bundle =
        g_bytes_new_static(quillvox_pages_begin, gsize(quillvox_pages_end - quillvox_pages_begin));
    GResource* resource = g_resource_new_from_data(bundle, nullptr);
    g_bytes_unref(bundle);
    g_resources_register(resource);
    gtk_icon_theme_add_resource_path(gtk_icon_theme_get_default(), "/icons");
    return resource;
  }();
  return pages;
}

}  // namespace quillvox::windows
