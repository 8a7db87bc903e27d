/*
 * Makes a new folder with mkdtemp, which fills in the X's of the name in place, and removes it
 * when the object dies. Copying is forbidden, as two owners would both remove the same folder.
 */
#pragma once

#include <cstdlib>
#include <filesystem>
#include <string>

namespace quillvox::test {

// A new folder that is removed with all its content.
class TemporaryFolder {
 public:
  TemporaryFolder() {
    std::string name = std::filesystem::temp_directory_path() / "quillvox-test-XXXXXX";
    path_ = mkdtemp(name.data());
  }
  TemporaryFolder(const TemporaryFolder&) = delete;
  TemporaryFolder& operator=(const TemporaryFolder&) = delete;
  ~TemporaryFolder() {
    // An exception from a destructor would end the program, so a failed removal is passed over.
    std::error_code ignored;
    std::filesystem::remove_all(path_, ignored);
  }

  const std::filesystem::path& path() const { return path_; }
  std::filesystem::path operator/(const std::string& name) const { return path_ / name; }

 private:
  std::filesystem::path path_;
};

}  // namespace quillvox::test
