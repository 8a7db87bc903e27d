/*
 * Holds what messages need beyond their declarations: the key that tells devices apart, and the
 * reading of numbers that may be null.
 */
#include "speech/engine/messages.h"

#include <cmath>

namespace quillvox::engine {

std::string device_key(const DeviceInfo& device) {
  // An empty identifier counts as none. The word "id" or "name" in the key keeps an identifier
  // from matching an equal name.
  const bool has_id = device.device_id && !device.device_id->empty();
  return records::to_json(std::vector<std::string>{device.kind, has_id ? "id" : "name",
                                                   has_id ? *device.device_id : device.name});
}

const records::Type& describe(records::Tag<Figure>) {
  static const records::Type type = [] {
    records::Type result = records::type_of<float>();
    result.read = [](void* figure, const records::Value& value) {
      if (value.kind != records::Value::Kind::Null) {
        // Reading a float through a pointer to a Figure works because the float is its only
        // member.
        return records::type_of<float>().read(figure, value);
      }
      static_cast<Figure*>(figure)->value = std::nanf("");
      return std::expected<void, records::Refusal>();
    };
    return result;
  }();
  return type;
}

}  // namespace quillvox::engine
