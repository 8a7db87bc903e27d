// Letters of ASCII, whatever language the user's system speaks.
#pragma once

#include <string>
#include <string_view>

namespace quillvox::base {

inline std::string lower_ascii(std::string_view text) {
  std::string lower(text);
  for (char& letter : lower) {
    if (letter >= 'A' && letter <= 'Z') letter = char(letter + ('a' - 'A'));
  }
  return lower;
}

}  // namespace quillvox::base
