// Monitors as GDK knows them, in the screen's own pixels. Private to this folder.
#pragma once

#include <gdk/gdk.h>

#include "desktop/placement.h"

namespace quillvox::desktop {

inline Monitor describe_monitor(GdkMonitor* monitor) {
  // GDK divides every length by the scale before we see it.
  const int scale = gdk_monitor_get_scale_factor(monitor);
  GdkRectangle area;
  gdk_monitor_get_workarea(monitor, &area);
  return {{area.x * scale, area.y * scale, area.width * scale, area.height * scale}, double(scale)};
}

}  // namespace quillvox::desktop
