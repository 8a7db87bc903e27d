// The program's entries in the desktop's lists: what starts with it, and its menu.
//
// Both name the program so that they hold after an update. All of these wait for the disk; any
// thread may call them.
#pragma once

#include <expected>
#include <filesystem>
#include <string>

namespace quillvox::desktop {

// Whether the program starts, without its window, when the user logs in. Leaves the entry alone if
// it starts another program, and looks whether the change worked. The error is a text for the user.
std::expected<void, std::string> set_autostart(bool enabled);

// The same, but what the user has changed in the desktop's own settings stays, above all that the
// entry is switched off.
std::expected<void, std::string> repair_autostart(bool enabled);

// An installed copy stands in the menu, where it can be removed, too. An entry that starts it stays
// as the user has arranged it. True: there was none, so the program is new here.
std::expected<bool, std::string> keep_menu_entry();

// On Wayland, desktops listen only to programs that have an entry. One that isn't installed gets an
// entry that no menu shows, unless there is any.
std::expected<void, std::string> keep_hidden_entry();

// Links that begin with the program's identifier, as those in its e-mails do, open it from now on.
// They have an entry of their own, which no menu shows.
std::expected<void, std::string> keep_link_entry();

// With another entry and program: for tests.
std::expected<void, std::string> set_autostart(bool enabled, const std::filesystem::path& entry,
                                               const std::filesystem::path& program);
std::expected<void, std::string> repair_autostart(bool enabled, const std::filesystem::path& entry,
                                                  const std::filesystem::path& program);
std::expected<bool, std::string> keep_menu_entry(const std::filesystem::path& entry,
                                                 const std::filesystem::path& program);
std::expected<void, std::string> keep_hidden_entry(const std::filesystem::path& entry,
                                                   const std::filesystem::path& program);

}  // namespace quillvox::desktop
