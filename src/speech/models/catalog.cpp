/*
 * Builds the list of speech models from a JSON document that is embedded in the executable or
 * given as text. The records mirror the document; Catalog::parse() reads them, checks the schema
 * and lets make_entry() turn each speech recognition model into a CatalogEntry with scores, source
 * and files. Lookups go through the entries in order, so the first match wins.
 */
#include "speech/models/catalog.h"

#include <algorithm>
#include <cmath>
#include <map>

#include "base/languages.h"

// The document, inside the executable. The build passes its path.
asm(".section .rodata\n"
    "quillvox_catalog_begin: .incbin \"" QUILLVOX_CATALOG
    "\"\n"
    "quillvox_catalog_end:\n"
    ".previous");
// The names must be those of the assembler's labels, hence the C linkage. The text has no zero at
// its end; its length is the distance between the two.
extern "C" const char quillvox_catalog_begin[], quillvox_catalog_end[];

namespace quillvox::models {

// ---- The document ----

namespace {

struct FileRow {
  std::string filename;
  std::uint64_t size = 0;
  std::string sha256;
};
RECORD(FileRow, FIELD(filename), FIELD(size), FIELD(sha256))

struct CapabilitiesRow {
  bool streaming = false;
  bool translate = false;
  bool language_detection = false;
};
RECORD(CapabilitiesRow, FIELD(streaming), FIELD(translate),
       FIELD(language_detection, "languageDetection"))

struct ModelRow {
  std::string id;
  std::string name;
  std::string description;
  std::string repository;  // "organisation/name"
  std::string revision;
  std::vector<std::string> languages;
  CapabilitiesRow capabilities;
  std::string quant;
  std::string role;  // "asr": speech recognition
  // The keys are quantisations. `quant` has to be one of them for the model to get an entry.
  std::map<std::string, FileRow> files;
  std::optional<std::uint32_t> featured;
  bool recommended = false;
};
RECORD(ModelRow, FIELD(id), FIELD(name), FIELD(description), FIELD(repository, Defaulted),
       FIELD(revision, Defaulted), FIELD(languages), FIELD(capabilities), FIELD(quant), FIELD(role),
       FIELD(files), FIELD(featured, Defaulted), FIELD(recommended, Defaulted))

struct AccuracyRow {
  double error = 0;  // of 100 words
};
RECORD(AccuracyRow, FIELD(error))

struct PerformanceRow {  // seconds of audio in a second
  // Where both were measured, the score uses this one and ignores `cpu`.
  std::optional<double> accelerated;
  std::optional<double> cpu;
};
RECORD_AS(PerformanceRow, "PerformanceRow", Defaulted, FIELD(accelerated), FIELD(cpu))

struct ResultRow {
  std::map<std::string, AccuracyRow> accuracy;  // by language
  PerformanceRow performance;
};
RECORD_AS(ResultRow, "ResultRow", Defaulted, FIELD(accuracy), FIELD(performance))

struct Document {
  std::uint32_t schema = 0;
  std::vector<ModelRow> models;
  std::map<std::string, ResultRow> results;
};
RECORD(Document, FIELD(schema), FIELD(models), FIELD(results, Defaulted))

constexpr std::uint32_t kSchema = 2;

// ---- Scores, from 0 to 1 in steps of a hundredth ----

float rounded(double score) {
  // 0.8647 becomes 86.47, then 86 and at last 0.86.
  return float(std::round(100 * score) / 100);
}

float speed_score(const ResultRow& result) {
  const auto& [accelerated, cpu] = result.performance;
  const double speed = accelerated.value_or(cpu.value_or(0));
  // The score rises steeply at first and then levels off below 1: a speed of 8 gives 0.63, one of
  // 16 gives 0.86. A model without a measurement gets 0.1.
  return speed > 0 ? rounded(1 - std::exp(-speed / 8)) : 0.1f;
}

float accuracy_score(const ResultRow& result, const std::vector<std::string>& languages) {
  // English comes first, whatever the model's own languages are, which makes scores comparable
  // between models. Otherwise the model's first language counts, without its region: for "pt-BR"
  // the measurement of "pt".
  auto measured = result.accuracy.find("en");
  if (measured == result.accuracy.end() && !languages.empty()) {
    measured = result.accuracy.find(base::primary_language_subtag(languages.front()));
  }
  // No error at all gives 1, and 15 wrong words of 100 give 0.37. Without a measurement it is 0.
  return measured == result.accuracy.end() ? 0 : rounded(std::exp(-measured->second.error / 15));
}

// Nothing when the model can't be had.
std::optional<CatalogEntry> make_entry(const ModelRow& model, const ResultRow& result) {
  const auto usual = model.files.find(model.quant);
  // The filename becomes the last part of the id below, where a slash would add another part.
  if (usual == model.files.end() || usual->second.filename.contains('/')) return {};

  CatalogEntry entry{.default_filename = usual->second.filename, .featured_rank = model.featured};
  for (const auto& [quantisation, file] : model.files) {
    entry.files.push_back({quantisation, file.filename, file.size, file.sha256});
  }
  // Files of equal size stay in the order of the map, which is by the name of the quantisation.
  std::ranges::stable_sort(entry.files, std::ranges::greater(), &CatalogFile::size);

  ModelInfo& info = entry.info;
  // For a model from a repository the id here differs from the one in the document. Whatever is
  // looked up by the document's id, as the results are, has to be fetched before.
  info.id = model.repository.empty() ? model.id : model.repository + "/" + entry.default_filename;
  info.name = model.name;
  info.description = model.description;
  info.filename = entry.default_filename;
  info.source = LocalSource();
  if (!model.repository.empty()) {
    info.source = HuggingFaceSource{model.repository, model.revision};
  }
  // Whole units of 1048576 bytes, rounded down: 1500000 bytes count as 1.
  info.size_mb = usual->second.size >> 20;
  info.accuracy_score = accuracy_score(result, model.languages);
  info.speed_score = speed_score(result);
  info.supports_translation = model.capabilities.translate;
  info.is_recommended = model.recommended;
  info.supported_languages = normalize_language_codes(model.languages);
  // This goes by the normalised list, so a model for "zh-Hans" and "zh-Hant" alone has one
  // language and nothing to select.
  info.supports_language_selection = info.supported_languages.size() > 1;
  info.supports_streaming = model.capabilities.streaming;
  info.supports_language_detection = model.capabilities.language_detection;
  return entry;
}

}  // namespace

// ---- The catalogue ----

const Catalog& Catalog::builtin() {
  // Parsed at the first call; the language makes other threads wait for it meanwhile. With a
  // broken document value() would throw.
  static const Catalog catalog =
      parse({quillvox_catalog_begin, quillvox_catalog_end}).value();  // a test reads it, too
  return catalog;
}

std::expected<Catalog, records::ReadError> Catalog::parse(std::string_view json) {
  auto document = records::from_json<Document>(json);
  if (!document) return std::unexpected(document.error());
  if (document->schema != kSchema) {
    return std::unexpected(records::ReadError{"unsupported schema of the catalogue"});
  }
  Catalog catalog;
  for (const ModelRow& model : document->models) {
    if (model.role != "asr") continue;
    // The brackets add an empty result for a model without measurements, which then gets the
    // scores for unmeasured ones.
    if (auto entry = make_entry(model, document->results[model.id])) {
      catalog.entries_.push_back(std::move(*entry));
    }
  }
  return catalog;
}

void Catalog::add(const Catalog& more) {
  for (const CatalogEntry& entry : more.entries_) {
    // find() also sees what this loop has added, so of two entries in `more` with the same id the
    // first stays.
    if (!find(entry.info.id)) entries_.push_back(entry);
  }
}

const CatalogEntry* Catalog::find(std::string_view id) const {
  const auto entry =
      std::ranges::find(entries_, id, [](const CatalogEntry& one) { return one.info.id; });
  // The pointer leads into the vector, so an add() to this catalogue may invalidate it.
  return entry == entries_.end() ? nullptr : &*entry;
}

std::optional<std::uint32_t> Catalog::featured_rank(std::string_view id) const {
  const CatalogEntry* const entry = find(id);
  // An unknown model and one without a rank give the same answer.
  return entry ? entry->featured_rank : std::nullopt;
}

std::optional<ModelInfo> Catalog::find_file(std::string_view filename,
                                            std::string_view repository) const {
  for (const CatalogEntry& entry : entries_) {
    const auto* from = std::get_if<HuggingFaceSource>(&entry.info.source);
    // Once a repository is asked for, models that come with the program no longer match.
    if (!repository.empty() && !(from && from->repo_id == repository)) continue;
    for (const CatalogFile& file : entry.files) {
      if (file.filename != filename) continue;
      ModelInfo info = entry.info;
      if (filename == entry.default_filename) return info;
      if (const auto* hub = std::get_if<HuggingFaceSource>(&info.source)) {
        // The id is built as in make_entry(), only with this file's name.
        info.id = hub->repo_id + "/" + file.filename;
      }
      info.name += " (" + file.quantisation + ")";
      info.filename = file.filename;
      info.size_mb = file.size >> 20;
      // The recommendation holds for the usual file only.
      info.is_recommended = false;
      return info;
    }
  }
  return {};
}

std::vector<std::string> normalize_language_codes(std::vector<std::string> codes) {
  std::vector<std::string> result;
  for (std::string& code : codes) {
    // {"en", "zh-Hans", "zh-Hant"} becomes {"en", "zh"}; the order of first appearance stays.
    if (code == "zh-Hans" || code == "zh-Hant") code = "zh";
    if (!std::ranges::count(result, code)) result.push_back(std::move(code));
  }
  return result;
}

}  // namespace quillvox::models
