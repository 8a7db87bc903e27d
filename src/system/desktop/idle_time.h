// Whether somebody is at the computer.
#pragma once

#include <chrono>

namespace quillvox::desktop {

// How long nobody has touched keyboard or mouse. Zero where the display can't tell.
std::chrono::milliseconds idle_time();

}  // namespace quillvox::desktop
