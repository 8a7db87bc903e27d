/*
 * Reads the list in a version's folder and removes versions by it. InstalledTree::read accepts a
 * list only as a whole, and the other functions do nothing to a folder without a valid one.
 * Removal touches only what is listed, so files that somebody else put there survive, along with
 * the folders that hold them.
 */
#include "service/update/installed_tree.h"

#include <algorithm>
#include <ranges>
#include <vector>

#include "base/data_folders.h"
#include "base/files.h"
#include "service/update/trial.h"

namespace quillvox::update {
namespace {

namespace fs = std::filesystem;

constexpr char kList[] = "installed.ini";
constexpr std::uint64_t kLongestList = 256 << 10;

// Keeps a listed path from leading out of the version's folder: "speech/silero_vad.onnx" passes,
// "../app" and "/usr" don't.
bool stays_inside(const fs::path& path) {
  return path.is_relative() && std::ranges::none_of(path, [](const fs::path& part) {
           return part == ".." || part == "." || part.empty();
         });
}

// The list goes last, so that what was interrupted goes on at the next start.
void remove_tree(const fs::path& folder, const InstalledTree& tree) {
  // Collected first, since removing entries during the walk would disturb it.
  std::vector<fs::path> files;
  std::error_code error;  // a file that can't be removed stays, with its folder
  for (fs::recursive_directory_iterator entry(folder, error), end; !error && entry != end;
       entry.increment(error)) {
    const auto name = entry->path().lexically_relative(folder);
    if (name != kList && tree.owned.contains(name)) files.push_back(entry->path());
  }
  // The walk names a folder before its contents, so backwards each folder is empty by its turn.
  // fs::remove leaves one that isn't.
  for (const auto& file : files | std::views::reverse) fs::remove(file, error);
  fs::remove(folder / kList, error);
  fs::remove(folder, error);
}

}  // namespace

std::optional<InstalledTree> InstalledTree::read(const fs::path& folder) {
  const auto content = base::read_file(folder / kList, kLongestList);
  if (!content) return {};
  std::string_view section;
  std::optional<Version> version;
  bool is_ours = false;
  InstalledTree tree;
  for (const auto part : std::views::split(base::as_text(*content), '\n')) {
    const std::string_view line(part);
    if (line.starts_with('[')) {
      section = line;
    } else if (section == "[product]") {
      is_ours |= line == std::string("id=") + base::kApplicationIdentifier;
      if (line.starts_with("version=")) version = parse_version(line.substr(8));
    } else if (section == "[owned]" && line.ends_with("=1")) {
      const fs::path path = line.substr(0, line.size() - 2);
      // A single bad path makes the whole list invalid, rather than being skipped.
      if (!stays_inside(path)) return {};
      tree.owned.insert(path);
    }
  }
  // The list must also own the program itself, or the folder isn't taken for a version.
  if (!is_ours || !version || !tree.owned.contains("quillvox")) return {};
  tree.version = *version;
  return tree;
}

bool is_installed(const base::Installation& here, const std::string& version) {
  const auto tree = InstalledTree::read(here.root / version);
  // The list must agree with the folder's name. A name that is no version equals nothing.
  return tree && tree->version == parse_version(version);
}

void remove_version(const base::Installation& here, const std::string& version) {
  std::error_code error;
  // Somebody may have installed this very version by hand a moment ago.
  const bool is_used =
      version == here.name || fs::read_symlink(here.root / "app", error) == version;
  const auto tree = InstalledTree::read(here.root / version);
  if (tree && !is_used) remove_tree(here.root / version, *tree);
}

void remove_old_versions(const base::Installation& here) {
  // Whoever installs by hand holds this lock.
  auto root = base::open_folder(here.root);
  // Held until the function returns; without the lock nothing is removed.
  const auto alone = root ? base::FileLock::take(std::move(*root), base::FileLock::Kind::Exclusive)
                          : std::unexpected(root.error());
  const auto own = InstalledTree::read(here.root / here.name);
  std::error_code error;
  // Only the version that "app" points to may clean up, so one started from another folder removes
  // nothing.
  if (!alone || !own || fs::read_symlink(here.root / "app", error) != here.name) return;
  for (fs::directory_iterator entry(here.root, error), end; !error && entry != end;
       entry.increment(error)) {
    const std::string name = entry->path().filename();
    // Links are passed over, or "app" would be read as one more version.
    if (name == here.name || entry->is_symlink()) continue;
    const auto other = InstalledTree::read(entry->path());
    // As 0.12.16, this removes 0.12.15 but keeps 0.12.17, unless that one is marked as failed.
    if (other && (other->version <= own->version || has_failed(here, name)))
      remove_tree(entry->path(), *other);
  }
}

}  // namespace quillvox::update
