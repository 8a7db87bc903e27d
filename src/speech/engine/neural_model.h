// Recognition with neural networks: the model that the program ships with, and those that people
// bring themselves, in the forms in which sherpa-onnx runs them. A model file is a GGUF header
// without tensors that names the parts of the model, absolute or relative to itself:
//
//   general.architecture  one of the kinds that neural_kinds() lists, with the parts of each
//   general.languages     as in ["en", "ru"]; a dictation in another language is refused
//   stt.variant           tells models apart
//   onnx.tokens           the list of tokens
//   onnx.encoder          and so on: the networks
#pragma once

#include <map>

#include "speech/engine/cpu_engine.h"

namespace quillvox::engine {

LoadedModel load_neural_model(const ModelFile& file);

// A line for each kind of model, for people: its name, and what its description must name.
std::string neural_kinds();

// The files of a model, by the names that they have in its description: "encoder", "tokens".
using ModelParts = std::map<std::string, std::string, std::less<>>;

}  // namespace quillvox::engine
