// What the process is to be: the first arguments decide it before anything else exists.
#pragma once

#include <string>
#include <vector>

namespace quillvox::shell {

// Answers the process's exit status.
int run_role(const std::vector<std::string>& arguments);

// "Unsupported command in this build."; the exit status for it.
int refuse_unsupported_command();

// An environment variable as a switch: absent, empty, "0", "no", "off" and "false" are off.
bool env_flag_enabled(const char* name);

}  // namespace quillvox::shell
