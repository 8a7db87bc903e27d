// The main window. Main thread only.
#pragma once

#include <functional>
#include <memory>
#include <string>

#include "desktop/web_host.h"

namespace quillvox::desktop {

class MainWindow {
 public:
  // Hidden at first. `closed` is called when the user closes the window; it stays hidden then, and
  // its page lives on. The host outlives the window.
  MainWindow(WebHost& host, const std::string& title, std::function<void()> closed);
  ~MainWindow();

  void present();  // shows it, brings it back from the task bar, and gives it the focus
  void hide();

 private:
  struct State;
  std::unique_ptr<State> state_;
};

// Light or dark, as the desktop wants it: GTK 3 doesn't know the setting that newer desktops have.
// Called once after GTK has started.
void follow_desktop_colours();

}  // namespace quillvox::desktop
