// The other side of a supervisor: this executable in the role of a recognition worker. It reads
// requests from its standard input, answers each with one response on its standard output, and ends
// as soon as its input ends, whatever it is doing. frames.h has the form of both.
//
// Its log goes to standard error, up to the level that the variable TAMSEL_TRANSCRIBE_WORKER_LOG
// names. Exit status: 0 the input ended, 1 a request couldn't be read or a response written, 2 it
// couldn't start.
#pragma once

#include "speech/engine/speech_engine.h"

namespace quillvox::engine {

// The whole life of a worker process; to be called before anything else starts a thread.
int run_transcribe_worker();  // with the engine that the program ships with
int run_transcribe_worker(SpeechEngine& engine);

}  // namespace quillvox::engine
