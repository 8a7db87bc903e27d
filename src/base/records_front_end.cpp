// Records as types of the pages' language.
#include <algorithm>

#include "base/records_internal.h"

namespace quillvox::records {
namespace {

class Declarations {
 public:
  void add(const Type& type) {
    for (TypeOf content : type.contents) {
      if (content && type.kind != Type::Kind::Union) add(content());
    }
    const bool named = type.kind == Type::Kind::Record || type.kind == Type::Kind::Texts ||
                       type.kind == Type::Kind::Union;
    if (!named || std::ranges::find(declared_, &type) != declared_.end()) return;
    declared_.push_back(&type);
    add_references(type);
    text += declare(type);
  }
  std::string text;

 private:
  // The members of a variant are declared in place, those of any other record under its name.
  bool stands_in_place(const Type& union_type, const Type& content) const {
    return belongs_to_variant(content) ||
           (union_type.tag != External && union_type.tag != Untagged);
  }
  void add_references(const Type& type) {
    for (const Field& field : type.fields) {
      if (!(field.rules & Untyped)) add(field.type());
    }
    if (type.kind != Type::Kind::Union) return;
    for (TypeOf content : type.contents) {
      if (!content) continue;
      if (stands_in_place(type, content()))
        add_references(content());
      else
        add(content());
    }
  }

  static std::string members(const Type& type, std::string_view before) {
    std::string text;
    for (const Field& field : type.fields) {
      if (field.rules & Untyped) continue;
      const bool may_miss =
          (field.rules | type.rules) & (Omit | Defaulted) && !(field.rules & Present);
      text.append(before).append(field.key).append(may_miss ? "?: " : ": ");
      const Type& of = field.type();
      text += front_end_name(field.rules & NotNull ? of.contents[0]() : of) + ";";
    }
    return text;
  }

  std::string declare(const Type& type) const {
    const std::string head = "export type " + std::string(type.name) + " =";
    if (type.kind == Type::Kind::Record) return head + " {" + members(type, "\n  ") + "\n};\n";
    std::string declaration = head;
    for (const Text& choice : type.texts) {
      if (choice.only_read) continue;
      declaration.append("\n  | \"").append(choice.text).append("\"");
    }
    for (std::size_t i = 0; i < type.variants.size(); ++i) {
      declaration += "\n  | " + declare_variant(type, i);
    }
    return declaration + ";\n";
  }
  std::string declare_variant(const Type& type, std::size_t index) const {
    const std::string name = '"' + std::string(type.variants[index]) + '"';
    const TypeOf content = type.contents[index];
    if (type.tag == Untagged) return content ? front_end_name(content()) : "null";
    if (type.tag != External) {
      return "{ " + std::string(type.tag) + ": " + name + ";" +
             (content ? members(content(), " ") : "") + " }";
    }
    if (!content) return name;
    return "{ " + name + ": " +
           (stands_in_place(type, content()) ? "{" + members(content(), " ") + " }"
                                             : front_end_name(content())) +
           " }";
  }

  std::vector<const Type*> declared_;
};

}  // namespace

std::string front_end_types(std::span<const TypeOf> types) {
  Declarations declarations;
  for (TypeOf type : types) declarations.add(type());
  return declarations.text;
}

std::string front_end_name(const Type& type) {
  switch (type.kind) {
    case Type::Kind::Leaf:
      return std::string(type.front_end);
    case Type::Kind::Optional:
      return front_end_name(type.contents[0]()) + " | null";
    case Type::Kind::List:
      return "Array<" + front_end_name(type.contents[0]()) + ">";
    case Type::Kind::Map:
      return "Record<string, " + front_end_name(type.contents[0]()) + ">";
    default:
      return std::string(type.name);
  }
}

}  // namespace quillvox::records
