// What the desktop lets programs do on Wayland, where X can't: its portal asks the user.
#pragma once

#include <cstdint>
#include <string_view>

namespace quillvox::portal {

// Whether the desktop has this part of it, such as "RemoteDesktop". May wait until it has started.
bool is_offered(const char* part);

// Whether this is the desktop with such a name: "GNOME" or "KDE".
bool is_desktop(std::string_view name);

// How a question went that the desktop has asked the user for us.
enum class Answer : std::uint8_t {
  Agreed,
  Refused,  // or nobody has answered
  Unable,   // the desktop knows no such question
};

}  // namespace quillvox::portal
