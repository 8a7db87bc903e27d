// Which speech models there are: those of the catalogue, and files that the user put into the
// models folder.
#pragma once

#include <expected>
#include <filesystem>
#include <string>
#include <string_view>
#include <vector>

#include "speech/models/catalog.h"

namespace quillvox::models {

// Looks at the folders once, when it is made. Any thread may use it.
class ModelManager {
 public:
  struct Folders {
    std::filesystem::path models;   // the user's; need not exist
    std::filesystem::path shipped;  // what came with the program; empty: nothing did
  };
  explicit ModelManager(Folders folders, const Catalog& catalog = Catalog::builtin());

  // Best first: featured, recommended, accurate, fast, then by name.
  const std::vector<ModelInfo>& get_available_models() const { return models_; }

  // The file to load. The error is for the user.
  std::expected<std::filesystem::path, std::string> get_model_path(std::string_view id) const;

  // What the choice of a model should become: empty when the chosen one is gone, and when none is
  // chosen the best that is there, if the user has left that to us.
  std::string usable_choice(std::string chosen, bool may_choose) const;

 private:
  const ModelInfo* find(std::string_view id) const;
  std::filesystem::path place_of(const ModelInfo& model) const;
  void discover(const std::filesystem::path& folder, const Catalog& catalog);

  const Folders folders_;
  std::vector<ModelInfo> models_;
};

// Models in a format that the program can't load any more, but whose files are still there.
struct RetiredModel {
  std::string id;
  std::string name;
  std::uint64_t size_mb = 0;
  std::string replacement_repo;
};
RECORD(RetiredModel, FIELD(id), FIELD(name), FIELD(size_mb), FIELD(replacement_repo))
std::vector<RetiredModel> retired_models_on_disk(const std::filesystem::path& models_folder);

}  // namespace quillvox::models
