// What the process is to be: the first arguments decide it before anything else exists.
#pragma once

#include <string>
#include <vector>

namespace quillvox::program {

// Answers the process's exit status. Only one of the executables offers the command-line tool.
int run_role(const std::vector<std::string>& arguments, bool offers_tool = false);

}  // namespace quillvox::program
