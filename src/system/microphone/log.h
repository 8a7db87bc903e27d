// How this folder writes its log.
#pragma once

#include <chrono>
#include <cstdio>
#include <string>

#include "base/log.h"

namespace quillvox::microphone {

// Each line goes to the developer log under "capture".
inline void log(base::LogLevel level, const std::string& text) {
  base::log_developer(level, "capture", text);
}

// Even the longest span, some 9.2 billion seconds, fits in the 32 bytes.
inline std::string in_seconds(std::chrono::nanoseconds time) {  // "12.3"
  char text[32];
  std::snprintf(text, sizeof text, "%.1f", std::chrono::duration<double>(time).count());
  return text;
}

// Cut toward zero: 1,999,999 ns gives "1".
inline std::string in_milliseconds(std::chrono::nanoseconds time) {
  return std::to_string(std::chrono::duration_cast<std::chrono::milliseconds>(time).count());
}

}  // namespace quillvox::microphone
