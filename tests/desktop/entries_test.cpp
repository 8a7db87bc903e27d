/*
 * Checks the desktop entries for the login and for the menu, both as real files in a temporary
 * folder. Login entries are switched or repaired only if they are recognised as our own, and they
 * start the program with --start-hidden. Menu entries come in a shown and a hidden kind that share
 * one path, and a shown one wins over a hidden one.
 */
#include "system/desktop/entries.h"

#include <gmock/gmock.h>
#include <gtest/gtest.h>

#include <fstream>

#include "support/temporary_folder.h"

namespace quillvox::desktop {
namespace {

namespace fs = std::filesystem;

using testing::HasSubstr;
using testing::Not;

std::string content_of(const fs::path& file) {
  std::ifstream stream(file, std::ios::binary);
  return {std::istreambuf_iterator<char>(stream), {}};
}

class Entries : public testing::Test {
 protected:
  void write(const std::string& content) {
    fs::create_directories(entry.parent_path());
    std::ofstream(entry) << content;
  }
  std::string content() const { return content_of(entry); }

  const test::TemporaryFolder folder;
  const fs::path entry = folder / "list" / "quillvox.desktop";
  const fs::path program = "/opt/100% mine/$quillvox";
};

TEST_F(Entries, ThatOfTheLoginComesAndGoes) {
  EXPECT_TRUE(set_autostart(false, entry, program));
  EXPECT_TRUE(set_autostart(true, entry, program));
  EXPECT_THAT(content(), HasSubstr("\nExec=\"/opt/100%% mine/\\\\$quillvox\" --start-hidden\n"));
  // Switching on again with another program rewrites the entry. A path without special characters
  // goes in without quotes.
  EXPECT_TRUE(set_autostart(true, entry, "/opt/quillvox"));
  EXPECT_THAT(content(), HasSubstr("\nExec=/opt/quillvox --start-hidden\n"));
  EXPECT_TRUE(set_autostart(false, entry, program));
  EXPECT_FALSE(fs::exists(entry));
}

TEST_F(Entries, ThatOfTheLoginIsOnAgainAfterTheDesktopSwitchedItOff) {
  write("[Desktop Entry]\nType=Application\nExec=/opt/quillvox\nHidden=true\n");
  EXPECT_TRUE(set_autostart(true, entry, "/opt/quillvox"));
  EXPECT_THAT(content(), Not(HasSubstr("Hidden")));
}

TEST_F(Entries, ARepairLeavesWhatTheDesktopSwitchedOff) {
  EXPECT_TRUE(repair_autostart(true, entry, program));
  // Hidden=true is how the desktop marks an entry as switched off, so a repair has to keep that
  // line, even when it writes a new Exec line for a program that has moved.
  const std::string off = content() + "Hidden=true\n";
  write(off);
  EXPECT_TRUE(repair_autostart(true, entry, program));
  EXPECT_EQ(content(), off);
  // The program lies elsewhere now.
  EXPECT_TRUE(repair_autostart(true, entry, "/opt/quillvox"));
  EXPECT_THAT(content(), HasSubstr("\nExec=/opt/quillvox --start-hidden\n"));
  EXPECT_THAT(content(), HasSubstr("Hidden=true\n"));
  EXPECT_TRUE(repair_autostart(false, entry, program));
  EXPECT_FALSE(fs::exists(entry));
}

TEST_F(Entries, OnlyOurOwnOfTheLoginAreChanged) {
  // In the second one the name is merely an argument of sh, which doesn't make the entry ours.
  for (const std::string foreign : {"[Desktop Entry]\nExec=/bin/sh\n",
                                    "[Desktop Entry]\nExec=sh -c quillvox\n", "no entry at all"}) {
    write(foreign);
    EXPECT_FALSE(set_autostart(true, entry, program));
    EXPECT_FALSE(set_autostart(false, entry, program));
    EXPECT_FALSE(repair_autostart(true, entry, program));
    EXPECT_EQ(content(), foreign);
  }
  // Neither of these is the path in program, yet both count as our own: the first has an option
  // behind it, the second is quoted and has its percent sign doubled.
  for (const char* own : {"/bin/quillvox --some-option", "\"/usr/100%% gone/other\""}) {
    write(std::string("[Desktop Entry]\nExec=") + own + "\n");
    EXPECT_TRUE(set_autostart(false, entry, program)) << own;
  }
}

TEST_F(Entries, ThatOfTheMenuIsWrittenUnlessItStartsTheProgram) {
  // The picture lies next to the program, and the Icon line is expected to name it by its full
  // path.
  std::ofstream(folder / "quillvox.svg") << "picture";
  const fs::path installed = folder / "quillvox";
  EXPECT_EQ(keep_menu_entry(entry, installed), true);
  EXPECT_THAT(content(), HasSubstr("\nExec=" + installed.string() + "\n"));
  EXPECT_THAT(content(), HasSubstr("\nExec=" + installed.string() + " --remove\n"));
  EXPECT_THAT(content(), HasSubstr("\nIcon=" + (folder / "quillvox.svg").string() + "\n"));
  // A line that somebody has added shows whether the file is written again: it must survive as
  // long as the entry starts the right program.
  const std::string arranged = content() + "X-Mine=yes\n";
  write(arranged);
  EXPECT_EQ(keep_menu_entry(entry, installed), false);
  EXPECT_EQ(content(), arranged);
  // The entry is rewritten for the new path, but the answer is false, as one was shown in the menu
  // before. True comes back when there was none, or only a hidden one.
  EXPECT_EQ(keep_menu_entry(entry, "/opt/quillvox"), false);
  EXPECT_THAT(content(), HasSubstr("\nExec=/opt/quillvox\n"));
}

TEST_F(Entries, AHiddenOneGivesWayToThatOfTheMenu) {
  EXPECT_TRUE(keep_hidden_entry(entry, "/build/quillvox"));
  EXPECT_THAT(content(), HasSubstr("\nNoDisplay=true\n"));
  EXPECT_EQ(keep_menu_entry(entry, "/opt/quillvox"), true);
  const std::string shown = content();
  EXPECT_THAT(shown, Not(HasSubstr("NoDisplay")));
  // The other direction: a hidden entry for another program succeeds without touching the one that
  // is shown.
  EXPECT_TRUE(keep_hidden_entry(entry, "/build/quillvox"));
  EXPECT_EQ(content(), shown);
}

}  // namespace
}  // namespace quillvox::desktop
