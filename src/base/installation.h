// Where the program is installed, if it is.
//
//   ROOT/app -> 0.12.16     what the menu, the login and other programs start
//   ROOT/0.12.16            a whole program, in which nothing ever changes
//   ROOT/0.12.17            the next one
#pragma once

#include <filesystem>
#include <optional>
#include <string>

namespace quillvox::base {

struct Installation {
  std::filesystem::path root;
  std::string name;  // of this program's folder in it

  static std::optional<Installation> of(const std::filesystem::path& executable);
};

// This program's. Nothing: it is a copy that somebody tries or carries along. Worked out once.
const std::optional<Installation>& installation();

// How others start the program, also after an update: what outlives this process names this file.
std::filesystem::path lasting_path();

}  // namespace quillvox::base
