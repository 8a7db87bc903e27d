// The main window has no frame of the window manager's: its page draws the title bar.
#pragma once

#include "base/records.h"

namespace quillvox::base {

// How the window's edge looks now.
enum class WindowFrame : std::uint8_t { Rounded, Square, Maximized };
TEXTS(WindowFrame, {Rounded, "rounded"}, {Square, "square"}, {Maximized, "maximized"})
inline constexpr std::string_view kWindowFrameEvent = "window-frame";

enum class WindowAction : std::uint8_t { StartDragging, Minimize, ToggleMaximize, Close };
TEXTS(WindowAction, {StartDragging, "start_dragging"}, {Minimize, "minimize"},
      {ToggleMaximize, "toggle_maximize"}, {Close, "close"})

}  // namespace quillvox::base
