// Runs Whisper models, in the form in which sherpa-onnx takes them: an encoder, which listens, and
// a decoder, which writes one part of a word after another.
#pragma once

#include "speech/engine/neural_model.h"

namespace quillvox::engine {

LoadedModel load_whisper_model(const ModelFile& file, const ModelParts& parts);

}  // namespace quillvox::engine
