// The keys that the user dictates with on Wayland. There the desktop keeps them, and it is up to
// the desktop, too, whether a program may type: it asks the user for both.
#pragma once

#include <atomic>
#include <functional>
#include <mutex>
#include <optional>
#include <string>
#include <string_view>
#include <thread>

#include "base/budget.h"
#include "base/channel.h"
#include "base/thread.h"
#include "base/watch.h"
#include "dictation/delivery/desk.h"
#include "dictation/shortcut/desktop_access.h"
#include "dictation/shortcut/last_text.h"
#include "dictation/shortcut/press_handoff.h"
#include "dictation/shortcut/shortcut_status.h"
#include "system/portal/keys.h"

namespace quillvox::shortcut {

struct DesktopKeysView {
  ShortcutStates shortcuts;
  DesktopAccess access;
};

// Start-up makes one in place of Shortcuts. Any thread may call it but the GTK thread.
class DesktopKeys {
 public:
  // The program's texts, by their keys, in the user's language.
  using Texts = std::function<std::string(std::string_view key)>;
  // All of these must outlive it.
  DesktopKeys(delivery::UsersDesk& desk, const settings::SettingsStore& settings,
              DictationControl& control, LastText last_text, Texts texts);
  ~DesktopKeys();

  // Only after a click in one of our windows: these let the desktop ask the user, and wait for the
  // answer.
  portal::Answer ask_for_keys();
  portal::Answer ask_to_type();
  void cancel_questions();
  void stop_typing();  // from now on the user has to be asked again

  base::Watch<DesktopKeysView>& view() { return view_; }

 private:
  struct Heard {
    std::string id;  // empty: nothing is heard of the keys any more
    bool is_down = false;
    base::MonotonicTime time = std::chrono::steady_clock::now();
  };

  void start();
  KeyKeeper find_keeper() const;
  void bind_again();
  portal::Answer bind(const std::string& window, const base::OperationBudget& patience);
  base::OperationBudget new_question();
  void follow();
  bool is_chord() const;
  void act(const std::string& id);
  void show_soon();
  void show();

  delivery::UsersDesk& desk_;
  const settings::SettingsStore& settings_;
  const LastText last_text_;
  const Texts texts_;
  base::Watch<DesktopKeysView> view_;
  std::atomic<KeyKeeper> keeper_ = KeyKeeper::Desktop;
  std::atomic<bool> can_type_ = false;  // once the user has allowed it

  const base::OperationBudget life_;
  std::mutex mutex_;
  base::OperationBudget question_;  // the last one

  // Stopped before what its tasks use goes.
  base::TaskPool pool_{base::TaskPool::kUnlimited, "desktop-keys"};
  PressHandoff handoff_;
  base::Channel<Heard> heard_;
  portal::Keys keys_;
  base::Subscription typing_changes_;
  std::jthread thread_;  // last member: it uses the others
};

}  // namespace quillvox::shortcut
