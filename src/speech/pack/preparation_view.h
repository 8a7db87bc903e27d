// Where the preparation of the speech pack stands, as the pages see it in the event
// "preparation-state".
#pragma once

#include <algorithm>
#include <optional>
#include <string>
#include <vector>

#include "base/records.h"
#include "base/uuid.h"

namespace quillvox::pack {

enum class PreparationPhase : std::uint8_t {
  Unprepared,
  Paused,
  Checking,
  AwaitingConfirmation,
  Preparing,
  Downloading,
  Ready,
  Failed,
};
TEXTS(PreparationPhase, {PreparationPhase::Unprepared, "unprepared"},
      {PreparationPhase::Paused, "paused"}, {PreparationPhase::Checking, "checking"},
      {PreparationPhase::AwaitingConfirmation, "awaiting_confirmation"},
      {PreparationPhase::Preparing, "preparing"}, {PreparationPhase::Downloading, "downloading"},
      {PreparationPhase::Ready, "ready"}, {PreparationPhase::Failed, "failed"})

struct PreparationView {
  static constexpr std::string_view event_name = "preparation-state";
  base::Uuid id = base::Uuid::random();  // of the current attempt
  records::Counter revision;             // grows with every change
  PreparationPhase phase = PreparationPhase::Unprepared;
  std::optional<records::Counter> manifest_revision;
  records::Counter required_download_bytes;
  records::Counter downloaded_bytes;
  records::Counter total_bytes;
  bool can_retry = false;
  bool previous_good_available = false;
  std::optional<std::string> error_code;
  std::optional<records::Counter> missing_bytes;  // that the disk lacks
  // That the speech model knows, as in the settings. None: it doesn't say, or isn't ready.
  std::vector<std::string> languages;

  // As the language of dictations: "auto", or one that the model may know.
  bool takes(const std::string& language) const {
    return language == "auto" || languages.empty() || std::ranges::count(languages, language) > 0;
  }
};
RECORD(PreparationView, FIELD(id), FIELD(revision), FIELD(phase),
       FIELD(manifest_revision, "manifestRevision"),
       FIELD(required_download_bytes, "requiredDownloadBytes"),
       FIELD(downloaded_bytes, "downloadedBytes"), FIELD(total_bytes, "totalBytes"),
       FIELD(can_retry, "canRetry"), FIELD(previous_good_available, "previousGoodAvailable"),
       FIELD(error_code, "errorCode"), FIELD(missing_bytes, "missingBytes", Omit), FIELD(languages))

}  // namespace quillvox::pack
