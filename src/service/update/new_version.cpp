/*
 * Makes a program folder out of an archive, beside the running version. unpack extracts into a
 * folder of its own, checks the version found there and flushes it all; missing_packages asks the
 * installer in that folder; put_in_place renames it to its final name. As both names lie in the
 * same root, the version appears whole or not at all. The first and the last step each take the
 * root's lock for themselves, and it is free between them.
 */
#include "service/update/new_version.h"

#include <fcntl.h>

#include <algorithm>

#include "base/child_process.h"
#include "base/files.h"
#include "service/update/installed_tree.h"

namespace quillvox::update {
namespace {

namespace fs = std::filesystem;
using network::Failure;
using network::Trouble;

std::unexpected<Failure> fail(Trouble kind, std::string text) {
  return std::unexpected(Failure{kind, std::move(text)});
}

// What it printed. People dictate meanwhile, so it gets what time others leave.
std::expected<std::string, Failure> run(std::vector<std::string> command,
                                        const base::OperationBudget& budget) {
  // Copied before the insert, after which the front is "-n". The child gets "-n 19 tar --extract
  // ...".
  const std::string name = command.front();
  command.insert(command.begin(), {"-n", "19"});
  auto child = base::ChildProcess::start({.program = "/usr/bin/nice", .arguments = command});
  if (!child) return fail(Trouble::Storage, name + " can't be started");
  const auto end = child->wait(budget);
  if (!end) return fail(Trouble::Stopped, "stopped");
  if (!end->success()) return fail(Trouble::Storage, name + " failed: " + end->text());
  const auto printed = base::read_all(child->take_output().get(), 1 << 16);
  return std::string(base::as_text(printed.value_or(base::Bytes())));
}

// Whoever installs by hand, or removes old versions, holds the same lock.
std::expected<base::FileLock, Failure> lock(const fs::path& root) {
  // The lock is on the root folder itself. The caller has to keep the returned object for as long
  // as it works there.
  auto folder = base::open_folder(root);
  auto taken = folder ? base::FileLock::take(std::move(*folder), base::FileLock::Kind::Exclusive)
                      : std::unexpected(folder.error());
  if (taken) return std::move(*taken);
  return fail(Trouble::Storage, "another version is being installed");
}

// File by file, so that a recording's way to the disk is never blocked for long.
bool flush_tree(const fs::path& folder) {
  const auto flush = [](const fs::path& path, bool is_folder) {
    const auto open = is_folder ? base::open_folder(path) : base::open_file_at(AT_FDCWD, path);
    return open && base::flush(open->get());
  };
  std::error_code error;
  // The iterator below doesn't yield the folder itself, so that is flushed here.
  bool done = flush(folder, true);
  // An error ends the walk, and the return below turns it into false.
  for (fs::recursive_directory_iterator entry(folder, error), end; !error && entry != end;
       entry.increment(error)) {
    done = done && flush(entry->path(), entry->is_directory());
  }
  return done && !error;
}

}  // namespace

// Keeps only a reference to `here`, which must outlive this object. place_ is built from the
// member version_, as the parameter has been moved from by then.
NewVersion::NewVersion(const base::Installation& here, std::string version)
    : here_(here),
      version_(std::move(version)),
      being_made_(here.root / ".new-update"),
      place_(here.root / version_) {}

NewVersion::~NewVersion() {
  std::error_code error;  // the next one begins with this, too
  // After put_in_place the folder has its new name, so there is nothing left to remove.
  fs::remove_all(being_made_, error);
}

network::Done NewVersion::unpack(const fs::path& archive, const base::OperationBudget& budget) {
  const auto alone = lock(here_.root);
  if (!alone) return std::unexpected(alone.error());
  std::error_code error;
  fs::remove_all(being_made_, error);
  // This is also false when the folder still exists, so new files never mix with old ones that
  // couldn't be removed.
  if (!fs::create_directory(being_made_, error)) return fail(Trouble::Storage, error.message());
  // The archive's outermost folder is dropped: "X/install" becomes ".new-update/install", where
  // missing_packages looks for it. The files belong to whoever unpacks, not to the owner named in
  // the archive.
  const auto unpacked = run({"tar", "--extract", "--file", archive, "--directory", being_made_,
                             "--strip-components=1", "--no-same-owner"},
                            budget);
  if (!unpacked) return std::unexpected(unpacked.error());
  const auto tree = InstalledTree::read(being_made_);
  // A version_ that can't be parsed equals no tree's version, so it fails here as well.
  if (!tree || tree->version != parse_version(version_)) {
    return fail(Trouble::Content, "the archive holds another version");
  }
  // The contents must be on the disk before put_in_place renames the folder. Otherwise a power cut
  // could leave the final name with half-written files.
  return flush_tree(being_made_) ? network::Done()
                                 : fail(Trouble::Storage, "it can't be brought to the disk");
}

std::expected<std::string, Failure> NewVersion::missing_packages(
    const base::OperationBudget& budget) const {
  // Runs the installer from being_made_, so it works only between unpack and put_in_place.
  auto names = run({being_made_ / "install", "--missing"}, budget);
  if (!names) return names;
  while (names->ends_with('\n')) names->pop_back();
  // The last line ends go first, so "a\nb\n" becomes "a b" without a space at its end.
  std::ranges::replace(*names, '\n', ' ');
  return names;
}

network::Done NewVersion::put_in_place() {
  const auto alone = lock(here_.root);
  if (!alone) return std::unexpected(alone.error());
  // A folder can't be renamed onto one that has files in it, so an earlier copy of this version
  // goes first.
  remove_version(here_, version_);
  std::error_code error;
  fs::rename(being_made_, place_, error);
  if (error) return fail(Trouble::Storage, place_.string() + ": " + error.message());
  // Brings the new name itself to the disk. The version is in place by now, so the outcome doesn't
  // change the answer.
  if (const auto root = base::open_folder(here_.root)) (void)base::flush(root->get());
  return {};
}

}  // namespace quillvox::update
