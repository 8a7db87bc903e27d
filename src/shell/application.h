#pragma once

#include "shell/command_line.h"

namespace quillvox::shell {

// The desktop application, from its first file to its last. Answers the process's exit status.
// `arguments` are the process's own, for the copy that may be running already.
int run_application(const CliArgs& args, const std::vector<std::string>& arguments);

}  // namespace quillvox::shell
