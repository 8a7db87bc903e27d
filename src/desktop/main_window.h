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

  void present();  // shows it, brings it back from the task bar, and gives it the focus

 private:
  GtkWidget* window_;
};

// Light or dark, as the desktop wants it: GTK 3 doesn't know the setting that newer desktops have.
// Called once after GTK has started.
void follow_desktop_colours();

}  // namespace quillvox::desktop
