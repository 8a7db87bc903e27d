// What the pages hear of the speech models: which one is loaded or chosen, and which can't be
// fetched.
#pragma once

#include <optional>
#include <string>

#include "base/records.h"

namespace quillvox::commands {

struct ModelState {
  static constexpr std::string_view event_name = "model-state-changed";
  std::string event_type;  // "loading_started", "loading_completed", "loading_failed", "unloaded",
                           // "selection_changed"
  std::optional<std::string> model_id;
  std::optional<std::string> model_name;
  std::optional<std::string> error;
};
RECORD(ModelState, FIELD(event_type), FIELD(model_id), FIELD(model_name), FIELD(error))

struct DownloadFailure {
  static constexpr std::string_view event_name = "model-download-failed";
  std::string model_id;
  std::string error;
};
RECORD(DownloadFailure, FIELD(model_id), FIELD(error))

}  // namespace quillvox::commands
