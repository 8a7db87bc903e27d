// Where the program keeps its files.
#pragma once

#include <filesystem>
#include <optional>

namespace quillvox::base {

inline constexpr char kApplicationIdentifier[] = "local.quillvox.desktop";

// A marker file beside the executable keeps all data in a folder beside it.
struct PortableState {
  std::optional<std::filesystem::path> portable_root;
};
PortableState detect_portable(const std::optional<std::filesystem::path>& executable_folder);
const PortableState& portable_state();  // worked out once

// The running executable's own path, also after an update replaced the file.
std::filesystem::path executable_path();

// Settings, database, recordings. Not created yet; see make_private_folders.
std::filesystem::path data_root();
std::filesystem::path log_folder();  // below the data root
std::filesystem::path model_cache_path();
std::filesystem::path configuration_folder();  // of all the user's programs
// The key that seals the user's data. Below the configuration folder in portable mode too.
std::filesystem::path user_key_path();

}  // namespace quillvox::base
