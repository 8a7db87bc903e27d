// Files that the user drags over the window's page. The page can't see where they lie; GTK can.
#pragma once

#include <functional>
#include <string>
#include <vector>

#include "windows/commands/window_action.h"

using GtkWidget = struct _GtkWidget;

namespace quillvox::windows {

// Main thread only. It outlives the page.
class FileDrop {
 public:
  using Tell = std::function<void(const commands::DraggedFiles&)>;
  FileDrop(GtkWidget* page, Tell tell);

 private:
  const Tell tell_;
  std::vector<std::string> paths_;  // known when the pointer comes in, and needed at the drop
};

}  // namespace quillvox::windows
