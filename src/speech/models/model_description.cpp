/*
 * Writes and reads the small GGUF files that describe a model made of several files.
 * describe_model checks the JSON and has Writer collect the bytes, and parts_of reads the names
 * back from such a file. own_files runs parts_of on a description and its neighbours to tell which
 * parts belong to it alone.
 */
#include "speech/models/model_description.h"

#include <algorithm>
#include <array>
#include <set>

#include "base/records.h"
#include "speech/models/gguf.h"

namespace quillvox::models {
namespace {

using Kind = records::Value::Kind;

// All numbers are little-endian.
class Writer {
 public:
  // Lowest byte first: 3 in 4 bytes gives 3, 0, 0, 0.
  void number(std::uint64_t value, int size) {
    for (int i = 0; i < size; ++i) bytes.push_back(std::uint8_t(value >> (8 * i)));
  }
  void type(GgufType type) { number(std::uint32_t(type), 4); }
  void text(std::string_view text) {
    number(text.size(), 8);
    bytes.insert(bytes.end(), text.begin(), text.end());
  }
  // False: the format has no such value.
  bool value(const records::Value& value) {
    switch (value.kind) {
      case Kind::Text:
        type(GgufType::String);
        text(value.text);
        return true;
      case Kind::Boolean:
        type(GgufType::Bool);
        number(value.integer, 1);
        return true;
      case Kind::Unsigned:
        type(GgufType::Uint64);
        number(value.integer, 8);
        return true;
      case Kind::List:
        // The element type and the count stand once before the elements, which carry no type of
        // their own. An empty list is an array of texts, too.
        type(GgufType::Array);
        type(GgufType::String);
        number(value.members.size(), 8);
        for (const auto& member : value.members) {
          // Part of the list is already written by now, so after false the caller has to drop the
          // whole buffer, as describe_model does.
          if (member.value.kind != Kind::Text) return false;
          text(member.value.text);
        }
        return true;
      default:
        return false;
    }
  }

  base::Bytes bytes;
};

}  // namespace

std::expected<base::Bytes, std::string> describe_model(std::string_view json) {
  auto description = records::parse(json);
  if (!description) return std::unexpected(description.error().message);
  if (description->kind != Kind::Object || !description->find("general.architecture")) {
    return std::unexpected(
        "a model description is an object with at least \"general.architecture\"");
  }
  // The order in which somebody wrote the keys shall make no difference to the bytes.
  records::sort_keys(*description);
  Writer file;
  for (char letter : std::string_view("GGUF")) file.number(std::uint8_t(letter), 1);
  file.number(3, 4);  // the format's version
  file.number(0, 8);  // no tensors
  file.number(description->members.size(), 8);
  for (const auto& member : description->members) {
    file.text(member.key);
    if (!file.value(member.value)) {
      return std::unexpected("\"" + member.key +
                             "\" must be a text, a list of texts, true, false or a whole number");
    }
  }
  return file.bytes;
}

std::vector<std::string> parts_of(const std::filesystem::path& description) {
  // Joined once and kept, kModelParts first. The names come out in this order, whatever the order
  // in the file.
  static const auto kParts = [] {
    std::array<std::string_view, std::size(kModelParts) + std::size(kSphinxParts)> all;
    std::ranges::copy(kSphinxParts, std::ranges::copy(kModelParts, all.begin()).out);
    return all;
  }();
  std::vector<std::string> named;
  const auto metadata = read_gguf_file(description, kParts);
  if (!metadata) return named;
  for (const std::string_view part : kParts) {
    if (auto name = gguf_text(*metadata, part)) named.push_back(std::move(*name));
  }
  return named;
}

bool is_plain_name(std::string_view name) {
  // A slash or ".." would lead out of the folder, and a zero byte would cut the path short for the
  // system.
  return !name.empty() && name != "." && name != ".." && !name.contains('/') &&
         !name.contains('\0');
}

std::vector<std::filesystem::path> own_files(const std::filesystem::path& description) {
  const auto folder = description.parent_path();
  std::set<std::string> shared;
  std::error_code error;
  for (std::filesystem::directory_iterator entry(folder, error), end; !error && entry != end;
       entry.increment(error)) {
    // If the description itself weren't skipped, all its parts would count as shared.
    if (entry->path() == description || entry->path().extension() != ".gguf") continue;
    for (std::string& part : parts_of(entry->path())) shared.insert(std::move(part));
  }
  std::vector files{description};
  for (const std::string& part : parts_of(description)) {
    // If a.gguf names "enc" and "tok" and b.gguf beside it names "tok", the result for a.gguf is
    // a.gguf and "enc".
    if (is_plain_name(part) && !shared.contains(part)) files.push_back(folder / part);
  }
  return files;
}

}  // namespace quillvox::models
