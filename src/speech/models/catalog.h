// The speech models that the program knows by name.
//
// catalog.json describes them: a JSON object with `schema` 2, the list `models`, and `results` with
// measurements for each model's id. A model has its files by quantisation, of which `quant` is the
// one to use. One without files can't be had yet, but still tells which languages recognisers
// understand. One without a repository comes with the program.
#pragma once

#include <cstdint>
#include <expected>
#include <optional>
#include <set>
#include <string>
#include <string_view>
#include <vector>

#include "speech/models/model_info.h"

namespace quillvox::models {

struct CatalogFile {
  std::string quantisation;
  std::string filename;
  std::uint64_t size = 0;  // bytes
  std::string sha256;
};

// A model that can be had.
struct CatalogEntry {
  ModelInfo info;                              // of its usual file, which is on no disk yet
  std::vector<CatalogFile> files;              // largest first
  std::string default_filename;                // the usual file's
  std::optional<std::uint32_t> featured_rank;  // 1 comes first
};

// Immutable; any thread may use it.
class Catalog {
 public:
  static const Catalog& builtin();
  static std::expected<Catalog, records::ReadError> parse(std::string_view json);

  // Another one beside it. Whose id is known already stays out.
  void add(const Catalog& more);

  const std::vector<CatalogEntry>& entries() const { return entries_; }
  const CatalogEntry* find(std::string_view id) const;
  std::optional<std::uint32_t> featured_rank(std::string_view id) const;

  // The model that a file belongs to, by its name and, where it is given, its repository. Other
  // files than the usual one have an id and a name of their own.
  std::optional<ModelInfo> find_file(std::string_view filename,
                                     std::string_view repository = {}) const;

 private:
  std::vector<CatalogEntry> entries_;
};

// Both written forms of Chinese are one spoken language; each code stands once.
std::vector<std::string> normalize_language_codes(std::vector<std::string> codes);

}  // namespace quillvox::models
