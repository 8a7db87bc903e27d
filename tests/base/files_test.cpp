/*
 * Tries the file functions on real files in a temporary folder: replacing a file through a staged
 * copy, creating one without replacing, locking, removing by identity, and sealing bytes with a
 * key kept in a file. The program's own renameat2 and linkat pass calls on to the kernel, or
 * refuse them while on_a_stick is set. OnDiskOrStick sets that flag for the length of a test, so
 * the same steps run both ways. Many tests end by counting the folder's entries, which shows
 * whether a temporary file was left.
 */
#include "base/files.h"

#include <fcntl.h>
#include <gtest/gtest.h>
#include <signal.h>
#include <sys/stat.h>
#include <sys/syscall.h>
#include <sys/wait.h>
#include <sys/xattr.h>
#include <unistd.h>

#include <chrono>
#include <fstream>
#include <random>
#include <thread>

#include "base/sealing.h"
#include "support/temporary_folder.h"

// Stands in for a stick with exFAT, where a file has one name only and two can't be exchanged.
static bool on_a_stick = false;

// A function that the program defines itself is found before the C library's, so the code under
// test calls this one. A rename without flags works on the stick too; only the special kinds are
// refused.
extern "C" int renameat2(int from, const char* old_name, int to, const char* new_name,
                         unsigned flags) noexcept {
  if (on_a_stick && flags) return errno = EINVAL, -1;
  return int(syscall(SYS_renameat2, from, old_name, to, new_name, flags));
}
extern "C" int linkat(int from, const char* old_name, int to, const char* new_name,
                      int flags) noexcept {
  // EPERM is what Linux answers where a file system has no hard links.
  if (on_a_stick) return errno = EPERM, -1;
  return int(syscall(SYS_linkat, from, old_name, to, new_name, flags));
}

