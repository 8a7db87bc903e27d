// Reads the metadata of speech model files (GGUF, versions 2 and 3, little-endian): a header with
// the number of entries, then each entry's key, type and value. The tensors behind it are never
// touched. Files come from downloads and folders of others, so no length in them is trusted.
#pragma once

#include <cstdint>
#include <expected>
#include <filesystem>
#include <map>
#include <optional>
#include <span>
#include <string>
#include <string_view>
#include <vector>

#include "base/bytes.h"

namespace quillvox::models {

enum class GgufType : std::uint32_t {
  Uint8,
  Int8,
  Uint16,
  Int16,
  Uint32,
  Int32,
  Float32,
  Bool,
  String,
  Array,
  Uint64,
  Int64,
  Float64,
};

struct GgufValue {
  GgufType type = GgufType::Uint8;
  std::uint64_t integer = 0;  // also Bool; signed values as std::int64_t
  double real = 0;
  std::string text;  // always UTF-8
  std::vector<GgufValue> items;
};

using GgufMetadata = std::map<std::string, GgufValue, std::less<>>;

struct GgufError {
  enum class Kind : std::uint8_t { NotGguf, UnsupportedVersion, Truncated, Invalid };
  Kind kind;
  std::uint64_t number = 0;  // the version, or how many bytes it takes to get further
  const char* message = "";  // Invalid: the limit that is broken
};

// Looks for the wanted keys only and stops once it has them all.
std::expected<GgufMetadata, GgufError> read_gguf_metadata(base::ByteView data,
                                                          std::span<const std::string_view> wanted);

// The same from a file, of which it reads as much as it takes, up to a limit in bytes. Nothing when
// the file can't be read or isn't sound.
std::optional<GgufMetadata> read_gguf_file(const std::filesystem::path& path,
                                           std::span<const std::string_view> wanted,
                                           std::size_t limit = 16 << 20);

std::optional<std::string> gguf_text(const GgufMetadata& metadata, std::string_view key);
// A list up to its first element that is no text.
std::optional<std::vector<std::string>> gguf_text_list(const GgufMetadata& metadata,
                                                       std::string_view key);
std::optional<bool> gguf_flag(const GgufMetadata& metadata, std::string_view key);

// What the list of models shows of a file.
struct GgufModelProbe {
  std::optional<std::string> name;
  bool architecture_known = false;
  std::optional<std::vector<std::string>> languages;
  std::optional<bool> streaming;
  std::optional<bool> translate;
  std::optional<bool> lang_detect;
};
std::optional<GgufModelProbe> read_gguf_model_metadata(const std::filesystem::path& path);

}  // namespace quillvox::models
