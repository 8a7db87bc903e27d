/*
 * Switches the autostart entry on and off and repairs it, working on real files below a temporary
 * folder. The tests hand over both the path of the entry and that of the program, then look at
 * what is left on the disk. An entry that starts something else has to come through byte for byte.
 */
#include "system/desktop/autostart.h"

#include <gtest/gtest.h>

#include <fstream>

#include "support/temporary_folder.h"

namespace quillvox::desktop {
namespace {

std::string content_of(const std::filesystem::path& file) {
  std::ifstream stream(file, std::ios::binary);
  return {std::istreambuf_iterator<char>(stream), {}};
}

class Autostart : public testing::Test {
 protected:
  void write(const std::string& content) {
    std::filesystem::create_directories(entry.parent_path());
    std::ofstream(entry) << content;
  }
  const test::TemporaryFolder folder;
  const std::filesystem::path entry = folder / "autostart" / "quillvox.desktop";
  // Holds what needs escaping in an Exec line: the percent sign is doubled, the blank calls for
  // quotes, and the dollar sign gets a backslash that is itself doubled.
  const std::filesystem::path program = "/opt/100% mine/$quillvox";
};

TEST_F(Autostart, TheEntryComesAndGoes) {
  // Switching off what isn't there counts as success.
  EXPECT_TRUE(set_autostart(false, entry, program));
  EXPECT_TRUE(set_autostart(true, entry, program));
  EXPECT_TRUE(content_of(entry).contains("\nExec=\"/opt/100%% mine/\\\\$quillvox\"\n"));
  EXPECT_TRUE(set_autostart(false, entry, program));
  EXPECT_FALSE(std::filesystem::exists(entry));
}

TEST_F(Autostart, IsOnAgainAfterTheDesktopSwitchedItOff) {
  // The path stands here unescaped and with blanks after it, and is still taken for our own.
  write("[Desktop Entry]\nType=Application\nExec=" + program.string() + "  \nHidden=true\n");
  EXPECT_TRUE(set_autostart(true, entry, program));
  EXPECT_FALSE(content_of(entry).contains("Hidden"));
}

TEST_F(Autostart, IsRepairedWithoutUndoingWhatTheDesktopSwitchedOff) {
  EXPECT_TRUE(repair_autostart(true, entry, program));
  const std::string off = content_of(entry) + "Hidden=true\n";
  write(off);
  EXPECT_TRUE(repair_autostart(true, entry, program));
  EXPECT_EQ(content_of(entry), off);
  EXPECT_TRUE(repair_autostart(false, entry, program));
  EXPECT_FALSE(std::filesystem::exists(entry));
}

TEST_F(Autostart, AnotherProgramsEntryStaysAsItIs) {
  for (const std::string foreign : {"[Desktop Entry]\nExec=/usr/bin/other\n", "no entry at all"}) {
    write(foreign);
    EXPECT_FALSE(set_autostart(true, entry, program));
    EXPECT_FALSE(set_autostart(false, entry, program));
    EXPECT_FALSE(repair_autostart(true, entry, program));
    EXPECT_EQ(content_of(entry), foreign);
  }
}

}  // namespace
}  // namespace quillvox::desktop
