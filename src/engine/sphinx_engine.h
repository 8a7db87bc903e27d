// Recognition with PocketSphinx, on the CPU. A model file is a GGUF header without tensors that
// names the parts of the model, absolute or relative to itself:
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

#include <memory>

#include "engine/speech_engine.h"

namespace quillvox::engine {

std::unique_ptr<SpeechEngine> make_sphinx_engine();

}  // namespace quillvox::engine
