// What the desktop has to allow on Wayland, and has allowed, for whoever shows it.
#pragma once

#include <optional>
#include <string>

#include "base/records.h"

namespace quillvox::shortcut {

// How the user comes to a key that dictates.
enum class KeyKeeper : std::uint8_t {
  Desktop,  // it asks them, and then tells when the key goes down and up
  Gnome,    // it has a list of keys that start a command; one press begins a dictation, one ends it
  User,     // they see to it that a key starts the command
};
TEXTS(KeyKeeper, {Desktop, "desktop"}, {Gnome, "gnome"}, {User, "user"})

enum class TypingAccess : std::uint8_t { Allowed, Missing, Unable };
TEXTS(TypingAccess, {Allowed, "allowed"}, {Missing, "missing"}, {Unable, "unable"})

struct DesktopAccess {
  KeyKeeper keeper = KeyKeeper::Desktop;
  std::string command;
  TypingAccess typing = TypingAccess::Unable;
  // What the desktop calls the keys of the last text.
  std::optional<std::string> copy_last, repeat_last;
};
RECORD(DesktopAccess, FIELD(keeper), FIELD(command), FIELD(typing), FIELD(copy_last, "copyLast"),
       FIELD(repeat_last, "repeatLast"))

}  // namespace quillvox::shortcut
