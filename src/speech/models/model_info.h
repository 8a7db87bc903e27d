// A speech model as lists of models show it.
#pragma once

#include <cstdint>
#include <optional>
#include <string>
#include <variant>
#include <vector>

#include "base/records.h"

namespace quillvox::models {

// Where a model can be had.
struct DownloadSource {
  std::string url;
  std::optional<std::string> sha256;  // 64 lower-case digits
};
RECORD(DownloadSource, FIELD(url), FIELD(sha256))
struct HuggingFaceSource {
  std::string repo_id;
  std::string revision;
};
RECORD(HuggingFaceSource, FIELD(repo_id), FIELD(revision))
struct LocalSource {};  // it came with the program, or the user put it there

using ModelSource = std::variant<DownloadSource, HuggingFaceSource, LocalSource>;
UNION(ModelSource, External, "Url", "HuggingFace", "Local")

struct ModelInfo {
  std::string id;
  std::string name;
  std::string description;
  std::string filename;
  ModelSource source;
  std::uint64_t size_mb = 0;  // MiB
  bool is_downloaded = false;
  bool is_downloading = false;
  std::uint64_t partial_size = 0;  // bytes of a download that was cut short
  float accuracy_score = 0;        // 0 to 1
  float speed_score = 0;           // 0 to 1
  bool supports_translation = false;
  bool is_recommended = false;
  std::vector<std::string> supported_languages;
  bool supports_language_selection = false;
  bool is_custom = false;  // the user's own
  bool supports_streaming = false;
  bool supports_language_detection = false;
};
RECORD(ModelInfo, FIELD(id), FIELD(name), FIELD(description), FIELD(filename), FIELD(source),
       FIELD(size_mb), FIELD(is_downloaded), FIELD(is_downloading), FIELD(partial_size),
       FIELD(accuracy_score), FIELD(speed_score), FIELD(supports_translation),
       FIELD(is_recommended), FIELD(supported_languages), FIELD(supports_language_selection),
       FIELD(is_custom), FIELD(supports_streaming), FIELD(supports_language_detection))

}  // namespace quillvox::models
