// Records as shapes (of the library zod) by which the pages check what the core sends.
#include <algorithm>

#include "base/records_internal.h"

namespace quillvox::records {
namespace {

std::string quoted(std::string_view text) {
  return '"' + std::string(text) + '"';
}

// The members of a variant are declared in place, those of any other record under its name.
bool stands_in_place(const Type& type, const Type& content) {
  return belongs_to_variant(content) ||
         (type.kind == Type::Kind::Union && type.tag != External && type.tag != Untagged);
}

// Each after a comma.
std::string members(const Type& type, std::string_view space) {
  std::string text;
  for (const Field& field : type.fields) {
    const Type& of = field.type();
    // As it travels: a member that may be missing is left out, never null.
    const bool left_out = field.rules & (Omit | NotNull) && of.kind == Type::Kind::Optional;
    // Omit or Defaulted, on the field or on its whole record, lets the key be missing; Present on
    // the field overrules both. NotNull alone rules out null but still demands the key.
    const bool may_miss =
        (field.rules | type.rules) & (Omit | Defaulted) && !(field.rules & Present);
    text.append(",").append(space).append(field.key).append(": ");
    text += front_end_shape(left_out ? of.contents[0]() : of) + (may_miss ? ".optional()" : "");
  }
  return text;
}

// The tag decides the form. A variant Cut whose data has a member x becomes { "Cut": { x } } when
// External and { tag: "Cut", x } under a tag key; when Untagged it is the shape of its content
// alone.
std::string variant_shape(const Type& type, std::size_t index) {
  const std::string name = quoted(type.variants[index]);
  const TypeOf content = type.contents[index];
  // With no name to tell it by, an untagged variant without data is null, which is also what
  // read_untagged() accepts for it.
  if (type.tag == Untagged) return content ? front_end_shape(content()) : "z.null()";
  if (type.tag != External) {
    // The text of members() begins with a comma, so it fits straight behind the literal of the
    // tag.
    return "z.object({ " + std::string(type.tag) + ": z.literal(" + name + ")" +
           (content ? members(content(), " ") : "") + " })";
  }
  if (!content) return "z.literal(" + name + ")";
  const std::string shape = stands_in_place(type, content())
                                ? "z.object({" + members(content(), " ").substr(1) + " })"
                                : front_end_shape(content());
  return "z.object({ " + name + ": " + shape + " })";
}

std::string declared_shape(const Type& type) {
  if (type.kind == Type::Kind::Record) {
    return "z.object({" + members(type, "\n  ").substr(1) + ",\n})";
  }
  std::string choices;
  for (const Text& choice : type.texts) {
    // text_of() skips these texts too, so the pages needn't know them.
    if (!choice.only_read) choices += "\n  " + quoted(choice.text) + ",";
  }
  if (type.kind == Type::Kind::Texts) return "z.enum([" + choices + "\n])";
  for (std::size_t i = 0; i < type.variants.size(); ++i) {
    choices += "\n  " + variant_shape(type, i) + ",";
  }
  const bool tagged = type.tag != External && type.tag != Untagged;
  // z.discriminatedUnion picks a choice by a literal under one shared key, which variant_shape()
  // supplies for such tags. The other two forms have no shared key.
  return (tagged ? "z.discriminatedUnion(" + quoted(type.tag) + ", [" : "z.union([") + choices +
         "\n])";
}

// Gathers declarations depth first: add() goes through what a type contains before it appends the
// type itself. A const can't be used before its own line has run, so this order lets a shape refer
// to another by name.
class Declarations {
 public:
  void add(const Type& type) {
    const bool named = type.kind == Type::Kind::Record || type.kind == Type::Kind::Texts ||
                       type.kind == Type::Kind::Union;
    // Types are told apart by address. Leaf, Optional, List and Map get no declaration and are
    // walked again wherever they occur, for the sake of what they contain.
    if (named && std::ranges::find(declared_, &type) != declared_.end()) return;
    // Noted before going down, so that a type met again below itself isn't entered twice.
    if (named) declared_.push_back(&type);
    add_members(type);
    for (TypeOf content : type.contents) {
      if (!content) continue;
      // Such a record is written out inside the union, so it gets no declaration, but the types of
      // its fields still need theirs.
      if (stands_in_place(type, content()))
        add_members(content());
      else
        add(content());
    }
    if (!named) return;
    const std::string name(type.name);
    text += "export const " + name + " = " + declared_shape(type) + ";\nexport type " + name +
            " = z.infer<typeof " + name + ">;\n\n";
  }
  std::string text;

 private:
  void add_members(const Type& record) {
    for (const Field& field : record.fields) add(field.type());
  }

  std::vector<const Type*> declared_;
};

}  // namespace

std::string front_end_shapes(std::span<const TypeOf> types) {
  Declarations declarations;
  for (TypeOf type : types) declarations.add(type());
  return declarations.text;
}

// Wrappers are spelled out around their content, while a named type is just its name and relies on
// add() having declared it. A list of optional Foo gives z.array(Foo.nullable()).
std::string front_end_shape(const Type& type) {
  switch (type.kind) {
    case Type::Kind::Leaf:
      return std::string(type.front_end);
    case Type::Kind::Optional:
      return front_end_shape(type.contents[0]()) + ".nullable()";
    case Type::Kind::List:
      return "z.array(" + front_end_shape(type.contents[0]()) + ")";
    case Type::Kind::Map:
      return "z.record(z.string(), " + front_end_shape(type.contents[0]()) + ")";
    default:
      return std::string(type.name);
  }
}

}  // namespace quillvox::records
