// Records as JSON. One table beside a struct gives it a reader, a writer and the shape by which the
// pages check it:
//
//   struct Notice {
//     NoticeLevel level{};
//     std::string request_id;
//     std::optional<std::string> detail;
//   };
//   RECORD(Notice, FIELD(level), FIELD(request_id, "requestId"), FIELD(detail, Omit))
//
//   enum class NoticeLevel : std::uint8_t { Error, Warning };
//   TEXTS(NoticeLevel, {Error, "error"}, {Warning, "warning"})
//
//   using Action = std::variant<Open, Stop>;      // struct Open {}; is a variant without data
//   UNION(Action, "kind", "open", "stop")         // {"kind":"stop","job":"7"}
//
//   std::string text = records::to_json(notice);
//   std::expected<Notice, records::ReadError> notice = records::from_json<Notice>(text);
//
// A table stands in the namespace of its type. Members may be booleans, numbers, std::string,
// std::filesystem::path, Uuid, the special values below, and optionals, vectors and string-keyed
// maps of anything that can be a member.
//
// Everything here is a pure function; any thread may call it.
#pragma once

#include <cstdint>
#include <expected>
#include <filesystem>
#include <functional>
#include <map>
#include <optional>
#include <span>
#include <string>
#include <string_view>
#include <type_traits>
#include <utility>
#include <variant>
#include <vector>

#include "base/uuid.h"

namespace quillvox::records {

// The words of a reader's error are fixed: the front end gets them. They may quote what was read,
// so the log gets them only where that can't be a user's text or a secret.
struct ReadError {
  std::string message;
};

struct Member;

// Any JSON. Its objects keep their members as they stood in the text; `sort_keys` makes the form
// in which each key stands once.
struct Value {
  enum class Kind : std::uint8_t { Null, Boolean, Unsigned, Negative, Real, Text, List, Object };

  Kind kind = Kind::Null;
  std::uint32_t start = 0;    // for messages: the place after a scalar or an opening bracket ...
  std::uint32_t end = 0;      // ... and after the whole value
  std::uint64_t integer = 0;  // Boolean, Unsigned; Negative as std::int64_t
  double real = 0;
  std::string text;
  std::vector<Member> members;  // of a List (without keys) or an Object

  const Value* find(std::string_view key) const;  // nullptr: no such member, or not an object
  Value* find(std::string_view key);
  Value& set(std::string_view key, Value value);  // replaces, or inserts where the key sorts;
                                                  // anything but an object becomes one
  bool erase(std::string_view key);
};
struct Member {
  std::string key;
  std::uint32_t key_end = 0;
  Value value;
};

std::expected<Value, ReadError> parse(std::string_view text);  // at most 127 nested levels
void sort_keys(Value& value);  // at every level, by bytes; of equal keys the last one stays

// ---- What the tables say ----

enum Rule : std::uint16_t {
  // Of a field:
  Omit = 1,       // an absent, empty or false member is left out; without this, absent is null
  Defaulted = 2,  // the key may be missing: the member then keeps its initialiser
  Required = 4,   // of an optional member: the key must be there, though null is allowed
  NotNull = 8,    // of an optional member: the key may be missing, but null is refused
  Present = 32,   // for the front end always there, although it may be missing here
  // Of a record (Defaulted too: every key may be missing):
  Strict = 64,    // unknown keys are refused
  NoArray = 128,  // without the form [first member, second member, ...]
  // Of texts:
  AnyCase = 256,
};
constexpr Rule operator|(Rule one, Rule other) {
  return Rule(unsigned(one) | unsigned(other));
}

// How a union names its variant: UNION(Name, "kind", ...) puts the text under that key, beside the
// variant's members. The two other ways:
inline constexpr std::string_view External = "";   // {"text": content}, or "text" without data
inline constexpr std::string_view Untagged = "*";  // the content alone; the first that fits is read

struct Type;
using TypeOf = const Type& (*)();

struct Field {
  std::string_view key;
  TypeOf type;
  void* (*member)(void* record);
  Rule rules = {};
};

// One text of an enumeration. Older texts that are still read, but never written, say OnlyRead.
inline constexpr bool OnlyRead = true;
struct Text {
  template <class Enum>
  constexpr Text(Enum enumerator, std::string_view words, bool is_only_read = false)
      : value(int(enumerator)), text(words), only_read(is_only_read) {}
  int value;
  std::string_view text;
  bool only_read;
};

struct Refusal {
  enum Reason { WrongType, WrongValue, Custom } reason = WrongType;
  std::string words = {};  // Custom: the message; else what was expected, if not the type's name
};

// The description that the one reader and the one writer beside this file work from.
struct Type {
  enum class Kind : std::uint8_t { Leaf, Optional, List, Map, Record, Texts, Union };

