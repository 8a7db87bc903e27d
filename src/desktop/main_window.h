// The main window. Main thread only.
#pragma once

#include <string>

#include "desktop/web_host.h"

namespace quillvox::desktop {

class MainWindow {
 public:
  // Hidden at first, and again when the user closes it: its page lives on. The host outlives the
  // window.
  MainWindow(WebHost& host, const std::string& title);
  ~MainWindow();

  void set_title(const std::string& title);
  void present();  // shows it, brings it back from the task bar, and gives it the focus

 private:
  GtkWidget* window_;
};

// The windows' frames become "light" or "dark", or with "system" what the desktop wants.
void use_theme(std::string_view theme);

}  // namespace quillvox::desktop
