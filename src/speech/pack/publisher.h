// Whose speech pack this installation trusts, and which of its files fills which role.
//
// Stands in "deployment.json", under the key "product-pack". Beside the executable, whoever can
// write there can replace the program as well; elsewhere the user has chosen whom to trust.
#pragma once

#include <expected>
#include <filesystem>
#include <optional>
#include <string>
#include <vector>

#include "base/bytes.h"
#include "base/records.h"
#include "speech/pack/preparation_error.h"

namespace quillvox::pack {

inline constexpr std::uint64_t kDeploymentLimit = 1 << 20;

enum class EditorBackend : std::uint8_t { Cpu, Vulkan };
TEXTS(EditorBackend, {EditorBackend::Cpu, "cpu"}, {EditorBackend::Vulkan, "vulkan"})

// Paths inside the pack.
struct Roles {
  std::string asr;  // the recognition model
  std::optional<EditorBackend> editor_backend;
  std::optional<std::string> editor_cpu_runtime;
  std::optional<std::string> editor_model;
  std::optional<std::string> editor_runtime;
  std::string model_id;
  std::string vad;  // the voice-activity model

  std::vector<std::string> paths() const;
};
RECORD_AS(Roles, "Roles", Strict, FIELD(model_id, "modelId"), FIELD(asr),
          FIELD(editor_model, "editorModel", Omit), FIELD(editor_runtime, "editorRuntime", Omit),
          FIELD(editor_backend, "editorBackend", Omit),
          FIELD(editor_cpu_runtime, "editorCpuRuntime", Omit), FIELD(vad))

struct Publisher {
  std::vector<std::string> distribution_origins;  // where newer packs come from; none: nowhere
  std::string kid;
  std::string pack_id;
  std::string public_key;  // Ed25519, 32 bytes in base64url
  Roles roles;
};
RECORD_AS(Publisher, "Publisher", Strict, FIELD(pack_id, "packId"), FIELD(kid),
          FIELD(public_key, "publicKey"), FIELD(roles),
          FIELD(distribution_origins, "distributionOrigins"))

std::expected<Publisher, PreparationError> parse_publisher(base::ByteView deployment);
std::expected<Publisher, PreparationError> read_publisher(const std::filesystem::path& deployment);
// Leaves the file's other blocks as they are.
std::expected<void, PreparationError> write_publisher(const std::filesystem::path& deployment,
                                                      const Publisher& publisher);

// Segments of ASCII letters, digits, '.', '_' and '-', divided by '/', that every file system takes
// as they stand.
bool is_pack_path(std::string_view path);
bool is_pack_name(std::string_view name);  // the same characters, not beginning with '.'

// The roles make sense by themselves. What they must find in a pack is checked with its index.
bool roles_are_valid(const Roles& roles);

}  // namespace quillvox::pack
