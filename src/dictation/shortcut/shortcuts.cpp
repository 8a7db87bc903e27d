#include "dictation/shortcut/shortcuts.h"

#include <algorithm>
#include <array>

#include "base/log.h"
#include "base/thread.h"
#include "dictation/shortcut/active_dictation.h"
#include "system/desktop/active_window.h"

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

// Nobody could use the desktop any more.
bool is_plain_click(const Hotkey& chord) {
  return chord.modifiers == 0 && (chord.key == Key::MouseLeft || chord.key == Key::MouseRight);
}

// As the settings number them, and keys::MouseButton.
constexpr std::string_view kMouseButtons[] = {"middle", "back", "forward"};

BindingResponse refusal(std::string error) {
  return {.error = std::move(error)};
}

constexpr char kCopyLast[] = "alt+shift+c", kInsertLast[] = "alt+shift+v";

constexpr char kOtherImplementation[] = "tamsel-keys is not the active keyboard implementation";

}  // namespace

Shortcuts::Shortcuts(keys::Listener& listener, settings::SettingsStore& settings,
                     DictationControl& control, const base::Watch<bool>& cancellable,
                     RecordingPage page, LastText last_text)
    : listener_(listener),
      settings_(settings),
      control_(control),
      cancellable_(cancellable),
      page_(std::move(page)),
      last_text_(std::move(last_text)),
      hotkeys_(listener),
      handoff_(control, [this] { renew(); }) {
  hotkeys_thread_ = base::start_thread("hotkeys", [this](std::stop_token) { serve_hotkeys(); });
  cancel_thread_ = base::start_thread("cancel-key", [this](const std::stop_token& stop) {
    for (auto seen = std::optional(cancellable_.get()); seen;
         seen = cancellable_.wait_newer(seen->revision, stop)) {
      if (seen->value) serve_cancel_key(stop);
    }
  });
}

Shortcuts::~Shortcuts() {
  // First, as both register the key anew.
  recording_thread_ = {};
  handoff_.stop();
  hotkeys_.close();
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
  return apply(binding->second.current_binding);
}

std::expected<void, std::string> Shortcuts::apply(const std::string& text) {
  auto chord = keys::parse_hotkey(text);
  // Then the applications don't get the key, so it can't be one that they need by itself.
  const bool takes_key =
      settings_.get_settings()->keyboard_implementation == KeyboardImplementation::Framework;
  if (takes_key && !(chord && may_be_taken(*chord))) chord = Hotkey{keys::Ctrl, Key::Space};
  if (!chord) return std::unexpected(chord.error().text());
  if (registered_ && registered_->chord == *chord &&
      registered_->accelerator.has_value() == takes_key && !registered_->key->is_lost()) {
    return {};
  }
  release();

  const auto refuse = [&](RegistrationState state) -> std::expected<void, std::string> {
    status_.set({.record = {state}});
    if (state == RegistrationState::Conflict) {
      return std::unexpected(suggest_conflict_replacement(takes_key));
    }
    return std::unexpected(takes_key ? "The Windows fallback shortcut could not be registered"
                                     : "Windows accelerator probe failed");
  };
  const auto cancel = stored_chord("cancel");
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
  use_mouse_button();
  ShortcutStates states{.record = {RegistrationState::Available, keys::format_hotkey(*chord)}};
  states.copy_last = take_for(last_text_.copy, kCopyLast, registered_->copy_last);
  states.repeat_last = take_for(last_text_.insert, kInsertLast, registered_->insert_last);
  status_.set(std::move(states));
  return {};
}

void Shortcuts::release() {
  if (!registered_) return;
  let_go(registered_->accelerator);
  let_go(registered_->copy_last);
  let_go(registered_->insert_last);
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
  if (!hotkey) return;
  (void)hotkeys_.unregister_hotkey(*hotkey);
  std::lock_guard lock(actions_mutex_);
  actions_.erase(*hotkey);
  hotkey.reset();
}

