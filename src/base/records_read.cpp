// Values to records.
#include <algorithm>
#include <bitset>

#include "base/ascii.h"
#include "base/records_internal.h"

namespace quillvox::records {
namespace {

using Kind = Value::Kind;

// The value as the messages name it. Plain values are shown with their content, lists and objects
// by their kind alone, which keeps the message short.
std::string found(const Value& value) {
  switch (value.kind) {
    case Kind::Null:
      return "null";
    case Kind::Boolean:
      return value.integer ? "boolean `true`" : "boolean `false`";
    case Kind::Unsigned:
    case Kind::Negative:
      return "integer `" + to_json(value) + "`";
    case Kind::Real:
      return "floating point `" + to_json(value) + "`";
    case Kind::Text:
      return "string " + to_json(value);
    case Kind::List:
      return "sequence";
    case Kind::Object:
      return "map";
  }
  return {};
}

// One name gives `a`, two give `a` or `b`, three give one of `a`, `b`, `c`.
std::string list_names(const std::vector<std::string_view>& names) {
  std::string list = names.size() > 2 ? "one of " : "";
  for (std::size_t i = 0; i < names.size(); ++i) {
    if (i > 0) list += names.size() == 2 ? " or " : ", ";
    list.append("`").append(names[i]).append("`");
  }
  return list;
}

std::string count_elements(std::size_t count) {
  return std::to_string(count) + (count == 1 ? " element" : " elements");
}

std::string record_label(const Type& type) {
  return (belongs_to_variant(type) ? "struct variant " : "struct ") + std::string(type.name);
}

}  // namespace

std::optional<std::size_t> find_text(const Type& type, std::string_view text) {
  // The given text alone is lowered, so the texts of an AnyCase type must be in lower case
  // themselves to be found. Texts marked only_read are found like the others.
  const std::string wanted = type.rules & AnyCase ? base::lower_ascii(text) : std::string(text);
  const auto& texts = type.texts;
  const auto it = std::ranges::find(texts, std::string_view(wanted), &Text::text);
  if (it == texts.end()) return {};
  return std::size_t(it - texts.begin());
}

namespace {

// Goes through a type and a value side by side and fills the object through the functions the type
// carries. The first failure ends the reading, and the object may then be partly filled. The error
// counts only if read() returned false, as a failed try inside an untagged union can leave words
// behind.
class Reader {
 public:
  Reader() = default;                                      // of parsed values
  explicit Reader(std::string_view text) : text_(text) {}  // of values just parsed from text

  std::string error;

  // The object must be of the C++ type that the description stands for; nothing checks this, as it
  // comes as void*.
  bool read(const Type& type, void* object, const Value& value) {
    switch (type.kind) {
      case Type::Kind::Leaf:
        return read_leaf(type, object, value);
      case Type::Kind::Optional:
        // Emptied first, so that null leaves it empty whatever it held before.
        type.clear(object);
        if (value.kind == Kind::Null) return true;
        return read(type.contents[0](), type.add(object, 0), value);
      case Type::Kind::List:
        if (value.kind != Kind::List) return wrong_type(value, type.name);
        type.clear(object);
        for (const Member& member : value.members) {
          // The new element is filled before the next is added, so it does no harm if adding moves
          // the earlier ones.
          if (!read(type.contents[0](), type.add(object, 0), member.value)) return false;
        }
        return true;
      case Type::Kind::Map:
        if (value.kind != Kind::Object) return wrong_type(value, type.name);
        type.clear(object);
        for (const Member& member : value.members) {
          // Repeated keys aren't refused, unlike in a record; each goes to add_key().
          if (!read(type.contents[0](), type.add_key(object, member.key), member.value)) {
            return false;
          }
        }
        return true;
      case Type::Kind::Record:
        return read_record(type, object, value, {});
      case Type::Kind::Texts:
        // Texts with a read function of their own leave the matching to it.
        return type.read ? read_leaf(type, object, value) : read_text(type, object, value);
      case Type::Kind::Union:
        if (type.tag == Untagged) return read_untagged(type, object, value);
        if (type.tag == External) return read_external(type, object, value);
        return read_tagged(type, object, value);
    }
    return false;
  }

