// One speech model on its way from a hub into the cache: a small description, and the files that it
// names. What is there already isn't fetched again, and nothing is seen of the model until it is
// whole.
#pragma once

#include <cstdint>
#include <expected>
#include <functional>
#include <optional>
#include <string>

#include "base/budget.h"
#include "speech/models/hub.h"
#include "speech/models/hub_cache.h"
#include "system/network/network.h"

namespace quillvox::fetching {

class ModelTransfer {
 public:
  using Progress = std::function<void(std::uint64_t present, std::uint64_t total)>;
  // All of it outlives this object. Tests shorten the waits.
  ModelTransfer(const models::Hub& hub, const models::HubCache& cache, Progress progress,
                double time_scale = 1)
      : hub_(hub), cache_(cache), progress_(std::move(progress)), time_scale_(time_scale) {}

  // False: the budget was stopped. The error is for the user.
  std::expected<bool, std::string> run(const models::HuggingFaceSource& from,
                                       const std::string& description,
                                       const base::OperationBudget& budget);

 private:
  // What the hub calls a file's content.
  struct Content {
    std::string file, blob;
    std::optional<std::uint64_t> size;
    std::optional<std::string> sha256;
  };
  using Done = std::expected<void, std::string>;

  Done fetch(const std::string& description);
  std::expected<Content, std::string> ask(const std::string& file);
  network::Done ask_hub(Content& about);
  Done bring(const Content& content);
  Done bring_from_mirror(const Content& content);
  network::Done download(const std::string& url, const Content& content) const;
  Done try_hub(const std::function<network::Done()>& request);
  Done show(const Content& content) const;
  const models::CatalogFile* known(const std::string& file) const;
  std::string url_of(const std::string& file) const;

  const models::Hub& hub_;
  const models::HubCache& cache_;
  const Progress progress_;
  const double time_scale_;

  models::HuggingFaceSource from_;
  base::OperationBudget budget_;
  std::string commit_;  // of the description, and so of all its files
  std::optional<std::string> hub_failure_;
  std::uint64_t present_ = 0, total_ = 0;  // bytes of the files before this one, and of all
};

}  // namespace quillvox::fetching
