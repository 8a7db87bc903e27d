/*
 * Checks that a filter text yields the right level and that a log file stays below its limit while
 * a listener hears the accepted messages.
 */
#include "base/log.h"
#include "base/log_listener.h"

#include <gtest/gtest.h>

#include <fstream>

#include "support/temporary_folder.h"

namespace quillvox::base {
namespace {

TEST(Log, UnderstandsFilters) {
  struct Case {
    const char* filter;
    std::optional<LogLevel> level;
  };
  // The entry with the longer matching name wins over a general level. A filter that names only
  // others means Off, and one that can't be read gives no level.
  for (auto [filter, level] :
       {Case{"debug", LogLevel::Debug}, Case{"warn, quillvox::diagnostics=TRACE", LogLevel::Trace},
        Case{"quillvox=error,info", LogLevel::Error}, Case{"other=trace", LogLevel::Off},
        Case{"loud", {}}, Case{"", {}}, Case{"a=b=c", {}}}) {
    EXPECT_EQ(parse_log_filter(filter), level) << filter;
  }
}

TEST(Log, KeepsItsFileSmall) {
  test::TemporaryFolder folder;
  set_console_log_level(LogLevel::Off);
  open_log_file(folder / "logs");
  std::string heard;
  set_log_listener([&](LogLevel, std::string_view text) { heard = text; });
  log_diagnostic(LogLevel::Debug, "not wanted");
  EXPECT_EQ(heard, "");
  // Over 1,000,000 bytes in all, twice what the file may hold, so older lines must have been
  // dropped by the end.
  for (int i = 0; i < 1000; ++i) log_diagnostic(LogLevel::Info, std::string(1000, 'x'));
  log_diagnostic(LogLevel::Warn, "last");
  EXPECT_EQ(heard, "last");
  // The listener refers to the local "heard" and must not outlive it.
  set_log_listener({});
  set_console_log_level(LogLevel::Info);
  auto size = std::filesystem::file_size(folder / "logs/quillvox.log");
  EXPECT_GT(size, 1000u);
  EXPECT_LE(size, 500'000u);
  std::ifstream file(folder / "logs/quillvox.log");
  std::string text{std::istreambuf_iterator<char>(file), {}};
  EXPECT_TRUE(text.ends_with("WARN [quillvox::diagnostics] last\n"));
  EXPECT_EQ(text.find("not wanted"), text.npos);
}

}  // namespace
}  // namespace quillvox::base
