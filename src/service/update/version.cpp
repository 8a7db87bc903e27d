#include "service/update/version.h"

#include <charconv>
#include <string>

namespace quillvox::update {

std::optional<Version> parse_version(std::string_view text) {
  Version version{};
  const char* place = text.data();
  for (auto& number : version) {
    place = std::from_chars(place, text.data() + text.size(), number).ptr;
    if (place != text.data() + text.size()) ++place;  // the dot
  }
  // Written anew, only the one right form is the same again.
  const std::string same = std::to_string(version[0]) + "." + std::to_string(version[1]) + "." +
                           std::to_string(version[2]);
  return text == same ? std::optional(version) : std::nullopt;
}

}  // namespace quillvox::update
