#include "speech/models/model_description.h"

#include "base/records.h"
#include "speech/models/gguf.h"

namespace quillvox::models {
namespace {

using Kind = records::Value::Kind;

// All numbers are little-endian.
class Writer {
 public:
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
        type(GgufType::Array);
        type(GgufType::String);
        number(value.members.size(), 8);
        for (const auto& member : value.members) {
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

}  // namespace quillvox::models
