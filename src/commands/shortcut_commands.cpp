// Choosing the keys that the user dictates with.
#include "commands/all_commands.h"
#include "commands/services.h"
#include "shortcut/shortcuts.h"

namespace quillvox::commands {
namespace {

using shortcut::Shortcuts;

constexpr Refusals kPlain;

Shortcuts::Changed change_binding(Shortcuts& shortcuts, std::string id, std::string binding) {
  return shortcuts.change_binding(id, binding);
}

Shortcuts::Changed reset_binding(Shortcuts& shortcuts, std::string id) {
  return shortcuts.reset_binding(id);
}

// Only the dictation key is let go meanwhile, whichever binding the new key is for.
std::expected<void, std::string> start_tamsel_keys_recording(Shortcuts& shortcuts,
                                                             std::string /*binding_id*/) {
  return shortcuts.start_recording();
}

std::expected<void, std::string> stop_tamsel_keys_recording(Shortcuts& shortcuts) {
  return shortcuts.stop_recording();
}

}  // namespace

void add_shortcut_commands(Commands& c) {
  c.add(kPlain, "change_binding", From::Main, On::Pool, &change_binding, "id", "binding");
  c.add(kPlain, "reset_binding", From::Main, On::Pool, &reset_binding, "id");
  c.add(kPlain, "start_tamsel_keys_recording", From::Main, On::Pool, &start_tamsel_keys_recording,
        "bindingId");
  c.add(kPlain, "stop_tamsel_keys_recording", From::Main, On::Pool, &stop_tamsel_keys_recording);
}

}  // namespace quillvox::commands
