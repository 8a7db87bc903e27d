// The speech models that people can choose and fetch.
#pragma once

#include "base/data_folders.h"
#include "base/product.h"
#include "speech/fetching/model_downloads.h"
#include "speech/models/model_manager.h"
#include "speech/pack/place.h"
#include "windows/commands/events.h"

namespace quillvox::program {

// The members are built in the order of their declaration, and the later ones need the earlier:
// `all` takes the hub's catalog, `downloads` takes both. Don't reorder them.
struct SpeechModels {
  // The callbacks hold `events` by reference, so it has to outlive them. The data path is copied
  // into `packs`, which may run long after this constructor.
  SpeechModels(const std::filesystem::path& data, const commands::Events& events)
      : hub(models::read_hub(base::executable_path().replace_filename("deployment.json"))),
        all({.folder = data / "models",
             .hub = models::HubCache(base::model_cache_path() / "hub"),
             .packs =
                 [data] { return pack::recognition_models(pack::places_of(data), base::kVersion); },
             .changed = [&events] { events.emit("models-updated", "null"); }},
            hub.catalog),
        downloads({.models = all, .hub = hub, .progress = [&events](const auto& progress) {
                     events.emit(progress);
                   }}) {}

  const models::Hub hub;
  models::ModelManager all;
  fetching::ModelDownloads downloads;
};

}  // namespace quillvox::program
