/*
 * Opens the profile database, creating folder and file if needed, and makes sure that the path
 * keeps leading to the same physical file. The file is pinned by a descriptor before SQLite opens
 * it, and its identity is compared again before the migrations run. For the main database the mark
 * of a whole file is deleted on opening and written after closing, so a run that was killed leaves
 * none. Every failure to open ends in an exception.
 */
#include "store/profile/profile_db.h"

#include <fcntl.h>
#include <linux/magic.h>
#include <sys/stat.h>
#include <sys/vfs.h>

#include <cerrno>
#include <initializer_list>
#include <stdexcept>
#include <string>

#include "store/profile/mending.h"
#include "store/profile/schema.h"

namespace quillvox::profile {
namespace {

[[noreturn]] void refuse(const std::string& reason) {
  throw std::runtime_error(reason);
}

[[noreturn]] void fail_to_open(std::string_view reason) {
  refuse("open product profile database: " + std::string(reason));
}

std::filesystem::path make_profile_folder(const std::filesystem::path& path) {
  if (path.empty()) refuse("cannot make an empty path absolute");
  auto folder = base::make_private_folders(path);
  if (!folder) {
    refuse("create product profile directory: " +
           std::string(base::file_error_text(folder.error())));
  }
  // SQLite's locks can't be relied on over a network.
  struct statfs volume {};
  // A volume whose type can't be learned is refused as well.
  if (::statfs(folder->c_str(), &volume) != 0) refuse("unresolved profile volume");
  for (long network : std::initializer_list<long>{
           NFS_SUPER_MAGIC, SMB_SUPER_MAGIC, CIFS_SUPER_MAGIC, SMB2_SUPER_MAGIC, AFS_SUPER_MAGIC,
           AFS_FS_MAGIC, CODA_SUPER_MAGIC, CEPH_SUPER_MAGIC}) {
    if (volume.f_type == network) refuse("network or unresolved profile volume unsupported");
  }
  return *folder;
}

void check_kind(const base::FileFacts& facts) {
  if (facts.link) refuse("profile file symlink unsupported");
  if (!facts.regular) refuse("profile database is not a file");
  // SQLite names the journal after the path, so a file with two names could get two journals, and
  // one of them would be missed after a crash.
  if (facts.links != 1) refuse("profile database hard links unsupported");
}

// Creates the file when it is missing, and holds on to it without opening it for reading.
base::FileDescriptor find_file(const std::filesystem::path& path) {
  auto facts = base::facts_of_path(path);
  if (!facts && facts.error() == base::FileError::NotFound) {
    ::mknod(path.c_str(), S_IFREG | 0600, 0);  // makes it without opening it
    // Asked again instead of trusting mknod's result: if another process was quicker, mknod fails
    // but the file is there.
    facts = base::facts_of_path(path);
  }
  if (!facts) fail_to_open(base::file_error_text(facts.error()));
  check_kind(*facts);
  // Closing an ordinary descriptor would drop the POSIX locks that SQLite holds on the file in
  // this process; one opened with O_PATH doesn't. While it is held, the inode number can't go to
  // another file.
  base::FileDescriptor file(::open(path.c_str(), O_PATH | O_NOFOLLOW | O_CLOEXEC));
  if (!file) fail_to_open(base::file_error_text(base::file_error_from(errno)));
  return file;
}

// Asks the descriptor and not the path, which may lead elsewhere by now.
base::FileIdentity identity_of(const base::FileDescriptor& file) {
  auto facts = base::facts_of(file.get());
  if (!facts) refuse("unresolved physical profile identity");
  return facts->identity;
}

base::Sqlite open_database(const std::filesystem::path& path) {
  try {
    return base::Sqlite::open(path, base::Sqlite::Mode::ReadWrite);
  } catch (const base::SqliteError& error) {
    fail_to_open(error.what());
  }
}

}  // namespace

ProfileDb::ProfileDb(const std::filesystem::path& folder, std::string name)
    : folder_(make_profile_folder(folder)),
      name_(std::move(name)),
      file_(find_file(folder_ / name_)),
      identity_(identity_of(file_)),
      connection_(open_database(folder_ / name_)) {
  if (name_ == kFileName) forget_whole(folder_);  // until it is closed
  // A journal that is emptied costs half the time of one that is made anew for each transaction.
  connection_.execute(
      "PRAGMA foreign_keys = 1; PRAGMA synchronous = FULL; PRAGMA secure_delete = 1;"
      "PRAGMA journal_mode = TRUNCATE");
  base::Transaction transaction(connection_);
  // SQLite opened the file by its path, after it was pinned. This catches an exchange in between,
  // before migrate writes anything.
  check_physical_file();
  migrate(connection_);
  {
    // The block ends the statement before the commit.
    auto row =
        connection_.prepare("SELECT profile_id FROM product_profile_identity WHERE slot = 1");
    auto id = row.step() ? base::Uuid::parse(row.text(0)) : std::nullopt;
    if (!id) refuse("profile identity missing");
    profile_id_ = *id;
  }
  transaction.commit();
}

// Moving the connection into a local closes it at the end of the block. mark_whole reads the file
// afterwards, when nothing changes it any more. If the constructor throws, this doesn't run, and
// the next start finds no mark.
ProfileDb::~ProfileDb() {
  { const base::Sqlite closed = std::move(connection_); }
  if (name_ == kFileName && !damaged_) mark_whole(folder_);
}

void ProfileDb::check_physical_file() const {
  auto facts = base::facts_of_path(folder_ / name_);
  if (!facts) refuse("profile file: " + std::string(base::file_error_text(facts.error())));
  check_kind(*facts);
  // A file that was moved away and replaced by another of the same name has another identity.
  if (facts->identity != identity_) refuse("profile file replaced");
}

}  // namespace quillvox::profile
