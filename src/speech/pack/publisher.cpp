/*
 * Reads and writes the publisher's block in a deployment file and decides which names, paths and
 * roles are acceptable. Reading only converts the block; the roles are judged separately by
 * roles_are_valid, which builds on is_pack_path and that on is_pack_name. Writing first reads the
 * whole file, so that it can keep the other blocks.
 */
#include "speech/pack/publisher.h"

#include <algorithm>
#include <cctype>
#include <set>

#include "base/ascii.h"
#include "base/files.h"

namespace quillvox::pack {
namespace {

using base::lower_ascii;

constexpr char kBlock[] = "product-pack";

bool plain_characters(std::string_view text) {
  // The test for empty text is needed because all_of is true for it. The cast is needed because
  // isalnum is undefined for negative values.
  return !text.empty() && std::ranges::all_of(text, [](char character) {
    return std::isalnum(static_cast<unsigned char>(character)) || character == '.' ||
           character == '_' || character == '-';
  });
}

// Names that some systems take for a device, whatever follows the first dot.
bool is_device_name(std::string_view segment) {
  // "NUL.tar.gz" is cut to "nul" and matches. "com1" matches below, "com10" is too long.
  std::string name = lower_ascii(segment.substr(0, segment.find('.')));
  if (name == "con" || name == "prn" || name == "aux" || name == "nul") return true;
  return name.size() == 4 && (name.starts_with("com") || name.starts_with("lpt")) &&
         name[3] >= '0' && name[3] <= '9';
}

std::string_view folder_of(std::string_view path) {
  auto slash = path.rfind('/');
  return slash == path.npos ? std::string_view() : path.substr(0, slash);
}

bool lies_within(std::string_view inner, std::string_view outer) {
  // The character after the prefix must be a slash: "bin/gpu" lies within "bin" but not within
  // "bin/g". Equal lengths are tested first, which keeps the index in range.
  return inner.starts_with(outer) && (inner.size() == outer.size() || inner[outer.size()] == '/');
}

std::expected<base::Bytes, PreparationError> read_deployment(const std::filesystem::path& path) {
  auto content = base::read_file(path, kDeploymentLimit);
  if (content) return *content;
  // write_publisher depends on this difference: it may start a new file when there was none, but
  // not when one couldn't be read.
  return std::unexpected(content.error() == base::FileError::NotFound
                             ? PreparationError::Unprovisioned
                             : PreparationError::Storage);
}

}  // namespace

// Both roles_are_valid and parse_pack_index go by this list, so a new role that names a file has
// to be added here to be checked. model_id is left out because it isn't a path.
std::vector<std::string> Roles::paths() const {
  std::vector<std::string> paths{asr, vad};
  for (const auto* path : {&editor_model, &editor_runtime, &editor_cpu_runtime}) {
    if (*path) paths.push_back(**path);
  }
  return paths;
}

std::expected<Publisher, PreparationError> parse_publisher(base::ByteView deployment) {
  auto value = records::parse(base::as_text(deployment));
  auto* block = value ? value->find(kBlock) : nullptr;
  if (!block) return std::unexpected(PreparationError::Unprovisioned);
  records::sort_keys(*block);
  auto publisher = records::from_value<Publisher>(*block);
  if (!publisher) return std::unexpected(PreparationError::Unprovisioned);
  return *publisher;
}

std::expected<Publisher, PreparationError> read_publisher(const std::filesystem::path& deployment) {
  const auto content = read_deployment(deployment);
  if (!content) return std::unexpected(content.error());
  return parse_publisher(*content);
}

std::expected<void, PreparationError> write_publisher(const std::filesystem::path& deployment,
                                                      const Publisher& publisher) {
  const auto old = read_deployment(deployment);
  // Stops here so that a file that exists but can't be read isn't replaced, which would lose its
  // other blocks.
  if (!old && old.error() == PreparationError::Storage) return std::unexpected(old.error());
  const auto others = old ? records::parse(base::as_text(*old)) : records::Value{};
  // Starts from an empty document when there was no file or its text doesn't parse.
  records::Value document = others.value_or(records::Value{});
  document.set(kBlock, records::to_value(publisher));
  std::string text = records::to_json(document, records::Layout::Indented) + "\n";
  if (!base::replace_file(deployment, base::as_bytes(text))) {
    return std::unexpected(PreparationError::Storage);
  }
  return {};
}

bool is_pack_name(std::string_view name) {
  // Refusing a leading '.' also rules out "." and "..", so no path made of such names can climb
  // out of its folder.
  return plain_characters(name) && name[0] != '.';
}

bool is_pack_path(std::string_view path) {
  while (true) {
    auto slash = path.find('/');
    auto segment = path.substr(0, slash);
    // An empty segment fails as a name, which refuses "/a", "a//b" and "a/". A dot at the end is
    // refused because Windows drops it.
    if (!is_pack_name(segment) || segment.back() == '.' || is_device_name(segment)) return false;
    if (slash == path.npos) return true;
    path.remove_prefix(slash + 1);
  }
}

bool roles_are_valid(const Roles& roles) {
  if (!is_pack_name(roles.model_id)) return false;
  std::set<std::string> seen;
  for (const auto& path : roles.paths()) {
    // Compares in lower case, so two roles can't name files that differ only in case.
    if (!is_pack_path(path) || !seen.insert(lower_ascii(path)).second) return false;
  }
  // Without an editor model, none of its companions may be set.
  if (!roles.editor_model) {
    return !roles.editor_runtime && !roles.editor_cpu_runtime && !roles.editor_backend;
  }
  if (!roles.editor_runtime || !roles.editor_backend) return false;
  // With Cpu the main runtime is already the one for the processor, so a second is refused. Vulkan
  // needs both.
  if (*roles.editor_backend == EditorBackend::Cpu) return !roles.editor_cpu_runtime;
  if (!roles.editor_cpu_runtime) return false;
  // Two runtimes must not find each other's libraries.
  std::string one = lower_ascii(folder_of(*roles.editor_runtime));
  std::string other = lower_ascii(folder_of(*roles.editor_cpu_runtime));
  // "editor/vulkan/run" and "editor/cpu/run" pass; "editor/run" and "editor/cpu/run" don't, as one
  // folder holds the other. A runtime at the top has an empty folder, which lies_within wouldn't
  // recognise as the parent of the rest, hence the separate tests.
  return !one.empty() && !other.empty() && !lies_within(one, other) && !lies_within(other, one);
}

}  // namespace quillvox::pack
