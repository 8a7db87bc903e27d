// Keys in the words of people.
#pragma once

#include <string>
#include <string_view>

namespace quillvox::portal {

// What people call a key that GNOME writes as "<Shift><Alt>v": "Shift+Alt+V". Others stay.
std::string key_name(std::string_view accelerator);

}  // namespace quillvox::portal
