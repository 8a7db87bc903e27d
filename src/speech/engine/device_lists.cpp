/*
 * Writes one line of text for each device, in the order given.
 */
#include "speech/engine/device_lists.h"

namespace quillvox::engine {
namespace {

constexpr std::uint64_t kMiB = 1 << 20;

}  // namespace

std::vector<std::string> format_device_lines(std::span<const DeviceInfo> devices) {
  std::vector<std::string> lines;
  for (const DeviceInfo& device : devices) {
    // A device without an index shows "-". Memory is rounded down to whole units of 2^20 bytes, so
    // 1,600,000 bytes give 1MB.
    lines.push_back("index=" + (device.index ? std::to_string(*device.index) : "-") +
                    " kind=" + device.kind + " name=" + device.label() +
                    " vram=" + std::to_string(device.memory_total / kMiB) + "MB");
  }
  return lines;
}

}  // namespace quillvox::engine
