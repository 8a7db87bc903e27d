// Every command that a page may call.
#pragma once

#include "windows/commands/command.h"

namespace quillvox::commands {

Commands all_commands();

// One function for each subject, beside the commands' bodies.
void add_dictation_commands(Commands& commands);
void add_result_commands(Commands& commands);
void add_history_commands(Commands& commands);
void add_file_commands(Commands& commands);
void add_dictionary_commands(Commands& commands);
void add_settings_commands(Commands& commands);
void add_shortcut_commands(Commands& commands);
void add_application_commands(Commands& commands);
void add_microphone_commands(Commands& commands);
void add_preparation_commands(Commands& commands);
void add_model_commands(Commands& commands);
void add_clipboard_commands(Commands& commands);
void add_sound_commands(Commands& commands);
void add_editing_commands(Commands& commands);
void add_repair_commands(Commands& commands);
void add_tray_commands(Commands& commands);
void add_practice_commands(Commands& commands);
void add_account_commands(Commands& commands);
void add_sharing_commands(Commands& commands);
void add_update_commands(Commands& commands);

// Of the commands that deal with dictations as jobs, and of their neighbours.
inline constexpr Refusals kProduct{.arguments = R"({"code":"malformed"})",
                                   .service = R"({"code":"coordination_required"})",
                                   .crash = R"({"code":"storage"})",
                                   .exact = true};

// Of those that take a text out of the program.
inline constexpr Refusals kCopies{.arguments = "\"invalid_copy_request\"",
                                  .identifier = "\"not_found\"",
                                  .revision = "\"invalid_revision\"",
                                  .service = "\"integration_unavailable\"",
                                  .crash = "\"result_storage\"",
                                  .window = "\"access_denied\"",
                                  .exact = true};

}  // namespace quillvox::commands
