// The built pages, with "/index.html" and so on, and what GTK draws besides. It lives as long as
// the program, and GTK finds the icons in it from the first call on.
#pragma once

#include <gio/gio.h>

namespace quillvox::windows {

GResource* built_pages();

}  // namespace quillvox::windows
