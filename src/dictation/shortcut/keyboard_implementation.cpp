// Changes the setting "keyboard implementation" while the program runs: whether the keys are taken
// from the applications, heard beside them, or not at all.
#include "base/log.h"
#include "dictation/shortcut/shortcuts.h"

namespace quillvox::shortcut {

using settings::KeyboardImplementation;

std::expected<ImplementationChange, std::string> Shortcuts::change_implementation(
    const std::string& name) {
  const auto known = records::from_name<KeyboardImplementation>(name);
  if (!known) {
    base::log_diagnostic(base::LogLevel::Warn,
                         "Invalid keyboard implementation '" + name + "', defaulting to framework");
  }
  const auto wanted = known.value_or(KeyboardImplementation::Framework);
  const auto before = settings_.get_settings()->keyboard_implementation;
  if (wanted == before) return ImplementationChange{};

  const auto store = [&](KeyboardImplementation which) {
    return settings_.update(
        [&](settings::AppSettings& now) { now.keyboard_implementation = which; });
  };
  if (!store(wanted)) return std::unexpected("settings_storage");
  const auto applied = reapply_transcribe_binding();
  if (applied) return ImplementationChange{};
  (void)store(before);
  (void)reapply_transcribe_binding();
  return std::unexpected("Failed to initialize " + name + ": " + applied.error() +
                         ". The keys are heard as before");
}

}  // namespace quillvox::shortcut
