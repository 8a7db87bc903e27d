// Whether the program starts when the user logs in.
#pragma once

#include <expected>
#include <filesystem>
#include <string>

namespace quillvox::platform {

// Changes the desktop's list, unless the program's place there belongs to another one, and looks
// whether it worked. The error is a text for the user. Any thread may call it; it waits for the
// disk.
std::expected<void, std::string> set_autostart(bool enabled);

// The same with another list and program: for tests.
std::expected<void, std::string> set_autostart(bool enabled, const std::filesystem::path& entry,
                                               const std::filesystem::path& program);

}  // namespace quillvox::platform
