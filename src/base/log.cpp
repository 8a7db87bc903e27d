/*
 * Formats records as single lines and sends them to the console, the log file and a listener, each
 * under a level limit. The public log functions choose the target name and pass through one
 * `write`, which drops unwanted records before it formats anything. A mutex guards the file and
 * the listener and keeps lines in the same order everywhere. A log file that can't be opened or
 * written is passed over in silence.
 */
#include "base/log.h"

#include <fcntl.h>
#include <strings.h>
#include <sys/stat.h>
#include <unistd.h>

#include <atomic>
#include <cstdio>
#include <mutex>
#include <string>
#include <utility>

#include "base/files.h"
#include "base/log_listener.h"
#include "base/time.h"

namespace quillvox::base {
namespace {

constexpr std::string_view kDiagnostics = "quillvox::diagnostics";
constexpr off_t kFileLimit = 500'000;
// In the order of `LogLevel`, because the index serves as the level in both directions.
constexpr std::string_view kNames[] = {"OFF", "ERROR", "WARN", "INFO", "DEBUG", "TRACE"};

// The limits are atomic because `write` compares them before it takes the mutex.
std::atomic<LogLevel> console_level = LogLevel::Info;
std::atomic<LogLevel> file_level = LogLevel::Info;
std::mutex log_mutex;
FileDescriptor log_file;
LogListener log_listener;

void write_to_file(std::string_view line) {
  struct stat status;
  // With 499,990 bytes in the file, a line of 20 empties it first. As the file is open for
  // appending, the next write then lands at the start and leaves no hole.
  if (fstat(log_file.get(), &status) == 0 && status.st_size + off_t(line.size()) > kFileLimit) {
    (void)!ftruncate(log_file.get(), 0);
  }
  (void)write_all(log_file.get(), as_bytes(line));  // a full disk must not stop the program
}

void write(LogLevel level, std::string_view target, std::string_view text) {
  const bool to_console = level <= console_level, to_file = level <= file_level;
  if (!to_console && !to_file) return;
  std::string line = format_milliseconds(Clock::system().utc()) + ' ';
  line += kNames[static_cast<int>(level)];
  line += " [";
  line += target;
  line += "] ";
  line += text;
  line += '\n';
  std::lock_guard lock(log_mutex);
  if (to_console) std::fwrite(line.data(), 1, line.size(), stderr);
  if (to_file && log_file) write_to_file(line);
  // Runs with the mutex held, so a listener that logged would wait for itself for ever. It gets
  // the bare text, even while no file is open.
  if (to_file && log_listener) log_listener(level, text);
}

std::optional<LogLevel> parse_level(std::string_view text) {
  for (int level = 0; level < int(std::size(kNames)); ++level) {
    if (text.size() == kNames[level].size() &&
        strncasecmp(text.data(), kNames[level].data(), text.size()) == 0) {
      return LogLevel(level);
    }
  }
  return {};
}

}  // namespace

void set_console_log_level(LogLevel most) {
  console_level = most;
}
void set_file_log_level(LogLevel most) {
  file_level = most;
}

void set_log_listener(LogListener listener) {
  std::lock_guard lock(log_mutex);
  log_listener = std::move(listener);
}

void open_log_file(const std::filesystem::path& folder) {
  const auto parent = make_private_folders(folder.parent_path());
  if (!parent) return;
  const auto above = open_folder(*parent);
  if (!above) return;
  const auto place = make_folder_at(above->get(), folder.filename());
  if (!place) return;
  std::lock_guard lock(log_mutex);
  // The assignment swaps, so the file that was open before closes with the temporary. If openat
  // fails, `log_file` is empty and `write` passes it by.
  log_file = FileDescriptor(openat(place->get(), "quillvox.log",
                                   O_WRONLY | O_CREAT | O_APPEND | O_CLOEXEC | O_NOFOLLOW, 0600));
}

std::optional<LogLevel> parse_log_filter(std::string_view filter) {
  LogLevel result = LogLevel::Off;
  std::optional<std::size_t> longest;  // the directive for the longest part of our name counts
  while (true) {
    auto comma = filter.find(',');
    auto directive = filter.substr(0, comma);
    while (directive.starts_with(' ')) directive.remove_prefix(1);
    while (directive.ends_with(' ')) directive.remove_suffix(1);
    auto equals = directive.find('=');
    auto target = equals == directive.npos ? std::string_view() : directive.substr(0, equals);
    auto level = parse_level(equals == directive.npos ? directive : directive.substr(equals + 1));
    // One bad directive spoils the whole filter, even when it is for another target. An empty
    // filter is bad too.
    if (!level) return {};
    // A directive without a target counts with length 0: "quillvox::diagnostics=trace,info" stays
    // at trace. Of two equally long targets the later wins.
    if (kDiagnostics.starts_with(target) && (!longest || target.size() >= *longest)) {
      longest = target.size();
      result = *level;
    }
    if (comma == filter.npos) return result;
    filter.remove_prefix(comma + 1);
  }
}

void log_diagnostic(LogLevel level, std::string_view text) {
  write(level, kDiagnostics, text);
}

void log_developer([[maybe_unused]] LogLevel level, [[maybe_unused]] std::string_view origin,
                   [[maybe_unused]] std::string_view text) {
#ifdef QUILLVOX_DEVELOPER_LOG
  write(level, "quillvox::" + std::string(origin), text);
#endif
}

}  // namespace quillvox::base
