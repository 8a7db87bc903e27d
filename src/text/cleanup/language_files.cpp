/*
 * Maps a file of the language folder into memory for reading and gives an empty view whenever a
 * step fails.
 */
#include "text/cleanup/language_files.h"

#include <sys/mman.h>

#include "base/data_folders.h"
#include "base/files.h"

namespace quillvox::cleanup {

std::string_view map_language_file(const std::string& name) {
  // The folder may be a link, as it is for the tests.
  std::error_code missing;
  const auto folder = base::open_folder(
      std::filesystem::canonical(base::executable_path().parent_path() / "language", missing));
  if (!folder) return {};
  const auto file = base::open_file_at(folder->get(), name);
  const auto facts = file ? base::facts_of(file->get()) : std::unexpected(file.error());
  // An empty file can't be mapped: mmap refuses a length of zero.
  if (!facts || facts->size == 0) return {};
  // The mapping doesn't depend on the descriptor staying open, and nothing unmaps it, so views
  // into it stay valid.
  void* memory = mmap(nullptr, facts->size, PROT_READ, MAP_PRIVATE, file->get(), 0);
  if (memory == MAP_FAILED) return {};
  return {static_cast<const char*>(memory), facts->size};
}

}  // namespace quillvox::cleanup
