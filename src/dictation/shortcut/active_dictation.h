// Acting on the live dictation without its key. All of these may wait for the disk, so the GTK
// thread must not call them; any other thread may.
#pragma once

#include <expected>
#include <functional>
#include <span>
#include <string>

#include "dictation/job/dictation_control.h"

namespace quillvox::shortcut {

using job::DictationControl;

// Starts a dictation whose text goes into the window that is in front now.
std::expected<job::DictationId, job::Refused> start_dictation_here(DictationControl& control,
                                                                   job::DictationStyle style);

// Ends the live dictation as the user letting go of the key would, or starts a hands-free one here.
void toggle_active_dictation(DictationControl& control);

// Throws the live dictation away, if there is one.
void cancel_active_dictation(DictationControl& control);

// Does what the program was started a second time for.
void handle_second_instance(std::span<const std::string> arguments, DictationControl& control,
                            const std::function<void()>& show_main_window);

}  // namespace quillvox::shortcut
