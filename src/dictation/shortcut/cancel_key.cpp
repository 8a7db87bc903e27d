#include "dictation/shortcut/cancel_key.h"

#include "base/log.h"
#include "base/thread.h"
#include "dictation/shortcut/active_dictation.h"

namespace quillvox::shortcut {

std::expected<keys::Hotkey, keys::KeysError> stored_chord(const settings::SettingsStore& settings,
                                                          const std::string& id) {
  const auto now = settings.get_settings();
  const auto binding = now->bindings.find(id);
  return keys::parse_hotkey(binding == now->bindings.end() ? "" : binding->second.current_binding);
}

CancelKey::CancelKey(TakenKeys& keys, const settings::SettingsStore& settings,
                     job::DictationControl& control, const base::Watch<bool>& cancellable)
    : keys_(keys), settings_(settings), control_(control), cancellable_(cancellable) {
  thread_ = base::start_thread("cancel-key", [this](const std::stop_token& stop) {
    for (auto seen = std::optional(cancellable_.get()); seen;
         seen = cancellable_.wait_newer(seen->revision, stop)) {
      if (seen->value) serve(stop);
    }
  });
}

// Until there is nothing left to cancel. What was taken is let go of, whatever the settings have
// become meanwhile.
void CancelKey::serve(const std::stop_token& stop) {
  if (settings_.get_settings()->keyboard_implementation ==
      settings::KeyboardImplementation::Nothing) {
    return;
  }
  const auto chord = stored_chord(settings_, "cancel");
  const auto taken =
      chord ? keys_.take(*chord,
                         [this] {
                           if (cancellable_.value() && !control_.absorb_cancel_press()) {
                             cancel_active_dictation(control_);
                           }
                         })
            : std::unexpected(RegistrationState::Unavailable);
  if (!taken) {
    base::log_diagnostic(base::LogLevel::Error, "The cancel key can't be used: " +
                                                    std::string(records::name_of(taken.error())));
    return;
  }
  for (auto seen = std::optional(cancellable_.get()); seen && seen->value;) {
    seen = cancellable_.wait_newer(seen->revision, stop);
  }
}

}  // namespace quillvox::shortcut
