// Points in time, their textual forms, and the clock.
#pragma once

#include <chrono>
#include <cstdint>
#include <optional>
#include <string>
#include <string_view>

namespace quillvox::base {

using UtcTime = std::chrono::sys_time<std::chrono::nanoseconds>;
using MonotonicTime = std::chrono::steady_clock::time_point;

// "2026-12-31T23:59:59.123456789Z": always 30 characters. Years 0000 to 9999.
std::string format_utc(UtcTime time);
// "2026-12-31T23:59:59.123Z", as others expect it.
std::string format_milliseconds(UtcTime time);
// Any RFC 3339 date-time with any offset, read as UTC.
std::optional<UtcTime> parse_rfc3339(std::string_view text);

inline std::int64_t unix_milliseconds(UtcTime time) {
  return std::chrono::floor<std::chrono::milliseconds>(time).time_since_epoch().count();
}
inline std::int64_t unix_seconds(UtcTime time) {
  return std::chrono::floor<std::chrono::seconds>(time).time_since_epoch().count();
}

// Where code asks for the time. Objects take a `const Clock&` that outlives them; any thread may
// call it.
class Clock {
 public:
  virtual ~Clock() = default;
  virtual UtcTime utc() const;
  virtual MonotonicTime monotonic() const;
  // Unlike the one above, it goes on while the machine sleeps.
  virtual std::chrono::nanoseconds since_boot() const;

  static const Clock& system();
};

}  // namespace quillvox::base
