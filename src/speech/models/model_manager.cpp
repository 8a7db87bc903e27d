/*
 * Merges the catalogue's entries with the model files found in the user's folder, in speech packs
 * and in the hub cache, and answers questions about the result. look() builds a whole new list
 * from disk without a lock, and rescan() swaps it in under mutex_, so slow disk work doesn't hold
 * up callers. Callers get copies, which stay valid when the list is replaced. Which downloads are
 * running is kept beside the list and added to each answer. Removing a model deletes its files and
 * then scans again. Retired models need none of this: two free functions check a fixed table
 * against the folder.
 */
#include "speech/models/model_manager.h"

#include <unicode/locid.h>
#include <unicode/uchar.h>
#include <unicode/unistr.h>

#include <algorithm>
#include <compare>
#include <limits>
#include <tuple>

#include "base/encoding.h"
#include "base/log.h"
#include "speech/models/gguf.h"
#include "speech/models/model_description.h"

namespace quillvox::models {
namespace {

namespace fs = std::filesystem;

// A file whose size can't be read counts as 0 bytes, so a missing partial download simply gives a
// partial_size of 0.
std::uint64_t size_of(const fs::path& file) {
  std::error_code error;
  const auto size = fs::file_size(file, error);
  return error ? 0 : size;
}

// Appends to the whole name without a separator: "en.gguf" gives "en.gguf.partial". That name no
// longer ends in ".gguf", so model_files() passes over unfinished downloads.
fs::path partial_file(fs::path file) {
  return file += ".partial";
}

std::string to_utf8(const icu::UnicodeString& text) {
  std::string result;
  return text.toUTF8String(result);
}

// "my_model-v2" gives "My Model V2".
std::string display_name(const std::string& stem) {
  icu::UnicodeString name;
  const auto text = icu::UnicodeString::fromUTF8(stem);
  bool in_word = false;
  // Steps by code point and not by UTF-16 unit, so a character stored as a surrogate pair isn't
  // split.
  for (std::int32_t i = 0; i < text.length(); i = text.moveIndex32(i, 1)) {
    const UChar32 character = text.char32At(i);
    if (character == '-' || character == '_' || u_isUWhiteSpace(character)) {
      // A separator only ends the word. The space is added when the next word starts, so leading,
      // trailing and doubled separators leave nothing behind: "_a--b_" gives "A B".
      in_word = false;
    } else if (in_word) {
      name += character;
    } else {
      if (!name.isEmpty()) name += ' ';
      // The root locale makes the result independent of the user's language; Turkish rules, for
      // one, would turn "i" into a dotted capital.
      name += icu::UnicodeString(character).toUpper(icu::Locale::getRoot());
      in_word = true;
    }
  }
  return to_utf8(name);
}

// What the file itself says.
void describe(ModelInfo& model, const fs::path& file) {
  // An unreadable file counts as one that says nothing: the name set by the caller stays, the
  // languages are empty and the abilities are false.
  const auto probe = read_gguf_model_metadata(file).value_or(GgufModelProbe());
  const auto name = icu::UnicodeString::fromUTF8(probe.name.value_or("")).trim();
  if (!name.isEmpty()) model.name = to_utf8(name);
  model.filename = file.filename();
  model.supported_languages =
      normalize_language_codes(probe.languages.value_or(std::vector<std::string>()));
  // With a single language there is nothing to select.
  model.supports_language_selection = model.supported_languages.size() > 1;
  model.supports_translation = probe.translate.value_or(false);
  model.supports_streaming = probe.streaming.value_or(false);
  model.supports_language_detection = probe.lang_detect.value_or(false);
}

// The id is the file name without its ending, so "my_model.gguf" gets the id "my_model" and the
// name "My Model". describe() comes last because a name inside the file replaces the one made
// here.
ModelInfo describe_custom_model(const fs::path& file) {
  ModelInfo model;
  model.id = file.stem();
  model.name = display_name(model.id);
  model.description = "Not officially supported";
  model.source = LocalSource();
  model.is_custom = true;
  describe(model, file);
  return model;
}

// The repository is part of the id, so files of the same name in two repositories stay apart:
// "en.gguf" in "a/b" becomes "a/b/en.gguf". The folder that holds the file gives the revision, by
// which locate() finds it again.
ModelInfo describe_hub_model(const fs::path& file, const std::string& repository) {
  ModelInfo model;
  model.id = repository + "/" + file.filename().string();
  model.name = file.stem();
  model.description = "From Hugging Face cache: " + repository;
  model.source = HuggingFaceSource{repository, file.parent_path().filename()};
  describe(model, file);
  return model;
}

// With the parts that it names.
std::uint64_t size_on_disk(const fs::path& file) {
  std::uint64_t size = size_of(file);
  for (const std::string& part : parts_of(file)) {
    const fs::path place = file.parent_path() / part;
    std::error_code error;
    // A part may be a file or a folder. A file is counted here, and the loop below then ends at
    // once because a file can't be opened as a directory; a folder is counted by the files inside
    // it.
    if (!fs::is_directory(place, error)) size += size_of(place);
    for (fs::recursive_directory_iterator inner(place, error), end; !error && inner != end;
         inner.increment(error)) {
      size += size_of(inner->path());
    }
  }
  return size;
}

// Those that may be models, in the order of their names.
std::vector<fs::path> model_files(const fs::path& folder) {
  std::vector<fs::path> files;
  std::error_code error;
  for (fs::directory_iterator entry(folder, error), end; !error && entry != end;
       entry.increment(error)) {
    // Kept apart from the loop's own error: a file that vanishes while the folder is read is
    // skipped and doesn't end the listing.
    std::error_code gone;
    const std::string name = entry->path().filename();
    if (!name.starts_with('.') && name.ends_with(".gguf") && base::is_utf8(name) &&
        entry->is_regular_file(gone)) {
      files.push_back(entry->path());
    }
  }
  // The folder need not exist, so only other errors are logged. Files found before an error are
  // still returned.
  if (error && error != std::errc::no_such_file_or_directory) {
    base::log_diagnostic(base::LogLevel::Warn,
                         "Failed to discover custom models: " + error.message());
  }
  // A directory is read in no fixed order. Sorting makes equal folders give equal lists, and
  // settles which of two files is taken first.
  std::ranges::sort(files);
  return files;
}

// Pairs what callers are told with the names looked for on disk. One name that exists is enough to
// report the model, while removal goes through all of them.
struct RetiredRow {
  RetiredModel model;
  std::vector<std::string> names;  // of its files or folders
};

const std::vector<RetiredRow>& retired_models() {
  // Built once, at the first call, and kept until the program ends, so references and iterators
  // into it stay valid.
  static const std::vector<RetiredRow> rows = [] {
    const auto row = [](std::string id, std::string name, std::vector<std::string> names,
                        const std::string& replacement, std::uint64_t size_mb) {
      return RetiredRow{{std::move(id), std::move(name), size_mb, "tamsel-computer/" + replacement},
                        std::move(names)};
    };
    return std::vector{
        row("parakeet-tdt-0.6b-v2", "Parakeet V2", {"parakeet-tdt-0.6b-v2-int8"},
            "parakeet-tdt-0.6b-v2-gguf", 451),
        row("parakeet-tdt-0.6b-v3", "Parakeet V3", {"parakeet-tdt-0.6b-v3-int8"},
            "parakeet-tdt-0.6b-v3-gguf", 456),
        row("moonshine-base", "Moonshine Base", {"moonshine-base"}, "moonshine-base-gguf", 55),
        row("moonshine-tiny-streaming-en", "Moonshine V2 Tiny", {"moonshine-tiny-streaming-en"},
            "moonshine-streaming-tiny-gguf", 31),
        row("moonshine-small-streaming-en", "Moonshine V2 Small", {"moonshine-small-streaming-en"},
            "moonshine-streaming-small-gguf", 99),
        row("moonshine-medium-streaming-en", "Moonshine V2 Medium",
            {"moonshine-medium-streaming-en"}, "moonshine-streaming-medium-gguf", 192),
        row("sense-voice-int8", "SenseVoice", {"sense-voice-int8"}, "SenseVoiceSmall-gguf", 152),
        row("gigaam-v3-e2e-ctc", "GigaAM v3", {"giga-am-v3-int8", "giga-am-v3.int8.onnx"},
            "gigaam-v3-e2e-ctc-gguf", 151),
        row("canary-180m-flash", "Canary 180M Flash", {"canary-180m-flash"},
            "canary-180m-flash-gguf", 146),
        row("canary-1b-v2", "Canary 1B v2", {"canary-1b-v2"}, "canary-1b-v2-gguf", 691),
        row("cohere-int8", "Cohere", {"cohere-int8"}, "cohere-transcribe-03-2026-gguf", 1708),
    };
  }();
  return rows;
}

}  // namespace

// ---- What there is ----

ModelManager::ModelManager(Places places, Catalog catalog)
    : places_(std::move(places)), catalog_(std::move(catalog)), models_(look()) {}

// looking_ is held to the end, so two scans can't overlap and put an older result over a newer
// one. The lists are compared as JSON, without the private fields of Model: a file that only moved
// gives false, although models_ has been replaced.
bool ModelManager::rescan() {
  std::lock_guard one(looking_);
  const auto listed = [&] { return records::to_json(get_available_models()); };
  const std::string before = listed();
  Models found = look();
  {
    // Held for the swap alone. listed() takes mutex_ itself, so it must be called outside this
    // block.
    std::lock_guard lock(mutex_);
    models_ = std::move(found);
  }
  if (listed() == before) return false;
  // looking_ is still held here, so the callback must not call rescan(), nor remove() or
  // get_model_path(), which can lead to it. mutex_ is free, so it may ask for the list.
  places_.changed();
  return true;
}

// The constructor calls this to fill models_, before downloading_ exists, so it must use only
// places_ and catalog_. Both are const, which is why no lock is needed. The order of the steps
// matters: whoever takes a file name or an id first keeps it, so the catalogue comes before the
// files found.
ModelManager::Models ModelManager::look() const {
  Models models;
  for (const CatalogEntry& entry : catalog_.entries()) models.push_back({entry.info});
  // Asked once, so that add_files() and locate() work with the same list.
  const auto packs = places_.packs();
  add_files(models, model_files(places_.folder));
  add_files(models, packs);
  add_hub(models);

  for (Model& model : models) locate(model, packs);
  std::ranges::stable_sort(models, [&](const Model& one, const Model& other) {
    // Tuples compare from left to right and the smallest comes first. A model that isn't featured
    // gets the largest rank, recommended ones give false, which sorts before true, and scores are
    // negated: 9 becomes -9 and stands before -8.
    constexpr auto kLast = std::numeric_limits<std::uint32_t>::max();
    const auto rank = [&](const ModelInfo& model) {
      return std::tuple(catalog_.featured_rank(model.id).value_or(kLast), !model.is_recommended,
                        -model.accuracy_score, -model.speed_score, std::string_view(model.name));
    };
    return rank(one.info) < rank(other.info);
  });
  return models;
}

// Those that no model has yet.
void ModelManager::add_files(Models& to, const std::vector<fs::path>& files) const {
  for (const fs::path& file : files) {
    const std::string name = file.filename();
    const auto is = [&](const ModelInfo& model) { return model.filename == name; };
    // Compares file names and not ids. A catalogue entry for this file already stands in the list,
    // and a pack's file named like one in the user's folder isn't listed twice; locate() decides
    // later which of the two is used.
    if (std::ranges::any_of(to, is, &Model::info)) continue;
    auto known = catalog_.find_file(name);
    add(to, known ? std::move(*known) : describe_custom_model(file));
  }
}

void ModelManager::add_hub(Models& to) const {
  for (const std::string& repository : places_.hub.repositories()) {
    // If several snapshots hold the same file, its id is the same each time and add() keeps the
    // first.
    for (const fs::path& snapshot : places_.hub.snapshots(repository, "main")) {
      for (const fs::path& file : model_files(snapshot)) {
        // Other programs' models end in the same way.
        if (parts_of(file).empty()) continue;
        auto known = catalog_.find_file(file.filename().string(), repository);
        add(to, known ? std::move(*known) : describe_hub_model(file, repository));
      }
    }
  }
}

void ModelManager::add(Models& to, ModelInfo model) {
  // The return type is spelled out so that comparing ids doesn't copy a string for each model.
  const auto id = [](const Model& one) -> const std::string& { return one.info.id; };
  if (std::ranges::count(to, model.id, id) == 0) to.push_back({std::move(model)});
}

// Finds the model's file, and tells what is there of it.
void ModelManager::locate(Model& model, const std::vector<fs::path>& packs) const {
  ModelInfo& info = model.info;
  // Worked out for hub models too, since their file may also lie in the user's folder.
  const fs::path own = places_.folder / info.filename;
  const auto* hub = std::get_if<HuggingFaceSource>(&info.source);
  std::error_code error;
  if (fs::exists(own, error)) {
    // The user's own file wins over a pack's file of the same name. of_pack then stays false, so
    // remove() may delete it.
    model.file = own;
  } else if (const auto of_pack = std::ranges::find(packs, own.filename(), &fs::path::filename);
             of_pack != packs.end() && fs::exists(*of_pack, error)) {
    model.file = *of_pack;
    model.of_pack = true;
  } else if (hub) {
    // An empty path means that the file isn't in the cache either, and is_downloaded below follows
    // from that.
    model.file = places_.hub.find(hub->repo_id, hub->revision, info.filename).value_or("");
  }
  // Goes by the file name of the first pack model, so it holds even where the user's own copy of
  // that file is the one loaded.
  model.is_usual = !packs.empty() && packs.front().filename() == info.filename;
  info.is_downloaded = !model.file.empty();
  info.partial_size = size_of(partial_file(own));
  // Shifting by 20 bits gives whole units of 1,048,576 bytes, rounded down: 1,572,864 bytes give
  // 1. A model that isn't on disk keeps the size it was described with.
  if (info.is_downloaded) info.size_mb = size_on_disk(model.file) >> 20;
}

// ---- What callers ask ----

std::vector<ModelInfo> ModelManager::get_available_models() const {
  std::lock_guard lock(mutex_);
  std::vector<ModelInfo> all;
  for (const Model& model : models_) {
    all.push_back(model.info);
    // Taken from downloading_ at each call and not stored in models_, so a scan during a download
    // doesn't lose it.
    all.back().is_downloading = downloading_.contains(model.info.id);
  }
  return all;
}

// Returns a copy, because a scan may replace models_ as soon as the lock is released.
std::optional<ModelManager::Model> ModelManager::find(std::string_view id) const {
  std::lock_guard lock(mutex_);
  for (const Model& model : models_) {
    if (model.info.id == id) return model;
  }
  return {};
}

std::optional<ModelInfo> ModelManager::get_model_info(std::string_view id) const {
  auto model = find(id);
  if (!model) return {};
  // Taken only after find() has released it: this mutex can't be locked twice by one thread.
  std::lock_guard lock(mutex_);
  model->info.is_downloading = downloading_.contains(id);
  return std::move(model->info);
}

std::expected<fs::path, std::string> ModelManager::get_model_path(std::string_view id) {
  const std::string name(id);
  auto model = find(id);
  if (!model) return std::unexpected("Model not found: " + name);
  if (!model->info.is_downloaded) return std::unexpected("Model not available: " + name);
  const bool is_of_hub = std::holds_alternative<HuggingFaceSource>(model->info.source);
  std::error_code error;
  // The list tells what the last scan saw, and the file may have gone since. One new scan is tried
  // before giving up.
  if (!fs::exists(model->file, error)) {
    rescan();  // an update may have moved it
    model = find(id);
    if (!model || !model->info.is_downloaded) {
      return std::unexpected("Complete model file not found" +
                             std::string(is_of_hub ? " in HF cache or models dir: " : ": ") + name);
    }
  }
  // What a leftover partial file means depends on the source. Beside a hub model it is deleted;
  // beside another model it means that the file isn't finished, and the path is refused.
  if (is_of_hub) {
    fs::remove(partial_file(model->file), error);  // left by a download that was finished later
  } else if (fs::exists(partial_file(model->file), error)) {
    return std::unexpected("Model file is incomplete: " + name);
  }
  return model->file;
}

std::optional<std::string> ModelManager::id_of(const fs::path& file) const {
  std::lock_guard lock(mutex_);
  const auto model = std::ranges::find(models_, file, &Model::file);
  // Models that aren't on disk have an empty path, so an empty argument would match the first of
  // them; hence the second test. Paths are compared as written, without resolving links.
  return model == models_.end() || file.empty() ? std::nullopt : std::optional(model->info.id);
}

// A chosen model that is on disk is kept. Otherwise the answer is the model of the first pack, or
// an empty string if there is none.
std::string ModelManager::model_in_use(const std::string& chosen) const {
  if (const auto model = find(chosen); model && model->info.is_downloaded) return chosen;
  std::lock_guard lock(mutex_);
  const auto usual = std::ranges::find(models_, true, &Model::is_usual);
  return usual == models_.end() ? "" : usual->info.id;
}

void ModelManager::set_downloading(const std::string& id, bool downloading) {
  {
    std::lock_guard lock(mutex_);
    // insert() and erase() return different types, so both are cast to void to fit one expression.
    // Ids form a set: setting one twice still takes a single call to clear.
    downloading ? void(downloading_.insert(id)) : void(downloading_.erase(id));
  }
  // Called after the lock is released, so that the callback may ask for the list.
  places_.changed();
}

// ---- Removing ----

std::expected<void, std::string> ModelManager::remove(std::string_view id) {
  const auto model = find(id);
  if (!model) return std::unexpected("Model not found: " + std::string(id));
  if (model->of_pack) {
    return std::unexpected("The model came with a speech pack: " + std::string(id));
  }
  const auto removed = remove_files(*model);
  // Done after a failure too, since some of the files may already be gone.
  rescan();
  return removed;
}

std::expected<void, std::string> ModelManager::remove_files(const Model& model) const {
  const fs::path own = places_.folder / model.info.filename;
  if (const auto* hub = std::get_if<HuggingFaceSource>(&model.info.source)) {
    // The hub's copy goes first. If that fails, the files in the user's folder are left alone.
    const auto removed = places_.hub.remove(hub->repo_id, hub->revision, model.info.filename);
    if (!removed) return removed;
  }
  std::vector<fs::path> files = own_files(own);
  files.push_back(partial_file(own));
  for (const fs::path& file : files) {
    if (auto removed = remove_if_present(file); !removed) return removed;
  }
  return {};
}

// ---- Those of older versions ----

std::vector<RetiredModel> retired_models_on_disk(const fs::path& models_folder) {
  std::vector<RetiredModel> present;
  for (const RetiredRow& row : retired_models()) {
    // A file and a folder both count. What can't be checked counts as absent, and a leftover
    // ".partial" alone doesn't bring the model up.
    const bool is_there = std::ranges::any_of(row.names, [&](const std::string& name) {
      std::error_code error;
      return fs::exists(models_folder / name, error);
    });
    if (is_there) present.push_back(row.model);
  }
  return present;
}

std::expected<void, std::string> remove_retired_model(const fs::path& models_folder,
                                                      std::string_view id) {
  const auto row = std::ranges::find(
      retired_models(), id, [](const RetiredRow& one) { return std::string_view(one.model.id); });
  // The id is only looked up, never made part of a path; the names deleted below come from the
  // table.
  if (row == retired_models().end()) {
    return std::unexpected("Not a retired model: " + std::string(id));
  }
  for (const std::string& name : row->names) {
    // The empty ending stands for the model itself, the others for what an unfinished download or
    // unpacking left. The first failure ends the work.
    for (const char* ending : {"", ".partial", ".extracting"}) {
      if (auto removed = remove_if_present(models_folder / (name + ending)); !removed) {
        return removed;
      }
    }
  }
  return {};
}

}  // namespace quillvox::models
