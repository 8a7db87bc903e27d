// Records and values to text.
#include <algorithm>

#include "base/encoding.h"
#include "base/records_internal.h"

namespace quillvox::records {
namespace {

using Kind = Value::Kind;

// Expects valid UTF-8 and adds no quotation marks. Stretches without special characters are copied
// in one piece: run is where the stretch not yet copied begins.
void quote_valid(std::string_view text, std::string& out) {
  constexpr std::string_view kSpecial = "\"\\\b\f\n\r\t";
  constexpr std::string_view kLetters = "\"\\bfnrt";
  constexpr std::string_view kDigits = "0123456789abcdef";
  std::size_t run = 0;
  for (std::size_t i = 0; i < text.size(); ++i) {
    const auto character = std::uint8_t(text[i]);
    // Bytes from 0x80 up belong to longer characters and stay as they are. The unsigned copy
    // matters here: as a signed char they would be negative and look like control characters.
    if (character >= 0x20 && character != '"' && character != '\\') continue;
    out.append(text, run, i - run);
    run = i + 1;
    out += '\\';
    // The two tables run in parallel: a newline is at index 4 of kSpecial, and index 4 of kLetters
    // is n.
    if (auto special = kSpecial.find(text[i]); special != kSpecial.npos) {
      out += kLetters[special];
    } else {
      out += "u00";
      out += kDigits[character >> 4];
      out += kDigits[character & 15];
    }
  }
  out.append(text, run);
}

}  // namespace

// Works through the text in valid stretches and puts one U+FFFD for each byte where a stretch
// breaks off, so "a", 0xff, 0xff, "b" gives two of them between the letters.
void quote(std::string_view text, std::string& out) {
  out += '"';
  for (;;) {
    const std::size_t valid = base::valid_utf8_length(text);
    quote_valid(text.substr(0, valid), out);
    if (valid == text.size()) break;
    out += "\uFFFD";
    // There is at least one byte after the valid stretch here, so this never cuts too much, and
    // each round shortens the text until the loop ends.
    text.remove_prefix(valid + 1);
  }
  out += '"';
}

namespace {

// Writes one tree by recursion. The calls share the depth and the empty flag, so each bracket must
// go through open() and close(), and each member through next() or write_key().
class Writer {
 public:
  Writer(Layout layout, std::string& out) : layout_(layout), out_(out) {}

  void write(const Type& type, const void* object) {
    switch (type.kind) {
      case Type::Kind::Leaf:
        // Value has to be recognised by its address first, because its description has no write
        // function to call.
        if (&type == &type_of<Value>())
          write_value(*static_cast<const Value*>(object));
        else
          type.write(object, out_);
        break;
      case Type::Kind::Optional:
        if (type.size(object))
          write(type.contents[0](), type.get(object, 0));
        else
          out_ += "null";
        break;
      case Type::Kind::List: {
        open('[');
        const std::size_t size = type.size(object);
        for (std::size_t i = 0; i < size; ++i) {
          next();
          write(type.contents[0](), type.get(object, i));
        }
        close(']');
        break;
      }
      // Entries come in the order in which visit gives them, in the Sorted layout too; Writer
      // itself sorts only records and the objects inside a Value.
      case Type::Kind::Map:
        open('{');
        type.visit(object, [&](const std::string& key, const void* value) {
          write_key(key);
          write(type.contents[0](), value);
        });
        close('}');
        break;
      case Type::Kind::Record:
        write_record(type, object, {}, {});
        break;
      case Type::Kind::Texts:
        quote(text_of(type, type.value(object)), out_);
        break;
      case Type::Kind::Union:
        write_union(type, object);
        break;
    }
  }

 private:
  void open(char bracket) {
    out_ += bracket;
    ++depth_;
    empty_ = true;
  }
  void next() {  // before each member
    if (!empty_) out_ += ',';
    empty_ = false;
    new_line();
  }
  // The depth falls first, so that the bracket lines up with the line that opened it. An empty
  // pair stays together as []. Afterwards the flag is false because the closed bracket is itself a
  // member of the outer one: in [[],1] this brings the comma before 1.
  void close(char bracket) {
    --depth_;
    if (!empty_) new_line();
    empty_ = false;
    out_ += bracket;
  }
  void new_line() {
    if (layout_ != Layout::Indented) return;
    out_ += '\n';
    out_.append(2 * depth_, ' ');
  }
  // The value must follow directly, without another next().
  void write_key(std::string_view key) {
    next();
    quote(key, out_);
    out_ += layout_ == Layout::Indented ? ": " : ":";
  }

