// What people see, put together on top of the core: the windows, the tray, and the loop that they
// live in.
#pragma once

#include <atomic>
#include <mutex>
#include <optional>
#include <string>
#include <thread>
#include <vector>

#include "base/thread.h"
#include "program/command_line.h"
#include "program/core.h"
#include "program/single_instance.h"
#include "store/settings/settings_store.h"
#include "windows/commands/dispatcher.h"
#include "windows/commands/main_window_controls.h"
#include "windows/indicator/indicator.h"
#include "windows/main/main_window.h"
#include "windows/main/practice.h"
#include "windows/tray/tray.h"
#include "windows/web/web_host.h"

namespace quillvox::program {

// Main thread only, but for what the pages and the core call.
class Front final : public commands::MainWindowControls {
 public:
  Front(const SingleInstance& instance, const CliArgs& args);
  ~Front() override;

  settings::AppSettings settings() const { return *part<settings::SettingsStore>().get_settings(); }

  // Shows what a start has to show, and returns the exit status when the program ends.
  int run(bool hidden, const std::string& link);
  // Every way out leads through here: the live dictation is made safe first.
  void request_exit();
  // Once it has ended: the arguments of a start that must follow.
  const std::optional<std::vector<std::string>>& next_start() const { return next_start_; }

 private:
  // Only those that always stand.
  template <class Part>
  Part& part() const {
    return *core_.app().find<Part>();
  }
  bool has_icon() const { return tray_ && settings().show_tray_icon; }

  // ---- What happens, and what follows from it ----

  // The main page asks for something, or somebody dictates. Main thread.
  void works();
  // Events from before the windows stand are lost, as are those to a page that still loads: it
  // reads the state itself.
  void send(std::string_view window, std::string_view event, std::string payload);
  void follow(const state::DictationView& view);
  void draw_tray();
  void end_what_page_began();
  // A panel may start later than the program, or be started anew. Without one only the menu brings
  // the window back, where an installed copy stands.
  void wait_for_panel();
  bool main_in_front();
  void follow(const commands::LearningNotice& notice);
  // On the main thread. What the pages do with the settings is their own matter.
  void follow(const settings::AppSettings& now);
  void set_windows_stand(bool stand);
  void show_trouble() const;
  void answer_later_starts();

  // ---- What the pages can do with the main window ----

  void show_main_window() override;
  bool is_maximized() override { return main_window_.is_maximized(); }
  void act(commands::WindowAction action) override;
  std::optional<std::filesystem::path> choose_file(
      const std::optional<std::string>& new_name) override;
  std::vector<std::filesystem::path> choose_media_files(const std::string& kind) override;
  // `ask` runs on the main thread and hands the answer over once there is one.
  template <class Answer, class Ask>
  Answer wait_for_user(Ask ask);

  // ---- What the indicator and the tray use ----

  windows::Indicator::Core indicator_core();
  // Also one that no page may call. What goes wrong is told as a notice.
  void run_command(const std::string& name, const std::string& arguments);
  windows::TrayChoices tray_choices();
  windows::Tray::Core tray_core();

  // The core starts before the windows and ends after them.
  const bool debug_;  // the log is asked for everything, whatever the settings say
  std::mutex windows_mutex_;
  bool windows_stand_ = false;
  Core core_;
  base::TaskPool page_ends_{1, "page-ends"};
  const commands::Commands commands_;
  commands::Dispatcher dispatcher_;
  base::TaskPool menu_{1, "tray-menu"};  // what was chosen there
  windows::WebHost host_;
  windows::MainWindow main_window_;
  windows::Indicator indicator_;
  windows::Practice practice_;
  std::optional<windows::Tray> tray_;
  state::DictationView capture_;  // as the tray shows it
  std::vector<base::Subscription> subscriptions_;
  const SingleInstance& instance_;
  std::jthread later_starts_;
  bool works_ = false;
  std::jthread settling_;  // what the end of a trial and old versions leave behind
  bool exiting_ = false;
  std::atomic<bool> leaving_ = false;
  std::jthread exit_;
  std::optional<std::vector<std::string>> next_start_;
};

}  // namespace quillvox::program
