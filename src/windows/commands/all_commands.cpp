/*
 * Builds the one table of commands: each subject adds its rows to the same object, which is then
 * returned. Their order has no effect, as rows are kept by name, but a name used by two subjects
 * ends the program here.
 */
#include "windows/commands/all_commands.h"

namespace quillvox::commands {

Commands all_commands() {
  Commands commands;
  add_dictation_commands(commands);
  add_result_commands(commands);
  add_history_commands(commands);
  add_file_commands(commands);
  add_dictionary_commands(commands);
  add_settings_commands(commands);
  add_shortcut_commands(commands);
  add_application_commands(commands);
  add_microphone_commands(commands);
  add_preparation_commands(commands);
  add_model_commands(commands);
  add_clipboard_commands(commands);
  add_sound_commands(commands);
  add_editing_commands(commands);
  add_repair_commands(commands);
  add_tray_commands(commands);
  add_practice_commands(commands);
  add_account_commands(commands);
  add_sharing_commands(commands);
  add_update_commands(commands);
  return commands;
}

}  // namespace quillvox::commands
