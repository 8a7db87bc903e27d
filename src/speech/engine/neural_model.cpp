/*
 * Turns the header of a model file into a loaded model. The table in forms() drives it:
 * load_neural_model() searches there for a form whose parts the header names, while parts_of() and
 * neural_kinds() put the same table into words for errors and lists. The files found go on as
 * ModelParts, to the whisper loader for that kind and to the sherpa loader for the others. What
 * these two throw comes back as an error text.
 */
#include "speech/engine/neural_model.h"

#include <algorithm>
#include <exception>

#include "speech/engine/sherpa_model.h"
#include "speech/engine/whisper_model.h"
#include "speech/models/gguf.h"
#include "speech/models/model_description.h"

namespace quillvox::engine {
namespace {

namespace fs = std::filesystem;

// A family's models, in one of the forms in which they are published.
struct Form {
  // Forms of one family must stand side by side in the table: neural_kinds() skips a repeated name
  // just when it follows directly.
  std::string_view architecture;
  std::vector<std::string_view> parts;
};

const std::vector<Form>& forms() {
  // The order counts: a gigaam file that names both onnx.model and the three separate networks is
  // loaded by its single model.
  static const std::vector<Form> kForms = {
      {"gigaam", {"model"}},
      {"gigaam", {"encoder", "decoder", "joiner"}},
      {"parakeet", {"model"}},
      {"parakeet", {"encoder", "decoder", "joiner"}},
      {"moonshine", {"encoder", "merged_decoder"}},
      {"moonshine", {"preprocessor", "encoder", "uncached_decoder", "cached_decoder"}},
      {"sensevoice", {"model"}},
      {"whisper", {"encoder", "decoder"}},
      {"zipformer", {"model"}},
      {"zipformer", {"encoder", "decoder", "joiner"}},
  };
  return kForms;
}

// What a model of this kind must name. Empty: there is no such kind.
std::string parts_of(std::string_view architecture) {
  std::string parts;
  for (const Form& form : forms()) {
    if (form.architecture != architecture) continue;
    // For "gigaam" this yields "onnx.model, or onnx.encoder + onnx.decoder + onnx.joiner".
    if (!parts.empty()) parts += ", or ";
    for (std::string_view part : form.parts) {
      if (part != form.parts.front()) parts += " + ";
      parts += "onnx." + std::string(part);
    }
  }
  return parts;
}

}  // namespace

std::string neural_kinds() {
  std::string lines;
  std::string_view last;
  for (const Form& form : forms()) {
    if (form.architecture == last) continue;
    last = form.architecture;
    // Pads the name to 12 columns, so "whisper" gets five blanks. A name longer than 12 would make
    // the unsigned difference wrap around.
    lines += "  " + std::string(last) + std::string(12 - last.size(), ' ') + parts_of(last) + '\n';
  }
  return lines;
}

LoadedModel load_neural_model(const ModelFile& file) {
  const auto metadata = models::read_gguf_file(file.path, models::kModelParts);
  if (!metadata) return std::unexpected("not a model file");
  const auto named = [&](std::string_view part) {
    return models::gguf_text(*metadata, "onnx." + std::string(part));
  };

  const std::string wanted = parts_of(file.architecture);
  // Asked before the search, since the message further down would have no parts to list for an
  // unknown kind.
  if (wanted.empty()) {
    return std::unexpected("there is no engine for models of the kind '" + file.architecture + "'");
  }
  const auto form = std::ranges::find_if(forms(), [&](const Form& candidate) {
    return candidate.architecture == file.architecture &&
           std::ranges::all_of(candidate.parts,
                               [&](std::string_view part) { return named(part).has_value(); });
  });
  if (form == forms().end() || !named("tokens")) {
    return std::unexpected("a model of the kind '" + file.architecture +
                           "' must name onnx.tokens and " + wanted);
  }

  ModelParts parts;
  std::vector<std::string_view> names = form->parts;
  names.push_back("tokens");
  // Optional, but once named it has to exist like the other parts.
  if (named("features")) names.push_back("features");
  for (std::string_view name : names) {
    const fs::path place = file.path.parent_path() / *named(name);  // absolute ones stay
    std::error_code error;
    if (!fs::is_regular_file(place, error)) {
      return std::unexpected("its part '" + std::string(name) + "' is missing");
    }
    parts.emplace(name, place);
  }
  try {
    return file.architecture == "whisper" ? load_whisper_model(file, parts)
                                          : load_sherpa_model(file, parts);
  } catch (const std::exception& error) {
    return std::unexpected(std::string("its parts can't be read: ") + error.what());
  }
}

}  // namespace quillvox::engine
