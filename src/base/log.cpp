#include "base/log.h"

#include <atomic>
#include <cstdio>
#include <mutex>
#include <string>

#include "base/time.h"

namespace quillvox::base {
namespace {

std::atomic<LogLevel> least_level = LogLevel::Info;
LogSink log_sink;
std::mutex log_mutex;

void write(LogLevel level, std::string_view target, std::string_view text) {
  constexpr std::string_view kNames[] = {"", "TRACE", "DEBUG", "INFO", "WARN", "ERROR"};
  std::string line = format_utc(Clock::system().utc()).substr(0, 23) + "Z ";
  line += kNames[static_cast<int>(level)];
  line += " [";
  line += target;
  line += "] ";
  line += text;
  line += '\n';
  std::lock_guard lock(log_mutex);
  std::fwrite(line.data(), 1, line.size(), stderr);
  if (log_sink) log_sink(level, line);
}

}  // namespace

void set_log_sink(LogSink sink) {
  std::lock_guard lock(log_mutex);
  log_sink = std::move(sink);
}

void set_log_level(LogLevel least) {
  least_level = least;
}

void log_diagnostic(LogLevel level, std::string_view text) {
  if (level >= least_level) write(level, "quillvox::diagnostics", text);
}

void log_developer([[maybe_unused]] LogLevel level, [[maybe_unused]] std::string_view origin,
                   [[maybe_unused]] std::string_view text) {
#ifdef QUILLVOX_DEVELOPER_LOG
  write(level, "quillvox::" + std::string(origin), text);
#endif
}

}  // namespace quillvox::base
