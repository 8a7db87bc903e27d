#pragma once

#include "shell/command_line.h"

namespace quillvox::shell {

// The desktop application, from its first file to its last. Answers the process's exit status.
int run_application(const CliArgs& args);

}  // namespace quillvox::shell
