/*
 * Keeps the wish as one word in a small file beside the folder of the versions.
 */
#include "speech/fetching/wish.h"

#include "base/files.h"

namespace quillvox::fetching {
namespace {

std::filesystem::path file_of(const pack::Place& place) {
  return place.versions.parent_path() / "download.intent";
}

}  // namespace

Wish read_wish(const pack::Place& place) {
  const auto text = base::read_file(file_of(place), 32);
  if (!text) return Wish::Nothing;
  // A file that can't be read and a word that names no wish both come out as Nothing.
  return records::from_name<Wish>(base::as_text(*text)).value_or(Wish::Nothing);
}

bool write_wish(const pack::Place& place, Wish wish) {
  return base::make_private_folders(file_of(place).parent_path()) &&
         base::replace_file(file_of(place), base::as_bytes(records::name_of(wish)));
}

}  // namespace quillvox::fetching
