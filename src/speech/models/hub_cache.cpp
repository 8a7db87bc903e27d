/*
 * Finds, adds and removes model files in a cache folder on disk. The methods for a single
 * repository build their paths on folder_of. snapshots puts the folders in order of preference,
 * find takes the first that has the file, and remove walks the same list. To add a file, its
 * content has to be at the path from blob before link points to it, as find passes over a link
 * that leads nowhere; name then lets a revision stand for the commit.
 */
#include "speech/models/hub_cache.h"

#include <algorithm>
#include <cstdlib>
#include <set>
#include <tuple>

#include "base/encoding.h"
#include "base/files.h"
#include "base/log.h"
#include "speech/models/model_description.h"

namespace quillvox::models {
namespace {

namespace fs = std::filesystem;

constexpr std::string_view kPrefix = "models--";

// An empty variable counts as unset. With neither HF_HOME nor HOME the path is empty.
fs::path usual_root() {
  if (const char* home = std::getenv("HF_HOME"); home && *home) return fs::path(home) / "hub";
  const char* home = std::getenv("HOME");
  return home && *home ? fs::path(home) / ".cache/huggingface/hub" : fs::path();
}

// The search goes on behind the inserted text, so that isn't replaced again: in "us/small" the
// slash at 2 becomes "--" and the next search starts at 4. The old text must not be empty, or the
// loop would not end.
std::string replace_all(std::string text, std::string_view old, std::string_view by) {
  for (std::size_t at = 0; (at = text.find(old, at)) != text.npos; at += by.size()) {
    text.replace(at, old.size(), by);
  }
  return text;
}

// The commit that a name stands for. The file ends in a line break.
std::optional<std::string> read_reference(const fs::path& file) {
  const auto content = base::read_file(file, 4096);
  if (!content) return {};
  std::string_view text = base::as_text(*content);
  constexpr std::string_view kSpace = " \t\r\n";
  // In a text of blanks only, both searches give npos: the prefix is capped at the text's size,
  // and npos + 1 wraps to 0, so the result is empty.
  text.remove_prefix(std::min(text.find_first_not_of(kSpace), text.size()));
  return std::string(text.substr(0, text.find_last_not_of(kSpace) + 1));
}

// Stops at the first error and returns what it has by then. Only the error tells an empty folder
// from one that couldn't be listed.
std::vector<fs::path> entries_of(const fs::path& folder, std::error_code& error) {
  std::vector<fs::path> entries;
  for (fs::directory_iterator entry(folder, error), end; !error && entry != end;
       entry.increment(error)) {
    entries.push_back(entry->path());
  }
  return entries;
}

// Whether some link below the folder leads there, but for those that go anyway.
bool has_link_to(const fs::path& folder, const fs::path& target, const std::set<fs::path>& going,
                 std::error_code& error) {
  for (const fs::path& entry : entries_of(folder, error)) {
    if (going.contains(entry)) continue;
    // Looks at the link itself, so a linked folder isn't entered and the walk can't go in circles.
    const auto kind = fs::symlink_status(entry, error).type();
    if (error) return false;
    if (kind == fs::file_type::directory) {
      if (has_link_to(entry, target, going, error) || error) return !error;
    } else if (kind == fs::file_type::symlink) {
      std::error_code lost;
      const fs::path real = fs::canonical(entry, lost);
      // A link that leads nowhere uses no content and is passed over. After another failure nobody
      // knows whether the content is in use, so the caller has to hear of it.
      if (lost && lost != std::errc::no_such_file_or_directory) error = lost;
      if (error) return false;
      if (!lost && real == target) return true;
    }
  }
  return false;
}

}  // namespace

HubCache::HubCache() : root_(usual_root()) {}

std::vector<std::string> HubCache::repositories() const {
  std::vector<std::string> found;
  std::error_code error;
  for (const fs::path& entry : entries_of(root_, error)) {
    const std::string name = entry.filename();
    if (name.size() < kPrefix.size() || !name.starts_with(kPrefix) || !base::is_utf8(name))
      continue;
    found.push_back(replace_all(name.substr(kPrefix.size()), "--", "/"));
  }
  std::ranges::sort(found);
  return found;
}

fs::path HubCache::folder_of(std::string_view repository) const {
  return root_ / (std::string(kPrefix) + replace_all(std::string(repository), "/", "--"));
}

std::vector<fs::path> HubCache::snapshots(std::string_view repository,
                                          const std::string& revision) const {
  const fs::path folder = folder_of(repository);
  const std::string wanted = read_reference(folder / "refs" / revision).value_or(revision);
  const std::string main = read_reference(folder / "refs/main").value_or("");
  const auto rank = [&](const fs::path& snapshot) {
    const std::string name = snapshot.filename();
    // False sorts before true: the wanted commit comes first, then that of main. The path orders
    // the rest, so that it doesn't depend on how the disk lists them.
    return std::tuple(name != wanted && name != revision, name != main, snapshot);
  };
  std::error_code error;
  std::vector<fs::path> found = entries_of(folder / "snapshots", error);
  if (error && error != std::errc::no_such_file_or_directory) {
    base::log_diagnostic(base::LogLevel::Warn,
                         "Couldn't list the snapshots of a model: " + error.message());
  }
  std::erase_if(found, [&](const fs::path& entry) {
    return !fs::is_directory(entry, error) || !base::is_utf8(entry.filename().string());
  });
  std::ranges::sort(found, {}, rank);
  return found;
}

std::optional<fs::path> HubCache::find(std::string_view repository, const std::string& revision,
                                       const std::string& file) const {
  for (const fs::path& snapshot : snapshots(repository, revision)) {
    std::error_code error;
    if (fs::is_regular_file(snapshot / file, error)) return snapshot / file;
  }
  return {};
}

fs::path HubCache::blob(std::string_view repository, const std::string& name) const {
  return folder_of(repository) / "blobs" / name;
}

std::expected<void, std::string> HubCache::link(std::string_view repository,
                                                const std::string& commit, const std::string& file,
                                                const std::string& blob) const {
  const fs::path snapshot = folder_of(repository) / "snapshots" / commit;
  const fs::path fresh = snapshot / (std::string(base::kTemporaryPrefix) + blob);
  std::error_code error;
  fs::create_directories(snapshot, error);
  // A link left over from an interrupted call would make create_symlink fail.
  fs::remove(fresh, error);
  // The target is relative to the snapshot's folder: two steps up from snapshots/COMMIT is the
  // repository's folder, so the cache can be moved as a whole.
  if (!error) fs::create_symlink(fs::path("../../blobs") / blob, fresh, error);
  // The rename swaps in a finished link, so other programs see the old file or the new one, but no
  // gap.
  if (!error) fs::rename(fresh, snapshot / file, error);  // in the place of an older one
  if (error) return std::unexpected((snapshot / file).string() + ": " + error.message());
  const auto folder = base::open_folder(snapshot);
  if (folder && base::flush_names(folder->get())) return {};
  return std::unexpected(snapshot.string() + " can't be written");
}

std::expected<void, std::string> HubCache::name(std::string_view repository,
                                                const std::string& revision,
                                                const std::string& commit) const {
  const fs::path reference = folder_of(repository) / "refs" / revision;
  std::error_code error;
  // A revision may contain slashes, as in "pr/1", so all folders above the reference are made, not
  // just refs.
  fs::create_directories(reference.parent_path(), error);
  if (base::replace_file(reference, base::as_bytes(commit))) return {};
  return std::unexpected(reference.string() + " can't be written");
}

std::expected<void, std::string> HubCache::remove(std::string_view repository,
                                                  const std::string& revision,
                                                  const std::string& file) const {
  // Collected from all snapshots before anything goes: own_files has to read the descriptions, and
  // has_link_to has to know which links don't count.
  std::set<fs::path> going;
  for (const fs::path& snapshot : snapshots(repository, revision)) {
    for (fs::path& own : own_files(snapshot / file)) going.insert(std::move(own));
  }
  const fs::path folder = folder_of(repository);
  std::error_code error;
  const fs::path blobs = fs::canonical(folder / "blobs", error);
  for (const fs::path& entry : going) {
    // Content is looked at only for a link right into blobs; a plain file in a snapshot is its own
    // content. If two snapshots link to the same blob, the first round removes it. In the second,
    // canonical fails and just the link is removed.
    if (const fs::path blob = fs::canonical(entry, error);
        !error && fs::is_symlink(entry, error) && blob.parent_path() == blobs) {
      const bool is_shared = has_link_to(folder / "snapshots", blob, going, error);
      if (error) {
        // In doubt the content stays and only the link goes: wasted space does less harm than a
        // link elsewhere that leads nowhere.
        base::log_diagnostic(base::LogLevel::Warn,
                             "Keeping the content of a model: " + error.message());
      } else if (!is_shared) {
        // The content goes before its link. If that fails, the link is still there for another
        // try.
        if (auto removed = remove_if_present(blob); !removed) return removed;
      }
    }
    if (auto removed = remove_if_present(entry); !removed) return removed;
  }
  return {};
}

std::expected<void, std::string> remove_if_present(const fs::path& path) {
  std::error_code error;
  // Takes a folder with all it holds, as a part may be one, removes a link rather than its target,
  // and reports no error for a missing path.
  fs::remove_all(path, error);
  if (!error) return {};
  return std::unexpected("couldn't remove " + path.string() + ": " + error.message());
}

}  // namespace quillvox::models
