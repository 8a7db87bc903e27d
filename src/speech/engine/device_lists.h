// Devices as the command line shows them.
#pragma once

#include <cstdint>
#include <span>
#include <string>
#include <vector>

#include "speech/engine/messages.h"

namespace quillvox::engine {

// "index=0 kind=cpu name=AMD Ryzen 7 vram=31863MB", a line for each device.
std::vector<std::string> format_device_lines(std::span<const DeviceInfo> devices);

}  // namespace quillvox::engine
