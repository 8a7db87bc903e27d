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
#include "shortcut/press_handoff.h"
#include "shortcut/shortcut_status.h"

namespace quillvox::shortcut {

// Start-up makes one. When it dies all keys are let go, and a dictation that one of them has
// started stops recording. Any thread may call it but the GTK thread, as it waits for the X server.
class Shortcuts {
 public:
  // The cancel key is taken from the applications only while `cancellable` is true. All of these
  // must outlive the shortcuts.
  Shortcuts(keys::Listener& listener, const settings::SettingsStore& settings,
            DictationControl& control, const base::Watch<bool>& cancellable);
  ~Shortcuts();

  // Listens to the dictation key that the settings name now, or to none if they want none. The
  // error is a text for the pages; "shortcut_conflict" may name a free key.
  std::expected<void, std::string> reapply_transcribe_binding();

  // Of the dictation key.
  base::Watch<ShortcutStatus>& status() { return status_; }

 private:
  struct Registration {
    keys::Hotkey chord;
    std::optional<keys::HotkeyId> accelerator;  // keeps the chord from the applications
    std::unique_ptr<DictationKey> key;
  };

  std::expected<void, std::string> apply();
  void renew();
  void release();
  std::expected<std::optional<keys::HotkeyId>, RegistrationState> take(const keys::Hotkey& chord);
  void let_go(std::optional<keys::HotkeyId>& hotkey);
  std::string suggest_conflict_replacement(bool takes_key);
  std::expected<keys::Hotkey, keys::KeysError> cancel_chord() const;
  void serve_cancel_key(const std::stop_token& stop);

  keys::Listener& listener_;
  const settings::SettingsStore& settings_;
  DictationControl& control_;
  const base::Watch<bool>& cancellable_;
  base::Watch<ShortcutStatus> status_;
  keys::HotkeyManager hotkeys_;
  PressHandoff handoff_;

  std::mutex mutex_;  // held for each registration
  std::optional<Registration> registered_;

  std::jthread cancel_thread_;  // last member: it uses the others
};

}  // namespace quillvox::shortcut
