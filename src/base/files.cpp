/*
 * Wraps Linux file calls so that a failure comes back as a `FileError` made from errno and an
 * opened descriptor has an owner that closes it. Lookups share one statx helper, and most opens
 * share one openat helper, which adds close-on-exec and refuses a link in the last place.
 * Functions that take a folder descriptor resolve names against that open folder, so a caller
 * keeps working in the same folder even when its path is renamed meanwhile. Locks belong to the
 * open file inside a `FileLock` and go when it is closed.
 */
#include "base/files.h"

#include <dirent.h>
#include <fcntl.h>
#include <sys/file.h>
#include <sys/stat.h>
#include <sys/statvfs.h>
#include <unistd.h>

#include <array>
#include <cerrno>
#include <memory>

namespace quillvox::base {
namespace {

// Must come straight after the call that failed: any other system call in between may overwrite
// errno.
std::unexpected<FileError> last_error() {
  return std::unexpected(file_error_from(errno));
}

FileFacts facts_from(const struct statx& status) {
  FileFacts facts;
  // Major number in the upper 32 bits, minor in the lower: device 8:1 becomes 0x800000001.
  facts.identity.device = std::uint64_t{status.stx_dev_major} << 32 | status.stx_dev_minor;
  facts.identity.inode = status.stx_ino;
  // The kernel sets this bit only when the file system reports a birth time. Without it birth
  // stays 0, and device and inode alone tell files apart.
  if (status.stx_mask & STATX_BTIME) {
    facts.identity.birth = status.stx_btime.tv_sec * 1'000'000'000 + status.stx_btime.tv_nsec;
  }
  facts.size = status.stx_size;
  facts.modified = status.stx_mtime.tv_sec * 1'000'000'000 + status.stx_mtime.tv_nsec;
  facts.changed = status.stx_ctime.tv_sec * 1'000'000'000 + status.stx_ctime.tv_nsec;
  facts.links = status.stx_nlink;
  facts.regular = S_ISREG(status.stx_mode);
  facts.folder = S_ISDIR(status.stx_mode);
  facts.link = S_ISLNK(status.stx_mode);
  return facts;
}

std::expected<FileFacts, FileError> look(int folder, const char* name, int flags) {
  struct statx status;
  if (statx(folder, name, flags, STATX_BASIC_STATS | STATX_BTIME, &status) != 0) {
    return last_error();
  }
  return facts_from(status);
}

std::expected<FileDescriptor, FileError> open_at(int folder, const std::string& name, int flags) {
  // For a link in the last place O_NOFOLLOW answers ELOOP, which `file_error_from` turns into
  // Link. The mode 0600 counts only when the flags hold O_CREAT.
  FileDescriptor file(openat(folder, name.c_str(), flags | O_CLOEXEC | O_NOFOLLOW, 0600));
  if (file) return file;
  if (errno == ENOTDIR) {  // what O_NOFOLLOW | O_DIRECTORY answers for a link
    auto facts = facts_at(folder, name);
    if (facts && facts->link) return std::unexpected(FileError::Link);
    // The look may have overwritten errno, so the first answer is put back for `last_error`.
    errno = ENOTDIR;
  }
  return last_error();
}

}  // namespace

std::string_view file_error_text(FileError error) {
  switch (error) {
    case FileError::NotFound:
      return "no such file or folder";
    case FileError::Exists:
      return "the file exists already";
    case FileError::Link:
      return "a symbolic link stands in its place";
    case FileError::WrongKind:
      return "not a file or folder of the expected kind";
    case FileError::Denied:
      return "permission denied";
    case FileError::NoSpace:
      return "no space left on the device";
    case FileError::Busy:
      return "in use by another program";
    case FileError::Changed:
      return "changed by another program";
    case FileError::TooLarge:
      return "too large";
    case FileError::Io:
      break;
  }
  return "input or output error";
}

// What isn't listed becomes Io, EINVAL for example. ELOOP can also come from too many links in the
// earlier parts of a path.
FileError file_error_from(int system_error) {
  switch (system_error) {
    case ENOENT:
      return FileError::NotFound;
    case EEXIST:
      return FileError::Exists;
    case ELOOP:
      return FileError::Link;
    case ENOTDIR:
    case EISDIR:
      return FileError::WrongKind;
    case EACCES:
    case EPERM:
    case EROFS:
      return FileError::Denied;
    case ENOSPC:
    case EDQUOT:
      return FileError::NoSpace;
    // What flock with LOCK_NB answers when another holder is in the way.
    case EWOULDBLOCK:
      return FileError::Busy;
    case EFBIG:
      return FileError::TooLarge;
    default:
      return FileError::Io;
  }
}

// Inode in bytes 16 to 23, birth in 24 to 31, highest byte first: inode 0x0102 puts 01 in byte 22
// and 02 in byte 23. Stored values are compared with later ones, so the layout must stay as it is.
Bytes stored_identity(const FileIdentity& identity) {
  Bytes bytes(32);
  for (int i = 0; i < 8; ++i) {
    bytes[std::size_t(16 + i)] = std::uint8_t(identity.inode >> (56 - 8 * i));
    bytes[std::size_t(24 + i)] = std::uint8_t(std::uint64_t(identity.birth) >> (56 - 8 * i));
  }
  return bytes;
}

void FileDescriptor::close() {
  // The number is forgotten before the system call, so a second close or the destructor can't
  // close a descriptor that has since been given to somebody else.
  if (number_ >= 0) ::close(release());
}

std::expected<FileFacts, FileError> facts_of(int descriptor) {
  // With AT_EMPTY_PATH the empty name means the descriptor itself, so the answer holds even after
  // the file was renamed or removed.
  return look(descriptor, "", AT_EMPTY_PATH);
}

std::expected<FileFacts, FileError> facts_at(int folder, const std::string& name) {
  return look(folder, name.c_str(), AT_SYMLINK_NOFOLLOW);
}

std::expected<FileFacts, FileError> facts_of_path(const std::filesystem::path& path) {
  return look(AT_FDCWD, path.c_str(), AT_SYMLINK_NOFOLLOW);
}

std::expected<FileDescriptor, FileError> open_folder(const std::filesystem::path& path) {
  return open_at(AT_FDCWD, path, O_RDONLY | O_DIRECTORY);
}

std::expected<FileDescriptor, FileError> open_folder_at(int folder, const std::string& name) {
  return open_at(folder, name, O_RDONLY | O_DIRECTORY);
}

std::expected<FileDescriptor, FileError> make_folder_at(int folder, const std::string& name) {
  // EEXIST doesn't say what is there. The open at the end decides: a plain file gives WrongKind, a
  // link gives Link. A folder made here has its name flushed in the parent before anyone gets to
  // use it.
  if (mkdirat(folder, name.c_str(), 0700) == 0) {
    if (auto flushed = flush_names(folder); !flushed) return std::unexpected(flushed.error());
  } else if (errno != EEXIST) {
    return last_error();
  }
  return open_folder_at(folder, name);
}

std::expected<FileDescriptor, FileError> open_file_at(int folder, const std::string& name,
                                                      bool write) {
  // Opening a pipe or a device could wait for ever.
  auto file = open_at(folder, name, (write ? O_RDWR : O_RDONLY) | O_NONBLOCK);
  if (!file) return file;
  // The kind is asked of the open descriptor, not of the name, which could belong to another file
  // by now. A folder opens for reading without complaint and is turned away here.
  auto facts = facts_of(file->get());
  if (!facts) return std::unexpected(facts.error());
  if (!facts->regular) return std::unexpected(FileError::WrongKind);
  return file;
}

std::expected<FileDescriptor, FileError> create_file_at(int folder, const std::string& name) {
  // O_EXCL makes the test and the creation one step: of two callers with the same name, one gets
  // the file and the other Exists. A link under that name also gives Exists, even when it points
  // nowhere.
  return open_at(folder, name, O_RDWR | O_CREAT | O_EXCL);
}

std::expected<std::vector<std::string>, FileError> names_in(int folder) {
  // A listing of its own: it closes its descriptor, and begins at the first name.
  auto copy = open_folder_at(folder, ".");
  if (!copy) return std::unexpected(copy.error());
  const std::unique_ptr<DIR, decltype([](DIR* open) { closedir(open); })> listing(
      fdopendir(copy->get()));
  if (!listing) return last_error();
  // From here closedir closes the descriptor. Released earlier, it would leak when fdopendir
  // fails; not released, it would be closed twice.
  copy->release();
  std::vector<std::string> names;
  // readdir answers null both at the end and on failure, and only errno tells them apart. It is
  // cleared again before each call, since adding a name may change it.
  errno = 0;
  while (const dirent* entry = readdir(listing.get())) {
    const std::string_view name = entry->d_name;
    if (name != "." && name != "..") names.emplace_back(name);
    errno = 0;
  }
  if (errno != 0) return last_error();
  return names;
}

std::expected<std::filesystem::path, FileError> make_private_folders(
    const std::filesystem::path& path) {
  std::filesystem::path built;
  // Goes down from the root: "/a/b" tries "/", "/a" and "/a/b" in turn. Normalising works on the
  // text alone, so ".." is gone before any link is looked at.
  for (const auto& part : std::filesystem::absolute(path).lexically_normal()) {
    built /= part;
    if (mkdir(built.c_str(), 0700) != 0 && errno != EEXIST) {
      // A parent that exists but can't be written answers EROFS or EACCES rather than EEXIST.
      int reason = errno;
      struct stat status;
      // Whatever is there already will do for now. If nothing is, the reason of mkdir is reported,
      // not that of this stat.
      if (stat(built.c_str(), &status) != 0) return std::unexpected(file_error_from(reason));
    }
  }
  std::unique_ptr<char, decltype(&std::free)> real(realpath(built.c_str(), nullptr), &std::free);
  if (!real) return last_error();
  struct stat status;
  if (stat(real.get(), &status) != 0) return last_error();
  // mkdir answers EEXIST for a plain file too, so the last part still has to prove that it is a
  // folder.
  if (!S_ISDIR(status.st_mode)) return std::unexpected(FileError::WrongKind);
  return std::filesystem::path(real.get());
}

std::expected<std::filesystem::path, FileError> make_own_folder(const std::filesystem::path& path) {
  auto made = make_private_folders(path);
  if (!made) return made;
  struct stat status;
  if (stat(made->c_str(), &status) != 0) return last_error();
  if (status.st_uid != geteuid()) return std::unexpected(FileError::Denied);
  // Some file systems know no rights.
  if (status.st_mode & 022) (void)chmod(made->c_str(), status.st_mode & 07755);
  return made;
}

std::expected<void, FileError> write_all(int descriptor, ByteView bytes) {
  while (!bytes.empty()) {
    // The system may take only a part: of 10 bytes with 4 written, the next round offers the
    // remaining 6. After an error the earlier parts stay written.
    ssize_t written = write(descriptor, bytes.data(), bytes.size());
    if (written < 0) {
      if (errno == EINTR) continue;
      return last_error();
    }
    bytes = bytes.subspan(written);
  }
  return {};
}

std::expected<Bytes, FileError> read_all(int descriptor, std::uint64_t limit) {
  Bytes bytes;
  // The size only guides the reservation. The file may grow meanwhile, so the loop reads until it
  // gets 0 bytes.
  if (auto facts = facts_of(descriptor); facts && facts->size <= limit)
    bytes.reserve(facts->size + 1);
  std::array<std::uint8_t, 65536> block;
  while (true) {
    ssize_t got = read(descriptor, block.data(), block.size());
    if (got < 0) {
      if (errno == EINTR) continue;
      return last_error();
    }
    if (got == 0) return bytes;
    // Checked before the block is added. With a limit of 10 and 8 bytes held, 2 more pass and 3
    // more give TooLarge; the content is never cut short.
    if (bytes.size() + got > limit) return std::unexpected(FileError::TooLarge);
    bytes.insert(bytes.end(), block.begin(), block.begin() + got);
  }
}

std::expected<Bytes, FileError> read_file(const std::filesystem::path& path, std::uint64_t limit) {
  auto file = open_file_at(AT_FDCWD, path);
  if (!file) return std::unexpected(file.error());
  return read_all(file->get(), limit);
}

std::expected<void, FileError> flush(int descriptor) {
  if (fsync(descriptor) != 0) return last_error();
  return {};
}

std::expected<void, FileError> flush_names(int folder) {
  if (fsync(folder) == 0 || errno == EINVAL || errno == ENOSYS || errno == EOPNOTSUPP) return {};
  return last_error();
}

std::expected<void, FileError> remove_if_same(int folder, const std::string& name,
                                              const FileIdentity& identity) {
  auto facts = facts_at(folder, name);
  if (!facts) return std::unexpected(facts.error());
  if (facts->identity != identity) return std::unexpected(FileError::Changed);
  if (unlinkat(folder, name.c_str(), 0) != 0) return last_error();
  return {};
}

std::expected<std::uint64_t, FileError> free_space(const std::filesystem::path& path) {
  struct statvfs status;
  if (statvfs(path.c_str(), &status) != 0) return last_error();
  // f_bavail leaves out the blocks reserved for root and counts in units of f_frsize: 1,000 blocks
  // of 4,096 bytes are 4,096,000.
  return std::uint64_t{status.f_bavail} * status.f_frsize;
}

std::expected<FileLock, FileError> FileLock::take(const std::filesystem::path& path) {
  // Without O_TRUNC, a file that is there keeps its content.
  FileDescriptor file(open(path.c_str(), O_RDWR | O_CREAT | O_CLOEXEC | O_NOFOLLOW, 0600));
  if (!file) return last_error();
  return take(std::move(file), Kind::Exclusive);
}

std::expected<FileLock, FileError> FileLock::take(FileDescriptor file, Kind kind) {
  // A flock lock belongs to the open file, not to the process, so a second open of the same file
  // conflicts even here. On failure `file` closes as the function returns.
  int operation = (kind == Kind::Exclusive ? LOCK_EX : LOCK_SH) | LOCK_NB;
  while (flock(file.get(), operation) != 0) {
    if (errno != EINTR) return last_error();
  }
  return FileLock(std::move(file));
}

}  // namespace quillvox::base
