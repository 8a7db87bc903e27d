// A microphone, or what sounds can be played on, as pages choose from them.
#pragma once

#include <string>

#include "base/records.h"

namespace quillvox::commands {

// As the pages call whichever device the system prefers.
inline constexpr char kDefaultDevice[] = "default";

struct AudioDevice {
  std::string index;
  std::string name;
  bool is_default = false;  // also of the one that it stands for now
};
RECORD(AudioDevice, FIELD(index), FIELD(name), FIELD(is_default))

}  // namespace quillvox::commands