namespace quillvox::base {
namespace {

namespace fs = std::filesystem;

// An error becomes a text in parentheses, so a failed comparison shows the reason and nothing is
// dereferenced in vain.
std::string content(const fs::path& path) {
  auto bytes = read_file(path, 1 << 20);
  return bytes ? std::string(as_text(*bytes))
               : "(" + std::string(file_error_text(bytes.error())) + ")";
}

std::size_t entries(const fs::path& folder) {
  return std::distance(fs::directory_iterator(folder), fs::directory_iterator());
}

TEST(StagedFile, KeepsOwnerGroupAndMode) {
  test::TemporaryFolder folder;
  fs::path path = folder / "settings.json";
  ASSERT_TRUE(replace_file(path, as_bytes("old")));
  struct stat before, after;
  ASSERT_EQ(stat(path.c_str(), &before), 0);
  EXPECT_EQ(before.st_mode & 0777, 0600u);
  ASSERT_EQ(chmod(path.c_str(), 0640), 0);
  // Only root may give a file away. For other users the check of owner and group below compares
  // their own ids.
  if (geteuid() == 0) {
    ASSERT_EQ(chown(path.c_str(), 1234, 2345), 0);
  }
  // Read again, because the mode and perhaps the owner have changed since the first look.
  ASSERT_EQ(stat(path.c_str(), &before), 0);

  ASSERT_TRUE(replace_file(path, as_bytes("new")));
  ASSERT_EQ(stat(path.c_str(), &after), 0);
  EXPECT_EQ(content(path), "new");
  EXPECT_EQ(after.st_mode & 0777, 0640u);
  EXPECT_EQ(after.st_uid, before.st_uid);
  EXPECT_EQ(after.st_gid, before.st_gid);
  EXPECT_EQ(entries(folder.path()), 1u);
}

// A folder can hand access rules down to its new files. The old file has none of them.
TEST(StagedFile, TakesNoAccessRulesFromItsFolder) {
  test::TemporaryFolder folder;
  fs::path path = folder / "file";
  ASSERT_TRUE(replace_file(path, as_bytes("old")));
  ASSERT_EQ(chmod(path.c_str(), 0640), 0);

  // Eight bytes each, and with the version in front 44 bytes without padding, as the kernel
  // expects the attribute's value.
  struct Entry {
    std::uint16_t who, rights;
    std::uint32_t id;
  };
  // Version 2: the owner, the user 1234, the group, the mask, all others.
  const struct {
    std::uint32_t version = 2;
    Entry entries[5] = {{1, 7, ~0u}, {2, 7, 1234}, {4, 0, ~0u}, {16, 7, ~0u}, {32, 0, ~0u}};
  } rules;
  if (setxattr(folder.path().c_str(), "system.posix_acl_default", &rules, sizeof rules, 0) != 0) {
    GTEST_SKIP() << "no access rules on this file system";
  }
  ASSERT_TRUE(replace_file(path, as_bytes("new")));
  // With a size of zero the call only asks for the length. A negative result means that the file
  // has no such attribute.
  EXPECT_LT(getxattr(path.c_str(), "system.posix_acl_access", nullptr, 0), 0);
  struct stat status;
  ASSERT_EQ(stat(path.c_str(), &status), 0);
  EXPECT_EQ(status.st_mode & 0777, 0640u);
}

TEST(StagedFile, RefusesALinkAndLeavesItsTarget) {
  test::TemporaryFolder folder;
  ASSERT_TRUE(replace_file(folder / "target", as_bytes("theirs")));
  fs::create_symlink("target", folder / "link");
  EXPECT_EQ(replace_file(folder / "link", as_bytes("ours")), std::unexpected(FileError::Link));
  EXPECT_EQ(content(folder / "target"), "theirs");
  EXPECT_EQ(content(folder / "link"), "(a symbolic link stands in its place)");
}

class OnDiskOrStick : public testing::TestWithParam<bool> {
 protected:
  // Set before the test's body runs, and cleared in the destructor, so that the other tests have
  // the real calls.
  OnDiskOrStick() { on_a_stick = GetParam(); }
  ~OnDiskOrStick() override { on_a_stick = false; }
};
INSTANTIATE_TEST_SUITE_P(Files, OnDiskOrStick, testing::Bool());

TEST_P(OnDiskOrStick, AReplacedFileCanBeTakenBack) {
  test::TemporaryFolder folder;
  ASSERT_TRUE(replace_file(folder / "a", as_bytes("old")));
  // "a" has an old file to bring back, while "fresh" has none, so taking it back must remove the
  // name again.
  for (const char* name : {"a", "fresh"}) {
    auto staged = StagedFile::create(folder / name);
    ASSERT_TRUE(staged && write_all(staged->descriptor(), as_bytes("new")) && staged->finish() &&
                staged->publish());
    EXPECT_EQ(content(folder / name), "new");
    ASSERT_TRUE(staged->revert());
  }
  EXPECT_EQ(content(folder / "a"), "old");
  EXPECT_EQ(entries(folder.path()), 1u);
}

TEST_P(OnDiskOrStick, ANewFileReplacesNone) {
  test::TemporaryFolder folder;
  const auto open = open_folder(folder.path());
  for (const char* text : {"first", "second"}) {
    auto file = NewFile::create(open->get(), "a");
    ASSERT_TRUE(file && write_all(file->descriptor(), as_bytes(text)));
    // The second one finds the name taken. Its temporary file must go with the object at the end
    // of the round, or the count below would be two.
    EXPECT_EQ(file->publish().has_value(), text == std::string("first"));
  }
  EXPECT_EQ(content(folder / "a"), "first");
  EXPECT_EQ(entries(folder.path()), 1u);
}

TEST_P(OnDiskOrStick, AnotherProgramsChangeIsNoticed) {
  test::TemporaryFolder folder;
  ASSERT_TRUE(replace_file(folder / "a", as_bytes("old")));
  for (const char* name : {"a", "fresh"}) {
    auto staged = StagedFile::create(folder / name);
    ASSERT_TRUE(staged && write_all(staged->descriptor(), as_bytes("ours")) && staged->finish());
    // Comes between finish and publish: "a" is overwritten in place, and "fresh" appears where
    // there was no file.
    std::ofstream(folder / name) << "theirs";
    EXPECT_EQ(staged->publish(), std::unexpected(FileError::Changed));
    EXPECT_EQ(content(folder / name), "theirs");
  }
  EXPECT_EQ(entries(folder.path()), 2u);
}

// A process that replaces the file in a loop is killed at random moments.
TEST(StagedFile, SurvivesTwoHundredKills) {
  test::TemporaryFolder folder;
  fs::path path = folder / "file";
  // They differ in length and in every byte, so a cut or mixed file equals neither.
  const std::string one(20'000, '1'), two(30'000, '2');
  ASSERT_TRUE(replace_file(path, as_bytes(one)));
  // So that slow disks see as many replacements before each kill as fast ones.
  const auto start = std::chrono::steady_clock::now();
  for (int i = 0; i < 10; ++i) ASSERT_TRUE(replace_file(path, as_bytes(one)));
  // The time of about three and a third replacements. If one takes 3 ms, ten take 30 and this is
  // 10 ms, so the kill below falls up to 10 ms after the child's first replacement.
  const std::chrono::nanoseconds some = (std::chrono::steady_clock::now() - start) / 3;
  std::mt19937 random(1);
  int seen_one = 0;
  int begun[2];
  ASSERT_EQ(pipe(begun), 0);
  for (int kill_number = 0; kill_number < 200; ++kill_number) {
    pid_t child = fork();
    if (child == 0) {
      // Starts at the kill's number, so that the first text written alternates from child to
      // child. The loop has no end; only the kill stops it.
      for (int i = kill_number;; ++i) {
        (void)replace_file(path, as_bytes(i % 2 ? one : two));
        if (i == kill_number) (void)!write(begun[1], "", 1);
      }
    }
    char byte;
    // Waits for the byte that the child sends after its first replacement, so that the time fork
    // takes doesn't use up the delay.
    ASSERT_EQ(read(begun[0], &byte, 1), 1);
    std::this_thread::sleep_for(some * (random() % 1000) / 1000);
    kill(child, SIGKILL);
    // Once the child is collected it can't replace the file any more while it is read.
    waitpid(child, nullptr, 0);
    std::string now = content(path);
    ASSERT_TRUE(now == one || now == two) << "after kill " << kill_number << ": " << now.size();
    seen_one += now == one;
  }
  close(begun[0]);
  close(begun[1]);
  // Both texts must have been found, or the kills would have always met the same state.
  EXPECT_GT(seen_one, 0);
  EXPECT_LT(seen_one, 200);
  auto open = open_folder(folder.path());
  // A killed child can't clean up after itself, so its temporary files are left to this sweep.
  sweep_temporary_files(open->get());
  EXPECT_EQ(entries(folder.path()), 1u);
}

TEST(NewFile, NeverReplaces) {
  test::TemporaryFolder folder;
  auto open = open_folder(folder.path());
  auto first = NewFile::create(open->get(), "a");
  // Creating a second one under the same name succeeds, since the name is only taken by publish.
  auto second = NewFile::create(open->get(), "a");
  ASSERT_TRUE(write_all(first->descriptor(), as_bytes("first")));
  ASSERT_TRUE(first->publish());
  EXPECT_EQ(second->publish(), std::unexpected(FileError::Exists));
  // Overwriting it with an error destroys the file object, which has to remove its temporary file
  // before the entries are counted.
  second = std::unexpected(FileError::Io);
  EXPECT_EQ(content(folder / "a"), "first");
  EXPECT_EQ(entries(folder.path()), 1u);
}

TEST(FileLock, IsRefusedToASecondHolderInTheSameProcess) {
  test::TemporaryFolder folder;
  auto open = open_folder(folder.path());
  ASSERT_TRUE(create_file_at(open->get(), "lock"));
  auto take = [&](FileLock::Kind kind) {
    // Opens the file anew each time, so the holders have separate descriptors though they share a
    // process.
    return FileLock::take(std::move(*open_file_at(open->get(), "lock")), kind);
  };
  auto shared = take(FileLock::Kind::Shared);
  EXPECT_TRUE(shared);
  // This second shared lock is a temporary and is released at the end of the line; the one in
  // "shared" is what makes the next attempt fail.
  EXPECT_TRUE(take(FileLock::Kind::Shared));
  EXPECT_EQ(take(FileLock::Kind::Exclusive).error(), FileError::Busy);
  shared = std::unexpected(FileError::Io);
  EXPECT_TRUE(take(FileLock::Kind::Exclusive));
}

TEST(RemoveIfSame, LeavesAFileThatTookTheName) {
  test::TemporaryFolder folder;
  auto open = open_folder(folder.path());
  // Stays open to the end, so the file system can't give the removed file's inode number to the
  // new one, which would make the two look alike.
  auto held = create_file_at(open->get(), "a");
  auto identity = facts_of(held->get())->identity;
  fs::remove(folder / "a");
  ASSERT_TRUE(create_file_at(open->get(), "a"));
  EXPECT_EQ(remove_if_same(open->get(), "a", identity), std::unexpected(FileError::Changed));
  EXPECT_EQ(entries(folder.path()), 1u);
}

TEST(Sealer, OpensOnlyWithTheSameContextAndKey) {
  test::TemporaryFolder folder;
  fs::path key_file = folder / "config" / "user.key";
  auto sealer = Sealer::for_user(key_file);
  ASSERT_TRUE(sealer);
  Bytes sealed = sealer->seal(as_bytes("context"), as_bytes("secret"));
  // Sealing the same text twice must give different bytes.
  EXPECT_NE(sealed, sealer->seal(as_bytes("context"), as_bytes("secret")));

  // Reads the key file that the first sealer left, so what one sealed the other can open.
  auto again = Sealer::for_user(key_file);
  auto opened = again->open(as_bytes("context"), sealed);
  ASSERT_TRUE(opened);
  EXPECT_EQ(as_text(*opened), "secret");
  EXPECT_TRUE(again->open({}, again->seal({}, {}))->empty());

  EXPECT_FALSE(again->open(as_bytes("Context"), sealed));
  EXPECT_FALSE(Sealer::for_user(folder / "other" / "user.key")->open(as_bytes("context"), sealed));
  for (std::size_t i = 0; i < sealed.size(); ++i) {
    // A fresh copy each time, so exactly one bit differs, and every position is tried.
    Bytes changed = sealed;
    changed[i] ^= 1;
    EXPECT_FALSE(again->open(as_bytes("context"), changed)) << "byte " << i;
  }
  EXPECT_FALSE(again->open(as_bytes("context"), ByteView(sealed).first(40)));
}

}  // namespace
}  // namespace quillvox::base
