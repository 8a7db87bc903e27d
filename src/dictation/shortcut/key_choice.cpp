/*
 * Lets go of the dictation key for a while and passes what is pressed to a callback. start() and
 * suspend() both go through begin(), which runs one thread at a time; stop() ends it through
 * resume(). The thread also ends by itself when the main window is left, and it takes the key back
 * either way.
 */
#include "dictation/shortcut/key_choice.h"

#include "base/thread.h"

namespace quillvox::shortcut {
namespace {

using namespace std::chrono_literals;
using keys::Key;

// Clicks work the page. A key without a name can't be chosen.
bool may_be_chosen(const keys::KeyEvent& event) {
  if (event.key == Key::MouseLeft || event.key == Key::MouseRight) return false;
  return event.key != Key::None || event.modifier != 0;
}

RecordedKey recorded_key(const keys::KeyEvent& event) {
  constexpr const char* kWords[] = {"ctrl", "alt", "shift", "super"};  // as kModifierPairs
  RecordedKey recorded{.is_key_down = event.pressed,
                       .hotkey_string = keys::format_hotkey({event.modifiers, event.key})};
  for (int i = 0; i < 4; ++i) {
    // Any bit of the mask is enough, so the left and the right key give the same word. Holding
    // ctrl_left with F9 gives the modifiers {"ctrl"}, while hotkey_string keeps the side:
    // "ctrl_left+f9".
    if (event.modifiers & keys::kModifierPairs[i]) recorded.modifiers.emplace_back(kWords[i]);
  }
  if (event.key != Key::None) recorded.key = keys::format_hotkey({0, event.key});
  return recorded;
}

// Returns when it is told to stop, or when the user has left the main window.
void show_pressed_keys(keys::KeyListener& pressed, const RecordingPage& page,
                       const std::stop_token& stop) {
  // The short wait bounds how late a stop or a change of window is noticed. The window is checked
  // again after it, as the user may have left meanwhile.
  while (!stop.stop_requested() && page.is_in_front()) {
    const auto event = pressed.receive(20ms);
    if (event && may_be_chosen(*event) && page.is_in_front()) page.show(recorded_key(*event));
  }
}

constexpr char kOtherImplementation[] = "tamsel-keys is not the active keyboard implementation";

bool hears_keys(const settings::SettingsStore& settings) {
  return settings.get_settings()->keyboard_implementation ==
         settings::KeyboardImplementation::TamselKeys;
}

}  // namespace

KeyChoice::KeyChoice(keys::Listener& listener, const settings::SettingsStore& settings,
                     RecordingPage page, DictationKey key)
    : listener_(listener), settings_(settings), page_(std::move(page)), key_(std::move(key)) {}

std::expected<void, std::string> KeyChoice::start() {
  if (!hears_keys(settings_)) return std::unexpected(kOtherImplementation);
  return begin(page_.show);
}

std::expected<void, std::string> KeyChoice::stop() {
  if (!hears_keys(settings_)) return std::unexpected(kOtherImplementation);
  resume();
  return {};
}

std::expected<void, std::string> KeyChoice::suspend() {
  return begin([](const RecordedKey&) {});
}

std::expected<void, std::string> KeyChoice::begin(std::function<void(const RecordedKey&)> show) {
  std::lock_guard lock(mutex_);
  if (running_) return std::unexpected("Already recording");
  if (!page_.is_in_front()) {
    return std::unexpected("Shortcut capture requires the active main window");
  }
  // Assigning an empty jthread stops and joins the old one, so its take_back() is done before
  // let_go() below. As the mutex is held here, take_back() must not call into this class.
  thread_ = {};  // the last one may still be taking the key back
  // Set before the thread starts, or it could overwrite the false of a thread that ends at once.
  running_ = true;
  key_.let_go();
  // It listens from now on, however late its thread starts.
  auto pressed = std::make_shared<keys::KeyListener>(listener_);
  const RecordingPage page{page_.is_in_front, std::move(show)};
  thread_ = base::start_thread("key-choice", [this, pressed, page](const std::stop_token& stop) {
    show_pressed_keys(*pressed, page, stop);
    running_ = false;
    key_.take_back();
  });
  return {};
}

void KeyChoice::resume() {
  std::lock_guard lock(mutex_);
  // Waits for the thread, so the key has been taken back when this returns. Without a thread it
  // does nothing.
  thread_ = {};
}

}  // namespace quillvox::shortcut
