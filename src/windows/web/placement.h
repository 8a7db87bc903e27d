// Where our windows go. Pure arithmetic, in the screen's own pixels unless stated.
#pragma once

#include <cstdint>
#include <string_view>

namespace quillvox::windows {

struct Rectangle {
  int x = 0, y = 0, width = 0, height = 0;
  bool operator==(const Rectangle&) const = default;
};

struct Monitor {
  Rectangle work_area;  // without panels
  double scale = 1;
  bool operator==(const Monitor&) const = default;
};

enum class IndicatorSize : std::uint8_t {
  Small,
  Large,  // with room for a sentence beside the indicator
};

// `position` is the setting: "top-left", "center-center", "bottom-right" and so on. Anything else
// counts as "bottom-center". `text_scale` is how much larger the user wants all text.
Rectangle place_indicator(std::string_view position, const Monitor& monitor, double text_scale,
                          IndicatorSize size);
// The same with room for words beside the indicator, which stays where it is: below it at the top
// of the screen, otherwise above it.
Rectangle add_words(const Rectangle& indicator, std::string_view position, const Monitor& monitor,
                    double text_scale);

// The tray's window, for a click at this point of the panel: above it and to its left, as far as it
// stays within the work area.
Rectangle place_tray_window(int x, int y, const Monitor& monitor, double text_scale);

enum class MainWindowContent : std::uint8_t { Sections, Setup };

// In pixels before scaling, which is what GTK counts in.
struct MainWindowSize {
  int least_width, least_height, width, height;
  bool operator==(const MainWindowSize&) const = default;
};
// What it shows grows with the text, and so does the window, as far as there is room.
MainWindowSize main_window_size(const Monitor& monitor, double text_scale,
                                MainWindowContent content);

}  // namespace quillvox::windows
