/*
 * Computes sizes and places for the windows from a monitor's work area, its scale and the user's
 * text scale. Sizes grow with both scales and are cut to the work area; places count from the
 * area's own corner, which needn't be (0, 0). The main window's size alone is worked out in pixels
 * before scaling.
 */
#include "windows/web/placement.h"

#include <algorithm>
#include <cmath>

namespace quillvox::windows {
namespace {

// Text scales are clamped from 1 to this: 0.8 counts as 1, and 3 as 2.25.
constexpr double kLargestTextScale = 2.25;

int pixels(double value) {
  return int(std::lround(value));
}

}  // namespace

Rectangle place_indicator(std::string_view position, const Monitor& monitor, double text_scale,
                          IndicatorSize size) {
  const Rectangle& area = monitor.work_area;
  const double scale = monitor.scale * std::clamp(text_scale, 1.0, kLargestTextScale);
  const bool large = size == IndicatorSize::Large;
  Rectangle placed;
  placed.width = std::min(pixels((large ? 464 : 280) * scale), area.width);
  placed.height = std::min(pixels((large ? 116 : 112) * scale), area.height);

  const int free_width = area.width - placed.width;
  const int free_height = area.height - placed.height;
  // Margins follow the monitor's scale but not the text's, and shrink when little room is free.
  // Small at "bottom-right" on 1920 by 1080, both scales 1: 280 by 112 at (1628, 964).
  const int side = std::min(pixels(12 * monitor.scale), free_width / 2);
  const int edge = std::min(pixels(4 * monitor.scale), free_height / 2);
  placed.x = area.x + (position.ends_with("-left")    ? side
                       : position.ends_with("-right") ? free_width - side
                                                      : free_width / 2);
  placed.y = area.y + (position.starts_with("top-")      ? edge
                       : position.starts_with("center-") ? free_height / 2
                                                         : free_height - edge);
  return placed;
}

Rectangle add_words(const Rectangle& indicator, std::string_view position, const Monitor& monitor,
                    double text_scale) {
  const Rectangle& area = monitor.work_area;
  const double scale = monitor.scale * std::clamp(text_scale, 1.0, kLargestTextScale);
  // Zero for a large indicator, as 464 exceeds 420. A small one at (1628, 964), "bottom-right",
  // both scales 1, becomes 420 by 168 at (1488, 908), so its right and bottom edges stay put.
  const int wider = std::max(std::min(pixels(420 * scale), area.width) - indicator.width, 0);
  const int higher = pixels(56 * scale);
  Rectangle all = indicator;
  all.width += wider;
  all.height += higher;
  if (position.ends_with("-right")) all.x -= wider;
  if (!position.ends_with("-left") && !position.ends_with("-right")) all.x -= wider / 2;
  if (!position.starts_with("top-")) all.y -= higher;
  return all;
}

Rectangle place_tray_window(int x, int y, const Monitor& monitor, double text_scale) {
  const Rectangle& area = monitor.work_area;
  const double scale = monitor.scale * std::clamp(text_scale, 1.0, kLargestTextScale);
  const int width = std::min(pixels(380 * scale), area.width);
  const int height = std::min(pixels(550 * scale), area.height);
  // The size was cut to the area first, so clamp's upper bound can't fall below its lower one. In
  // an area of 1920 by 1040 at (0, 0), both scales 1, a click at (1900, 1060) gives (1520, 490): y
  // would be 504, but 490 is the lowest that fits.
  return {std::clamp(x - width, area.x, area.x + area.width - width),
          std::clamp(y - height - pixels(6 * monitor.scale), area.y, area.y + area.height - height),
          width, height};
}

MainWindowSize main_window_size(const Monitor& monitor, double text_scale,
                                MainWindowContent content) {
  const double text = std::clamp(text_scale, 1.0, kLargestTextScale);
  const bool setup = content == MainWindowContent::Setup;
  // What is left of the work area beside the window's frame.
  const int width = std::max(int(monitor.work_area.width / monitor.scale) - 36, 320);
  const int height =
      std::max(int(monitor.work_area.height / monitor.scale) - (setup ? 16 : 58), 360);
  // Sections on 1366 by 768, both scales 1, get 1220 by 710, as only 710 of the 824 fit.
  return {std::min(width, 720), std::min(height, 560),
          std::min(width, pixels((setup ? 736 : 1220) * text)),
          std::min(height, pixels((setup ? 638 : 824) * text))};
}

}  // namespace quillvox::windows
