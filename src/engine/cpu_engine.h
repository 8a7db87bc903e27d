// The engine that the program ships with. It runs models on the CPU, and chooses by their
// "general.architecture" who reads them: sphinx_model.h or neural_model.h.
#pragma once

#include <expected>
#include <memory>

#include "engine/speech_engine.h"
#include "engine/speech_pieces.h"

namespace quillvox::engine {

std::unique_ptr<SpeechEngine> make_cpu_engine();

// What every model file says.
struct ModelFile {
  std::filesystem::path path;
  std::string architecture;
  std::string variant;                 // tells models of one architecture apart
  std::vector<std::string> languages;  // as in "en"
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
  EngineResult<Transcript> run(const RunOptions& options, std::span<const float> samples) override;

  Figure load_time;

 protected:
  struct Heard {
    std::string text;
    std::vector<Word> words;  // their texts, and their times from the beginning of the piece
    std::optional<std::string> language;
  };
  // Pieces are at most 25 seconds long. `language`: none means that the model finds out.
  virtual std::expected<Heard, std::string> recognise(
      std::span<const float> piece, const std::optional<std::string>& language) = 0;
  virtual std::vector<SpeechPiece> cut(std::span<const float> samples) const {
    return cut_at_pauses(samples);
  }

  Capabilities capabilities_;

 private:
  const std::string arch_;
  const std::string variant_;
};

// The model, or why the files can't be used.
using LoadedModel = std::expected<std::unique_ptr<CpuModel>, std::string>;

}  // namespace quillvox::engine
