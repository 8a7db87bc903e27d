// The engine that the program ships with. It runs models on the CPU, and chooses by their
// "general.architecture" who reads them: neural_model.h, or sphinx_model.h for the one that stands
// in where the others couldn't be had.
#pragma once

#include <expected>
#include <memory>

#include "speech/engine/speech_engine.h"
#include "speech/engine/speech_pieces.h"

namespace quillvox::engine {

std::unique_ptr<SpeechEngine> make_cpu_engine();

// What every model file says.
struct ModelFile {
  std::filesystem::path path;
  std::string architecture;
  std::string variant;                 // tells models of one architecture apart
  std::vector<std::string> languages;  // as in "en"; none: it doesn't say
};

// What models on the CPU have in common: they recognise a recording piece by piece.
class CpuModel : public SpeechModel {
 public:
  CpuModel(const ModelFile& file, TimestampKind timestamps);

  std::string arch() const override { return arch_; }
  std::string variant() const override { return variant_; }
  std::string backend() const override { return "cpu"; }
  std::optional<std::size_t> device() const override { return 0; }
  EngineResult<Capabilities> capabilities() const override { return capabilities_; }
  bool supports(ModelFeature feature) const override { return feature == ModelFeature::LongForm; }
  EngineResult<Transcript> run(const RunOptions& options, std::span<const float> samples,
                               const std::stop_token& stop) override;
  EngineResult<std::unique_ptr<SpeechStream>> begin_stream(const RunOptions& run,
                                                           const StreamOptions& options) override;

  Figure load_time;
  std::string library;  // that runs it, with its version

 protected:
  struct Heard {
    std::string text;
    std::vector<Word> words;  // their texts, and their times from the beginning of the piece
    std::optional<std::string> language;
  };
  // Pieces are at most 25 seconds long. The languages in the options are the model's own codes, and
  // only those that it lists. May throw.
  virtual Heard recognise(std::span<const float> piece, const RunOptions& options,
                          const std::stop_token& stop) = 0;
  virtual std::vector<SpeechPiece> cut(std::span<const float> samples) const {
    return cut_into_few(samples);
  }

  Capabilities capabilities_;

 private:
  const std::string arch_;
  const std::string variant_;
};

// How many threads a model takes: one for each processor that we may use, for the user waits. With
// more than four it is hardly quicker.
int recognition_threads();

// The model, or why the files can't be used.
using LoadedModel = std::expected<std::unique_ptr<CpuModel>, std::string>;

}  // namespace quillvox::engine
