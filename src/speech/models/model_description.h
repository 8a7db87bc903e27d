// A model that consists of several files is described by a small one that names them: a GGUF header
// without tensors, which everything that looks for models understands. People write it as JSON, for
// example "small.model.json":
//
//   {"general.architecture": "whisper", "general.name": "Whisper small",
//    "general.languages": ["en", "ru"], "onnx.encoder": "small-encoder.onnx",
//    "onnx.decoder": "small-decoder.onnx", "onnx.tokens": "small-tokens.txt"}
#pragma once

#include <expected>
#include <filesystem>
#include <string>
#include <string_view>
#include <vector>

#include "base/bytes.h"

namespace quillvox::models {

// What a description may name as a part of its model, as its keys call it.
inline constexpr std::string_view kModelParts[] = {
    "onnx.tokens",         "onnx.model",        "onnx.encoder",        "onnx.decoder",
    "onnx.joiner",         "onnx.preprocessor", "onnx.cached_decoder", "onnx.uncached_decoder",
    "onnx.merged_decoder", "onnx.features"};
inline constexpr std::string_view kSphinxParts[] = {"sphinx.hmm", "sphinx.dict", "sphinx.lm",
                                                    "sphinx.jsgf"};

// Texts, lists of texts, booleans and whole numbers may stand in it. The error is for the user.
std::expected<base::Bytes, std::string> describe_model(std::string_view json);

// The files and folders that a description names, as it names them. None: it is none.
std::vector<std::string> parts_of(const std::filesystem::path& description);

// A name without a path. Descriptions from somebody else could name any file of this computer.
bool is_plain_name(std::string_view name);

// The description and those parts beside it that no other description there names: what goes when
// the model does.
std::vector<std::filesystem::path> own_files(const std::filesystem::path& description);

}  // namespace quillvox::models
