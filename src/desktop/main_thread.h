// The main thread runs GTK: it draws the windows and delivers what the pages call, so nothing on it
// may wait for disk, database, network or another program.
#pragma once

#include <chrono>
#include <functional>

namespace quillvox::desktop {

// Run on the main thread, in the order in which they were posted. Any thread may post.
void post(std::function<void()> task);
void post_after(std::chrono::milliseconds delay, std::function<void()> task);

}  // namespace quillvox::desktop
