// The speech models: which there are, which one dictates, and what is loaded.
#include "dictation/file_jobs/file_jobs.h"
#include "dictation/recording/dictation_recorder.h"
#include "speech/fetching/model_downloads.h"
#include "speech/models/model_manager.h"
#include "store/settings/settings_store.h"
#include "windows/commands/all_commands.h"
#include "windows/commands/events.h"
#include "windows/commands/model_state.h"

namespace quillvox::commands {

// Answers the commands about speech models: ModelManager knows the models on disk, the recorder's
// recognisers know what is loaded, and the settings hold the choice. A change of model goes
// through in order: refuse while a file is in work, load or unload, write the settings, then tell
// the pages with a ModelState event. Downloads run through ModelDownloads and report by events of
// their own. add_model_commands ties the functions to their names at the end; the pages' main
// window may call two of them, the rest are registered for nobody.
struct ModelLoadStatus {
  bool is_loaded = false;
  std::optional<std::string> current_model;
};
RECORD(ModelLoadStatus, FIELD(is_loaded), FIELD(current_model))

namespace {

using fetching::ModelDownloads;
using models::ModelInfo;
using models::ModelManager;
using models::RetiredModel;
using recording::DictationRecorder;
using settings::SettingsStore;
using Done = std::expected<void, std::string>;

// The same refusal serves switching, unloading by hand and deleting the selected model.
constexpr char kFileInWork[] = "The model can't change while a file is transcribing";

// ---- Which there are ----

// Whoever looks at the list has perhaps just put a file into the folder.
std::vector<ModelInfo> get_available_models(ModelManager& models) {
  models.rescan();
  return models.get_available_models();
}

std::optional<ModelInfo> get_model_info(ModelManager& models, std::string id) {
  return models.get_model_info(id);
}

// Looks into the folder on each call instead of asking the manager's list, so it needs no rescan
// before it.
std::vector<RetiredModel> get_retired_models(ModelManager& models) {
  return models::retired_models_on_disk(models.folder());
}

// Whoever asks for it hears of its end, too.
void rescan_local_models(ModelManager& models, const Events& events) {
  // The payload is handed over as ready JSON text, here a bare null, as records::to_json(id) is
  // for the events that name a model.
  if (!models.rescan()) events.emit("models-updated", "null");
}

// ---- Which one is loaded ----

std::optional<std::string> loaded_model(const ModelManager& models, DictationRecorder& recorder) {
  // The recognisers know a file, not an id, so id_of() has to translate. The answer is empty when
  // nothing is loaded, and also when the manager has no id for the loaded file.
  const auto file = recorder.recognisers().loaded();
  return file ? models.id_of(*file) : std::nullopt;
}

std::optional<std::string> get_transcription_model_status(ModelManager& models,
                                                          DictationRecorder& recorder) {
  return loaded_model(models, recorder);
}

bool is_model_loading(ModelManager& models, DictationRecorder& recorder) {
  return !loaded_model(models, recorder);
}

ModelLoadStatus get_model_load_status(ModelManager& models, DictationRecorder& recorder) {
  // The two fields can differ: is_loaded asks only whether there is a file, while current_model
  // also needs an id for it. A loaded file without an id gives true and an empty current_model.
  return {recorder.recognisers().loaded().has_value(), loaded_model(models, recorder)};
}

Done unload(DictationRecorder& recorder, const Events& events) {
  // When the recognisers refuse, the model stays loaded and no event goes out. delete_model puts
  // this text behind "Failed to unload model: ".
  if (!recorder.recognisers().unload()) return std::unexpected("a dictation uses the model");
  events.emit(ModelState{.event_type = "unloaded"});
  return {};
}

Done unload_model_manually(DictationRecorder& recorder, file_jobs::FileJobs* files,
                           const Events& events) {
  // A null `files` counts as no file in work.
  if (files && files->has_jobs()) return std::unexpected(kFileInWork);
  return unload(recorder, events);
}

// ---- Which one dictates ----

std::string get_current_model(SettingsStore& settings) {
  return settings.get_settings()->selected_model;
}

// The pack's own model is what dictates without a choice. Naming it in the settings would keep a
// better one, which a later pack brings, from being used.
Done choose(SettingsStore& settings, const ModelManager& models, const std::string& id) {
  // An empty choice is the way to store the default. If model_in_use("") gives "a", then choosing
  // "a" stores "" and choosing "b" stores "b".
  const std::string choice = models.model_in_use("") == id ? "" : id;
  if (settings.update([&](settings::AppSettings& now) { now.selected_model = choice; })) return {};
  return std::unexpected("settings_storage");
}

// The choice changes only once the model is loaded.
Done set_active_model(SettingsStore& settings, ModelManager& models, DictationRecorder& recorder,
                      file_jobs::FileJobs* files, const Events& events, std::string id) {
  if (files && files->has_jobs()) return std::unexpected(kFileInWork);
  // One lock for all callers, held until the function returns, so that loading and storing the
  // choice of two calls can't mix. A second caller doesn't wait for it but gets an error at once.
  static std::mutex one_load;
  const std::unique_lock loading(one_load, std::try_to_lock);
  if (!loading) return std::unexpected("Model load already in progress");
  const auto model = models.get_model_info(id);
  if (!model) return std::unexpected("Model not found: " + id);
  if (!model->is_downloaded) return std::unexpected("Model not downloaded: " + id);

  // Each event repeats the id and the name, so that a page can follow one without having heard
  // those before it. Only "loading_failed" carries an error.
  const auto tell = [&](const char* what, std::optional<std::string> error = {}) {
    events.emit(ModelState{what, id, model->name, std::move(error)});
  };
  // With the timeout Immediately nothing is loaded in advance: the choice is stored untried, and
  // "selection_changed" is the only event.
  if (settings.get_settings()->model_unload_timeout != settings::ModelUnloadTimeout::Immediately) {
    tell("loading_started");
    const auto loaded = recorder.try_model(id);
    tell(loaded ? "loading_completed" : "loading_failed",
         loaded ? std::nullopt : std::optional(loaded.error()));
    // Leaving here keeps the former choice in the settings, after the pages have heard
    // "loading_failed".
    if (!loaded) return std::unexpected(loaded.error());
  }
  // If the settings can't be written, the caller gets that error and "selection_changed" stays
  // out.
  if (auto chosen = choose(settings, models, id); !chosen) return chosen;
  tell("selection_changed");
  return {};
}

// ---- Fetching and removing ----

Done download_model(ModelDownloads& downloads, const Events& events, std::string id) {
  const auto there = downloads.fetch(id);
  if (!there) {
    events.emit(DownloadFailure{id, there.error()});
    return std::unexpected(there.error());
  }
  // A false value is neither a failure nor a finished download: the command succeeds without an
  // event.
  if (*there) events.emit("model-download-complete", records::to_json(id));
  return {};
}

void cancel_download(ModelDownloads& downloads, const Events& events, std::string id) {
  downloads.stop(id);
  events.emit("model-download-cancelled", records::to_json(id));
}

// Models find the language by themselves.
Done download_language_detector(const Events& events) {
  const std::string why = "The catalog names no language detector";
  // The failure is told twice with the same text, as an event and as the command's answer, just as
  // in download_model.
  events.emit(DownloadFailure{"language-detector", why});
  return std::unexpected(why);
}
bool is_language_detector_downloaded() {
  return false;
}

Done delete_model(SettingsStore& settings, ModelManager& models, ModelDownloads& downloads,
                  DictationRecorder* recorder, file_jobs::FileJobs* files, const Events& events,
                  std::string id) {
  // This comes before the checks, so the download has been told to stop even when the deletion is
  // refused below.
  downloads.stop(id);
  // Only the selected model needs the file check, the unloading and the cleared choice. Another
  // one goes straight to remove().
  if (settings.get_settings()->selected_model == id) {
    if (files && files->has_jobs()) return std::unexpected(kFileInWork);
    if (recorder) {
      if (auto unloaded = unload(*recorder, events); !unloaded) {
        return std::unexpected("Failed to unload model: " + unloaded.error());
      }
    }
    // The choice is cleared before the files go, so the settings don't name a model that is being
    // removed. If remove() then fails, the choice is already empty.
    if (!settings.update([](settings::AppSettings& now) { now.selected_model.clear(); })) {
      return std::unexpected("settings_storage");
    }
  }
  const auto removed = models.remove(id);
  if (removed) events.emit("model-deleted", records::to_json(id));
  return removed;
}

Done delete_retired_model(ModelManager& models, std::string id) {
  return models::remove_retired_model(models.folder(), id);
}

}  // namespace

void add_model_commands(Commands& c) {
  // The trailing keys name what the caller sends. Parameters such as ModelManager& or Events& have
  // no key, because they don't come from the caller.
  c.add({}, "get_available_models", From::Main, On::Pool, &get_available_models);
  c.add({}, "set_active_model", From::Main, On::Pool, &set_active_model, "modelId");

  // Commands registered From::Nobody are left out of the bindings that print-bindings writes for
  // the pages.
  c.add({}, "get_model_info", From::Nobody, On::Pool, &get_model_info, "modelId");
  c.add({}, "get_retired_models", From::Nobody, On::Pool, &get_retired_models);
  c.add({}, "rescan_local_models", From::Nobody, On::Pool, &rescan_local_models);
  c.add({}, "get_current_model", From::Nobody, On::Turn, &get_current_model);
  c.add({}, "get_transcription_model_status", From::Nobody, On::Pool,
        &get_transcription_model_status);
  c.add({}, "get_model_load_status", From::Nobody, On::Pool, &get_model_load_status);
  c.add({}, "is_model_loading", From::Nobody, On::Pool, &is_model_loading);
  c.add({}, "unload_model_manually", From::Nobody, On::Pool, &unload_model_manually);
  c.add({}, "download_model", From::Nobody, On::Pool, &download_model, "modelId");
  c.add({}, "cancel_download", From::Nobody, On::Pool, &cancel_download, "modelId");
  c.add({}, "download_language_detector", From::Nobody, On::Pool, &download_language_detector);
  c.add({}, "is_language_detector_downloaded", From::Nobody, On::Pool,
        &is_language_detector_downloaded);
  c.add({}, "delete_model", From::Nobody, On::Pool, &delete_model, "modelId");
  c.add({}, "delete_retired_model", From::Nobody, On::Pool, &delete_retired_model, "modelId");
}

}  // namespace quillvox::commands
