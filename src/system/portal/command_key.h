// GNOME's own list of keys that start a command: for its older versions, which keep no keys for
// programs.
#pragma once

#include <optional>
#include <string>

namespace quillvox::portal {

// How a key starts this program with an argument, also after an update.
std::string own_command(const std::string& argument);

// Whether this desktop has such a list.
bool has_command_keys();

// The key that starts the command, such as "F9". Nothing: none does.
std::optional<std::string> command_key(const std::string& command);

// `name` is what the list calls it. False: it couldn't be stored.
bool set_command_key(const std::string& name, const std::string& command, const std::string& key);

}  // namespace quillvox::portal
