// Where speech packs lie.
//
// A place is a folder with "deployment.json", which says whom to trust and where newer packs come
// from, and "speech-pack", which holds "index.json" and, in "files", all that it lists or nothing.
// It looks the same beside the program, in the user's data folder, on a share and on a web server.
// What is fetched for it lies in "versions", one folder for each pack.
#pragma once

#include <expected>
#include <filesystem>
#include <memory>
#include <optional>
#include <string>
#include <string_view>
#include <vector>

#include "speech/pack/pack_index.h"
#include "speech/pack/publisher.h"

namespace quillvox::pack {

struct Place {
  std::filesystem::path deployment;
  std::filesystem::path shipped;   // the folder "speech-pack"
  std::filesystem::path versions;  // beside it lies what else the downloads need
};

// What the user brought or follows: "own-model" in the data folder. Deleting it brings the
// program's own model back.
Place own_place(const std::filesystem::path& data);
// What comes with the program in this folder.
Place program_place(const std::filesystem::path& program, const std::filesystem::path& data);
// The user's place first: it wins.
std::vector<Place> places_of(const std::filesystem::path& data);

// One pack of a place, of which files may be missing.
struct Version {
  std::shared_ptr<const PackIndex> index;
  std::filesystem::path folder;
  Publisher publisher;  // its roles are those of this pack
};

// As far as names and sizes tell.
bool has_all_files(const Pack& pack, const std::filesystem::path& folder);
inline bool is_complete(const Version& version) {
  return has_all_files(version.index->pack, version.folder);
}

// Those that this version of the program can read, the newest first; of equal ones the shipped one.
std::vector<Version> versions_of(const Place& place, std::string_view app_version);

// What the program dictates with, as far as names and sizes tell.
std::optional<Version> version_in_use(const std::vector<Place>& places,
                                      std::string_view app_version);

// The recognition models of the packs that are whole, one for each place; the first one dictates.
std::vector<std::filesystem::path> recognition_models(const std::vector<Place>& places,
                                                      std::string_view app_version);

// Puts a pack that was made beside its place into it, and then tells whom to trust for it. Until
// then the old one stays. Answers what went wrong in words for the user.
std::expected<void, std::string> put_in_place(const std::filesystem::path& fresh,
                                              const std::filesystem::path& shipped,
                                              const Publisher& publisher,
                                              const std::filesystem::path& deployment);

}  // namespace quillvox::pack
