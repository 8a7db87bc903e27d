// What asks the program to end from outside.
#pragma once

#include <functional>

namespace quillvox::program {

// Signals, as the system sends them when it shuts down or the user logs out. `asked` runs in the
// main loop, also for a signal that came before the loop began.
void on_end_signals(std::function<void()> asked);

// The X server has gone, and GTK can't go on. `last_steps` runs on the main thread; then the
// process ends. Called once GTK has started.
void on_lost_display(std::function<void()> last_steps);

}  // namespace quillvox::program
