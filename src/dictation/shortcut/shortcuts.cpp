#include "dictation/shortcut/shortcuts.h"

#include <algorithm>
#include <array>

#include "base/log.h"

namespace quillvox::shortcut {

using keys::Hotkey;
using keys::Key;
using settings::KeyboardImplementation;

namespace {

// Whether the applications can do without the key: it isn't a mere modifier or a mouse button.
bool may_be_taken(const Hotkey& chord) {
  return chord.key != Key::None && !keys::is_mouse_button(chord.key) &&
         (chord.modifiers & keys::Fn) == 0;
}

// Nobody could use the desktop any more.
bool is_plain_click(const Hotkey& chord) {
  return chord.modifiers == 0 && (chord.key == Key::MouseLeft || chord.key == Key::MouseRight);
}

BindingResponse refusal(KeyRefusal why, const std::string& before = {}) {
  return {.error = before + why.text, .reason = why.reason, .replacement = why.replacement};
}
constexpr char kNotRegistered[] = "Failed to register shortcut: ";

constexpr char kCopyLast[] = "alt+shift+c", kInsertLast[] = "alt+shift+v";

}  // namespace

Shortcuts::Shortcuts(keys::Listener& listener, settings::SettingsStore& settings,
                     DictationControl& control, const base::Watch<bool>& cancellable,
                     RecordingPage page, LastText last_text)
    : listener_(listener),
      settings_(settings),
      last_text_(std::move(last_text)),
      keys_(listener),
      handoff_(control, [this] { renew(); }),
      mouse_(settings, change_mutex_, page.is_in_front),
      choice_(listener, settings, std::move(page),
              {.let_go =
                   [this] {
                     std::lock_guard lock(mutex_);
                     release();
                   },
               .take_back =
                   [this] {
                     std::lock_guard lock(mutex_);
                     bring_back();
                   }}),
      cancel_key_(keys_, settings, control, cancellable) {}

Shortcuts::~Shortcuts() {
  // First, as both register the key anew.
  choice_.resume();
  handoff_.stop();
}

// ---- The dictation key ----

std::expected<void, std::string> Shortcuts::reapply_transcribe_binding() {
  std::lock_guard lock(mutex_);
  if (auto applied = apply(); !applied) return std::unexpected(applied.error().text);
  return {};
}

// The listener has dropped the key, because its events weren't read for too long.
void Shortcuts::renew() {
  std::lock_guard lock(mutex_);
  if (!registered_ || !registered_->key->is_lost()) return;
  if (auto applied = apply(); !applied) {
    base::log_diagnostic(base::LogLevel::Error,
                         "The dictation key is lost: " + applied.error().text);
  }
}

std::expected<void, KeyRefusal> Shortcuts::apply() {
  const auto settings = settings_.get_settings();
  if (settings->keyboard_implementation == KeyboardImplementation::Nothing) {
    release();
    return {};
  }
  const auto binding = settings->bindings.find("transcribe");
  if (binding == settings->bindings.end())
    return std::unexpected(KeyRefusal{"Missing recording shortcut"});
  return apply(binding->second.current_binding);
}

std::expected<void, KeyRefusal> Shortcuts::apply(const std::string& text) {
  auto chord = keys::parse_hotkey(text);
  // Then the applications don't get the key, so it can't be one that they need by itself.
  const bool takes_key =
      settings_.get_settings()->keyboard_implementation == KeyboardImplementation::Framework;
  if (takes_key && !(chord && may_be_taken(*chord))) chord = Hotkey{keys::Ctrl, Key::Space};
  if (!chord) return std::unexpected(KeyRefusal{chord.error().text()});
  if (registered_ && registered_->chord == *chord && registered_->is_taken == takes_key &&
      !registered_->key->is_lost()) {
    return {};
  }
  release();
  auto registration = register_key(*chord, takes_key);
  if (!registration) return std::unexpected(registration.error());
  registered_ = std::move(*registration);
  mouse_.stand_in_for(registered_->key->gate());
  ShortcutStates states{.record = {RegistrationState::Available, keys::format_hotkey(*chord)}};
  states.copy_last = take_for(last_text_.copy, kCopyLast, registered_->copy_last);
  states.repeat_last = take_for(last_text_.insert, kInsertLast, registered_->insert_last);
  status_.set(std::move(states));
  return {};
}

std::expected<Shortcuts::Registration, KeyRefusal> Shortcuts::register_key(const Hotkey& chord,
                                                                           bool takes_key) {
  const auto cancel = stored_chord(settings_, "cancel");
  std::expected<TakenKeys::Key, RegistrationState> taken;
  if (cancel && keys::same_chord(*cancel, chord)) {
    taken = std::unexpected(RegistrationState::Conflict);
  } else if (may_be_taken(
                 chord)) {  // also where it is let go of again: another program may have it
    taken = keys_.take(chord);
  }
  if (!taken) {
    status_.set({.record = {taken.error()}});
    return std::unexpected(
        taken.error() == RegistrationState::Conflict
            ? conflict(takes_key)
            : KeyRefusal{"The desktop doesn't let the dictation key be registered"});
  }
  if (!takes_key) taken = {};
  auto key = DictationKey::listen(listener_, chord, handoff_);
  if (!key) {
    const bool in_use = key.error().kind == keys::KeysError::Kind::HotkeyAlreadyRegistered;
    return std::unexpected(
        KeyRefusal{key.error().text(), in_use ? RefusalReason::Conflict : RefusalReason::Other});
  }
  return Registration{chord, takes_key, std::move(*taken), std::move(*key)};
}

void Shortcuts::release() {
  if (!registered_) return;
  mouse_.stand_in_for(nullptr);
  registered_.reset();
  status_.set({});
}

// A key that works beside the dictation key.
RegistrationState Shortcuts::take_for(const std::function<void()>& action, const char* text,
                                      TakenKeys::Key& key) {
  const auto chord = keys::parse_hotkey(text).value();
  const auto cancel = stored_chord(settings_, "cancel");
  if (keys::same_chord(registered_->chord, chord) || (cancel && keys::same_chord(*cancel, chord))) {
    return RegistrationState::Conflict;
  }
  auto taken = keys_.take(chord, action);
  if (!taken) return taken.error();
  key = std::move(*taken);
  return RegistrationState::Available;
}

KeyRefusal Shortcuts::conflict(bool takes_key) {
  const auto cancel = stored_chord(settings_, "cancel");
  for (std::string text : {takes_key ? "F13" : "ctrl_right", takes_key ? "F14" : "F13"}) {
    const auto chord = keys::parse_hotkey(text).value();
    if (cancel && keys::same_chord(*cancel, chord)) continue;
    if (!may_be_taken(chord) || keys_.take(chord))
      return {"shortcut_conflict replacement=" + text, RefusalReason::Conflict, text};
  }
  return {"shortcut_conflict", RefusalReason::Conflict};
}

// The key that the settings still name.
void Shortcuts::bring_back() {
  if (auto applied = apply(); !applied) {
    base::log_diagnostic(base::LogLevel::Error,
                         "Failed to restore the dictation key: " + applied.error().text);
  }
}

// ---- Another key ----

Shortcuts::Changed Shortcuts::change_binding(const std::string& id, const std::string& text) {
  const std::unique_lock change(change_mutex_, std::try_to_lock);
  if (!change) return std::unexpected("Another recording key change is in progress");
  if (text.find_first_not_of(" \t\r\n") == text.npos) {
    return std::unexpected("Binding cannot be empty");
  }
  const auto settings = settings_.get_settings();
  const auto binding = settings->bindings.find(id);
  if (binding == settings->bindings.end()) {
    return refusal({"Binding with id '" + id + "' not found in defaults"});
  }
  std::lock_guard lock(mutex_);
  if (id == "transcribe") return change_dictation_key(binding->second, text);
  if (id == "cancel") return change_cancel_key(binding->second, text);
  return refusal({"Unsupported product shortcut"}, kNotRegistered);
}

Shortcuts::Changed Shortcuts::reset_binding(const std::string& id) {
  const auto settings = settings_.get_settings();
  const auto binding = settings->bindings.find(id);
  if (binding == settings->bindings.end()) {
    return std::unexpected("Binding with id '" + id + "' not found");
  }
  return change_binding(id, binding->second.default_binding);
}

Shortcuts::Changed Shortcuts::change_dictation_key(settings::ShortcutBinding binding,
                                                   const std::string& text) {
  const auto chord = keys::parse_hotkey(text);
  if (!chord || is_plain_click(*chord))
    return refusal({"shortcut_conflict", RefusalReason::Conflict});
  switch (settings_.get_settings()->keyboard_implementation) {
    case KeyboardImplementation::Nothing:
      return refusal({"The settings want none"}, kNotRegistered);
    case KeyboardImplementation::Framework:
      if (!may_be_taken(*chord)) {
        return std::unexpected("The shortcut must include a main key besides the modifiers");
      }
      break;
    case KeyboardImplementation::TamselKeys:
      // The applications get it, too: it would fill the field that waits for the text.
      if (keys::types_text(*chord)) {
        return refusal(conflict(false), kNotRegistered);
      }
      break;
  }
  if (auto applied = apply(text); !applied) {
    bring_back();
    return refusal(applied.error(), kNotRegistered);
  }
  auto stored = store(std::move(binding), text);
  if (!stored) bring_back();
  return stored;
}

// The next dictation takes it from the applications.
Shortcuts::Changed Shortcuts::change_cancel_key(settings::ShortcutBinding binding,
                                                const std::string& text) {
  const auto chord = keys::parse_hotkey(text);
  if (!chord) return std::unexpected("Invalid shortcut for TamselKeys: " + chord.error().text());
  const auto dictation = registered_ ? registered_->chord : stored_chord(settings_, "transcribe");
  const bool is_taken = std::ranges::any_of(
      std::array{dictation, keys::parse_hotkey(kCopyLast), keys::parse_hotkey(kInsertLast)},
      [&](const auto& other) { return other && keys::same_chord(*other, *chord); });
  if (is_plain_click(*chord) || is_taken) return std::unexpected("shortcut_conflict");
  return store(std::move(binding), text);
}

Shortcuts::Changed Shortcuts::store(settings::ShortcutBinding binding, const std::string& text) {
  binding.current_binding = text;
  const auto stored = settings_.update(
      [&](settings::AppSettings& now) { now.bindings[binding.id].current_binding = text; });
  if (!stored) return std::unexpected("settings_storage");
  return BindingResponse{.success = true, .binding = std::move(binding)};
}

}  // namespace quillvox::shortcut
