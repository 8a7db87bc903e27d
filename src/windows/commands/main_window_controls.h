// What the pages can do with the main window. Any thread may call any member, and several at a
// time.
#pragma once

#include <filesystem>
#include <optional>
#include <string>
#include <vector>

#include "windows/commands/window_action.h"

namespace quillvox::commands {

class MainWindowControls {
 public:
  virtual ~MainWindowControls() = default;
  virtual void show_main_window() = 0;
  virtual bool is_maximized() = 0;
  virtual void act(commands::WindowAction action) = 0;
  // Asks the user for a JSON file that exists or, with a name, for one to write. Waits for the
  // answer. Nothing: they want none.
  virtual std::optional<std::filesystem::path> choose_file(
      const std::optional<std::string>& new_name) = 0;
  // The same for sound and video files, which the dialog calls by this name.
  virtual std::vector<std::filesystem::path> choose_media_files(const std::string& /*kind*/) {
    return {};
  }
};

}  // namespace quillvox::commands
