/*
 * Turns the key bindings in the settings into registered keys, and keeps the two in step. A new
 * dictation key goes through apply(), which lets the old one go, tests or takes the chord and
 * starts a DictationKey; the settings are written after that has worked, and bring_back() returns
 * to what they still name if it hasn't. mutex_ guards the registration and recording_, and
 * apply(), release() and bring_back() expect it to be held. The cancel key has a thread of its
 * own, which follows cancellable_ and holds its key while there is something to cancel.
 */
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
  // Ctrl+space passes; ctrl alone doesn't, nor does a chord with Fn, whatever its main key.
  return chord.key != Key::None && !keys::is_mouse_button(chord.key) &&
         (chord.modifiers & keys::Fn) == 0;
}

// Nobody could use the desktop any more.
bool is_plain_click(const Hotkey& chord) {
  // With a modifier the same buttons are accepted, so ctrl with a left click isn't a plain click.
  return chord.modifiers == 0 && (chord.key == Key::MouseLeft || chord.key == Key::MouseRight);
}

// Leaves success false. It travels as an ordinary value of Changed, so callers must look at
// success as well as at the expected's own error.
BindingResponse refusal(std::string error) {
  return {.error = std::move(error)};
}

constexpr char kOtherImplementation[] = "tamsel-keys is not the active keyboard implementation";

}  // namespace

// No dictation key is registered here; that waits for reapply_transcribe_binding(). The cancel
// thread starts in the body, when the members it uses exist.
Shortcuts::Shortcuts(keys::Listener& listener, settings::SettingsStore& settings,
                     DictationControl& control, const base::Watch<bool>& cancellable,
                     RecordingPage page)
    : listener_(listener),
      settings_(settings),
      control_(control),
      cancellable_(cancellable),
      page_(std::move(page)),
      hotkeys_(listener),
      handoff_(control, [this] { renew(); }) {
  cancel_thread_ = base::start_thread("cancel-key", [this](const std::stop_token& stop) {
    // Begins with the present value, so a dictation that is already under way gets its cancel key
    // too. The loop ends when wait_newer() answers nothing.
    for (auto seen = std::optional(cancellable_.get()); seen;
         seen = cancellable_.wait_newer(seen->revision, stop)) {
      if (seen->value) serve_cancel_key(stop);
    }
  });
}

// Assigning an empty thread asks the old one to stop and joins it, so mutex_ mustn't be held here:
// that thread takes it for its closing bring_back(). The cancel thread is joined by its own
// destructor, before the other members go.
Shortcuts::~Shortcuts() {
  // First, as both register the key anew.
  recording_thread_ = {};
  handoff_.stop();
}

// ---- The dictation key ----

std::expected<void, std::string> Shortcuts::reapply_transcribe_binding() {
  std::lock_guard lock(mutex_);
  return apply();
}

// The listener has dropped the key, because its events weren't read for too long.
void Shortcuts::renew() {
  std::lock_guard lock(mutex_);
  // While this waited for the mutex, the key may have been released or replaced; then there is
  // nothing to renew.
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

// Keeps a registration that already fits. Otherwise the old one is gone before the new one is
// tried, so after a later failure there is no dictation key until the caller brings one back.
std::expected<void, std::string> Shortcuts::apply(const std::string& text) {
  auto chord = keys::parse_hotkey(text);
  // Then the applications don't get the key, so it can't be one that they need by itself.
  const bool takes_key =
      settings_.get_settings()->keyboard_implementation == KeyboardImplementation::Framework;
  // Under Framework an unreadable or unfit text doesn't fail but becomes ctrl+space. That is why
  // change_dictation_key() checks the text before it comes here.
  if (takes_key && !(chord && may_be_taken(*chord))) chord = Hotkey{keys::Ctrl, Key::Space};
  if (!chord) return std::unexpected(chord.error().text());
  // The same chord isn't enough. With takes_key there is an accelerator and without it there is
  // none, so a changed implementation shows here and leads to a new registration, as does a lost
  // key.
  if (registered_ && registered_->chord == *chord &&
      registered_->accelerator.has_value() == takes_key && !registered_->key->is_lost()) {
    return {};
  }
  release();

  // Runs after release(), which clears the status, so the reason set here stays visible.
  const auto refuse = [&](RegistrationState state) -> std::expected<void, std::string> {
    status_.set({state});
    if (state == RegistrationState::Conflict) {
      return std::unexpected(suggest_conflict_replacement(takes_key));
    }
    return std::unexpected(takes_key ? "The Windows fallback shortcut could not be registered"
                                     : "Windows accelerator probe failed");
  };
  // One chord can't both start and cancel a dictation. A cancel binding that can't be read doesn't
  // stand in the way.
  const auto cancel = stored_chord("cancel");
  if (cancel && keys::same_chord(*cancel, *chord)) return refuse(RegistrationState::Conflict);
  auto accelerator = take(*chord);
  if (!accelerator) return refuse(accelerator.error());
  // Here the chord was taken just to learn whether it is free. Letting it go leaves it to the
  // applications, while the listener still hears it.
  if (!takes_key) let_go(*accelerator);

  auto key = DictationKey::listen(listener_, *chord, handoff_);
  if (!key) {
    // Nothing is in registered_ yet, so release() couldn't find this accelerator later.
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
  // An empty optional inside a success: there was nothing to take, which callers must not mistake
  // for a refusal.
  if (!may_be_taken(chord)) return std::nullopt;
  auto id = hotkeys_.register_hotkey(chord);
  if (id) return *id;
  return std::unexpected(id.error().kind == keys::KeysError::Kind::HotkeyAlreadyRegistered
                             ? RegistrationState::Conflict
                             : RegistrationState::Unavailable);
}

// Empties the caller's optional as well, so letting go twice does no harm and apply() stores an
// empty accelerator when the chord was just tested.
void Shortcuts::let_go(std::optional<keys::HotkeyId>& hotkey) {
  if (hotkey) (void)hotkeys_.unregister_hotkey(*hotkey);
  hotkey.reset();
}

// Finds a free key by really taking it and letting it go again: F13, then F14 with takes_key,
// otherwise ctrl_right, then F13. The cancel key is passed over. Without a free one the answer
// names no replacement.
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
  // Held until the new key is stored, so that neither renew() nor a recording that ends can
  // register the old key between the trial and the writing.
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
  // The default passes the same checks as a key that the user picks, so it can be refused as well.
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
      // apply() would put ctrl+space in its place, and the settings would then name a key that
      // isn't in use.
      if (!may_be_taken(*chord)) {
        return std::unexpected("The shortcut must include a main key besides the modifiers");
      }
      break;
    case KeyboardImplementation::TamselKeys:
      break;
  }
  if (auto applied = apply(text); !applied) {
    bring_back();
    return refusal("Failed to register shortcut: " + applied.error());
  }
  auto stored = store(std::move(binding), text);
  // The new key already works, but the settings still name the old one; going back makes them
  // agree again.
  if (!stored) bring_back();
  return stored;
}

