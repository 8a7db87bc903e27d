// The command-line tool: lists devices and models, and turns sound files into text.
#pragma once

#include "program/command_line.h"

namespace quillvox::program {

// Needs no display. Results go to standard output, everything else to standard error. Answers the
// process's exit status: 0 done, 1 it failed, 2 it can't work with what it was given.
int run_tool(const CliArgs& args);

}  // namespace quillvox::program
