/*
 * Finds the speech packs on the disk, chooses the one to use and puts a new one in place.
 * versions_of lists the readable packs of one place; version_in_use takes the first whole one from
 * these lists, and recognition_models asks it about one place at a time. Nothing is cached, so
 * each call reads the folders again.
 */
#include "speech/pack/place.h"

#include <fcntl.h>
#include <linux/fs.h>
#include <stdio.h>

#include <algorithm>

#include "base/data_folders.h"
#include "base/files.h"

namespace quillvox::pack {
namespace fs = std::filesystem;

Place own_place(const fs::path& data) {
  const fs::path own = data / "own-model";
  return {own / "deployment.json", own / "speech-pack", own / "versions"};
}

Place program_place(const fs::path& program, const fs::path& data) {
  return {program / "deployment.json", program / "speech-pack", data / "speech-packs/versions"};
}

std::vector<Place> places_of(const fs::path& data) {
  return {own_place(data), program_place(base::executable_path().parent_path(), data)};
}

std::vector<Version> versions_of(const Place& place, std::string_view app_version) {
  const auto publisher = read_publisher(place.deployment);
  if (!publisher) return {};
  // The shipped folder goes first, so that the stable sort below leaves it ahead of a download
  // with the same revision.
  std::vector<fs::path> folders{place.shipped};
  std::error_code error;
  // If the folder can't be opened, the iterator equals the end at once and the shipped pack alone
  // remains.
  for (fs::directory_iterator entry(place.versions, error), end; !error && entry != end;
       entry.increment(error)) {
    folders.push_back(entry->path());
  }
  std::vector<Version> versions;
  for (const auto& folder : folders) {
    const auto document = base::read_file(folder / "index.json", kIndexLimit);
    if (!document) continue;
    // A pack whose files do other things than those before it brings a description of its own.
    auto described = read_publisher(folder / "deployment.json");
    // A pack's own description counts only with the place's key, so it can change roles but not
    // whom to trust.
    if (!described || described->public_key != publisher->public_key) described = publisher;
    if (auto index = parse_pack_index(*document, *described, app_version)) {
      versions.push_back({std::move(*index), folder, std::move(*described)});
    }
  }
  std::ranges::stable_sort(versions, std::greater(),
                           [](const Version& version) { return version.index->pack.revision; });
  return versions;
}

bool has_all_files(const Pack& pack, const fs::path& folder) {
  return std::ranges::all_of(pack.files, [&](const PackMember& member) {
    const auto facts = base::facts_of_path(folder / "files" / member.path);
    return facts && facts->regular && facts->size == member.size;
  });
}

// Goes through one place completely before the next. If the first has revision 7 with files
// missing and a whole revision 5, and the second has revision 9, the answer is 5.
std::optional<Version> version_in_use(const std::vector<Place>& places,
                                      std::string_view app_version) {
  for (const auto& place : places) {
    for (auto& version : versions_of(place, app_version)) {
      if (is_complete(version)) return std::move(version);
    }
  }
  return {};
}

std::vector<fs::path> recognition_models(const std::vector<Place>& places,
                                         std::string_view app_version) {
  std::vector<fs::path> models;
  for (const Place& place : places) {
    // A place without a whole pack adds nothing, so positions in the result needn't match those in
    // `places`.
    if (const auto version = version_in_use({place}, app_version)) {
      models.push_back(version->folder / "files" / version->publisher.roles.asr);
    }
  }
  return models;
}

std::expected<void, std::string> put_in_place(const fs::path& fresh, const fs::path& shipped,
                                              const Publisher& publisher,
                                              const fs::path& deployment) {
  std::error_code error;
  // Swaps both folders in one step, after which the old pack lies at `fresh`. It needs both on one
  // file system.
  if (renameat2(AT_FDCWD, fresh.c_str(), AT_FDCWD, shipped.c_str(), RENAME_EXCHANGE) != 0) {
    fs::remove_all(shipped, error);  // there was none, or this file system can't do that
    // Sets `error` anew, so a failed removal counts only if the renaming fails too.
    fs::rename(fresh, shipped, error);
  }
  if (error) return std::unexpected(shipped.string() + ": " + error.message());
  // Comes last: when this fails, the new pack is already in its place.
  if (write_publisher(deployment, publisher)) return {};
  return std::unexpected(deployment.string() + " can't be written");
}

}  // namespace quillvox::pack
