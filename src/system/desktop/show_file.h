// Shows a file to the user where it lies.
#pragma once

#include <filesystem>

namespace quillvox::desktop {

// Opens the file manager, with this file selected where that is possible. Blocks for a moment.
void show_file(const std::filesystem::path& file);

}  // namespace quillvox::desktop
