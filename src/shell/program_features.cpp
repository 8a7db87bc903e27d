/*
 * Sets the switches so that tool_commands_available() answers false here.
 */
#include "shell/features.h"

namespace quillvox::shell {

const Features features{.tool_commands_restricted = true, .tool_commands_enabled = false};

}  // namespace quillvox::shell
