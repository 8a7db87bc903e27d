// What the icon in the panel shows, and what a click on it opens.
#pragma once

#include <functional>
#include <mutex>
#include <optional>
#include <string>
#include <vector>

#include "audio/capture_view.h"
#include "base/notices.h"
#include "commands/tray.h"
#include "desktop/tray_icon.h"

namespace quillvox::presenters {

// What there is to be seen from the panel.
struct TrayState {
  enum class Doing : std::uint8_t { Nothing, Recording, Transcribing } doing = Doing::Nothing;
  std::string job;                          // while it does something
  std::optional<base::NoticeCode> problem;  // the one that matters most

  std::string picture() const;
};
TrayState tray_state(const audio::CaptureView& view, const std::vector<base::Notice>& notices);

// Main thread only, but for what it is to the commands.
class Tray final : public commands::TrayControls {
 public:
  struct Core {
    std::function<std::string()> language;                      // of the interface, such as "ru-RU"
    std::function<void(const std::string& arguments)> act;      // calls "tray_action"
    std::function<void(std::string address)> open_main_window;  // this and the next from any thread
    std::function<void()> quit;
    std::function<void()> panel_changed;
  };
  explicit Tray(Core core);

  void show(TrayState state);  // also after the language changed
  const TrayState& state() const { return state_; }
  bool is_in_panel() const { return icon_.is_in_panel(); }

  std::optional<commands::TrayShowing> showing() override;
  void close(const base::Uuid& session) override;
  void open_main_window(std::string address) override { core_.open_main_window(address); }
  void quit() override { core_.quit(); }

 private:
  void begin_showing();
  std::vector<desktop::MenuItem> menu();

  const Core core_;
  TrayState state_;
  std::mutex mutex_;
  std::optional<commands::TrayShowing> showing_;
  desktop::TrayIcon icon_;
};

}  // namespace quillvox::presenters
