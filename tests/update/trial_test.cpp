/*
 * Tries out a newly installed version while the old one can still go on. The test process plays
 * the old version and runs shell scripts as the new one, in a temporary folder with two installed
 * versions, a link to the old one and some user data. A trial is arranged with arrange_trial, run
 * with try_next_version and concluded with settle, called for the version that goes on. The tests
 * then look at the link, the marker files and the user data.
 */
#include "service/update/trial.h"

#include <gmock/gmock.h>
#include <gtest/gtest.h>
#include <sys/wait.h>
#include <unistd.h>

#include <fstream>

#include "base/sqlite.h"
#include "service/update/installed_tree.h"
#include "support/temporary_folder.h"

namespace quillvox::update {
namespace {

namespace fs = std::filesystem;

using base::Sqlite;
using testing::UnorderedElementsAre;

std::string content_of(const fs::path& file) {
  std::ifstream stream(file, std::ios::binary);
  return {std::istreambuf_iterator<char>(stream), {}};
}

// The old version is this process, the new one a script.
class Trial : public testing::Test {
 protected:
  Trial() {
    setenv("XDG_DATA_HOME", folder.path().c_str(), 1);  // for the log
    install("0.12.16", "");
    install("0.12.17", "");
    fs::create_symlink("0.12.16", root / "app");
    fs::create_directories(data);
    std::ofstream(data / "settings_store.json") << "mine";
    Sqlite::open(database, Sqlite::Mode::Create).execute("CREATE TABLE texts AS SELECT 'old' text");
  }

  // The folder gets the full name but installed.ini its first seven characters, so "0.12.16-2"
  // holds version 0.12.16. A second call for the same version replaces its program, which is how a
  // test chooses what the new version does.
  void install(const std::string& version, const std::string& program) const {
    const fs::path place = root / version;
    fs::create_directories(place / "speech");
    std::ofstream(place / "quillvox") << "#!/bin/sh\n" << program << "\n";
    fs::permissions(place / "quillvox", fs::perms::owner_all);
    std::ofstream(place / "speech/model") << "a model";
    std::ofstream(place / "installed.ini")
        << "[product]\nid=local.quillvox.desktop\nversion=" << version.substr(0, 7)
        << "\n[owned]\ninstalled.ini=1\nquillvox=1\nspeech=1\nspeech/model=1\n";
  }

  // True: the new version runs.
  bool start() const {
    return try_next_version(old, data, {"quillvox", "--start-hidden"}, [&] {
      setenv("ROOT", root.c_str(), 1);
      setenv("DATA", data.c_str(), 1);
    });
  }
  std::string text() const {
    auto db = Sqlite::open(database, Sqlite::Mode::ReadWrite);
    auto row = db.prepare("SELECT text FROM texts").bind();
    return row.step() ? std::string(row.text(0)) : "";
  }
  std::vector<std::string> versions() const {
    std::vector<std::string> found;
    for (const auto& entry : fs::directory_iterator(root)) {
      // is_directory follows links, so without the second condition the link `app` would count as
      // a version.
      if (entry.is_directory() && !entry.is_symlink()) found.push_back(entry.path().filename());
    }
    return found;
  }
  void expect_data_as_before() const {
    EXPECT_EQ(text(), "old");
    EXPECT_EQ(content_of(data / "settings_store.json"), "mine");
    EXPECT_FALSE(fs::exists(data / "before-update.back"));
  }

