// The main window. Main thread only.
#pragma once

#include <atomic>
#include <filesystem>
#include <functional>
#include <optional>
#include <string>
#include <utility>

#include "windows/commands/window_action.h"
#include "windows/main/file_drop.h"
#include "windows/main/practice_field.h"
#include "windows/web/placement.h"
#include "windows/web/web_host.h"

namespace quillvox::windows {

class MainWindow {
 public:
  // Hidden at first, and again when the user closes it: its page lives on. The host outlives the
  // window.
  MainWindow(WebHost& host, const std::string& title);
  ~MainWindow();

  // While nothing can bring a hidden window back, closing it minimises it, and closing it once more
  // ends the program.
  struct Events {
    std::function<bool()> can_come_back;
    std::function<void()> closed;  // hidden or minimised
    std::function<void()> left;    // the user works in another window now
    std::function<void()> end;
  };
  void follow(Events events) { events_ = std::move(events); }

  void set_title(const std::string& title);
  // Gives it the size for this content, at first its sections, whenever that becomes another one.
  // During the setup the user can't change it.
  void fit(MainWindowContent content);
  // Shows it, brings it back from the task bar, and gives it the focus. With an address, such as
  // "#settings", its page goes there.
  void present(std::string_view address = {});
  // Shows it when nobody has asked for it: the focus stays with whoever types now.
  void appear();
  void hide();
  void act(commands::WindowAction action);
  // Any thread. Each change is also told to the page.
  bool is_maximized() const { return maximized_; }
  bool is_hidden() const;  // not even in the task bar

  // Asks for a JSON file, in front of the window: one that exists or, with a name, one to write.
  // `done` gets nothing when the user wants none. It isn't called any more once the window is gone.
  using FileAnswer = std::function<void(std::optional<std::filesystem::path>)>;
  void choose_file(const std::optional<std::string>& new_name, FileAnswer done);
  // The same for any number of sound and video files, which the dialog calls by this name.
  using FilesAnswer = std::function<void(std::vector<std::filesystem::path>)>;
  void choose_media_files(const std::string& kind, FilesAnswer done);
  std::unique_ptr<PracticeField> lay_over_page(PracticeField::Events events);
  // Any thread. Whether the user works in it.
  bool is_in_front() const;

 private:
  void close();
  void fit_to_monitor();

  WebHost& host_;
  GtkWidget* window_;
  GtkWidget* page_;
  std::unique_ptr<FileDrop> file_drop_;
  std::atomic<bool> maximized_ = false;
  MainWindowContent content_ = MainWindowContent::Sections;
  Events events_{[] { return true; }, [] {}, [] {}, [] {}};
  std::atomic<bool> has_focus_ = false;
  std::atomic<std::uint32_t> number_ = 0;  // the X server's, once it was shown
};

// The windows' frames become "light" or "dark", or with "system" what the desktop wants.
void use_theme(std::string_view theme);

}  // namespace quillvox::windows