 private:
  bool fail(std::string message, std::size_t at) {
    error = std::move(message);
    // Places mean something only together with the text the value was parsed from; without it the
    // message stands alone.
    if (text_) error += position(*text_, at);
    return false;
  }
  bool wrong_type(const Value& value, std::string_view expected) {
    return fail("invalid type: " + found(value) + ", expected " + std::string(expected),
                value.start);
  }
  bool unknown(std::string_view what, std::string_view name,
               const std::vector<std::string_view>& names, std::size_t at) {
    return fail("unknown " + std::string(what) + " `" + std::string(name) + "`, " +
                    (names.empty() ? "there are no variants" : "expected " + list_names(names)),
                at);
  }
  bool duplicate(const Member& member) {
    return fail("duplicate field `" + member.key + "`", member.key_end);
  }
  bool missing(std::string_view key, const Value& value) {
    return fail("missing field `" + std::string(key) + "`", value.end);
  }

  // The type's function says why it refused: Custom words are the whole message, otherwise they
  // replace the type's name after "expected".
  bool read_leaf(const Type& type, void* object, const Value& value) {
    const auto done = type.read(object, value);
    if (done) return true;
    const Refusal& refusal = done.error();
    if (refusal.reason == Refusal::Custom) return fail(refusal.words, value.start);
    const std::string_view expected = refusal.words.empty() ? type.name : refusal.words;
    if (refusal.reason == Refusal::WrongType) return wrong_type(value, expected);
    return fail("invalid value: " + found(value) + ", expected " + std::string(expected),
                value.start);
  }

  bool read_field(const Field& field, void* object, const Value& value) {
    const Type& type = field.type();
    void* const member = field.member(object);
    // Goes past the Optional to its content, so that null meets the content's type instead of
    // counting as empty. The rule therefore needs a field whose type has a content.
    if (field.rules & NotNull) return read(type.contents[0](), type.add(member, 0), value);
    return read(type, member, value);
  }

  // `tag` is the key that names an internally tagged variant; it isn't one of the members. In an
  // array the variant's text comes first.
  bool read_record(const Type& type, void* object, const Value& value, std::string_view tag) {
    if (value.kind == Kind::List && !(type.rules & NoArray)) {
      // With a tag, the first element names the variant and isn't a field.
      return read_elements(type, object, value, tag.empty() ? 0 : 1);
    }
    if (value.kind != Kind::Object) return wrong_type(value, record_label(type));

    const auto fields = type.fields;
    // One bit for each field, in the order of type.fields, so a record can have at most 128
    // fields.
    std::bitset<128> seen;
    for (const Member& member : value.members) {
      // Otherwise a Strict record would report the tag as an unknown field.
      if (!tag.empty() && member.key == tag) continue;
      const auto field = std::ranges::find(fields, std::string_view(member.key), &Field::key);
      if (field == fields.end()) {
        // Unknown keys are passed over unless the record is Strict.
        if (!(type.rules & Strict)) continue;
        std::vector<std::string_view> keys;
        for (const Field& known : fields) keys.push_back(known.key);
        return unknown("field", member.key, keys, member.key_end);
      }
      const auto index = std::size_t(field - fields.begin());
      if (seen[index]) return duplicate(member);
      seen[index] = true;
      if (!read_field(*field, object, member.value)) return false;
    }
    for (std::size_t i = 0; i < fields.size(); ++i) {
      const Field& field = fields[i];
      // A field left out isn't touched: it keeps what the object held before the reading, which is
      // how defaults come about.
      if (seen[i] || (field.rules | type.rules) & Defaulted) continue;
      // An Optional may be missing without being Defaulted, unless it is Required.
      if (field.type().kind == Type::Kind::Optional && !(field.rules & Required)) continue;
      return missing(field.key, value);
    }
    return true;
  }

