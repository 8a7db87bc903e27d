// The small window that a right click on the program's icon opens. It never takes the focus, so
// that a dictation can go into the window in front. Main thread only.
#pragma once

#include <functional>
#include <string>

#include "windows/web/web_host.h"

namespace quillvox::windows {

class TrayWindow {
 public:
  // Hidden at first. The host, which has opened the main window, outlives it. `unused`, if any,
  // is called when the pointer hasn't moved in it for a while.
  explicit TrayWindow(WebHost& host, std::function<void()> unused = {});
  ~TrayWindow();
  TrayWindow(const TrayWindow&) = delete;

  void set_title(const std::string& title);
  void show_at_pointer();
  void hide();
  bool is_under_pointer() const;

 private:
  void await_use();
  void stop_awaiting();

  const std::function<void()> unused_;
  GtkWidget* window_;
  unsigned timer_ = 0;
};

}  // namespace quillvox::windows
