// The log. Records under "quillvox::diagnostics" are what support needs and go to the log file and
// the console. All others are for developers and exist only in builds with QUILLVOX_DEVELOPER_LOG.
// Never log a user's text, a secret or audio.
#pragma once

#include <cstdint>
#include <functional>
#include <string_view>

namespace quillvox::base {

enum class LogLevel : std::uint8_t { Trace = 1, Debug, Info, Warn, Error };

void log_diagnostic(LogLevel level, std::string_view text);

// `origin` is the folder that speaks, as in "spool".
void log_developer(LogLevel level, std::string_view origin, std::string_view text);

// Where diagnostic records go besides the console. Set once at start, before other threads run.
using LogSink = std::function<void(LogLevel, std::string_view line)>;
void set_log_sink(LogSink sink);
void set_log_level(LogLevel least);

}  // namespace quillvox::base
