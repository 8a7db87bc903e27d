// The speech models that are being fetched.
#pragma once

#include <expected>
#include <functional>
#include <future>
#include <map>
#include <mutex>
#include <optional>
#include <string>

#include "base/budget.h"
#include "base/records.h"
#include "speech/models/hub.h"
#include "speech/models/model_manager.h"

namespace quillvox::fetching {

struct DownloadProgress {
  static constexpr std::string_view event_name = "model-download-progress";
  std::string model_id;
  std::uint64_t downloaded = 0;  // bytes, as the next
  std::uint64_t total = 0;
  double percentage = 0;
  std::optional<double> bytes_per_sec;
};
RECORD(DownloadProgress, FIELD(model_id), FIELD(downloaded), FIELD(total), FIELD(percentage),
       FIELD(bytes_per_sec))

// Any thread may call it.
class ModelDownloads {
 public:
  struct Around {
    models::ModelManager& models;  // outlives this object
    models::Hub hub;
    std::function<void(const DownloadProgress&)> progress = [](auto&&) {};
    double time_scale = 1;  // tests shorten the waits
  };
  explicit ModelDownloads(Around around) : around_(std::move(around)) {}

  // Blocks until the model is there. False: it was stopped. Who asks for one that is on its way
  // waits for it, too. The error is for the user.
  using Answer = std::expected<bool, std::string>;
  Answer fetch(const std::string& id);

  // Returns once it has ended. False: none was on its way.
  bool stop(const std::string& id);
  void stop_all();  // returns at once

 private:
  struct Running {
    base::OperationBudget budget;
    std::shared_future<Answer> end;
  };
  Answer transfer(const std::string& id, const base::OperationBudget& budget) const;

  const Around around_;
  std::mutex mutex_;
  std::map<std::string, Running> running_;
};

}  // namespace quillvox::fetching
