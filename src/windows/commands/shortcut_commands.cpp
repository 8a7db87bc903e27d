// Choosing the keys that the user dictates with.
#include "dictation/shortcut/desktop_keys.h"
#include "dictation/shortcut/shortcuts.h"
#include "windows/commands/all_commands.h"

namespace quillvox::commands {
namespace {

using shortcut::Shortcuts;

// Passes the commands for the dictation keys on to their owners. Bindings go to `Shortcuts`
// itself, letting keys go while the user picks new ones to its `choice()`, the mouse button to its
// `mouse()`, and what needs the desktop's consent to `DesktopKeys`. Results and error texts are
// passed through as they come, except for the portal's answers, which `agreed` turns into words
// for the page.
constexpr Refusals kPlain;
constexpr Refusals kMouse{.service = "\"mouse_unavailable\""};

Shortcuts::Changed change_binding(Shortcuts& shortcuts, std::string id, std::string binding) {
  return shortcuts.change_binding(id, binding);
}

Shortcuts::Changed reset_binding(Shortcuts& shortcuts, std::string id) {
  return shortcuts.reset_binding(id);
}

// Takes no id: it applies the transcribe binding again and reports how that went.
std::expected<void, std::string> initialize_shortcuts(Shortcuts& shortcuts) {
  return shortcuts.reapply_transcribe_binding();
}

// Only the dictation key is let go meanwhile, whichever binding the new key is for.
std::expected<void, std::string> start_tamsel_keys_recording(Shortcuts& shortcuts,
                                                             std::string /*binding_id*/) {
  // The binding id is accepted but not used. It stays a parameter because the command is
  // registered with the key "bindingId", and keys and parameters have to match.
  return shortcuts.choice().start();
}

std::expected<void, std::string> stop_tamsel_keys_recording(Shortcuts& shortcuts) {
  return shortcuts.choice().stop();
}

// This pair and the start and stop above work on the same `choice()`, so a change to one has to
// reckon with the other.
std::expected<void, std::string> suspend_all_bindings(Shortcuts& shortcuts) {
  return shortcuts.choice().suspend();
}

// Returns nothing, unlike its counterpart, so the page learns of no failure here.
void resume_all_bindings(Shortcuts& shortcuts) {
  shortcuts.choice().resume();
}

shortcut::MouseButton::Name get_dictation_mouse(Shortcuts& shortcuts) {
  return shortcuts.mouse().name();
}

std::expected<shortcut::MouseButton::Name, std::string> set_dictation_mouse(
    Shortcuts& shortcuts, shortcut::MouseButton::Name button) {
  return shortcuts.mouse().choose(button);
}

// The session number comes from the page. Cancelling passes a number as well, so that `mouse()`
// can tell which capture is meant.
std::expected<std::string, std::string> capture_dictation_mouse(Shortcuts& shortcuts,
                                                                std::uint32_t session) {
  return shortcuts.mouse().capture(session);
}

void cancel_dictation_mouse_capture(Shortcuts& shortcuts, std::uint32_t session) {
  shortcuts.mouse().cancel_capture(session);
}

// Only `Agreed` is a success. `Refused` becomes "refused", and whatever else the portal may answer
// becomes "unable", so a new kind of answer lands there, too.
std::expected<void, std::string> agreed(portal::Answer answer) {
  if (answer == portal::Answer::Agreed) return {};
  return std::unexpected(answer == portal::Answer::Refused ? "refused" : "unable");
}

// Each opens a question of the desktop's. The answer comes when the user has given theirs.
std::expected<void, std::string> ask_for_desktop_keys(shortcut::DesktopKeys& keys) {
  return agreed(keys.ask_for_keys());
}

std::expected<void, std::string> ask_to_type(shortcut::DesktopKeys& keys) {
  return agreed(keys.ask_to_type());
}

void stop_typing(shortcut::DesktopKeys& keys) {
  keys.stop_typing();
}

}  // namespace

// `initialize_shortcuts` is the one command here that is open to `From::Pages`; the others are for
// `From::Main`.
void add_shortcut_commands(Commands& c) {
  c.add(kPlain, "initialize_shortcuts", From::Pages, On::Pool, &initialize_shortcuts);
  c.add(kPlain, "change_binding", From::Main, On::Pool, &change_binding, "id", "binding");
  c.add(kPlain, "reset_binding", From::Main, On::Pool, &reset_binding, "id");
  c.add(kPlain, "start_tamsel_keys_recording", From::Main, On::Pool, &start_tamsel_keys_recording,
        "bindingId");
  c.add(kPlain, "stop_tamsel_keys_recording", From::Main, On::Pool, &stop_tamsel_keys_recording);
  c.add(kPlain, "suspend_all_bindings", From::Main, On::Pool, &suspend_all_bindings);
  c.add(kPlain, "resume_all_bindings", From::Main, On::Pool, &resume_all_bindings);

  // The mouse commands have their own answer for a service that isn't there, "mouse_unavailable",
  // which `kPlain` doesn't set.
  c.add(kMouse, "get_dictation_mouse", From::Main, On::Pool, &get_dictation_mouse);
  c.add(kMouse, "set_dictation_mouse", From::Main, On::Pool, &set_dictation_mouse, "button");
  c.add(kMouse, "capture_dictation_mouse", From::Main, On::Pool, &capture_dictation_mouse,
        "session");
  c.add(kMouse, "cancel_dictation_mouse_capture", From::Main, On::Pool,
        &cancel_dictation_mouse_capture, "session");

  // The call for either question lasts until the user has answered the desktop, so its length has
  // no bound here.
  c.add(kPlain, "ask_for_desktop_keys", From::Main, On::Pool, &ask_for_desktop_keys);
  c.add(kPlain, "ask_to_type", From::Main, On::Pool, &ask_to_type);
  c.add(kPlain, "stop_typing", From::Main, On::Pool, &stop_typing);
}

}  // namespace quillvox::commands
