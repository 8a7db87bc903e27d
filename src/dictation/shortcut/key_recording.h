// The keys that the user presses while they choose a new dictation key, as the page sees them.
#pragma once

#include <functional>
#include <optional>
#include <stop_token>
#include <string>
#include <vector>

#include "base/records.h"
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

RecordedKey recorded_key(const keys::KeyEvent& event);

// The main window, where the user presses the new key. Any thread calls the functions.
struct RecordingPage {
  std::function<bool()> is_in_front;
  std::function<void(const RecordedKey&)> show;
};

// Returns when it is told to stop, or when the user has left the main window.
void show_pressed_keys(keys::KeyListener& pressed, const RecordingPage& page,
                       const std::stop_token& stop);

}  // namespace quillvox::shortcut
