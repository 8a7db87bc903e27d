// What the icon in the panel shows, and what a click on it opens.
#pragma once

#include <atomic>
#include <functional>
#include <mutex>
#include <optional>
#include <string>
#include <vector>

#include "dictation/state/dictation_view.h"
#include "dictation/state/notices.h"
#include "system/keys/listener.h"
#include "windows/commands/tray_controls.h"
#include "windows/tray/tray_icon.h"
#include "windows/tray/tray_menu.h"
#include "windows/tray/tray_window.h"

namespace quillvox::windows {

// What there is to be seen from the panel.
struct TrayState {
  using Doing = TrayMenu::Doing;
  Doing doing = Doing::Nothing;
  std::string job;                           // while it does something
  std::optional<state::NoticeCode> problem;  // the one that matters most

  std::string picture() const;
};
TrayState tray_state(const state::DictationView& view, const std::vector<state::Notice>& notices);

// Main thread only, but for `refresh` and what it is to the commands.
class Tray final : public commands::TrayControls {
 public:
  struct Core {
    std::function<std::string()> language;                  // of the interface, such as "ru-RU"
    std::function<void(const std::string& arguments)> act;  // calls "tray_action"
    std::function<void()> panel_changed;
    std::function<TrayChoices()> choices;
    std::function<void(std::string id)> choose_model;
    std::function<void()> unload_model;
    // From any thread:
    std::function<void(std::string address)> open_main_window;
    std::function<void()> quit;
    keys::Listener* listener;  // null: nobody tells of clicks elsewhere, which close the window
  };
  // The host has opened the main window.
  Tray(windows::WebHost& host, Core core);
  ~Tray() override;

  void show(TrayState state);  // also after the language changed
  const TrayState& state() const { return state_; }
  void refresh();  // something changed that its window may show
  bool is_in_panel() const { return icon_.is_in_panel(); }
  void set_visible(bool visible) { icon_.set_visible(visible); }

  std::optional<commands::TrayShowing> showing() override;
  void close(const base::Uuid& session) override;
  void open_main_window(std::string address) override;
  void quit() override { core_.quit(); }

 private:
  // Hears Escape and clicks, wherever they go.
  struct Elsewhere final : keys::InputSink {
    explicit Elsewhere(Tray& to) : tray(to) {}
    bool on_key(const keys::KeyEvent& event) override;
    void on_session_change(const keys::PlaceSet&) override {}
    Tray& tray;
  };

  void begin_showing();
  void open_window();
  void close_showing();
  std::vector<windows::MenuItem> menu();

  const Core core_;
  TrayState state_;
  std::mutex mutex_;
  std::optional<commands::TrayShowing> showing_;
  windows::WebHost& host_;
  windows::TrayWindow window_;
  std::atomic<std::uint64_t> open_since_ = 0;  // its window, in monotonic milliseconds; 0: closed
  windows::TrayIcon icon_;
  Elsewhere elsewhere_{*this};
};

}  // namespace quillvox::windows
