// Files that appear whole or not at all: new ones, and those that take the place of old ones.
#include <fcntl.h>
#include <linux/fs.h>
#include <sys/stat.h>
#include <sys/xattr.h>
#include <unistd.h>

#include <array>
#include <cerrno>
#include <cstdio>

#include "base/encoding.h"
#include "base/files.h"
#include "base/random.h"

namespace quillvox::base {
namespace {

// The prefix and two hex digits for each of eight random bytes. The sweep recognises names by this
// length, so it must change together with make_temporary_name.
constexpr std::size_t kTemporaryLength = kTemporaryPrefix.size() + 16;

std::string make_temporary_name(std::string_view prefix = kTemporaryPrefix) {
  return std::string(prefix) + to_hex(random_bytes<8>());
}

// Reads errno, so call it before any cleanup that could overwrite the value.
std::unexpected<FileError> last_error() {
  return std::unexpected(file_error_from(errno));
}

// exFAT and FAT can neither exchange two names nor give a file a second one.
bool has_no_links(int system_error) {
  return system_error == EPERM || system_error == EOPNOTSUPP || system_error == ENOSYS;
}

// Empty when the file has none.
std::string attribute_of(int descriptor, const char* name) {
  std::array<char, 4096> value;
  const ssize_t size = fgetxattr(descriptor, name, value.data(), value.size());
  return size > 0 ? std::string(value.data(), std::size_t(size)) : std::string();
}

// Gives the new file the owner, mode and access rules of the old one, or says that it can't.
std::expected<void, FileError> copy_access(int from, int to) {
  struct stat old_status, new_status;
  if (fstat(from, &old_status) != 0 || fstat(to, &new_status) != 0) return last_error();
  if (old_status.st_uid != new_status.st_uid || old_status.st_gid != new_status.st_gid) {
    if (fchown(to, old_status.st_uid, old_status.st_gid) != 0) return last_error();
  }
  // After the owner, because fchown can clear the set-user-ID and set-group-ID bits. The access
  // list follows in turn, because a change of mode rewrites its mask.
  if (fchmod(to, old_status.st_mode & 07777) != 0) return last_error();
  for (const char* attribute : {"system.posix_acl_access", "security.selinux"}) {
    const std::string wanted = attribute_of(from, attribute);
    // A new file may have some already: those that its folder hands down.
    if (wanted == attribute_of(to, attribute)) continue;
    // The two values differ here, so an empty one means that only the new file has the attribute,
    // and it has to go.
    const int result = wanted.empty() ? fremovexattr(to, attribute)
                                      : fsetxattr(to, attribute, wanted.data(), wanted.size(), 0);
    if (result != 0) return last_error();
  }
  return {};
}

}  // namespace

// Tries three ways and goes on to the next only when the file system lacks the one before: a
// rename that refuses an existing target, a second link whose first name is then removed, and a
// placeholder that the rename replaces.
std::expected<void, FileError> rename_as_new(int from_folder, const std::string& from,
                                             int to_folder, const std::string& to) {
  if (renameat2(from_folder, from.c_str(), to_folder, to.c_str(), RENAME_NOREPLACE) != 0) {
    if (errno != EINVAL && errno != ENOSYS) return last_error();
    // This file system can't do it in one step; a second name for a moment never replaces either.
    if (linkat(from_folder, from.c_str(), to_folder, to.c_str(), 0) == 0) {
      if (unlinkat(from_folder, from.c_str(), 0) != 0) return last_error();
    } else {
      if (!has_no_links(errno)) return last_error();
      // Then an empty file, which nobody else can make at the same time, keeps the place.
      if (auto place = create_file_at(to_folder, to); !place) {
        return std::unexpected(place.error());
      }
      if (renameat(from_folder, from.c_str(), to_folder, to.c_str()) != 0) {
        auto error = last_error();
        // Without this the empty placeholder would keep the name taken. The error was saved first,
        // since this call may change errno.
        unlinkat(to_folder, to.c_str(), 0);
        return error;
      }
    }
  }
  return flush_names(to_folder);
}

std::expected<NewFile, FileError> NewFile::create(int folder, std::string name,
                                                  std::string_view prefix) {
  // A descriptor of its own, so the caller may close the folder while this object still needs it
  // to publish or clean up.
  FileDescriptor own_folder(fcntl(folder, F_DUPFD_CLOEXEC, 0));
  if (!own_folder) return last_error();
  std::string temporary = make_temporary_name(prefix);
  auto file = create_file_at(folder, temporary);
  if (!file) return std::unexpected(file.error());
  return NewFile(std::move(own_folder), std::move(name), std::move(temporary), std::move(*file));
}

NewFile::NewFile(FileDescriptor folder, std::string name, std::string temporary,
                 FileDescriptor file)
    : folder_(std::move(folder)),
      name_(std::move(name)),
      temporary_(std::move(temporary)),
      file_(std::move(file)) {}

// The name is exchanged for an empty one because a moved-from string need not be empty, and the
// other object's destructor would then delete the file.
NewFile::NewFile(NewFile&& other) noexcept
    : folder_(std::move(other.folder_)),
      name_(std::move(other.name_)),
      temporary_(std::exchange(other.temporary_, {})),
      file_(std::move(other.file_)) {}

NewFile::~NewFile() {
  if (!temporary_.empty()) unlinkat(folder_.get(), temporary_.c_str(), 0);
}

std::expected<void, FileError> NewFile::publish() {
  // The content goes to disk before the name does, or a crash could leave the final name on an
  // incomplete file.
  if (auto flushed = flush(file_.get()); !flushed) return flushed;
  auto renamed = rename_as_new(folder_.get(), temporary_, folder_.get(), name_);
  // From here the destructor has nothing to remove. After a failure the name stays set and the
  // temporary file is deleted.
  if (renamed) temporary_.clear();
  return renamed;
}

// Prepares an empty file beside the destination, in the same folder because a rename can't cross
// file systems. The caller then writes to its descriptor, calls finish, then publish, and may call
// revert while the object lives.
std::expected<StagedFile, FileError> StagedFile::create(const std::filesystem::path& path) {
  if (!path.has_filename()) return std::unexpected(FileError::WrongKind);
  StagedFile result;
  // The folder may be reached through links; the file itself must not be one.
  result.folder_ = FileDescriptor(open(path.has_parent_path() ? path.parent_path().c_str() : ".",
                                       O_RDONLY | O_DIRECTORY | O_CLOEXEC));
  if (!result.folder_) return last_error();
  result.name_ = path.filename();
  int folder = result.folder_.get();

  auto old = open_file_at(folder, result.name_);
  // A missing file is no failure: old_ stays empty, and publish will then insist that the name is
  // still free.
  if (!old && old.error() != FileError::NotFound) return std::unexpected(old.error());

  std::string name = make_temporary_name();
  auto staged = create_file_at(folder, name);
  if (!staged) return std::unexpected(staged.error());
  result.staged_ = std::move(*staged);
  // Set as soon as the file exists, so each early return below lets the destructor remove it.
  result.staged_name_ = std::move(name);
  if (old) {
    auto facts = facts_of(old->get());
    if (!facts) return std::unexpected(facts.error());
    result.old_ = *facts;
    if (auto copied = copy_access(old->get(), result.staged_.get()); !copied) {
      return std::unexpected(copied.error());
    }
  }
  return result;
}

StagedFile::StagedFile(StagedFile&& other) noexcept
    : folder_(std::move(other.folder_)),
      name_(std::move(other.name_)),
      staged_name_(std::exchange(other.staged_name_, {})),
      staged_(std::move(other.staged_)),
      old_(other.old_),
      new_(other.new_),
      stage_(other.stage_) {}

// Nothing is removed once a brand-new file is published or an old one has been put back, because
// the name is empty then.
StagedFile::~StagedFile() {
  // After publication the old file lies under the temporary name.
  if (!staged_name_.empty()) unlinkat(folder_.get(), staged_name_.c_str(), 0);
}

std::expected<void, FileError> StagedFile::finish() {
  if (auto flushed = flush(staged_.get()); !flushed) return flushed;
  auto facts = facts_of(staged_.get());
  if (!facts) return std::unexpected(facts.error());
  // Lets revert recognise the published file later, whatever name it has by then.
  new_ = facts->identity;
  stage_ = Stage::Finished;
  return {};
}

bool StagedFile::destination_unchanged() const {
  auto now = facts_at(folder_.get(), name_);
  // No file now matches only no file at the start. Any other error counts as a change.
  if (!now) return !old_ && now.error() == FileError::NotFound;
  // Writing in place keeps the identity, so size and modification time are compared as well.
  return old_ && now->identity == old_->identity && now->size == old_->size &&
         now->modified == old_->modified;
}

// Another program may have changed the file while it was copied.
std::expected<void, FileError> StagedFile::copy_old_to(const std::string& kept) const {
  auto from = open_file_at(folder_.get(), name_);
  if (!from) return std::unexpected(from.error());
  auto content = read_all(from->get(), old_->size);
  if (!content) return std::unexpected(content.error());
  auto to = create_file_at(folder_.get(), kept);
  if (!to) return std::unexpected(to.error());
  auto copied = copy_access(from->get(), to->get());
  // Each step runs only if the one before succeeded, so the first error survives to the end, where
  // the partial copy is removed.
  if (copied) copied = write_all(to->get(), *content);
  if (copied) copied = flush(to->get());
  if (copied && !destination_unchanged()) copied = std::unexpected(FileError::Changed);
  if (!copied) unlinkat(folder_.get(), kept.c_str(), 0);
  return copied;
}

std::expected<void, FileError> StagedFile::publish() {
  if (stage_ != Stage::Finished) return std::unexpected(FileError::Io);
  if (!destination_unchanged()) return std::unexpected(FileError::Changed);
  int folder = folder_.get();
  if (!old_) {
    auto renamed = rename_as_new(folder, staged_name_, folder, name_);
    if (!renamed) {
      // Somebody made the file after the check above, which to the caller is the same as a changed
      // destination.
      return std::unexpected(renamed.error() == FileError::Exists ? FileError::Changed
                                                                  : renamed.error());
    }
    staged_name_.clear();
    stage_ = Stage::Published;
    return {};
  }
  // Both names change their files in one step, so the old file is still there if it turns out to be
  // another one.
  if (renameat2(folder, staged_name_.c_str(), folder, name_.c_str(), RENAME_EXCHANGE) == 0) {
    // The temporary name now leads to whatever was replaced. Looking at it after the exchange
    // catches a change made between the first check and the exchange.
    auto displaced = facts_at(folder, staged_name_);
    if (!displaced || displaced->identity != old_->identity || displaced->size != old_->size ||
        displaced->modified != old_->modified) {
      // Swaps back: the other program's file gets its name again, and the staged one returns to
      // the temporary name for the destructor to remove.
      renameat2(folder, staged_name_.c_str(), folder, name_.c_str(), RENAME_EXCHANGE);
      return std::unexpected(FileError::Changed);
    }
  } else if (errno == EINVAL || errno == ENOSYS) {
    // No exchange on this file system: keep the old file under a second name, then replace it.
    std::string kept = make_temporary_name();
    // The link gives the old file a second name without copying its content. Only where links are
    // impossible is it copied.
    if (linkat(folder, name_.c_str(), folder, kept.c_str(), 0) != 0) {
      if (!has_no_links(errno)) return last_error();
      if (auto copied = copy_old_to(kept); !copied) return copied;
    }
    if (renameat(folder, staged_name_.c_str(), folder, name_.c_str()) != 0) {
      auto error = last_error();
      unlinkat(folder, kept.c_str(), 0);
      return error;
    }
    // Now the temporary name leads to the old file, just as after an exchange, so revert and the
    // destructor need not know which way was taken.
    staged_name_ = kept;
  } else {
    return last_error();
  }
  // Set before the folder is flushed, so that revert is still possible when the flush fails.
  stage_ = Stage::Published;
  return flush_names(folder);
}

std::expected<void, FileError> StagedFile::revert() {
  if (stage_ != Stage::Published) return std::unexpected(FileError::Io);
  int folder = folder_.get();
  auto now = facts_at(folder, name_);
  if (!now) return std::unexpected(now.error());
  // The name leads to a file other than the published one, which must not be overwritten or
  // deleted.
  if (now->identity != new_) return std::unexpected(FileError::Changed);
  if (old_) {
    // Puts the old file back over the new one in one step, so the name is never missing. The
    // temporary name is gone afterwards and is cleared.
    if (renameat(folder, staged_name_.c_str(), folder, name_.c_str()) != 0) return last_error();
    staged_name_.clear();
  } else if (unlinkat(folder, name_.c_str(), 0) != 0) {
    return last_error();
  }
  stage_ = Stage::Reverted;
  return flush_names(folder);
}

// Every early return destroys the staged file and so its temporary name. After success the same
// destructor deletes the old file, so there is no way back.
std::expected<void, FileError> replace_file(const std::filesystem::path& path, ByteView content) {
  auto staged = StagedFile::create(path);
  if (!staged) return std::unexpected(staged.error());
  if (auto written = write_all(staged->descriptor(), content); !written) return written;
  if (auto finished = staged->finish(); !finished) return finished;
  return staged->publish();
}

// Removes what interrupted writes left behind. It can't tell such a file from one still being
// staged, so run it only while nobody is writing in this folder. A folder that can't be listed
// counts as empty.
void sweep_temporary_files(int folder) {
  for (const std::string& name : names_in(folder).value_or(std::vector<std::string>())) {
    // Length, prefix and hex digits must all fit, so a file that merely begins with the prefix is
    // kept.
    if (name.size() == kTemporaryLength && name.starts_with(kTemporaryPrefix) &&
        from_hex(std::string_view(name).substr(kTemporaryPrefix.size()))) {
      unlinkat(folder, name.c_str(), 0);
    }
  }
}

}  // namespace quillvox::base
