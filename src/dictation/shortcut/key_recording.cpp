/*
 * Reads key events until it is stopped or the window is left, and gives the page each one that
 * could be a binding, put into words by recorded_key().
 */
#include "dictation/shortcut/key_recording.h"

namespace quillvox::shortcut {
namespace {

using namespace std::chrono_literals;
using keys::Key;

// Clicks work the page. A key without a name can't be chosen.
bool may_be_chosen(const keys::KeyEvent& event) {
  if (event.key == Key::MouseLeft || event.key == Key::MouseRight) return false;
  return event.key != Key::None || event.modifier != 0;
}

}  // namespace

RecordedKey recorded_key(const keys::KeyEvent& event) {
  constexpr const char* kWords[] = {"ctrl", "alt", "shift", "super"};  // as kModifierPairs
  RecordedKey recorded{.is_key_down = event.pressed,
                       .hotkey_string = keys::format_hotkey({event.modifiers, event.key})};
  for (int i = 0; i < 4; ++i) {
    // Either side of a modifier sets the same word; only hotkey_string tells left from right.
    if (event.modifiers & keys::kModifierPairs[i]) recorded.modifiers.emplace_back(kWords[i]);
  }
  // A modifier pressed alone has no key, so the field stays absent.
  if (event.key != Key::None) recorded.key = keys::format_hotkey({0, event.key});
  return recorded;
}

void show_pressed_keys(keys::KeyListener& pressed, const RecordingPage& page,
                       const std::stop_token& stop) {
  while (!stop.stop_requested() && page.is_in_front()) {
    const auto event = pressed.receive(20ms);
    // Up to 20ms have passed since the loop's check, so the window is checked again before the
    // page hears of the key.
    if (event && may_be_chosen(*event) && page.is_in_front()) page.show(recorded_key(*event));
  }
}

}  // namespace quillvox::shortcut
