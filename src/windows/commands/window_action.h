// The main window has no frame of the window manager's: its page draws the title bar.
#pragma once

#include "base/records.h"

namespace quillvox::commands {

enum class WindowAction : std::uint8_t { StartDragging, Minimize, ToggleMaximize, Close };
TEXTS(WindowAction, {StartDragging, "start_dragging"}, {Minimize, "minimize"},
      {ToggleMaximize, "toggle_maximize"}, {Close, "close"})

// Tells the page whether the window is maximised now.
inline constexpr std::string_view kWindowMaximizedEvent = "window-maximized";

}  // namespace quillvox::commands