// The next dictation takes it from the applications.
Shortcuts::Changed Shortcuts::change_cancel_key(settings::ShortcutBinding binding,
                                                const std::string& text) {
  const auto chord = keys::parse_hotkey(text);
  if (!chord) return std::unexpected("Invalid shortcut for TamselKeys: " + chord.error().text());
  // The registered chord comes first because it can differ from the stored text, as when
  // ctrl+space stands in for an unfit one.
  const auto dictation = registered_ ? registered_->chord : stored_chord("transcribe");
  if (is_plain_click(*chord) || (dictation && keys::same_chord(*dictation, *chord))) {
    return std::unexpected("shortcut_conflict");
  }
  return store(std::move(binding), text);
}

Shortcuts::Changed Shortcuts::store(settings::ShortcutBinding binding, const std::string& text) {
  binding.current_binding = text;
  // Writes this one field into what update() hands over, so the older snapshot that the binding
  // came from doesn't overwrite other settings.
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
  std::lock_guard thread_lock(recording_mutex_);
  {
    std::lock_guard lock(mutex_);
    if (recording_) return std::unexpected("Already recording");
    if (!page_.is_in_front()) {
      return std::unexpected("Shortcut capture requires the active main window");
    }
    // Comes after both checks, so a refused start leaves the dictation key registered.
    recording_ = true;
    release();
  }
  // It listens from now on, however late its thread starts.
  auto pressed = std::make_shared<keys::KeyListener>(listener_);
  recording_thread_ = base::start_thread("key-recording", [this, pressed](std::stop_token stop) {
    show_pressed_keys(*pressed, page_, stop);
    // One lock covers both steps: nobody sees recording_ false before the key has been tried
    // again. It happens on this thread so that a recording which ends by itself also restores the
    // key.
    std::lock_guard lock(mutex_);
    recording_ = false;
    bring_back();
  });
  return {};
}

std::expected<void, std::string> Shortcuts::stop_recording() {
  if (settings_.get_settings()->keyboard_implementation != KeyboardImplementation::TamselKeys) {
    return std::unexpected(kOtherImplementation);
  }
  std::lock_guard thread_lock(recording_mutex_);
  // Waits for the thread, which needs mutex_ to finish; holding that here would block both for
  // good.
  recording_thread_ = {};
  return {};
}

// ---- The cancel key ----

// Until there is nothing left to cancel. What was registered is released, whatever the settings
// have become meanwhile.
void Shortcuts::serve_cancel_key(const std::stop_token& stop) {
  if (settings_.get_settings()->keyboard_implementation == KeyboardImplementation::Nothing) return;
  // Read once for each stretch of cancelling, which is why a changed cancel key holds from the
  // next dictation.
  const auto chord = stored_chord("cancel");
  const auto id = chord ? hotkeys_.register_hotkey(*chord) : std::unexpected(chord.error());
  if (!id) {
    base::log_diagnostic(base::LogLevel::Error,
                         "Failed to reconcile cancel shortcut: " + id.error().text());
    // This dictation goes on without a cancel key; the next newer value of cancellable_ that is
    // true tries again.
    return;
  }
  while (cancellable_.value() && !stop.stop_requested()) {
    // Events of the dictation key come here too, and end here.
    if (hotkeys_.receive(20ms) != keys::HotkeyEvent{*id, true}) continue;
    // A press that the control absorbs goes no further; otherwise it cancels the dictation.
    if (!control_.absorb_cancel_press()) cancel_active_dictation(control_);
  }
  (void)hotkeys_.unregister_hotkey(*id);
}

}  // namespace quillvox::shortcut
