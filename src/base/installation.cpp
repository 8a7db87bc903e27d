/*
 * Tells from the folders around an executable whether it is installed, keeps the answer for this
 * program, and derives from it a path that outlasts updates.
 */
#include "base/installation.h"

#include "base/data_folders.h"

namespace quillvox::base {

namespace fs = std::filesystem;

std::optional<Installation> Installation::of(const fs::path& executable) {
  const fs::path folder = executable.parent_path();
  std::error_code error;
  // ROOT/0.12.16/quillvox gives root ROOT and name "0.12.16". When installed.ini or app can't be
  // looked at, it counts as absent.
  const bool installed = fs::exists(folder / "installed.ini", error) &&
                         !fs::exists(folder / "quillvox.portable", error) &&
                         fs::is_symlink(folder.parent_path() / "app", error);
  if (!installed) return {};
  return Installation{folder.parent_path(), folder.filename()};
}

const std::optional<Installation>& installation() {
  static const auto found = Installation::of(executable_path());
  return found;
}

fs::path lasting_path() {
  return installation() ? installation()->root / "app/quillvox" : executable_path();
}

}  // namespace quillvox::base