// A key that works beside the dictation key.
RegistrationState Shortcuts::take_for(const std::function<void()>& action, const char* text,
                                      std::optional<keys::HotkeyId>& hotkey) {
  const auto chord = keys::parse_hotkey(text).value();
  const auto cancel = stored_chord("cancel");
  if (keys::same_chord(registered_->chord, chord) || (cancel && keys::same_chord(*cancel, chord))) {
    return RegistrationState::Conflict;
  }
  const auto taken = take(chord);
  if (!taken) return taken.error();
  hotkey = *taken;
  std::lock_guard lock(actions_mutex_);
  actions_[**taken] = action;
  return RegistrationState::Available;
}

// The events of all hotkeys come here. The dictation key is among them where it is kept from the
// applications; it has a listener of its own.
void Shortcuts::serve_hotkeys() {
  while (!hotkeys_.is_closed()) {
    const auto event = hotkeys_.receive(1h);
    if (!event || !event->pressed) continue;
    std::function<void()> action;
    {
      std::lock_guard lock(actions_mutex_);
      if (const auto found = actions_.find(event->id); found != actions_.end()) {
        action = found->second;
      }
    }
    if (action) action();
  }
}

std::string Shortcuts::suggest_conflict_replacement(bool takes_key) {
  const auto cancel = stored_chord("cancel");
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

std::expected<Hotkey, keys::KeysError> Shortcuts::stored_chord(const std::string& id) const {
  const auto settings = settings_.get_settings();
  const auto binding = settings->bindings.find(id);
  return keys::parse_hotkey(binding == settings->bindings.end() ? ""
                                                                : binding->second.current_binding);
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
    return refusal("Binding with id '" + id + "' not found in defaults");
  }
  std::lock_guard lock(mutex_);
  if (id == "transcribe") return change_dictation_key(binding->second, text);
  if (id == "cancel") return change_cancel_key(binding->second, text);
  return refusal("Failed to register shortcut: Unsupported product shortcut");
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
  if (!chord || is_plain_click(*chord)) return refusal("shortcut_conflict");
  switch (settings_.get_settings()->keyboard_implementation) {
    case KeyboardImplementation::Nothing:
      return refusal("Failed to register shortcut: Windows shortcuts are disabled");
    case KeyboardImplementation::Framework:
      if (!may_be_taken(*chord)) {
        return std::unexpected("The shortcut must include a main key besides the modifiers");
      }
      break;
    case KeyboardImplementation::TamselKeys:
      // The applications get it, too: it would fill the field that waits for the text.
      if (keys::types_text(*chord)) {
        return refusal("Failed to register shortcut: " + suggest_conflict_replacement(false));
      }
      break;
  }
  if (auto applied = apply(text); !applied) {
    bring_back();
    return refusal("Failed to register shortcut: " + applied.error());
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
  const auto dictation = registered_ ? registered_->chord : stored_chord("transcribe");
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

// The key that the settings still name.
void Shortcuts::bring_back() {
  if (auto applied = apply(); !applied) {
    base::log_diagnostic(base::LogLevel::Error,
                         "Failed to restore the dictation key: " + applied.error());
  }
}

std::expected<void, std::string> Shortcuts::start_recording() {
  if (settings_.get_settings()->keyboard_implementation != KeyboardImplementation::TamselKeys) {
    return std::unexpected(kOtherImplementation);
  }
  return suspend(page_);
}

std::expected<void, std::string> Shortcuts::stop_recording() {
  if (settings_.get_settings()->keyboard_implementation != KeyboardImplementation::TamselKeys) {
    return std::unexpected(kOtherImplementation);
  }
  resume();
  return {};
}

std::expected<void, std::string> Shortcuts::suspend() {
  return suspend({.is_in_front = page_.is_in_front, .show = [](const RecordedKey&) {}});
}

std::expected<void, std::string> Shortcuts::suspend(RecordingPage page) {
  std::lock_guard thread_lock(recording_mutex_);
  {
    std::lock_guard lock(mutex_);
    if (recording_) return std::unexpected("Already recording");
    if (!page.is_in_front()) {
      return std::unexpected("Shortcut capture requires the active main window");
    }
    recording_ = true;
    release();
  }
  // It listens from now on, however late its thread starts.
  auto pressed = std::make_shared<keys::KeyListener>(listener_);
  recording_thread_ =
      base::start_thread("key-recording", [this, pressed, page](std::stop_token stop) {
        show_pressed_keys(*pressed, page, stop);
        std::lock_guard lock(mutex_);
        recording_ = false;
        bring_back();
      });
  return {};
}

void Shortcuts::resume() {
  std::lock_guard thread_lock(recording_mutex_);
  recording_thread_ = {};
}

// ---- The mouse button ----

void Shortcuts::use_mouse_button() {
  const auto number = settings_.get_settings()->dictation_mouse;
  const bool is_known = number && *number < std::size(kMouseButtons);
  registered_->key->gate()->mouse().set_button(is_known ? std::optional(keys::MouseButton(*number))
                                                        : std::nullopt);
}

Shortcuts::MouseButtonName Shortcuts::dictation_mouse() const {
  const auto number = settings_.get_settings()->dictation_mouse;
  if (!number) return std::nullopt;
  if (*number < std::size(kMouseButtons)) return std::string(kMouseButtons[*number]);
  return "x" + std::to_string(*number);
}

std::expected<Shortcuts::MouseButtonName, std::string> Shortcuts::set_dictation_mouse(
    const MouseButtonName& name) {
  const std::unique_lock change(change_mutex_, std::try_to_lock);
  if (!change) return std::unexpected("mouse_busy");
  std::lock_guard lock(mutex_);
  if (!registered_ || registered_->key->is_lost()) return std::unexpected("mouse_unavailable");
  std::optional<std::uint16_t> number;
  if (name) {
    const auto* known = std::ranges::find(kMouseButtons, *name);
    if (known == std::end(kMouseButtons)) return std::unexpected("mouse_not_captured");
    number = static_cast<std::uint16_t>(known - kMouseButtons);
  }
  if (!settings_.update([&](settings::AppSettings& now) { now.dictation_mouse = number; })) {
    return std::unexpected("mouse_storage");
  }
  use_mouse_button();
  return name;
}

std::expected<std::string, std::string> Shortcuts::capture_dictation_mouse(std::uint32_t session) {
  const auto unavailable = std::unexpected("mouse_unavailable");
  auto x = desktop::X11Connection::open();
  if (!x) return unavailable;
  std::shared_ptr<keys::PhysicalGate> gate;
  base::OperationBudget budget;
  {
    std::lock_guard lock(mutex_);
    const bool is_new = mouse_captures_.emplace(session, budget).second;
    if (!is_new || !registered_ || !page_.is_in_front()) return unavailable;
    gate = registered_->key->gate();
  }
  const auto button = gate->mouse().capture(desktop::active_window(*x).active, budget);
  if (!button) return unavailable;
  return std::string(kMouseButtons[static_cast<std::size_t>(*button)]);
}

void Shortcuts::cancel_dictation_mouse_capture(std::uint32_t session) {
  std::lock_guard lock(mutex_);
  mouse_captures_[session].stop();
}

void Shortcuts::cancel_dictation_mouse_captures() {
  std::lock_guard lock(mutex_);
  for (const auto& [session, budget] : mouse_captures_) budget.stop();
}

// ---- The cancel key ----

// Until there is nothing left to cancel. What was registered is released, whatever the settings
// have become meanwhile.
void Shortcuts::serve_cancel_key(const std::stop_token& stop) {
  if (settings_.get_settings()->keyboard_implementation == KeyboardImplementation::Nothing) return;
  const auto chord = stored_chord("cancel");
  const auto id = chord ? hotkeys_.register_hotkey(*chord) : std::unexpected(chord.error());
  if (!id) {
    base::log_diagnostic(base::LogLevel::Error,
                         "Failed to reconcile cancel shortcut: " + id.error().text());
    return;
  }
  {
    std::lock_guard lock(actions_mutex_);
    actions_[*id] = [this] {
      if (cancellable_.value() && !control_.absorb_cancel_press()) {
        cancel_active_dictation(control_);
      }
    };
  }
  for (auto seen = std::optional(cancellable_.get()); seen && seen->value;) {
    seen = cancellable_.wait_newer(seen->revision, stop);
  }
  std::optional<keys::HotkeyId> taken = *id;
  let_go(taken);
}

}  // namespace quillvox::shortcut
