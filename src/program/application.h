// The desktop application is a library of its own beside the program, which loads it only when it
// is to be the application: GTK and WebKit take a third of a second of the processor's time, which
// recognition workers and later starts are spared.
#pragma once

#include "program/command_line.h"
#include "program/single_instance.h"

namespace quillvox::program {

inline constexpr char kApplicationLibrary[] = "quillvox-desktop.so";

// From its first file to its last. Answers the process's exit status. The claim isn't null.
extern "C" int quillvox_run_application(const CliArgs& args, const SingleInstance::Claim& claim);

// Asks whether the user's texts go, too, and then removes the installed program.
extern "C" int quillvox_remove();

}  // namespace quillvox::program