  bool read_elements(const Type& type, void* object, const Value& value, std::size_t skipped) {
    const auto fields = type.fields;
    // At least one element must be there if one is skipped; read_tagged() has found the tag in it
    // by then. Of three elements two are given, and fields[0] reads members[1].
    const std::size_t given = value.members.size() - skipped;
    const std::string length = "invalid length " + std::to_string(given) + ", expected ";
    // Goes by the fields, not the elements, so that a short array passes if the fields it lacks
    // are Defaulted. Being Optional isn't enough, unlike in an object.
    for (std::size_t i = 0; i < fields.size(); ++i) {
      const Field& field = fields[i];
      if (i < given) {
        if (!read_field(field, object, value.members[skipped + i].value)) return false;
      } else if (!((field.rules | type.rules) & Defaulted)) {
        return fail(length + record_label(type) + " with " + count_elements(fields.size()),
                    value.end);
      }
    }
    // Surplus elements are an error even if the record isn't Strict. Their words depend on where
    // the value came from.
    if (given <= fields.size()) return true;
    if (kept_) return fail(length + count_elements(fields.size()) + " in sequence", value.end);
    if (text_) return fail("trailing characters", value.end);
    return fail(length + "fewer elements in array", value.end);
  }

  // "text", or {"text": content}.
  struct Named {
    // Like content, it points into the value that was read, which must outlive it.
    std::string_view text;
    const Value* content;  // nullptr: the bare text
  };
  std::optional<Named> read_named(const Value& value) {
    if (value.kind == Kind::Text) return Named{value.text, nullptr};
    if (value.kind != Kind::Object) {
      if (text_)
        fail("expected value", value.start);
      else
        wrong_type(value, "string or map");
      return {};
    }
    // The single key names the variant, so none or several would leave the choice open.
    if (value.members.size() != 1) {
      fail("invalid value: map, expected map with a single key", value.start);
      return {};
    }
    return Named{value.members[0].key, &value.members[0].value};
  }
  // For texts and variants without data: the bare text or null behind it will do, and inside a
  // tagged or untagged union an empty object too.
  bool read_no_content(const Value* content) {
    if (!content || content->kind == Kind::Null) return true;
    if (kept_ && content->kind == Kind::Object && content->members.empty()) return true;
    return wrong_type(*content, "unit");
  }

  bool read_text(const Type& type, void* object, const Value& value) {
    const auto named = read_named(value);
    if (!named) return false;
    const auto index = find_text(type, named->text);
    if (!index) {
      std::vector<std::string_view> texts;
      for (const Text& text : type.texts) texts.push_back(text.text);
      return unknown("variant", named->text, texts, value.start);
    }
    // Before the assignment, so that the object keeps its old text if anything is wrong.
    if (!read_no_content(named->content)) return false;
    type.assign(object, type.texts[*index].value);
    return true;
  }

  // Compares exactly, without regard to AnyCase. If nothing is found the error is set already, and
  // callers need only return false.
  std::optional<std::size_t> find_variant(const Type& type, std::string_view text, std::size_t at) {
    const auto it = std::ranges::find(type.variants, text);
    if (it != type.variants.end()) return std::size_t(it - type.variants.begin());
    unknown("variant", text, {type.variants.begin(), type.variants.end()}, at);
    return {};
  }

  bool read_external(const Type& type, void* object, const Value& value) {
    const auto named = read_named(value);
    if (!named) return false;
    const auto index = find_variant(type, named->text, value.start);
    if (!index) return false;
    // Called for a variant without data too, since nothing else tells the object which variant was
    // read.
    void* const content = type.add(object, *index);
    const TypeOf content_type = type.contents[*index];
    if (!content_type) return read_no_content(named->content);
    if (named->content) return read(content_type(), content, *named->content);
    // A bare text named a variant that needs data.
    return fail(std::string("invalid type: unit variant, expected ") +
                    (belongs_to_variant(content_type()) ? "struct variant" : "newtype variant"),
                value.start);
  }