  Kind kind;
  std::string_view name;            // as errors call it
  std::string_view front_end = {};  // Leaf: its shape for the pages, if they ever get it
  Rule rules = {};

  // Leaf; Texts that are read in a way of their own
  std::expected<void, Refusal> (*read)(void*, const Value&) = nullptr;
  void (*write)(const void*, std::string& out) = nullptr;

  // Optional, List, Map: the type of the content. Union: one for each variant, in order; nullptr
  // for one without data.
  std::span<const TypeOf> contents = {};
  std::size_t (*size)(const void*) = nullptr;  // Union: the variant's number
  const void* (*get)(const void*, std::size_t index) = nullptr;
  void (*clear)(void*) = nullptr;                    // not of a Union
  void* (*add)(void*, std::size_t index) = nullptr;  // a fresh content; Union: of that variant
  void* (*add_key)(void*, const std::string& key) = nullptr;  // Map
  using Visitor = std::function<void(const std::string& key, const void* value)>;
  void (*visit)(const void*, const Visitor&) = nullptr;  // Map

  std::span<const Field> fields = {};  // Record

  std::span<const Text> texts = {};  // Texts
  void (*assign)(void*, int value) = nullptr;
  int (*value)(const void*) = nullptr;

  std::span<const std::string_view> variants = {};  // Union
  std::string_view tag = {};
};

// A table is a function `describe`, found through the namespace of the type in its argument.
template <class T>
struct Tag {};

template <class T>
struct Description {
  static const Type& type() { return describe(Tag<T>()); }
};
template <class T>
const Type& type_of() {
  return Description<T>::type();
}

// ---- Reading and writing ----

enum class Layout : std::uint8_t {
  Compact,   // keys in the order of the table
  Indented,  // the same, two spaces a level
  Sorted,    // compact, the keys of each object in ascending order
};

std::string write(const Type& type, const void* object, Layout layout);
std::expected<void, ReadError> read(const Type& type, void* object, std::string_view text);
std::expected<void, ReadError> read(const Type& type, void* object, const Value& value);

// Stray bytes that are no UTF-8 become U+FFFD, so that whatever is written can be read.
template <class T>
std::string to_json(const T& object, Layout layout = Layout::Compact) {
  return write(type_of<T>(), &object, layout);
}

// Text from a file, a worker or the network. Errors end with the position.
template <class T>
std::expected<T, ReadError> from_json(std::string_view text) {
  T object{};
  if (auto done = read(type_of<T>(), &object, text); !done) return std::unexpected(done.error());
  return object;
}

// Parsed values, such as arguments from the front end: sort their keys first.
template <class T>
std::expected<T, ReadError> from_value(const Value& value) {
  T object{};
  if (auto done = read(type_of<T>(), &object, value); !done) return std::unexpected(done.error());
  return object;
}

// The record as a part of a larger payload; its keys are sorted.
Value to_value(const Type& type, const void* object);
template <class T>
Value to_value(const T& object) {
  return to_value(type_of<T>(), &object);
}

// The text of an enumerator, for logs and SQL, and the way back.
std::string_view text_of(const Type& type, int value);
std::optional<int> value_of(const Type& type, std::string_view text);
template <class Enum>
std::string_view name_of(Enum value) {
  return text_of(type_of<Enum>(), int(value));
}
template <class Enum>
std::optional<Enum> from_name(std::string_view text) {
  auto value = value_of(type_of<Enum>(), text);
  return value ? std::optional(Enum(*value)) : std::nullopt;
}

// ---- Special values ----

// Counters and revisions cross to the front end as decimal text, since its numbers lose precision.
struct Counter {
  std::uint64_t value = 0;
  auto operator<=>(const Counter&) const = default;
};
// A place in a text. The same form; only the words of its reader's error differ.
struct TextOffset {
  std::uint64_t value = 0;
  auto operator<=>(const TextOffset&) const = default;
};

// The checks for commands that carry such values as plain strings: exactly the text that we would
// write, and no nil identifier.
std::optional<std::uint64_t> parse_canonical_decimal_u64(std::string_view text);
std::optional<base::Uuid> parse_canonical_uuid(std::string_view text);

// ---- For the pages ----

// Declares a shape and a type of the same name for each record, after those that it refers to.
std::string front_end_shapes(std::span<const TypeOf> types);
// How other declarations refer to it, as in "z.array(Notice).nullable()".
std::string front_end_shape(const Type& type);

// ---- The rest of this file is how the tables come about ----

template <>
const Type& Description<bool>::type();
template <>
const Type& Description<std::uint8_t>::type();
template <>
const Type& Description<std::uint16_t>::type();
template <>
const Type& Description<std::uint32_t>::type();
template <>
const Type& Description<std::uint64_t>::type();
template <>
const Type& Description<std::int32_t>::type();
template <>
const Type& Description<std::int64_t>::type();
template <>
const Type& Description<float>::type();
template <>
const Type& Description<double>::type();
template <>
const Type& Description<std::string>::type();
template <>
const Type& Description<std::filesystem::path>::type();
template <>
const Type& Description<Value>::type();
template <>
const Type& Description<Counter>::type();
template <>
const Type& Description<TextOffset>::type();
template <>
const Type& Description<base::Uuid>::type();

template <class T>
struct Description<std::optional<T>> {
  using Self = std::optional<T>;
  static constexpr TypeOf kContents[] = {&type_of<T>};
  static constexpr Type kType{
      .kind = Type::Kind::Optional,
      .name = "option",
      .contents = kContents,
      .size = [](const void* self) -> std::size_t {
        return static_cast<const Self*>(self)->has_value();
      },
      .get = [](const void* self, std::size_t) -> const void* {
        return &**static_cast<const Self*>(self);
      },
      .clear = [](void* self) { static_cast<Self*>(self)->reset(); },
      .add = [](void* self, std::size_t) -> void* { return &static_cast<Self*>(self)->emplace(); },
  };
  static const Type& type() { return kType; }
};

template <class T>
struct Description<std::vector<T>> {
  using Self = std::vector<T>;
  static constexpr TypeOf kContents[] = {&type_of<T>};
  static constexpr Type kType{
      .kind = Type::Kind::List,
      .name = "a sequence",
      .contents = kContents,
      .size = [](const void* self) { return static_cast<const Self*>(self)->size(); },
      .get = [](const void* self, std::size_t index) -> const void* {
        return &(*static_cast<const Self*>(self))[index];
      },
      .clear = [](void* self) { static_cast<Self*>(self)->clear(); },
      .add = [](void* self, std::size_t) -> void* {
        return &static_cast<Self*>(self)->emplace_back();
      },
  };
  static const Type& type() { return kType; }
};

template <class T>
struct Description<std::map<std::string, T>> {
  using Self = std::map<std::string, T>;
  static constexpr TypeOf kContents[] = {&type_of<T>};
  static constexpr Type kType{
      .kind = Type::Kind::Map,
      .name = "a map",
      .contents = kContents,
      .size = [](const void* self) { return static_cast<const Self*>(self)->size(); },
      .clear = [](void* self) { static_cast<Self*>(self)->clear(); },
      .add_key = [](void* self, const std::string& key) -> void* {
        return &static_cast<Self*>(self)->insert_or_assign(key, T{}).first->second;
      },
      .visit =
          [](const void* self, const Type::Visitor& visit) {
            for (const auto& [key, value] : *static_cast<const Self*>(self)) visit(key, &value);
          },
  };
  static const Type& type() { return kType; }
};

template <class T>
struct MemberOf;
template <class Owner, class T>
struct MemberOf<T Owner::*> {
  using Type = T;
};
template <class Self, auto kMember>
struct FieldOf {
  static void* member(void* record) { return &(static_cast<Self*>(record)->*kMember); }
  static constexpr Field make(std::string_view key, Rule rules = {}) {
    return {key, &type_of<typename MemberOf<decltype(kMember)>::Type>, &member, rules};
  }
  // FIELD passes the member's name first; a key of its own follows where the two differ.
  static constexpr Field make(std::string_view, std::string_view key, Rule rules = {}) {
    return make(key, rules);
  }
};

template <class Self, class... Contents>
struct VariantAccess {
  static constexpr std::size_t kSize = sizeof...(Contents);

