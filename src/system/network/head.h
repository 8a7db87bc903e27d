// What an answer says before its content.
#pragma once

#include <cstdint>
#include <optional>
#include <string>
#include <utility>
#include <vector>

#include "base/time.h"

namespace quillvox::network {

struct Head {
  long status = 0;                      // 0: a file of this computer or its network
  std::optional<std::uint64_t> length;  // of the content that follows. A file doesn't tell it
  std::vector<std::pair<std::string, std::string>> fields;  // names and values as they came

  // Capitals in a name make no difference.
  std::vector<std::string> all(const char* name) const;
  std::optional<std::string> first(const char* name) const;

  // "Retry-After", where it is a plain number and the only one.
  std::optional<std::uint32_t> retry_after_seconds() const;
  // The server forbids every cache to keep the answer, and none has.
  bool is_uncached() const;
  std::optional<base::UtcTime> date() const;  // by the server's clock
};

}  // namespace quillvox::network
