// A model that consists of several files is described by a small one that names them: a GGUF header
// without tensors, which everything that looks for models understands. People write it as JSON, for
// example "en-us.model.json":
//
//   {"general.architecture": "pocketsphinx", "general.name": "US English", "general.languages":
//   ["en"],
//    "stt.variant": "en-us", "sphinx.hmm": "en-us", "sphinx.dict": "cmudict-en-us.dict",
//    "sphinx.lm": "en-us.lm.bin"}
#pragma once

#include <expected>
#include <string>
#include <string_view>

#include "base/bytes.h"

namespace quillvox::models {

// Texts, lists of texts, booleans and whole numbers may stand in it. The error is for the user.
std::expected<base::Bytes, std::string> describe_model(std::string_view json);

}  // namespace quillvox::models
