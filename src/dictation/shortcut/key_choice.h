// How the user chooses a new dictation key: they press it, and the page shows it.
#pragma once

#include <atomic>
#include <expected>
#include <functional>
#include <mutex>
#include <optional>
#include <string>
#include <thread>
#include <vector>

#include "base/records.h"
#include "store/settings/settings_store.h"
#include "system/keys/hotkey_manager.h"

namespace quillvox::shortcut {

struct RecordedKey {
  static constexpr std::string_view event_name = "tamsel-keys-event";
  std::vector<std::string> modifiers;  // that are held now: "ctrl", "alt", "shift", "super"
  std::optional<std::string> key;      // absent for a modifier
  bool is_key_down = false;
  std::string hotkey_string;  // all of it as a binding, such as "ctrl_left+f9"
};
RECORD(RecordedKey, FIELD(modifiers), FIELD(key), FIELD(is_key_down), FIELD(hotkey_string))

// The main window, where the user presses the new key. Any thread calls the functions.
struct RecordingPage {
  std::function<bool()> is_in_front;
  std::function<void(const RecordedKey&)> show;
};

// Meanwhile the dictation key does nothing. It comes back when the choice ends, or when the user
// leaves the main window. Any thread may call it but the GTK thread; the errors are texts for the
// pages.
class KeyChoice {
 public:
  struct DictationKey {
    std::function<void()> let_go, take_back;
  };
  // The listener and the settings must outlive it.
  KeyChoice(keys::Listener& listener, const settings::SettingsStore& settings, RecordingPage page,
            DictationKey key);

  // Shows the page each key that is pressed.
  std::expected<void, std::string> start();
  std::expected<void, std::string> stop();
  // The same for a page that hears the keys itself: the applications get all of them.
  std::expected<void, std::string> suspend();
  void resume();

 private:
  std::expected<void, std::string> begin(std::function<void(const RecordedKey&)> show);

  keys::Listener& listener_;
  const settings::SettingsStore& settings_;
  const RecordingPage page_;
  const DictationKey key_;
  std::mutex mutex_;  // guards the thread
  std::atomic<bool> running_ = false;
  std::jthread thread_;  // last member: it uses the others
};

}  // namespace quillvox::shortcut
