// The keys that the user dictates with: one starts and ends a dictation, another cancels it.
#pragma once

#include <cstdint>
#include <expected>
#include <map>
#include <memory>
#include <mutex>
#include <optional>
#include <string>
#include <thread>

#include "base/budget.h"
#include "base/watch.h"
#include "dictation/job/dictation_control.h"
#include "dictation/shortcut/dictation_key.h"
#include "dictation/shortcut/key_recording.h"
#include "dictation/shortcut/press_handoff.h"
#include "dictation/shortcut/shortcut_status.h"
#include "store/settings/settings_store.h"
#include "system/keys/hotkey_manager.h"

namespace quillvox::shortcut {

// How a change of a key went: with the new binding, or with the reason why not.
struct BindingResponse {
  bool success = false;
  std::optional<settings::ShortcutBinding> binding;
  std::optional<std::string> error;
};
RECORD(BindingResponse, FIELD(success), FIELD(binding), FIELD(error))

// What Alt+Shift+C and Alt+Shift+V do with the last text. They may take their time.
struct LastText {
  std::function<void()> copy;
  std::function<void()> insert;
};

// Start-up makes one. When it dies all keys are let go, and a dictation that one of them has
// started stops recording. Any thread may call it but the GTK thread, as it waits for the X server.
class Shortcuts {
 public:
  // The cancel key is taken from the applications only while `cancellable` is true. All of these
  // must outlive the shortcuts.
  Shortcuts(keys::Listener& listener, settings::SettingsStore& settings, DictationControl& control,
            const base::Watch<bool>& cancellable, RecordingPage page, LastText last_text);
  ~Shortcuts();

  // Listens to the dictation key that the settings name now, or to none if they want none. The
  // error is a text for the pages; "shortcut_conflict" may name a free key.
  std::expected<void, std::string> reapply_transcribe_binding();

  // Another key for "transcribe", which holds at once, or for "cancel", which holds from the next
  // dictation on. It is stored only once it works; until then the old one stays. The errors are
  // texts for the pages, beside those that the response holds.
  using Changed = std::expected<BindingResponse, std::string>;
  Changed change_binding(const std::string& id, const std::string& text);
  Changed reset_binding(const std::string& id);

  // Shows the page each key that is pressed, while the dictation key does nothing. It comes back
  // when the recording is stopped or the user leaves the main window.
  std::expected<void, std::string> start_recording();
  std::expected<void, std::string> stop_recording();
  // The same for a page that hears the keys itself: the applications get all of them.
  std::expected<void, std::string> suspend();
  void resume();

  // The mouse button that stands in for the dictation key: "middle", "back" or "forward".
  using MouseButtonName = std::optional<std::string>;
  MouseButtonName dictation_mouse() const;
  std::expected<MouseButtonName, std::string> set_dictation_mouse(const MouseButtonName& name);
  // Waits until the user presses one in the main window, or the capture with this number, which is
  // a new one each time, is cancelled.
  std::expected<std::string, std::string> capture_dictation_mouse(std::uint32_t session);
  void cancel_dictation_mouse_capture(std::uint32_t session);
  void cancel_dictation_mouse_captures();

  base::Watch<ShortcutStates>& status() { return status_; }

 private:
  struct Registration {
    keys::Hotkey chord;
    std::optional<keys::HotkeyId> accelerator;  // keeps the chord from the applications
    std::unique_ptr<DictationKey> key;
    std::optional<keys::HotkeyId> copy_last, insert_last;
  };

  std::expected<void, std::string> apply();  // what the settings name
  std::expected<void, std::string> apply(const std::string& text);
  void bring_back();
  std::expected<void, std::string> suspend(RecordingPage page);
  void use_mouse_button();
  Changed change_dictation_key(settings::ShortcutBinding binding, const std::string& text);
  Changed change_cancel_key(settings::ShortcutBinding binding, const std::string& text);
  Changed store(settings::ShortcutBinding binding, const std::string& text);
  void renew();
  void release();
  std::expected<std::optional<keys::HotkeyId>, RegistrationState> take(const keys::Hotkey& chord);
  void let_go(std::optional<keys::HotkeyId>& hotkey);
  RegistrationState take_for(const std::function<void()>& action, const char* text,
                             std::optional<keys::HotkeyId>& hotkey);
  void serve_hotkeys();
  std::string suggest_conflict_replacement(bool takes_key);
  std::expected<keys::Hotkey, keys::KeysError> stored_chord(const std::string& id) const;
  void serve_cancel_key(const std::stop_token& stop);

  keys::Listener& listener_;
  settings::SettingsStore& settings_;
  DictationControl& control_;
  const base::Watch<bool>& cancellable_;
  const RecordingPage page_;
  const LastText last_text_;
  base::Watch<ShortcutStates> status_;
  keys::HotkeyManager hotkeys_;
  PressHandoff handoff_;

  std::mutex mutex_;  // held for each registration
  std::optional<Registration> registered_;
  bool recording_ = false;
  // Also those that were cancelled, as that can overtake their beginning.
  std::map<std::uint32_t, base::OperationBudget> mouse_captures_;

  std::mutex actions_mutex_;  // taken inside the others
  std::map<keys::HotkeyId, std::function<void()>> actions_;

  std::mutex change_mutex_;     // held while a key is changed; nobody waits for it
  std::mutex recording_mutex_;  // guards the thread; taken before the others
  std::jthread recording_thread_;
  std::jthread hotkeys_thread_;
  std::jthread cancel_thread_;  // last member: it uses the others
};

}  // namespace quillvox::shortcut
