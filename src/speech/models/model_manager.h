// Which speech models there are: those of the catalogue, those of the speech packs, and files that
// the user put into the models folder or fetched from a hub.
#pragma once

#include <expected>
#include <filesystem>
#include <functional>
#include <mutex>
#include <optional>
#include <set>
#include <string>
#include <string_view>
#include <vector>

#include "speech/models/catalog.h"
#include "speech/models/hub_cache.h"

namespace quillvox::models {

// Any thread may use it. Errors are for the user.
class ModelManager {
 public:
  struct Places {
    std::filesystem::path folder;  // the user's; need not exist
    HubCache hub = {};
    // The speech packs' models, the one that dictates first.
    std::function<std::vector<std::filesystem::path>()> packs = [] {
      return std::vector<std::filesystem::path>();
    };
    std::function<void()> changed = [] {};  // the list has
  };
  explicit ModelManager(Places places, Catalog catalog = Catalog::builtin());

  // Looks at the disk again. False: nothing has changed.
  bool rescan();

  // Best first: featured, recommended, accurate, fast, then by name.
  std::vector<ModelInfo> get_available_models() const;
  std::optional<ModelInfo> get_model_info(std::string_view id) const;

  // The file to load. One that has gone leaves the list.
  std::expected<std::filesystem::path, std::string> get_model_path(std::string_view id);
  std::optional<std::string> id_of(const std::filesystem::path& file) const;
  // The model that dictates where this one is chosen: the pack's where none is, or it has gone.
  std::string model_in_use(const std::string& chosen) const;

  // What came with a speech pack stays. Whoever fetches the model must have stopped.
  std::expected<void, std::string> remove(std::string_view id);

  void set_downloading(const std::string& id, bool downloading);

  const std::filesystem::path& folder() const { return places_.folder; }
  const HubCache& hub() const { return places_.hub; }
  const Catalog& catalog() const { return catalog_; }

 private:
  struct Model {
    ModelInfo info;
    std::filesystem::path file;  // empty: it is on no disk
    bool of_pack = false;
    bool is_usual = false;  // it dictates unless another one is chosen
  };
  using Models = std::vector<Model>;

  Models look() const;
  void add_files(Models& to, const std::vector<std::filesystem::path>& files) const;
  void add_hub(Models& to) const;
  static void add(Models& to, ModelInfo model);  // unless its id is taken
  void locate(Model& model, const std::vector<std::filesystem::path>& packs) const;
  std::optional<Model> find(std::string_view id) const;
  std::expected<void, std::string> remove_files(const Model& model) const;

  const Places places_;
  const Catalog catalog_;
  std::mutex looking_;  // taken before the other
  mutable std::mutex mutex_;
  Models models_;
  std::set<std::string, std::less<>> downloading_;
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
std::expected<void, std::string> remove_retired_model(const std::filesystem::path& models_folder,
                                                      std::string_view id);

}  // namespace quillvox::models
