// Files that must survive crashes and hostile neighbours: opening without following links,
// identities, exclusive creation, replacement in one step, locks. Every descriptor is closed on
// exec; new files are for the user alone.
//
// A live SQLite database must never be opened through this header (closing it would drop the
// process's locks on it): use `facts_at` and `facts_of_path`, which only look.
#pragma once

#include <sys/types.h>

#include <cstdint>
#include <expected>
#include <filesystem>
#include <functional>
#include <optional>
#include <string>
#include <string_view>
#include <utility>
#include <vector>

#include "base/bytes.h"

namespace quillvox::base {

enum class FileError : std::uint8_t {
  NotFound,
  Exists,     // there is a file where none may be
  Link,       // a symbolic link stands where a file or folder is expected
  WrongKind,  // a folder, a device or a file with further names where a plain file is expected
  Denied,
  NoSpace,
  Busy,     // another holder of the lock
  Changed,  // another program changed the file meanwhile
  TooLarge,
  Io,
};
std::string_view file_error_text(FileError error);
FileError file_error_from(int system_error);

// Owns a file descriptor.
class FileDescriptor {
 public:
  FileDescriptor() = default;
  explicit FileDescriptor(int number) : number_(number) {}
  FileDescriptor(FileDescriptor&& other) noexcept : number_(std::exchange(other.number_, -1)) {}
  FileDescriptor& operator=(FileDescriptor&& other) noexcept {
    std::swap(number_, other.number_);
    return *this;
  }
  ~FileDescriptor() { close(); }

  int get() const { return number_; }
  int release() { return std::exchange(number_, -1); }
  explicit operator bool() const { return number_ >= 0; }
  void close();

 private:
  int number_ = -1;
};

// Which file it is, whatever it is called. Comparable while the program runs.
struct FileIdentity {
  std::uint64_t device = 0;
  std::uint64_t inode = 0;
  std::int64_t birth = 0;  // nanoseconds; 0 where the file system keeps none

  bool operator==(const FileIdentity&) const = default;
};

// 32 bytes for databases and names that outlive the program. Device numbers may be others after the
// next start of the machine, so their place stays empty.
Bytes stored_identity(const FileIdentity& identity);

struct FileFacts {
  FileIdentity identity;
  std::uint64_t size = 0;
  std::int64_t modified = 0;  // nanoseconds, as the next
  std::int64_t changed = 0;   // of content, name or rights; nobody can set it back
  std::uint64_t links = 1;
  bool regular = false, folder = false, link = false;

  bool operator==(const FileFacts&) const = default;
};

// All of these look without opening and without following a link in the last place.
std::expected<FileFacts, FileError> facts_of(int descriptor);
std::expected<FileFacts, FileError> facts_at(int folder, const std::string& name);
std::expected<FileFacts, FileError> facts_of_path(const std::filesystem::path& path);

// A name below an open folder. None of these follows a link in the last place.
std::expected<FileDescriptor, FileError> open_folder(const std::filesystem::path& path);
std::expected<FileDescriptor, FileError> open_folder_at(int folder, const std::string& name);
// Opens the one that is there, if any.
std::expected<FileDescriptor, FileError> make_folder_at(int folder, const std::string& name);
std::expected<FileDescriptor, FileError> open_file_at(int folder, const std::string& name,
                                                      bool write = false);
// Exists when there is one.
std::expected<FileDescriptor, FileError> create_file_at(int folder, const std::string& name);

// The names in a folder, without its own and its parent's.
std::expected<std::vector<std::string>, FileError> names_in(int folder);

// Creates the folder with its parents, each for the user alone, and answers its path without any
// link in it.
std::expected<std::filesystem::path, FileError> make_private_folders(
    const std::filesystem::path& path);

// The same for a folder of secrets: Denied when it belongs to somebody else, who could change all
// that lies there. Others lose the right to write to it.
std::expected<std::filesystem::path, FileError> make_own_folder(const std::filesystem::path& path);

std::expected<void, FileError> write_all(int descriptor, ByteView bytes);
std::expected<Bytes, FileError> read_all(int descriptor, std::uint64_t limit);
std::expected<Bytes, FileError> read_file(const std::filesystem::path& path, std::uint64_t limit);
std::expected<void, FileError> flush(int descriptor);  // a file's content
// A folder's. Some file systems keep no names that could be flushed; that is no error.
std::expected<void, FileError> flush_names(int folder);

// Removes the name only while it still belongs to that file.
std::expected<void, FileError> remove_if_same(int folder, const std::string& name,
                                              const FileIdentity& identity);

// What this user may still write there.
std::expected<std::uint64_t, FileError> free_space(const std::filesystem::path& path);

// A lock on a whole file, held until the object dies. It never waits: Busy when another holder is
// in the way, also one in this process.
class FileLock {
 public:
  enum class Kind { Shared, Exclusive };
  static std::expected<FileLock, FileError> take(FileDescriptor file, Kind kind);
  // For this holder alone; makes the file where there is none.
  static std::expected<FileLock, FileError> take(const std::filesystem::path& path);
  int descriptor() const { return file_.get(); }