  static bool is_left_out(const Field& field, const Type& type, const void* member) {
    if (!(field.rules & Omit)) return false;
    if (&type == &type_of<bool>()) return !*static_cast<const bool*>(member);
    if (type.kind == Type::Kind::Map) {
      bool empty = true;
      type.visit(member, [&](const std::string&, const void*) { empty = false; });
      return empty;
    }
    // Types without a size function are always written. For a union, size gives the index of the
    // variant, so 0 means the first variant and not an empty member.
    return type.size && type.kind != Type::Kind::Union && type.size(member) == 0;
  }

  // Also serves tagged unions, whose tag stands among the members of the content. An empty tag
  // means a plain record.
  void write_record(const Type& type, const void* object, std::string_view tag,
                    std::string_view variant) {
    open('{');
    if (layout_ == Layout::Sorted) {
      write_sorted(type, object, tag, variant);
    } else {
      if (!tag.empty()) write_tag(tag, variant);
      for (const Field& field : type.fields) write_field(field, object);
    }
    close('}');
  }
  void write_tag(std::string_view tag, std::string_view variant) {
    write_key(tag);
    quote(variant, out_);
  }
  void write_field(const Field& field, const void* object) {
    const Type& type = field.type();
    const void* const member = field.member(const_cast<void*>(object));  // only looks
    // This must come before the key, or a key and comma would stand there without a value.
    if (is_left_out(field, type, member)) return;
    write_key(field.key);
    write(type, member);
  }
  // Puts the tag at its place among the sorted keys. For CorrectionApplied, "handle" comes before
  // "kind", so the tag is written after the loop; for DeliveryManual, "kind" comes before
  // "reason". The other layouts put the tag first.
  void write_sorted(const Type& type, const void* object, std::string_view tag,
                    std::string_view variant) {
    std::vector<const Field*> fields;
    for (const Field& field : type.fields) fields.push_back(&field);
    std::ranges::sort(fields, {}, &Field::key);
    bool tagged = tag.empty();
    for (const Field* field : fields) {
      if (!tagged && tag < field->key) {
        write_tag(tag, variant);
        tagged = true;
      }
      write_field(*field, object);
    }
    if (!tagged) write_tag(tag, variant);
  }

  // An untagged union writes its bare content, or null. With a tag, the variant's text joins the
  // members of the content, which must therefore be a record. External gives the text alone, or an
  // object with the text as its only key.
  void write_union(const Type& type, const void* object) {
    const std::size_t index = type.size(object);
    const std::string_view text = type.variants[index];
    const TypeOf content_type = type.contents[index];
    const void* const content = type.get(object, index);
    if (type.tag == Untagged) {
      if (content_type)
        write(content_type(), content);
      else
        out_ += "null";
    } else if (type.tag != External) {
      write_record(content_type ? content_type() : kNoMembers, content, type.tag, text);
    } else if (!content_type) {
      quote(text, out_);
    } else {
      open('{');
      write_key(text);
      write(content_type(), content);
      close('}');
    }
  }

  void write_value(const Value& value) {
    switch (value.kind) {
      case Kind::Null:
        out_ += "null";
        break;
      case Kind::Boolean:
        out_ += value.integer ? "true" : "false";
        break;
      case Kind::Unsigned:
        write_number(value.integer, out_);
        break;
      case Kind::Negative:
        write_number(std::int64_t(value.integer), out_);
        break;
      case Kind::Real:
        write_number(value.real, out_);
        break;
      case Kind::Text:
        quote(value.text, out_);
        break;
      case Kind::List:
        open('[');
        for (const Member& member : value.members) {
          next();
          write_value(member.value);
        }
        close(']');
        break;
      case Kind::Object:
        write_object(value);
        break;
    }
  }
  void write_object(const Value& value) {
    std::vector<const Member*> members;
    for (const Member& member : value.members) members.push_back(&member);
    // Stable, so that members with the same key keep their order. The other layouts keep the order
    // of the value throughout.
    if (layout_ == Layout::Sorted) std::ranges::stable_sort(members, {}, &Member::key);
    open('{');
    for (const Member* member : members) {
      write_key(member->key);
      write_value(member->value);
    }
    close('}');
  }

  Layout layout_;
  std::string& out_;
  std::size_t depth_ = 0;
  bool empty_ = true;  // nothing stands in the innermost bracket yet
};

}  // namespace

// The object must be of the type described; behind the void pointer nothing can check it.
std::string write(const Type& type, const void* object, Layout layout) {
  std::string out;
  Writer(layout, out).write(type, object);
  return out;
}

}  // namespace quillvox::records
