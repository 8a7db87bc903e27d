// Backups of the user's clipboard, written before a dictated text takes its place.
//
// A backup is a file "<backup id as 32 digits>.backup" in the folder "clipboard-recovery" beside
// the profile's database. It is sealed for the user; the context is the 40 bytes "quillvox
// clipboard backup, do not change" and the three ids. Inside:
//
//   "C07CLIP"    7 bytes
//   version      1 byte, 4
//   profile id, attempt id, backup id   16 bytes each
//   count        1 byte, at most 32
//   then for each form, in the order in which its program offered them:
//     length of the target's name   2 bytes, little-endian, and the name
//     length of the type's name     2 bytes, little-endian, and the name
//     format     1 byte: 8, 16 or 32
//     length     4 bytes, little-endian, and the content; at most 16 MiB for all forms together
//   SHA-256 of everything before it   32 bytes
#pragma once

#include <cstdint>
#include <expected>
#include <filesystem>
#include <string>
#include <vector>

#include "base/digest.h"
#include "base/files.h"
#include "base/sealing.h"
#include "base/time.h"
#include "base/uuid.h"
#include "system/desktop/clipboard.h"

namespace quillvox::delivery {

enum class BackupError : std::uint8_t {
  Capacity,    // more than a backup holds
  Format,      // not a backup, or one from a later version
  Integrity,   // damaged, or a backup with other ids
  Protection,  // sealed for somebody else
  Storage,     // the disk
};

struct BackupKey {
  base::Uuid attempt_id, backup_id;  // neither may be nil
};

// What became of a backup that was to be put back.
enum class BackupReturn : std::uint8_t {
  Done,
  ClipboardChanged,  // the user has copied something else since
  Unreadable,
};

// The backups of one profile. Any thread may call it.
class ClipboardBackups {
 public:
  // `parent` holds the profile's database. The folder is made when it is missing.
  static std::expected<ClipboardBackups, BackupError> open(const std::filesystem::path& parent,
                                                           const base::Uuid& profile_id,
                                                           base::Sealer sealer);

  // The backup is complete on disk, and was read back, when this returns. Never replaces one.
  std::expected<void, BackupError> write(const BackupKey& key,
                                         const desktop::ClipboardContent& content) const;
  std::expected<desktop::ClipboardContent, BackupError> read(const BackupKey& key) const;
  void remove(const BackupKey& key) const;

  // For the start of the program, which finds here only what a killed one has left.
  bool empty() const;
  struct Entry {
    base::Uuid id;
    base::UtcTime saved;
  };
  std::vector<Entry> list() const;
  void remove_all() const;  // unfinished ones as well

 private:
  std::vector<std::string> files() const;
  ClipboardBackups(base::FileDescriptor folder, const base::Uuid& profile_id, base::Sealer sealer)
      : folder_(std::move(folder)), profile_id_(profile_id), sealer_(std::move(sealer)) {}

  base::FileDescriptor folder_;
  base::Uuid profile_id_;
  base::Sealer sealer_;
};

// Puts a backup back after the program that wrote it was killed: where the clipboard is empty, or
// still holds the text with this digest.
BackupReturn put_back(const ClipboardBackups& backups, const BackupKey& key,
                      const base::Sha256Digest& text, desktop::Clipboard& clipboard);

}  // namespace quillvox::delivery
