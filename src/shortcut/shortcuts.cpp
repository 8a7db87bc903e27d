#include "shortcut/shortcuts.h"

#include "base/log.h"
#include "base/thread.h"
#include "shortcut/active_dictation.h"

namespace quillvox::shortcut {

using namespace std::chrono_literals;
using keys::Hotkey;
using keys::Key;
using settings::KeyboardImplementation;

namespace {

// Whether the applications can do without the key: it isn't a mere modifier or a mouse button.
bool may_be_taken(const Hotkey& chord) {
  return chord.key != Key::None && !keys::is_mouse_button(chord.key) &&
         (chord.modifiers & keys::Fn) == 0;
}

}  // namespace

Shortcuts::Shortcuts(keys::Listener& listener, const settings::SettingsStore& settings,
                     DictationControl& control, const base::Watch<bool>& cancellable)
    : listener_(listener),
      settings_(settings),
      control_(control),
      cancellable_(cancellable),
      hotkeys_(listener),
      handoff_(control, [this] { renew(); }) {
  cancel_thread_ = base::start_thread("cancel-key", [this](const std::stop_token& stop) {
    for (auto seen = std::optional(cancellable_.get()); seen;
         seen = cancellable_.wait_newer(seen->revision, stop)) {
      if (seen->value) serve_cancel_key(stop);
    }
  });
}

Shortcuts::~Shortcuts() {
  handoff_.stop();  // first, as it registers a lost key anew
}

// ---- The dictation key ----

std::expected<void, std::string> Shortcuts::reapply_transcribe_binding() {
  std::lock_guard lock(mutex_);
  return apply();
}

// The listener has dropped the key, because its events weren't read for too long.
void Shortcuts::renew() {
  std::lock_guard lock(mutex_);
  if (!registered_ || !registered_->key->is_lost()) return;
  if (auto applied = apply(); !applied) {
    base::log_diagnostic(base::LogLevel::Error, "The dictation key is lost: " + applied.error());
  }
}

std::expected<void, std::string> Shortcuts::apply() {
  const auto settings = settings_.get_settings();
  if (settings->keyboard_implementation == KeyboardImplementation::Nothing) {
    release();
    return {};
  }
  const auto binding = settings->bindings.find("transcribe");
  if (binding == settings->bindings.end()) return std::unexpected("Missing recording shortcut");

  auto chord = keys::parse_hotkey(binding->second.current_binding);
  // Then the applications don't get the key, so it can't be one that they need by itself.
  const bool takes_key = settings->keyboard_implementation == KeyboardImplementation::Framework;
  if (takes_key && !(chord && may_be_taken(*chord))) chord = Hotkey{keys::Ctrl, Key::Space};
  if (!chord) return std::unexpected(chord.error().text());
  if (registered_ && registered_->chord == *chord &&
      registered_->accelerator.has_value() == takes_key && !registered_->key->is_lost()) {
    return {};
  }
  release();

  const auto refuse = [&](RegistrationState state) -> std::expected<void, std::string> {
    status_.set({state});
    if (state == RegistrationState::Conflict) {
      return std::unexpected(suggest_conflict_replacement(takes_key));
    }
    return std::unexpected(takes_key ? "The Windows fallback shortcut could not be registered"
                                     : "Windows accelerator probe failed");
  };
  const auto cancel = cancel_chord();
  if (cancel && keys::same_chord(*cancel, *chord)) return refuse(RegistrationState::Conflict);
  auto accelerator = take(*chord);
  if (!accelerator) return refuse(accelerator.error());
  if (!takes_key) let_go(*accelerator);

  auto key = DictationKey::listen(listener_, *chord, handoff_);
  if (!key) {
    let_go(*accelerator);
    return std::unexpected(key.error().text());
  }
  registered_ = Registration{*chord, *accelerator, std::move(*key)};
  status_.set({RegistrationState::Available, keys::format_hotkey(*chord)});
  return {};
}

void Shortcuts::release() {
  if (!registered_) return;
  let_go(registered_->accelerator);
  registered_.reset();
  status_.set({});
}

// Fails when another program has the key. Modifiers and mouse buttons nobody needs to take.
std::expected<std::optional<keys::HotkeyId>, RegistrationState> Shortcuts::take(
    const Hotkey& chord) {
  if (!may_be_taken(chord)) return std::nullopt;
  auto id = hotkeys_.register_hotkey(chord);
  if (id) return *id;
  return std::unexpected(id.error().kind == keys::KeysError::Kind::HotkeyAlreadyRegistered
                             ? RegistrationState::Conflict
                             : RegistrationState::Unavailable);
}

void Shortcuts::let_go(std::optional<keys::HotkeyId>& hotkey) {
  if (hotkey) (void)hotkeys_.unregister_hotkey(*hotkey);
  hotkey.reset();
}

std::string Shortcuts::suggest_conflict_replacement(bool takes_key) {
  const auto cancel = cancel_chord();
  for (std::string text : {takes_key ? "F13" : "ctrl_right", takes_key ? "F14" : "F13"}) {
    const auto chord = keys::parse_hotkey(text).value();
    if (cancel && keys::same_chord(*cancel, chord)) continue;
    auto taken = take(chord);
    if (!taken) continue;
    let_go(*taken);
    return "shortcut_conflict replacement=" + text;
  }
  return "shortcut_conflict";
}

// ---- The cancel key ----

std::expected<Hotkey, keys::KeysError> Shortcuts::cancel_chord() const {
  const auto settings = settings_.get_settings();
  const auto binding = settings->bindings.find("cancel");
  return keys::parse_hotkey(binding == settings->bindings.end() ? ""
                                                                : binding->second.current_binding);
}

// Until there is nothing left to cancel. What was registered is released, whatever the settings
// have become meanwhile.
void Shortcuts::serve_cancel_key(const std::stop_token& stop) {
  if (settings_.get_settings()->keyboard_implementation == KeyboardImplementation::Nothing) return;
  const auto chord = cancel_chord();
  const auto id = chord ? hotkeys_.register_hotkey(*chord) : std::unexpected(chord.error());
  if (!id) {
    base::log_diagnostic(base::LogLevel::Error,
                         "Failed to reconcile cancel shortcut: " + id.error().text());
    return;
  }
  while (cancellable_.value() && !stop.stop_requested()) {
    // Events of the dictation key come here too, and end here.
    if (hotkeys_.receive(20ms) != keys::HotkeyEvent{*id, true}) continue;
    if (!control_.absorb_cancel_press()) cancel_active_dictation(control_);
  }
  (void)hotkeys_.unregister_hotkey(*id);
}

}  // namespace quillvox::shortcut
