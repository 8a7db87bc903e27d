// What sounds can be played on.
#pragma once

#include <expected>
#include <string>
#include <vector>

namespace quillvox::recording {

struct OutputDevice {
  std::string id;    // as the sound server calls it
  std::string name;  // for people, and what the settings keep
  bool is_default = false;
};

// Blocks, for seconds at worst. The error is for the user.
std::expected<std::vector<OutputDevice>, std::string> list_output_devices();

}  // namespace quillvox::recording