  const test::TemporaryFolder folder;
  const fs::path root = folder / "lib", data = folder / "local.quillvox.desktop";
  const fs::path database = data / "product-profile.sqlite3";
  const base::Installation old{root, "0.12.16"}, next{root, "0.12.17"};
};

// Ends with a semicolon, so that a test can append the command that ends the script.
constexpr char kSpoil[] =
    "echo spoilt >$DATA/settings_store.json; echo spoilt >$DATA/product-profile.sqlite3;";

TEST_F(Trial, OfAVersionThatWorksMovesTheLink) {
  // The first argument in start is the program's own name, so the script sees just --start-hidden.
  // It reports success by deleting update-pending.json.
  install("0.12.17", "test \"$*\" = --start-hidden && rm $ROOT/update-pending.json");
  EXPECT_FALSE(start());
  ASSERT_TRUE(arrange_trial(old, "0.12.17"));
  EXPECT_TRUE(start());

  // What that version itself does.
  ASSERT_TRUE(arrange_trial(old, "0.12.17"));
  EXPECT_TRUE(is_on_trial(next));
  settle(next, data);
  EXPECT_EQ(fs::read_symlink(root / "app"), "0.12.17");
  EXPECT_FALSE(is_on_trial(next));
  EXPECT_FALSE(fs::exists(data / "before-update"));
  EXPECT_FALSE(has_failed(next, "0.12.17"));
}

TEST_F(Trial, OfAVersionThatFailsLeavesEverythingAsItWas) {
  // An exit code of 0 fails as well, since the script leaves update-pending.json where it is. The
  // last program spoils the data before it dies, so the check below shows that it was put back.
  const std::string programs[] = {"exit 0", "exit 127", std::string(kSpoil) + "kill -9 $$"};
  for (const auto& program : programs) {
    install("0.12.17", program);
    ASSERT_TRUE(arrange_trial(old, "0.12.17"));
    EXPECT_FALSE(start()) << program;
    expect_data_as_before();
    EXPECT_FALSE(has_failed(old, "0.12.17"));  // perhaps the old one doesn't work either
    settle(old, data);
    EXPECT_TRUE(has_failed(old, "0.12.17"));
    EXPECT_EQ(fs::read_symlink(root / "app"), "0.12.16");
    EXPECT_FALSE(arrange_trial(old, "0.12.17"));
    // While this file names 0.12.17, arrange_trial refuses it, and the next round couldn't begin.
    fs::remove(root / "update-failed.txt");
  }
}

TEST_F(Trial, ThatIsInterruptedBeginsAnewThreeTimesInAll) {
  install("0.12.17", std::string(kSpoil) + "kill -9 $PPID");
  ASSERT_TRUE(arrange_trial(old, "0.12.17"));
  for (int i = 0; i < 3; ++i) {
    const pid_t child = fork();
    // In a child, because the script kills the process that runs it. _exit leaves out the
    // destructors, so the child doesn't clean up the fixture that the parent still uses.
    if (child == 0) _exit(start());
    int status = 0;
    waitpid(child, &status, 0);
    ASSERT_TRUE(WIFSIGNALED(status));
    if (i == 0) settle(old, data);  // as if the disk had been full: nobody is to blame
    EXPECT_FALSE(has_failed(old, "0.12.17"));
  }
  // After three interrupted attempts the fourth call must not run the script, whose parent would
  // now be the test itself.
  EXPECT_FALSE(start());
  expect_data_as_before();
  settle(old, data);
  EXPECT_TRUE(has_failed(old, "0.12.17"));
}

// A database that a crash has left, with changes that stand beside it.
TEST_F(Trial, KeepsWhatADatabaseHasNotTakenInYet) {
  const pid_t child = fork();
  if (child == 0) {
    auto db = Sqlite::open(database, Sqlite::Mode::ReadWrite);
    db.execute("PRAGMA journal_mode = WAL; UPDATE texts SET text = 'new'");
    // Leaves the connection open on purpose: a proper close would move the changes into the
    // database and delete the -wal file.
    _exit(0);
  }
  waitpid(child, nullptr, 0);
  ASSERT_GT(fs::file_size(database.string() + "-wal"), 0);
  install("0.12.17", std::string(kSpoil) + "rm $DATA/*-wal; exit 1");
  ASSERT_TRUE(arrange_trial(old, "0.12.17"));
  EXPECT_FALSE(start());
  // The new text stood in the -wal file, which the script deleted, so a copy of the main file
  // alone would give "old".
  EXPECT_EQ(text(), "new");
}

TEST_F(Trial, EndsWhenAnotherVersionIsInstalledByHand) {
  install("0.12.18", "");
  install("0.12.17", std::string(kSpoil) + "exit 1");
  ASSERT_TRUE(arrange_trial(old, "0.12.17"));
  EXPECT_FALSE(start());
  const base::Installation by_hand{root, "0.12.18"};
  // The trial was arranged for 0.12.16. Version 0.12.18 doesn't run it, and settle drops it
  // without blaming 0.12.17.
  EXPECT_FALSE(try_next_version(by_hand, data, {"quillvox"}, [] {}));
  settle(by_hand, data);
  EXPECT_FALSE(has_failed(by_hand, "0.12.17"));
  EXPECT_FALSE(fs::exists(root / "update-pending.json"));
}

TEST_F(Trial, IsOnlyForNewerPrograms) {
  install("0.12.15", "");
  install("0.12.16-2", "");
  fs::create_directory(root / "0.12.20");
  // In turn: an older version, the running one, the same version in another folder, a folder
  // without installed.ini, and no folder.
  for (const char* name : {"0.12.15", "0.12.16", "0.12.16-2", "0.12.20", "0.12.21"}) {
    EXPECT_FALSE(arrange_trial(old, name)) << name;
  }
}

TEST_F(Trial, OldVersionsGoWithWhatBelongsToThem) {
  install("0.12.15", "");
  install("0.12.16-2", "");
  install("0.12.14", "");
  std::ofstream(root / "0.12.14/speech/mine") << "a file of the user's own";
  std::ofstream(root / "0.12.13") << "no folder";
  remove_old_versions(old);
  // 0.12.14 stays for the file that its installed.ini doesn't list, though its own files go.
  // 0.12.17 is newer, and 0.12.13 is a file, which versions() passes over.
  EXPECT_THAT(versions(), UnorderedElementsAre("0.12.14", "0.12.16", "0.12.17"));
  EXPECT_TRUE(fs::exists(root / "0.12.14/speech/mine"));
  EXPECT_FALSE(fs::exists(root / "0.12.14/quillvox"));

  remove_old_versions(next);  // which the link doesn't name
  EXPECT_TRUE(fs::exists(root / "0.12.16"));
  std::ofstream(root / "update-failed.txt") << "0.12.17";
  remove_old_versions(old);
  EXPECT_FALSE(fs::exists(root / "0.12.17"));
}

}  // namespace
}  // namespace quillvox::update
