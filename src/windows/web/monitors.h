// Monitors and texts as GDK knows them, in the screen's own pixels. Private to this folder.
#pragma once

#include <gdk/gdk.h>

#include "windows/web/placement.h"

namespace quillvox::windows {

inline Monitor describe_monitor(GdkMonitor* monitor) {
  // GDK divides every length by the scale before we see it.
  const int scale = gdk_monitor_get_scale_factor(monitor);
  GdkRectangle area;
  gdk_monitor_get_workarea(monitor, &area);
  return {{area.x * scale, area.y * scale, area.width * scale, area.height * scale}, double(scale)};
}

// How much larger than usual the user wants all text. WebKit draws whole pages that much larger.
inline double text_scale(GdkScreen* screen) {
  const double dpi = gdk_screen_get_resolution(screen);  // negative: unknown
  return dpi > 0 ? dpi / 96 : 1;
}

}  // namespace quillvox::windows
