/*
 * Writes clipboard content as backup files into a private folder and reads it back. A file opens
 * with the attempt, profile and sealing key it was written with, and each test changes one of
 * these, the size or the file itself, to see which error comes back. The tests tell refusals by
 * protection, storage, capacity and format apart.
 */
#include "dictation/delivery/clipboard_backup.h"

#include <gmock/gmock.h>

#include <fstream>

#include "base/random.h"

namespace quillvox::delivery {
namespace {

using desktop::ClipboardContent;

// Fills the whole 32-byte key with one number, so equal numbers give sealers that can open each
// other's files and different numbers give ones that cannot.
base::Sealer sealer_for(std::uint8_t user) {
  return base::Sealer(base::SecretBytes(32, user));
}

class ClipboardBackupTest : public testing::Test {
 protected:
  // Mixes shapes that a backup has to keep: text outside ASCII, 300,000 random bytes, an item of
  // two 32-bit values and a very long name.
  ClipboardBackupTest() {
    base::SecretBytes picture(300'000);
    base::fill_random(picture);
    content = desktop::passing_text("моё");
    content.push_back({"image/png", "image/png", 8, picture});
    content.push_back({"_NUMBERS", "INTEGER", 32, base::SecretBytes(8, 7)});
    // An office program names a form after the document's path.
    content.push_back({"_LINK;" + std::string(500, 'p'), "STRING", 8, base::SecretBytes(3, 7)});
  }
  ~ClipboardBackupTest() override { std::filesystem::remove_all(folder); }

  ClipboardBackups open(const base::Uuid& profile_id, std::uint8_t user = 1) {
    return ClipboardBackups::open(folder, profile_id, sealer_for(user)).value();
  }
  // The file is named after the backup id alone. The attempt id is not in the name, so a key with
  // the wrong attempt still finds the file.
  std::filesystem::path file() const {
    return folder / "clipboard-recovery" / (key.backup_id.hex() + ".backup");
  }

  const std::filesystem::path folder =
      base::make_private_folders(std::filesystem::temp_directory_path() /
                                 ("clipboard-backup-" + base::Uuid::random().hex()))
          .value();
  const base::Uuid profile = base::Uuid::random();
  const BackupKey key{base::Uuid::random(), base::Uuid::random()};
  ClipboardContent content;
};

TEST_F(ClipboardBackupTest, ReturnsExactlyWhatWasWrittenToItsOwnerOnly) {
  auto backups = open(profile);
  ASSERT_TRUE(backups.write(key, content));
  EXPECT_TRUE(backups.read(key).value() == content);

  // Same backup id, other attempt. The error is Protection and not Storage, so the file was found
  // but did not open for this key. The next two checks do the same with another profile and
  // another sealing key.
  BackupKey other{base::Uuid::random(), key.backup_id};
  EXPECT_EQ(backups.read(other).error(), BackupError::Protection);
  EXPECT_EQ(open(base::Uuid::random()).read(key).error(), BackupError::Protection);
  EXPECT_EQ(open(profile, 2).read(key).error(), BackupError::Protection);

  EXPECT_EQ(backups.write(key, content).error(), BackupError::Storage) << "never replaces one";
  backups.remove(key);
  EXPECT_EQ(backups.read(key).error(), BackupError::Storage);
}

TEST_F(ClipboardBackupTest, NothingIsWrittenWhenItIsTooMuch) {
  auto backups = open(profile);
  // One byte above 16 MiB in total. Without the second item exactly 16 MiB remain, and that is
  // accepted. The write under the same key also shows that the refused one left no file, since an
  // existing backup is not replaced.
  ClipboardContent large{{"_ONE", "STRING", 8, base::SecretBytes(16 * 1024 * 1024)},
                         {"_TWO", "STRING", 8, base::SecretBytes(1)}};
  EXPECT_EQ(backups.write(key, large).error(), BackupError::Capacity);
  large.pop_back();
  EXPECT_TRUE(backups.write(key, large));

  // 33 bytes in all, so it is the number of forms that is refused here. The new backup id keeps
  // the file written above out of the way.
  ClipboardContent many(33, {"_ONE", "STRING", 8, base::SecretBytes(1)});
  EXPECT_EQ(backups.write({key.attempt_id, base::Uuid::random()}, many).error(),
            BackupError::Capacity);
}

TEST_F(ClipboardBackupTest, RefusesADamagedOrForeignFile) {
  auto backups = open(profile);
  ASSERT_TRUE(backups.write(key, content));
  // A second hard link makes the file reachable under another name, and it is refused until that
  // name is gone.
  std::filesystem::create_hard_link(file(), folder / "second name");
  EXPECT_EQ(backups.read(key).error(), BackupError::Format);
  std::filesystem::remove(folder / "second name");
  ASSERT_TRUE(backups.read(key));

  // Opening for reading and writing changes two bytes in place without cutting the file. The
  // temporary stream is closed at the end of the statement, so the change is on file before the
  // read.
  std::fstream(file(), std::ios::in | std::ios::out | std::ios::binary)
      .seekp(1000)
      .put('x')
      .put('y');
  EXPECT_EQ(backups.read(key).error(), BackupError::Protection);

  std::filesystem::rename(file(), folder / "elsewhere");
  // The link leads to the damaged file, yet the error is now Format: the link is refused before
  // its content matters.
  std::filesystem::create_symlink(folder / "elsewhere", file());
  EXPECT_EQ(backups.read(key).error(), BackupError::Format);
}

}  // namespace
}  // namespace quillvox::delivery
