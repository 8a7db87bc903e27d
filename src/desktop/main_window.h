// The main window. Main thread only.
#pragma once

#include <atomic>
#include <filesystem>
#include <functional>
#include <optional>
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

  // While nothing can bring a hidden window back, closing it minimises it, and closing it once more
  // ends the program.
  void set_way_back(std::function<bool()> exists, std::function<void()> end);

  void set_title(const std::string& title);
  // Shows it, brings it back from the task bar, and gives it the focus. With an address, such as
  // "#settings", its page goes there.
  void present(std::string_view address = {});
  void act(base::WindowAction action);
  // Any thread. Each change is also told to the page.
  bool is_maximized() const { return maximized_; }
  bool is_hidden() const;  // not even in the task bar

  // Asks for a JSON file, in front of the window: one that exists or, with a name, one to write.
  // `done` gets nothing when the user wants none. It isn't called any more once the window is gone.
  using FileAnswer = std::function<void(std::optional<std::filesystem::path>)>;
  void choose_file(const std::optional<std::string>& new_name, FileAnswer done);
  // Any thread. Whether the user works in it.
  bool is_in_front() const;

 private:
  void close();

  WebHost& host_;
  GtkWidget* window_;
  std::atomic<bool> maximized_ = false;
  std::function<bool()> way_back_ = [] { return true; };
  std::function<void()> end_;
  bool put_down_ = false;  // minimised by closing it, and not taken up since
  std::atomic<bool> has_focus_ = false;
  std::atomic<std::uint32_t> number_ = 0;  // the X server's, once it was shown
};

// The windows' frames become "light" or "dark", or with "system" what the desktop wants.
void use_theme(std::string_view theme);

}  // namespace quillvox::desktop