  // Looks for the tag first and reads the members afterwards, because the tag may stand anywhere
  // in the object and decides which fields to expect.
  bool read_tagged(const Type& type, void* object, const Value& value) {
    const Value* tag = nullptr;
    if (value.kind == Kind::Object) {
      for (const Member& member : value.members) {
        if (member.key != type.tag) continue;
        // Has to be caught at this point, as read_record() passes over every member with the tag's
        // key.
        if (tag) return duplicate(member);
        tag = &member.value;
      }
    } else if (value.kind == Kind::List) {
      if (!value.members.empty()) tag = &value.members[0].value;
    } else {
      return wrong_type(value, "internally tagged enum " + std::string(type.name));
    }
    // An empty list ends up here as well.
    if (!tag) return missing(type.tag, value);
    if (tag->kind != Kind::Text) return wrong_type(*tag, "variant identifier");
    const auto index = find_variant(type, tag->text, tag->start);
    if (!index) return false;
    const TypeOf content_type = type.contents[*index];
    // The former value is put back below on failure too, because an untagged union around this one
    // may go on to its next variant.
    const bool outer = std::exchange(kept_, true);
    // The content is read as a record whatever its kind. Without data, kNoMembers takes its place:
    // further keys are passed over, but further elements of an array are refused.
    const bool done = read_record(content_type ? content_type() : kNoMembers,
                                  type.add(object, *index), value, type.tag);
    kept_ = outer;
    return done;
  }

  bool read_untagged(const Type& type, void* object, const Value& value) {
    const bool outer = std::exchange(kept_, true);
    bool done = false;
    // The first variant that can be read wins, so the order matters: one that accepts much hides
    // those behind it.
    for (std::size_t i = 0; i < type.contents.size() && !done; ++i) {
      // Chosen anew for each try, so that the content of the variant being tried is the one that
      // gets filled.
      void* const content = type.add(object, i);
      done = type.contents[i] ? read(type.contents[i](), content, value) : value.kind == Kind::Null;
    }
    kept_ = outer;
    // Replaces the error of the last try, which would mention just one of the variants.
    return done || fail("data did not match any variant of untagged enum " + std::string(type.name),
                        value.end);
  }

  std::optional<std::string_view> text_;
  // Inside the variant of a tagged or untagged union the words for surplus elements differ.
  bool kept_ = false;
};

}  // namespace

std::expected<void, ReadError> read(const Type& type, void* object, std::string_view text) {
  const auto value = parse(text);
  // The object is still untouched if the text isn't JSON.
  if (!value) return std::unexpected(value.error());
  Reader reader(text);
  if (reader.read(type, object, *value)) return {};
  return std::unexpected(ReadError{std::move(reader.error)});
}

// The value may have been changed or built since it was parsed, so the errors name no place.
std::expected<void, ReadError> read(const Type& type, void* object, const Value& value) {
  Reader reader;
  if (reader.read(type, object, value)) return {};
  return std::unexpected(ReadError{std::move(reader.error)});
}

std::string_view text_of(const Type& type, int value) {
  for (const Text& text : type.texts) {
    // Several texts may stand for one value. The first that isn't only_read is the one to write;
    // with none the result is empty.
    if (text.value == value && !text.only_read) return text.text;
  }
  return {};
}
std::optional<int> value_of(const Type& type, std::string_view text) {
  // Accepts the only_read texts as well, so text_of() may turn the result into another text than
  // the one given.
  const auto index = find_text(type, text);
  return index ? std::optional(type.texts[*index].value) : std::nullopt;
}

}  // namespace quillvox::records
