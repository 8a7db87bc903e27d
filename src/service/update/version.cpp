#include "service/update/version.h"

#include <charconv>

namespace quillvox::update {

std::optional<Version> parse_version(std::string_view text) {
  Version version{};
  const char* place = text.data();
  for (auto& number : version) {
    place = std::from_chars(place, text.data() + text.size(), number).ptr;
    if (place != text.data() + text.size()) ++place;  // the dot
  }
  // Written anew, only the one right form is the same again.
  return text == to_text(version) ? std::optional(version) : std::nullopt;
}

std::string to_text(const Version& version) {
  return std::to_string(version[0]) + "." + std::to_string(version[1]) + "." +
         std::to_string(version[2]);
}

}  // namespace quillvox::update