 private:
  explicit FileLock(FileDescriptor file) : file_(std::move(file)) {}
  FileDescriptor file_;
};

// ---- Files that appear whole or not at all (whole_files.cpp) ----

// Renames without ever replacing a file, and returns once the new name is on disk.
std::expected<void, FileError> rename_as_new(int from_folder, const std::string& from,
                                             int to_folder, const std::string& to);
inline constexpr std::string_view kTemporaryPrefix = ".quillvox-new-";

// A new file that nobody sees before it is complete: written under a temporary name, then flushed
// and renamed. Dies without a trace unless it was published.
class NewFile {
 public:
  // The temporary name is the prefix and 16 random hexadecimal digits. `sweep_temporary_files`
  // finds those with the usual one.
  static std::expected<NewFile, FileError> create(int folder, std::string name,
                                                  std::string_view prefix = kTemporaryPrefix);
  NewFile(NewFile&&) noexcept;
  NewFile& operator=(NewFile&&) = delete;
  ~NewFile();

  int descriptor() const { return file_.get(); }
  const std::string& temporary_name() const { return temporary_; }
  std::expected<void, FileError> publish();  // Exists when the name was taken meanwhile

 private:
  NewFile(FileDescriptor folder, std::string name, std::string temporary, FileDescriptor file);
  FileDescriptor folder_;
  std::string name_, temporary_;
  FileDescriptor file_;
};

// Replaces a file in one step: the path names the old content or the new one, whole, whatever
// happens. Owner, group, mode and access rules stay. Two uses:
//   replace_file(path, content);
// or, when something else (a database transaction) must succeed together with it: create, write,
// finish, publish, and revert when the other half failed.
class StagedFile {
 public:
  static std::expected<StagedFile, FileError> create(const std::filesystem::path& path);
  StagedFile(StagedFile&&) noexcept;
  StagedFile& operator=(StagedFile&&) = delete;
  ~StagedFile();  // removes what was not published, and the old file of what was

  int descriptor() const { return staged_.get(); }
  std::expected<void, FileError> finish();  // the content is complete: flushes it
  // Changed when another program replaced or edited the file meanwhile.
  std::expected<void, FileError> publish();
  std::expected<void, FileError> revert();  // after publish: the old file is back

 private:
  StagedFile() = default;
  bool destination_unchanged() const;
  std::expected<void, FileError> copy_old_to(const std::string& kept) const;

  FileDescriptor folder_;
  std::string name_, staged_name_;
  FileDescriptor staged_;
  std::optional<FileFacts> old_;  // none: there was no file
  FileIdentity new_;
  enum class Stage { Writing, Finished, Published, Reverted } stage_ = Stage::Writing;
};

std::expected<void, FileError> replace_file(const std::filesystem::path& path, ByteView content);

// Removes the temporary files that a crash left in a folder. Only names of this header's own
// pattern are touched.
void sweep_temporary_files(int folder);

}  // namespace quillvox::base
