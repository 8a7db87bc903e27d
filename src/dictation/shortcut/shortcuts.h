// The keys that the user dictates with, as the settings name them: one starts and ends a dictation,
// another cancels it, and two more copy and insert the last text.
#pragma once

#include <expected>
#include <memory>
#include <mutex>
#include <optional>
#include <string>
#include <vector>

#include "base/watch.h"
#include "dictation/job/dictation_control.h"
#include "dictation/shortcut/cancel_key.h"
#include "dictation/shortcut/dictation_key.h"
#include "dictation/shortcut/key_choice.h"
#include "dictation/shortcut/last_text.h"
#include "dictation/shortcut/mouse_button.h"
#include "dictation/shortcut/press_handoff.h"
#include "dictation/shortcut/shortcut_status.h"
#include "dictation/shortcut/taken_keys.h"
#include "store/settings/settings_store.h"

namespace quillvox::shortcut {

// `Conflict`: the key is in use, or the desktop needs it.
enum class RefusalReason : std::uint8_t { Conflict, Other };
TEXTS(RefusalReason, {Conflict, "conflict"}, {Other, "other"})

// Why a key can't be dictated with.
struct KeyRefusal {
  std::string text;
  RefusalReason reason = RefusalReason::Other;
  std::optional<std::string> replacement = {};  // a key that is free
};

// How a change of a key went: with the new binding, or with the reason why not.
struct BindingResponse {
  bool success = false;
  std::optional<settings::ShortcutBinding> binding;
  std::optional<std::string> error;
  std::optional<RefusalReason> reason;
  std::optional<std::string> replacement;
};
RECORD(BindingResponse, FIELD(success), FIELD(binding), FIELD(error), FIELD(reason),
       FIELD(replacement))

// After the keys are heard in another way. A dictation key that it can't take has a stand-in, so
// none has to be given up.
struct ImplementationChange {
  bool success = true;
  std::vector<std::string> reset_bindings;
};
RECORD(ImplementationChange, FIELD(success), FIELD(reset_bindings))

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

  // "framework", "tamsel_keys" or "none".
  std::expected<ImplementationChange, std::string> change_implementation(const std::string& name);

  KeyChoice& choice() { return choice_; }
  MouseButton& mouse() { return mouse_; }
  base::Watch<ShortcutStates>& status() { return status_; }

 private:
  struct Registration {
    keys::Hotkey chord;
    bool is_taken;         // the applications don't get the chord
    TakenKeys::Key taken;  // if so
    std::unique_ptr<DictationKey> key;
    TakenKeys::Key copy_last = {}, insert_last = {};
  };

  std::expected<void, KeyRefusal> apply();  // what the settings name
  std::expected<void, KeyRefusal> apply(const std::string& text);
  std::expected<Registration, KeyRefusal> register_key(const keys::Hotkey& chord, bool takes_key);
  RegistrationState take_for(const std::function<void()>& action, const char* text,
                             TakenKeys::Key& key);
  KeyRefusal conflict(bool takes_key);
  void bring_back();
  void renew();
  void release();

  Changed change_dictation_key(settings::ShortcutBinding binding, const std::string& text);
  Changed change_cancel_key(settings::ShortcutBinding binding, const std::string& text);
  Changed store(settings::ShortcutBinding binding, const std::string& text);

  keys::Listener& listener_;
  settings::SettingsStore& settings_;
  const LastText last_text_;
  base::Watch<ShortcutStates> status_;
  TakenKeys keys_;
  PressHandoff handoff_;

  std::mutex change_mutex_;  // held while a key is changed; nobody waits for it
  std::mutex mutex_;         // held for each registration
  std::optional<Registration> registered_;

  MouseButton mouse_;
  KeyChoice choice_;
  CancelKey cancel_key_;
};

}  // namespace quillvox::shortcut
