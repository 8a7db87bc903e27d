// Where speech models are fetched from, as "deployment.json" beside the program says:
//
//   "models": {"catalog": "models.json", "hub": "https://hub.example.org",
//              "mirrors": ["https://mirror.example.org"]}
//
// The catalogue is a file beside it, written like catalog.json. Without this block nobody is asked
// for anything.
#pragma once

#include <filesystem>
#include <string>
#include <vector>

#include "speech/models/catalog.h"

namespace quillvox::models {

struct Hub {
  Catalog catalog = Catalog::builtin();  // with what the hub has
  std::string address;                   // empty: there is none. HF_ENDPOINT goes before it
  std::vector<std::string> mirrors;      // of files whose digests the catalogue knows
};

Hub read_hub(const std::filesystem::path& deployment);

}  // namespace quillvox::models