  template <class T>
  static constexpr TypeOf content() {
    if constexpr (std::is_empty_v<T>)
      return nullptr;
    else
      return &type_of<T>;
  }
  static constexpr TypeOf kContents[] = {content<Contents>()...};

  template <std::size_t kIndex = 0>
  static void* add(void* self, std::size_t index) {
    if constexpr (kIndex < kSize) {
      if (index == kIndex) return &static_cast<Self*>(self)->template emplace<kIndex>();
      return add<kIndex + 1>(self, index);
    } else {
      return nullptr;
    }
  }
  static std::size_t size(const void* self) { return static_cast<const Self*>(self)->index(); }
  static const void* get(const void* self, std::size_t) {
    const std::variant<Contents...>& variant = *static_cast<const Self*>(self);
    return std::visit([](const auto& content) -> const void* { return &content; }, variant);
  }
};
// Takes a std::variant, or a struct derived from one.
template <class Self, class... Contents>
VariantAccess<Self, Contents...> variant_access(const std::variant<Contents...>*);

template <class Enum>
struct EnumAccess {
  static void assign(void* self, int value) { *static_cast<Enum*>(self) = Enum(value); }
  static int value(const void* self) { return int(*static_cast<const Enum*>(self)); }
};

}  // namespace quillvox::records

