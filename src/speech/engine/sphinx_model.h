// Recognition with PocketSphinx, which stands in where no neural networks could be had. A model
// file is a GGUF header without tensors that names the parts of the model, absolute or relative to
// itself:
//
//   general.architecture  "pocketsphinx"
//   general.languages     as in ["en"]
//   stt.variant           tells models apart
//   sphinx.hmm            the folder of the acoustic model
//   sphinx.dict           the dictionary
//   sphinx.lm             the language model, or instead of it
//   sphinx.jsgf           a grammar
//
// The library ends the process over some damaged files. It must only run in a worker.
#pragma once

#include "speech/engine/cpu_engine.h"

namespace quillvox::engine {

LoadedModel load_sphinx_model(const ModelFile& file);

// Where the library's own messages go, for the whole process.
void set_sphinx_log(SpeechEngine::Log log);

}  // namespace quillvox::engine
