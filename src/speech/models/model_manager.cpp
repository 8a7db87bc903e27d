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

namespace quillvox::models {
namespace {

namespace fs = std::filesystem;

void log(base::LogLevel level, const std::string& text) {
  base::log_developer(level, "models", text);
}

std::uint64_t size_of(const fs::path& file) {
  std::error_code error;
  const auto size = fs::file_size(file, error);
  return error ? 0 : size;
}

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
  for (std::int32_t i = 0; i < text.length(); i = text.moveIndex32(i, 1)) {
    const UChar32 character = text.char32At(i);
    if (character == '-' || character == '_' || u_isUWhiteSpace(character)) {
      in_word = false;
    } else if (in_word) {
      name += character;
    } else {
      if (!name.isEmpty()) name += ' ';
      name += icu::UnicodeString(character).toUpper(icu::Locale::getRoot());
      in_word = true;
    }
  }
  return to_utf8(name);
}

ModelInfo describe_custom_model(const fs::path& file) {
  const auto probe = read_gguf_model_metadata(file).value_or(GgufModelProbe());
  ModelInfo model;
  model.id = file.stem();
  const auto name = icu::UnicodeString::fromUTF8(probe.name.value_or("")).trim();
  model.name = name.isEmpty() ? display_name(model.id) : to_utf8(name);
  model.description = "Not officially supported";
  model.filename = file.filename();
  model.source = LocalSource();
  model.size_mb = size_of(file) >> 20;
  model.supported_languages =
      normalize_language_codes(probe.languages.value_or(std::vector<std::string>()));
  model.supports_language_selection = model.supported_languages.size() > 1;
  model.supports_translation = probe.translate.value_or(false);
  model.supports_streaming = probe.streaming.value_or(false);
  model.supports_language_detection = probe.lang_detect.value_or(false);
  model.is_custom = true;
  return model;
}

struct RetiredRow {
  RetiredModel model;
  std::vector<std::string> names;  // of its files or folders
};

const std::vector<RetiredRow>& retired_models() {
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

ModelManager::ModelManager(Folders folders, const Catalog& catalog) : folders_(std::move(folders)) {
  for (const CatalogEntry& entry : catalog.entries()) {
    if (!find(entry.info.id)) models_.push_back(entry.info);
  }
  discover(folders_.models, catalog);
  discover(folders_.shipped, catalog);

  std::error_code error;
  for (ModelInfo& model : models_) {
    model.is_downloaded = fs::exists(place_of(model), error);
    model.partial_size = size_of(partial_file(folders_.models / model.filename));
  }
  std::ranges::stable_sort(models_, [&](const ModelInfo& one, const ModelInfo& other) {
    constexpr auto kLast = std::numeric_limits<std::uint32_t>::max();
    const auto rank = [&](const ModelInfo& model) {
      return std::tuple(catalog.featured_rank(model.id).value_or(kLast), !model.is_recommended,
                        -model.accuracy_score, -model.speed_score, std::string_view(model.name));
    };
    return rank(one) < rank(other);
  });
}

// Adds the files that no model has yet.
void ModelManager::discover(const fs::path& folder, const Catalog& catalog) {
  std::vector<fs::path> files;
  std::error_code error;
  for (fs::directory_iterator entry(folder, error), end; !error && entry != end;
       entry.increment(error)) {
    std::error_code gone;
    if (entry->is_regular_file(gone)) files.push_back(entry->path());
  }
  if (error && error != std::errc::no_such_file_or_directory) {
    base::log_diagnostic(base::LogLevel::Warn,
                         "Failed to discover custom models: " + error.message());
  }
  std::ranges::sort(files);

  for (const fs::path& file : files) {
    const std::string name = file.filename();
    if (name.starts_with('.') || !name.ends_with(".gguf") || !base::is_utf8(name)) continue;
    if (std::ranges::count(models_, name, &ModelInfo::filename)) continue;
    auto known = catalog.find_file(name);
    ModelInfo model = known ? std::move(*known) : describe_custom_model(file);
    if (find(model.id)) continue;
    log(base::LogLevel::Info, "Discovered model " + model.id + " (" + name + ")");
    models_.push_back(std::move(model));
  }
}

const ModelInfo* ModelManager::find(std::string_view id) const {
  const auto model = std::ranges::find(models_, id, &ModelInfo::id);
  return model == models_.end() ? nullptr : &*model;
}

fs::path ModelManager::place_of(const ModelInfo& model) const {
  const fs::path own = folders_.models / model.filename;
  std::error_code error;
  if (folders_.shipped.empty() || fs::exists(own, error)) return own;
  const fs::path shipped = folders_.shipped / model.filename;
  return fs::exists(shipped, error) ? shipped : own;
}

std::expected<fs::path, std::string> ModelManager::get_model_path(std::string_view id) const {
  const std::string name(id);
  const ModelInfo* const model = find(id);
  if (!model) return std::unexpected("Model not found: " + name);
  if (!model->is_downloaded) return std::unexpected("Model not available: " + name);
  const fs::path file = place_of(*model);
  std::error_code error;
  if (!fs::exists(file, error)) return std::unexpected("Complete model file not found: " + name);
  if (std::holds_alternative<HuggingFaceSource>(model->source)) {
    fs::remove(partial_file(file), error);  // the leftover of a download that was finished later
  } else if (fs::exists(partial_file(file), error)) {
    return std::unexpected("Model file is incomplete: " + name);
  }
  return file;
}

std::string ModelManager::usable_choice(std::string chosen, bool may_choose) const {
  const ModelInfo* const model = find(chosen);
  const bool is_there =
      (model && model->is_downloaded) ||
      std::ranges::count(retired_models_on_disk(folders_.models), chosen, &RetiredModel::id) > 0;
  if (is_there) return chosen;
  if (!chosen.empty()) {
    log(base::LogLevel::Info,
        "Selected model '" + chosen + "' is not available on disk; clearing selection");
  }
  if (!may_choose) return "";
  const auto best = std::ranges::find(models_, true, &ModelInfo::is_downloaded);
  if (best == models_.end()) return "";
  log(base::LogLevel::Info, "Auto-selecting model: " + best->id + " (" + best->name + ")");
  return best->id;
}

std::vector<RetiredModel> retired_models_on_disk(const fs::path& models_folder) {
  std::vector<RetiredModel> present;
  for (const RetiredRow& row : retired_models()) {
    const bool is_there = std::ranges::any_of(row.names, [&](const std::string& name) {
      std::error_code error;
      return fs::exists(models_folder / name, error);
    });
    if (is_there) present.push_back(row.model);
  }
  return present;
}

}  // namespace quillvox::models
