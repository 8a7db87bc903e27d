// Recognition with neural networks that people bring themselves, in the forms in which sherpa-onnx
// runs them. A model file is a GGUF header without tensors that names the parts of the model,
// absolute or relative to itself:
//
//   general.architecture  one of those below
//   general.languages     as in ["en", "ru"]; a dictation in another language is refused
//   stt.variant           tells models apart
//   onnx.tokens           the list of tokens
//   and, as "onnx.model" and so on, the networks:
//     gigaam, parakeet    model; or encoder, decoder, joiner
//     moonshine           encoder, merged_decoder; or preprocessor, encoder, uncached_decoder,
//                         cached_decoder
//     sensevoice          model
//     whisper             encoder, decoder
//     zipformer           model; or encoder, decoder, joiner
#pragma once

#include "engine/cpu_engine.h"

namespace quillvox::engine {

LoadedModel load_neural_model(const ModelFile& file);
std::string neural_version();  // once a model is loaded

}  // namespace quillvox::engine