// RECORD(Type, fields...); RECORD_AS gives it rules, and the name that errors quote: "Record", or
// "Union::Variant" for the members of a variant.
#define RECORD(TYPE, ...) RECORD_AS(TYPE, #TYPE, {}, __VA_ARGS__)
#define RECORD_AS(TYPE, NAME, RULES, ...)                                            \
  inline const ::quillvox::records::Type& describe(::quillvox::records::Tag<TYPE>) { \
    using namespace ::quillvox::records; /* the rules' names */                      \
    using Self = TYPE;                                                               \
    static constexpr ::quillvox::records::Field fields[] = {__VA_ARGS__};            \
    static_assert(std::size(fields) <= 128);                                         \
    static constexpr ::quillvox::records::Type type{                                 \
        .kind = ::quillvox::records::Type::Kind::Record,                             \
        .name = NAME,                                                                \
        .rules = RULES,                                                              \
        .fields = fields};                                                           \
    return type;                                                                     \
  }

// FIELD(member), FIELD(member, rules), FIELD(member, "key"), FIELD(member, "key", rules)
#define FIELD(MEMBER, ...) \
  ::quillvox::records::FieldOf<Self, &Self::MEMBER>::make(#MEMBER __VA_OPT__(, ) __VA_ARGS__)

// TEXTS(Enum, {Enumerator, "text"}, {Enumerator, "older text", OnlyRead}, ...)
#define TEXTS(TYPE, ...) TEXTS_AS(TYPE, {}, __VA_ARGS__)
#define TEXTS_AS(TYPE, RULES, ...)                                                   \
  inline const ::quillvox::records::Type& describe(::quillvox::records::Tag<TYPE>) { \
    using namespace ::quillvox::records; /* OnlyRead */                              \
    using enum TYPE;                                                                 \
    static constexpr ::quillvox::records::Text texts[] = {__VA_ARGS__};              \
    static constexpr ::quillvox::records::Type type{                                 \
        .kind = ::quillvox::records::Type::Kind::Texts,                              \
        .name = #TYPE,                                                               \
        .rules = RULES,                                                              \
        .texts = texts,                                                              \
        .assign = ::quillvox::records::EnumAccess<TYPE>::assign,                     \
        .value = ::quillvox::records::EnumAccess<TYPE>::value};                      \
    return type;                                                                     \
  }

// UNION(Name, tag, texts...): one text for each type of the std::variant, in its order. Name must
// have a type of ours among them; a variant of plain types becomes a struct derived from it.
#define UNION(TYPE, TAG, ...)                                                                 \
  inline const ::quillvox::records::Type& describe(::quillvox::records::Tag<TYPE>) {          \
    using namespace ::quillvox::records; /* External, Untagged */                             \
    using Access = decltype(::quillvox::records::variant_access<TYPE>((const TYPE*)nullptr)); \
    static constexpr std::string_view variants[] = {__VA_ARGS__};                             \
    static_assert(std::size(variants) == Access::kSize);                                      \
    static constexpr ::quillvox::records::Type type{                                          \
        .kind = ::quillvox::records::Type::Kind::Union,                                       \
        .name = #TYPE,                                                                        \
        .contents = Access::kContents,                                                        \
        .size = Access::size,                                                                 \
        .get = Access::get,                                                                   \
        .add = Access::template add<>,                                                        \
        .variants = variants,                                                                 \
        .tag = TAG};                                                                          \
    return type;                                                                              \
  }
