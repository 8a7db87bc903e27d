// The log. Records under "quillvox::diagnostics" are what support needs and go to the log file and
// the console. All others are for developers and exist only in builds with QUILLVOX_DEVELOPER_LOG.
// Never log a user's text, a secret or audio.
#pragma once

#include <cstdint>
#include <filesystem>
#include <optional>
#include <string_view>

namespace quillvox::base {

enum class LogLevel : std::uint8_t { Off, Error, Warn, Info, Debug, Trace };

void log_diagnostic(LogLevel level, std::string_view text);

// `origin` is the folder that speaks, as in "engine".
void log_developer(LogLevel level, std::string_view origin, std::string_view text);

// Up to which level records go to the console (at first Info) and to the file (Info).
void set_console_log_level(LogLevel most);
void set_file_log_level(LogLevel most);

// Begins to write "quillvox.log" in that folder. A full file (500,000 bytes) starts anew.
void open_log_file(const std::filesystem::path& folder);

// What a filter such as "debug" or "info,quillvox::diagnostics=trace" means for diagnostic records.
// Nothing when it is no filter.
std::optional<LogLevel> parse_log_filter(std::string_view filter);

}  // namespace quillvox::base
