// The keys that the user dictates with: one starts and ends a dictation, another cancels it.
#pragma once

#include <cstdint>
#include <expected>
#include <memory>
#include <mutex>
#include <optional>
#include <string>
#include <thread>

#include "base/watch.h"
#include "dictation_job/dictation_control.h"
#include "keys/hotkey_manager.h"
#include "settings/settings_store.h"
#include "shortcut/dictation_key.h"
#include "shortcut/key_recording.h"
#include "shortcut/press_handoff.h"
#include "shortcut/shortcut_status.h"

namespace quillvox::shortcut {

// How a change of a key went: with the new binding, or with the reason why not.
struct BindingResponse {
  bool success = false;
  std::optional<settings::ShortcutBinding> binding;
  std::optional<std::string> error;
};
RECORD(BindingResponse, FIELD(success), FIELD(binding), FIELD(error))

// Start-up makes one. When it dies all keys are let go, and a dictation that one of them has
// started stops recording. Any thread may call it but the GTK thread, as it waits for the X server.
class Shortcuts {
 public:
  // The cancel key is taken from the applications only while `cancellable` is true. All of these
  // must outlive the shortcuts.
  Shortcuts(keys::Listener& listener, settings::SettingsStore& settings, DictationControl& control,
            const base::Watch<bool>& cancellable, RecordingPage page);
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

  // Of the dictation key.
  base::Watch<ShortcutStatus>& status() { return status_; }

 private:
  struct Registration {
    keys::Hotkey chord;
    std::optional<keys::HotkeyId> accelerator;  // keeps the chord from the applications
    std::unique_ptr<DictationKey> key;
  };

  std::expected<void, std::string> apply();  // what the settings name
  std::expected<void, std::string> apply(const std::string& text);
  void bring_back();
  Changed change_dictation_key(settings::ShortcutBinding binding, const std::string& text);
  Changed change_cancel_key(settings::ShortcutBinding binding, const std::string& text);
  Changed store(settings::ShortcutBinding binding, const std::string& text);
  void renew();
  void release();
  std::expected<std::optional<keys::HotkeyId>, RegistrationState> take(const keys::Hotkey& chord);
  void let_go(std::optional<keys::HotkeyId>& hotkey);
  std::string suggest_conflict_replacement(bool takes_key);
  std::expected<keys::Hotkey, keys::KeysError> stored_chord(const std::string& id) const;
  void serve_cancel_key(const std::stop_token& stop);

  keys::Listener& listener_;
  settings::SettingsStore& settings_;
  DictationControl& control_;
  const base::Watch<bool>& cancellable_;
  const RecordingPage page_;
  base::Watch<ShortcutStatus> status_;
  keys::HotkeyManager hotkeys_;
  PressHandoff handoff_;

  std::mutex mutex_;  // held for each registration
  std::optional<Registration> registered_;
  bool recording_ = false;

  std::mutex change_mutex_;     // held while a key is changed; nobody waits for it
  std::mutex recording_mutex_;  // guards the thread; taken before the others
  std::jthread recording_thread_;
  std::jthread cancel_thread_;  // last member: it uses the others
};

}  // namespace quillvox::shortcut
