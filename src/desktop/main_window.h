// The main window. Main thread only.
#pragma once

#include <atomic>
#include <string>

#include "base/window_action.h"
#include "desktop/web_host.h"

namespace quillvox::desktop {

class MainWindow {
 public:
  // Hidden at first, and again when the user closes it: its page lives on. The host outlives the
  // window.
  MainWindow(WebHost& host, const std::string& title);
  ~MainWindow();

  void set_title(const std::string& title);
  // Shows it, brings it back from the task bar, and gives it the focus. With an address, such as
  // "#settings", its page goes there.
  void present(std::string_view address = {});
  void act(base::WindowAction action);
  // Any thread. Each change is also told to the page.
  bool is_maximized() const { return maximized_; }
  // Any thread. Whether it gets what the user types.
  bool is_in_front() const { return in_front_; }

 private:
  WebHost& host_;
  GtkWidget* window_;
  std::atomic<bool> maximized_ = false;
  std::atomic<bool> in_front_ = false;
};

// The windows' frames become "light" or "dark", or with "system" what the desktop wants.
void use_theme(std::string_view theme);

}  // namespace quillvox::desktop
