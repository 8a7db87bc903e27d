// The main window has no frame of the window manager's: its page draws the title bar.
#pragma once

#include "base/records.h"

namespace quillvox::commands {

enum class WindowAction : std::uint8_t { StartDragging, Minimize, ToggleMaximize, Close };
TEXTS(WindowAction, {StartDragging, "start_dragging"}, {Minimize, "minimize"},
      {ToggleMaximize, "toggle_maximize"}, {Close, "close"})

// Tells the page whether the window is maximised now.
inline constexpr std::string_view kWindowMaximizedEvent = "window-maximized";

// Files are over the window; no paths: not any more.
struct DraggedFiles {
  static constexpr std::string_view event_name = "dragged-files";
  std::vector<std::string> paths;
  bool dropped = false;  // here
};
RECORD(DraggedFiles, FIELD(paths), FIELD(dropped))

}  // namespace quillvox::commands
