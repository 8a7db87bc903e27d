/*
 * Works out where data, logs, models and the key are kept. A marker file beside the executable
 * moves the data root into a folder there; otherwise the XDG variables or their defaults decide.
 * The executable's path and the portable state are found at first use and then kept, so a marker
 * added later counts from the next start.
 */
#include "base/data_folders.h"

#include <cstdlib>
#include <fstream>
#include <iterator>
#include <string>

namespace quillvox::base {
namespace {

namespace fs = std::filesystem;

constexpr char kMarkerFile[] = "quillvox.portable";
constexpr char kMarkerContent[] = "Quillvox Portable Mode";
constexpr char kPortableFolder[] = "QuillvoxData";

// A folder that the desktop's conventions name by a variable, with their default below the home
// folder.
fs::path user_folder(const char* variable, const char* below_home) {
  // The XDG rules ignore relative paths; an empty value falls to the default too.
  if (const char* value = std::getenv(variable); value && value[0] == '/') return value;
  const char* home = std::getenv("HOME");
  return fs::path(home && *home ? home : "/") / below_home;
}

}  // namespace

PortableState detect_portable(const std::optional<fs::path>& executable_folder) {
  if (!executable_folder) return {};
  std::ifstream file(*executable_folder / kMarkerFile, std::ios::binary);
  std::string content{std::istreambuf_iterator<char>(file), {}};
  constexpr char kSpace[] = " \t\r\n\f\v";
  auto first = content.find_first_not_of(kSpace);
  // A missing or unreadable marker leaves the content empty and ends here, as does one of mere
  // white space.
  if (first == content.npos) return {};
  // Drops white space at both ends, so the newline that an editor adds does no harm.
  content = content.substr(first, content.find_last_not_of(kSpace) - first + 1);
  if (content != kMarkerContent) return {};
  return {*executable_folder / kPortableFolder};
}

fs::path executable_path() {
  static const fs::path path = [] {
    std::error_code error;
    std::string text = fs::read_symlink("/proc/self/exe", error);
    // Linux adds this to the link when the running file was removed or replaced: "/opt/app
    // (deleted)" becomes "/opt/app".
    constexpr std::string_view kDeleted = " (deleted)";
    if (text.ends_with(kDeleted)) text.resize(text.size() - kDeleted.size());
    return fs::path(text);
  }();
  return path;
}

const PortableState& portable_state() {
  // If the link couldn't be read the path is empty, and the program counts as not portable.
  static const PortableState state = detect_portable(
      executable_path().empty() ? std::optional<fs::path>() : executable_path().parent_path());
  return state;
}

fs::path data_root() {
  if (auto& root = portable_state().portable_root) return *root;
  return user_folder("XDG_DATA_HOME", ".local/share") / kApplicationIdentifier;
}

fs::path log_folder() {
  return data_root() / "logs";
}

fs::path model_cache_path() {
  return data_root() / "huggingface";
}

fs::path configuration_folder() {
  return user_folder("XDG_CONFIG_HOME", ".config");
}

fs::path user_key_path() {
  return configuration_folder() / kApplicationIdentifier / "user.key";
}

}  // namespace quillvox::base
