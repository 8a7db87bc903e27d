// Whether the program starts when the user logs in.
#pragma once

#include <expected>
#include <filesystem>
#include <string>

namespace quillvox::desktop {

// Changes the desktop's list, unless the program's place there belongs to another one, and looks
// whether it worked. The error is a text for the user. Any thread may call it; it waits for the
// disk.
std::expected<void, std::string> set_autostart(bool enabled);

// The same, but an entry that is there stays as it is: the user may have switched it off in the
// desktop's own settings.
std::expected<void, std::string> repair_autostart(bool enabled);

// Whether the desktop's menu starts this very program, not a copy that somebody tries or carries
// along.
bool is_installed();

// With another list and program: for tests.
std::expected<void, std::string> set_autostart(bool enabled, const std::filesystem::path& entry,
                                               const std::filesystem::path& program);
std::expected<void, std::string> repair_autostart(bool enabled, const std::filesystem::path& entry,
                                                  const std::filesystem::path& program);

}  // namespace quillvox::desktop
