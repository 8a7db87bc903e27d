// Models that sherpa-onnx runs. The library ends the process over some files that don't fit each
// other, and throws over others: it must only run in a worker.
#pragma once

#include "speech/engine/neural_model.h"

namespace quillvox::engine {

LoadedModel load_sherpa_model(const ModelFile& file, const ModelParts& parts);

}  // namespace quillvox::engine
