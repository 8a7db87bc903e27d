/*
 * Converts between JSON text, trees of Value and C++ objects laid out by a Type. Reading goes in
 * two steps: Parser turns text into a Value and leaves byte offsets in it, then Reader walks the
 * Value and the Type side by side and fills the object through untyped pointers. Writer walks the
 * same Type the other way, and Declarations walks it to print TypeScript types. Failures come back
 * as messages, with a line and column when Reader was given the text that the offsets belong to.
 * The last part describes the plain types at which these walks end.
 */
#include "base/records.h"

#include <algorithm>
#include <bitset>
#include <charconv>
#include <cmath>

#include "base/encoding.h"

namespace quillvox::records {
namespace {

using Kind = Value::Kind;

bool is_digit(char character) {
  return character >= '0' && character <= '9';
}

// " at line 2 column 9". Columns count the bytes up to the place, the one at fault included.
std::string position(std::string_view text, std::size_t at) {
  const std::string_view before = text.substr(0, at);
  const std::size_t line = 1 + std::size_t(std::ranges::count(before, '\n'));
  const std::size_t line_break = before.rfind('\n');
  const std::size_t column = line_break == before.npos ? at : at - line_break - 1;
  return " at line " + std::to_string(line) + " column " + std::to_string(column);
}

// ---- Text to values ----

void append_utf8(std::uint32_t character, std::string& out) {
  // Each continuation byte carries six bits under the mark 0x80; the first byte carries the rest
  // under a mark that tells the length. U+20AC becomes e2, 82 and ac. Surrogate halves must be
  // joined before they come here.
  auto continuation = [&](int shift) { out += char(0x80 | (character >> shift & 0x3f)); };
  if (character < 0x80) {
    out += char(character);
  } else if (character < 0x800) {
    out += char(0xc0 | character >> 6);
    continuation(0);
  } else if (character < 0x10000) {
    out += char(0xe0 | character >> 12);
    continuation(6);
    continuation(0);
  } else {
    out += char(0xf0 | character >> 18);
    continuation(12);
    continuation(6);
    continuation(0);
  }
}

// A recursive descent parser for one text, with at_ as the place of the next unread byte. A method
// that returns false has set error, and its callers hand the false straight up, so neither at_ nor
// depth_ is put back after a failure.
class Parser {
 public:
  explicit Parser(std::string_view text) : text_(text) {}

  bool parse(Value& value) {
    // The offsets in Value have 32 bits, which limits the text. UTF-8 is then checked once for all
    // of it, so read_string can copy runs of bytes without looking at characters above ASCII.
    if (text_.size() > UINT32_MAX) return fail("text too long", 0);
    if (auto valid = valid_utf8(); valid != text_.size()) return fail("invalid unicode", valid + 1);
    if (!read_value(value)) return false;
    if (peek() != kEnd) return fail("trailing characters", at_ + 1);
    return true;
  }
  std::string error;

 private:
  // here() returns bytes as 0 to 255, so -1 can't be mistaken for one, not even for a zero byte in
  // the text.
  static constexpr int kEnd = -1;
  // Bounds the recursion. The count falls from 128 and fails on 0, so 127 nested brackets are read
  // and the 128th is refused.
  static constexpr int kDepth = 128;

  std::size_t valid_utf8() const { return base::valid_utf8_length(text_); }

  bool fail(std::string_view message, std::size_t at) {
    // Callers pass at_ + 1 to name the byte at at_. At the end of the text there is no such byte:
    // for "-" that would be 2, and min brings it back to 1.
    error = std::string(message) + position(text_, std::min(at, text_.size()));
    return false;
  }
  int here() const { return at_ < text_.size() ? std::uint8_t(text_[at_]) : kEnd; }
  int peek() {  // the next character that isn't white space
    while (here() == ' ' || here() == '\t' || here() == '\n' || here() == '\r') ++at_;
    return here();
  }

  bool read_value(Value& value) {
    // Expects a fresh value: the null case sets no kind and relies on the one that a new Value
    // has.
    const int first = peek();
    switch (first) {
      case kEnd:
        return fail("EOF while parsing a value", at_);
      case '{':
      case '[':
        return read_members(value, first == '{');
      case '"':
        ++at_;
        value.kind = Kind::Text;
        if (!read_string(value.text)) return false;
        break;
      case 'n':
        if (!read_word("null")) return false;
        break;
      case 't':
      case 'f':
        if (!read_word(first == 't' ? "true" : "false")) return false;
        value.kind = Kind::Boolean;
        value.integer = first == 't';
        break;
      default:
        if (first != '-' && !is_digit(char(first))) return fail("expected value", at_ + 1);
        if (!read_number(value)) return false;
    }
    // For a value without members both offsets lie behind its last byte: in {"a": true} they are
    // 10, so a complaint about the value names column 10, the final e. Lists and objects return
    // earlier, with start just behind the opening bracket and end behind the closing one.
    value.start = value.end = std::uint32_t(at_);
    return true;
  }

  bool read_members(Value& value, bool object) {
    const char close = object ? '}' : ']';
    const std::string_view unfinished =
        object ? "EOF while parsing an object" : "EOF while parsing a list";
    value.kind = object ? Kind::Object : Kind::List;
    value.start = std::uint32_t(++at_);
    if (--depth_ == 0) return fail("recursion limit exceeded", at_);
    // The end of the text isn't `close`, so it enters the loop and is reported there. A comma is
    // wanted only once a member exists, and a closing bracket right behind a comma is refused.
    while (peek() != close) {
      if (!value.members.empty()) {
        if (here() == kEnd) return fail(unfinished, at_);
        if (here() != ',') {
          return fail(object ? "expected `,` or `}`" : "expected `,` or `]`", at_ + 1);
        }
        ++at_;
        if (peek() == close) return fail("trailing comma", at_ + 1);
      }
      if (here() == kEnd) return fail(unfinished, at_);
      // The reference stays good while the member is read, since nested values grow their own
      // vectors and not this one. Equal keys are all kept, in the order of the text; read_record
      // and sort_keys deal with them.
      Member& member = value.members.emplace_back();
      if (object) {
        if (here() != '"') return fail("key must be a string", at_ + 1);
        ++at_;
        if (!read_string(member.key)) return false;
        member.key_end = std::uint32_t(at_);
        if (peek() == kEnd) return fail(unfinished, at_);
        if (here() != ':') return fail("expected `:`", at_ + 1);
        ++at_;
      }
      if (!read_value(member.value)) return false;
    }
    ++depth_;
    value.end = std::uint32_t(++at_);
    return true;
  }

  bool read_word(std::string_view word) {
    // Only the beginning is compared. "truex" passes here with at_ on the x, which the caller then
    // refuses.
    if (!text_.substr(at_).starts_with(word)) return fail("expected ident", at_ + 1);
    at_ += word.size();
    return true;
  }

  bool read_number(Value& value) {
    // Walks the JSON grammar by hand first, since from_chars is laxer and would take 007 as a
    // number. The stretch from begin to at_ is then converted as a whole: to an unsigned integer,
    // a signed one or a real number.
    const std::size_t begin = at_;
    auto digits = [&] {
      const std::size_t first = at_;
      while (is_digit(char(here()))) ++at_;
      return at_ - first;
    };
    const bool negative = here() == '-';
    if (negative) ++at_;
    const bool leading_zero = here() == '0';
    const std::size_t whole = digits();
    if (whole == 0 || (leading_zero && whole > 1)) return fail("invalid number", at_ + 1);
    bool real = false;
    // from_chars reports underflow and overflow with the same error, so this remembers which one
    // to assume. The sign of an exponent decides, or else a leading zero: 1e-400 becomes 0, while
    // 1e400 is refused.
    bool tiny = leading_zero;
    if (here() == '.') {
      real = true;
      ++at_;
      if (digits() == 0) return fail("invalid number", at_ + 1);
    }
    if (here() == 'e' || here() == 'E') {
      real = true;
      ++at_;
      tiny = here() == '-';
      if (here() == '-' || here() == '+') ++at_;
      if (digits() == 0) return fail("invalid number", at_ + 1);
    }

    const char* const first = text_.data() + begin;
    const char* const last = text_.data() + at_;
    if (!real && !negative && std::from_chars(first, last, value.integer).ec == std::errc{}) {
      value.kind = Kind::Unsigned;
      return true;
    }
    std::int64_t signed_integer = 0;
    if (!real && negative && std::from_chars(first, last, signed_integer).ec == std::errc{}) {
      value.kind = Kind::Negative;
      // Kept in two's complement: -1 is stored as 18446744073709551615, and a cast back to
      // std::int64_t gives the number again.
      value.integer = std::uint64_t(signed_integer);
      return true;
    }
    // Integers that don't fit into 64 bits end here too and can lose digits: 18446744073709551616
    // becomes a Real.
    value.kind = Kind::Real;
    value.integer = 0;
    if (std::from_chars(first, last, value.real).ec == std::errc{}) return true;
    value.real = 0;  // closer to zero than any number of ours
    return tiny || fail("number out of range", at_);
  }

  bool read_string(std::string& out) {  // from behind the opening quotation mark
    // `run` is where the plain bytes not yet copied begin; they are appended in one piece at a
    // quotation mark or backslash. For ab, an escape and cd that makes two copies, with the output
    // of read_escape between them.
    for (std::size_t run = at_;;) {
      const int character = here();
      // Has to come before the next check, because kEnd is below 0x20 as well.
      if (character == kEnd) return fail("EOF while parsing a string", at_);
      if (character < 0x20) {
        return fail("control character (\\u0000-\\u001F) found while parsing a string", at_ + 1);
      }
      if (character != '"' && character != '\\') {
        ++at_;
        continue;
      }
      out.append(text_, run, at_ - run);
      ++at_;
      if (character == '"') return true;
      if (!read_escape(out)) return false;
      run = at_;
    }
  }

  bool read_escape(std::string& out) {
    // The two strings run in parallel: n has index 5 in the first, and index 5 of the second is
    // the line break.
    constexpr std::string_view kLetters = "\"\\/bfnrt";
    constexpr std::string_view kMeanings = "\"\\/\b\f\n\r\t";
    if (here() == kEnd) return fail("EOF while parsing a string", at_);
    const char letter = text_[at_++];
    if (auto index = kLetters.find(letter); index != kLetters.npos) {
      out += kMeanings[index];
      return true;
    }
    if (letter != 'u') return fail("invalid escape", at_);
    std::uint32_t character = 0;
    if (!read_hexadecimal(character)) return false;
    // Characters above U+FFFF are written as two halves.
    auto is_first_half = [](std::uint32_t half) { return half >= 0xd800 && half < 0xdc00; };
    auto is_second_half = [](std::uint32_t half) { return half >= 0xdc00 && half < 0xe000; };
    if (is_second_half(character)) return fail("lone leading surrogate in hex escape", at_);
    if (is_first_half(character)) {
      std::uint32_t second = 0;
      if (text_.substr(at_, 2) != "\\u") return fail("unexpected end of hex escape", at_);
      at_ += 2;
      if (!read_hexadecimal(second)) return false;
      if (!is_second_half(second)) return fail("lone leading surrogate in hex escape", at_);
      character = 0x10000 + ((character - 0xd800) << 10) + (second - 0xdc00);
    }
    append_utf8(character, out);
    return true;
  }

  bool read_hexadecimal(std::uint32_t& character) {
    // Near the end of the text this may be shorter than four characters. from_chars stops early at
    // anything but a digit, as at the g of 12g4, so stop has to be compared with the end.
    const std::string_view digits = text_.substr(at_, 4);
    const char* const end = digits.data() + digits.size();
    const auto [stop, status] = std::from_chars(digits.data(), end, character, 16);
    if (digits.size() < 4 || status != std::errc{} || stop != end) {
      return fail("invalid escape", at_);
    }
    at_ += 4;
    return true;
  }

  std::string_view text_;
  std::size_t at_ = 0;
  int depth_ = kDepth;
};

// ---- Values to records ----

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

std::string list_names(const std::vector<std::string_view>& names) {
  // One, two and three names give `a`, then `a` or `b`, then one of `a`, `b`, `c`.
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

bool belongs_to_variant(const Type& type) {
  // A record whose name holds "::", such as "Shape::Circle", is the content of a union's variant.
  // That alters the words of errors and makes Declarations treat it differently.
  return type.kind == Type::Kind::Record && type.name.find("::") != type.name.npos;
}
std::string record_label(const Type& type) {
  return (belongs_to_variant(type) ? "struct variant " : "struct ") + std::string(type.name);
}

// Where an internally tagged variant without data looks for its members.
constexpr Type kNoMembers{.kind = Type::Kind::Record, .name = ""};

// Returns an index into type.texts. With AnyCase only the text from outside is lowered, and only
// its ASCII letters, so the texts of such a type must be in lower case themselves to be found.
std::optional<std::size_t> find_text(const Type& type, std::string_view text) {
  std::string lower(text);
  if (type.rules & AnyCase) {
    for (char& letter : lower) {
      if (letter >= 'A' && letter <= 'Z') letter = char(letter + ('a' - 'A'));
    }
  }
  const auto& texts = type.texts;
  const auto it = std::ranges::find(texts, std::string_view(lower), &Text::text);
  if (it == texts.end()) return {};
  return std::size_t(it - texts.begin());
}

// Follows a Type and a Value together and fills the object as it goes, so after a failure the
// object may hold a mix of new and old members. A failure goes straight up with error set, except
// in read_untagged, which tries the next variant.
class Reader {
 public:
  Reader() = default;                                      // of parsed values
  explicit Reader(std::string_view text) : text_(text) {}  // of values just parsed from text

  std::string error;

  bool read(const Type& type, void* object, const Value& value) {
    switch (type.kind) {
      case Type::Kind::Leaf:
        return read_leaf(type, object, value);
      case Type::Kind::Optional:
        // null leaves the object as it is, so this counts on an optional that is empty from the
        // start.
        if (value.kind == Kind::Null) return true;
        return read(type.contents[0](), type.add(object, 0), value);
      case Type::Kind::List:
        if (value.kind != Kind::List) return wrong_type(value, type.name);
        for (const Member& member : value.members) {
          if (!read(type.contents[0](), type.add(object, 0), member.value)) return false;
        }
        return true;
      case Type::Kind::Map:
        if (value.kind != Kind::Object) return wrong_type(value, type.name);
        for (const Member& member : value.members) {
          if (!read(type.contents[0](), type.add_key(object, member.key), member.value)) {
            return false;
          }
        }
        return true;
      case Type::Kind::Record:
        return read_record(type, object, value, {});
      case Type::Kind::Texts:
        return read_text(type, object, value);
      case Type::Kind::Union:
        // Untagged and External are reserved values of tag. Any other tag is the key under which
        // the variant's name stands among its members.
        if (type.tag == Untagged) return read_untagged(type, object, value);
        if (type.tag == External) return read_external(type, object, value);
        return read_tagged(type, object, value);
    }
    return false;
  }

 private:
  bool fail(std::string message, std::size_t at) {
    error = std::move(message);
    // The offsets in a Value mean something only together with the text that it was parsed from,
    // so without one the message goes out bare.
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

  bool read_leaf(const Type& type, void* object, const Value& value) {
    const auto done = type.read(object, value);
    if (done) return true;
    switch (done.error().reason) {
      case Refusal::WrongType:
        return wrong_type(value, type.name);
      case Refusal::WrongValue:
        return fail("invalid value: " + found(value) + ", expected " + std::string(type.name),
                    value.start);
      case Refusal::Custom:
        return fail(done.error().message, value.start);
    }
    return false;
  }

  // `tag` is the key that names an internally tagged variant; it isn't one of the members. In an
  // array the variant's text comes first.
  bool read_record(const Type& type, void* object, const Value& value, std::string_view tag) {
    // With NoArray a list falls through to the next check and is refused as a wrong type. The tag,
    // if there is one, takes the first element, so the fields start behind it.
    if (value.kind == Kind::List && !(type.rules & NoArray)) {
      return read_elements(type, object, value, tag.empty() ? 0 : 1);
    }
    if (value.kind != Kind::Object) return wrong_type(value, record_label(type));

    const auto fields = type.fields;
    // One bit for each field by its index, which limits a record to 128 fields.
    std::bitset<128> seen;
    for (const Member& member : value.members) {
      if (!tag.empty() && member.key == tag) continue;
      const auto field = std::ranges::find(fields, std::string_view(member.key), &Field::key);
      if (field == fields.end()) {
        if (!(type.rules & Strict)) continue;
        std::vector<std::string_view> keys;
        for (const Field& known : fields) keys.push_back(known.key);
        return unknown("field", member.key, keys, member.key_end);
      }
      const auto index = std::size_t(field - fields.begin());
      if (seen[index]) return duplicate(member);
      seen[index] = true;
      if (!read(field->type(), field->member(object), member.value)) return false;
    }
    for (std::size_t i = 0; i < fields.size(); ++i) {
      const Field& field = fields[i];
      // A missing field passes if it or its whole record is Defaulted, and then keeps what the
      // object already held. It also passes if its type is Optional, unless Required says
      // otherwise. For short arrays, read_elements knows only the first excuse.
      if (seen[i] || (field.rules | type.rules) & Defaulted) continue;
      if (field.type().kind == Type::Kind::Optional && !(field.rules & Required)) continue;
      return missing(field.key, value);
    }
    return true;
  }

  bool read_elements(const Type& type, void* object, const Value& value, std::size_t skipped) {
    const auto fields = type.fields;
    // Can't wrap below zero: skipped is 1 only for a tagged variant, and read_tagged has by then
    // found the tag in the first element.
    const std::size_t given = value.members.size() - skipped;
    const std::string length = "invalid length " + std::to_string(given) + ", expected ";
    for (std::size_t i = 0; i < fields.size(); ++i) {
      const Field& field = fields[i];
      if (i < given) {
        if (!read(field.type(), field.member(object), value.members[skipped + i].value)) {
          return false;
        }
      } else if (!((field.rules | type.rules) & Defaulted)) {
        // Two elements for a record P of three fields give "invalid length 2, expected struct P
        // with 3 elements".
        return fail(length + record_label(type) + " with " + count_elements(fields.size()),
                    value.end);
      }
    }
    // Surplus elements fail even though the fields are filled by now. Only the words depend on the
    // surroundings: in a union's variant, four elements for three fields give "invalid length 4,
    // expected 3 elements in sequence".
    if (given <= fields.size()) return true;
    if (kept_) return fail(length + count_elements(fields.size()) + " in sequence", value.end);
    if (text_) return fail("trailing characters", value.end);
    return fail(length + "fewer elements in array", value.end);
  }

  // "text", or {"text": content}.
  struct Named {
    // Both members point into the Value that was read, so a Named mustn't outlive it.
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
    if (value.members.size() != 1) {
      fail("invalid value: map, expected map with a single key", value.start);
      return {};
    }
    return Named{value.members[0].key, &value.members[0].value};
  }
  // Content may be left out or be null, so "a" and {"a": null} read alike. Inside a tagged or
  // untagged union {} is accepted as well.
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
    if (!read_no_content(named->content)) return false;
    type.assign(object, type.texts[*index].value);
    return true;
  }

  // The index found here is used for variants, contents and type.add alike, so they have to keep
  // the same order. Names must match exactly; AnyCase plays no part here.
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
    // Called even for a variant without content, since nothing else here tells the object which
    // variant it now holds.
    void* const content = type.add(object, *index);
    const TypeOf content_type = type.contents[*index];
    if (!content_type) return read_no_content(named->content);
    if (named->content) return read(content_type(), content, *named->content);
    return fail(std::string("invalid type: unit variant, expected ") +
                    (belongs_to_variant(content_type()) ? "struct variant" : "newtype variant"),
                value.start);
  }

  bool read_tagged(const Type& type, void* object, const Value& value) {
    // The tag may stand anywhere among the members, so it is looked for before anything is read. A
    // second tag has to be caught here, because read_record skips members with that key.
    const Value* tag = nullptr;
    if (value.kind == Kind::Object) {
      for (const Member& member : value.members) {
        if (member.key != type.tag) continue;
        if (tag) return duplicate(member);
        tag = &member.value;
      }
    } else if (value.kind == Kind::List) {
      if (!value.members.empty()) tag = &value.members[0].value;
    } else {
      return wrong_type(value, "internally tagged enum " + std::string(type.name));
    }
    if (!tag) return missing(type.tag, value);
    if (tag->kind != Kind::Text) return wrong_type(*tag, "variant identifier");
    const auto index = find_variant(type, tag->text, tag->start);
    if (!index) return false;
    const TypeOf content_type = type.contents[*index];
    // Put back afterwards, because unions can be nested. read_record is called directly, to hand
    // it the tag, so the content of a tagged variant has to be a Record. A variant without data
    // takes no elements behind its tag: ["a", 1] fails with "invalid length 1, expected 0 elements
    // in sequence".
    const bool outer = std::exchange(kept_, true);
    const bool done = read_record(content_type ? content_type() : kNoMembers,
                                  type.add(object, *index), value, type.tag);
    kept_ = outer;
    return done;
  }

  bool read_untagged(const Type& type, void* object, const Value& value) {
    const bool outer = std::exchange(kept_, true);
    bool done = false;
    // Tries the variants in order and stops at the first that fits, so a lenient one hides those
    // behind it. A variant without content fits null alone. Errors of failed tries are replaced by
    // the general one, or stay unread when a later variant fits.
    for (std::size_t i = 0; i < type.contents.size() && !done; ++i) {
      void* const content = type.add(object, i);
      done = type.contents[i] ? read(type.contents[i](), content, value) : value.kind == Kind::Null;
    }
    kept_ = outer;
    return done || fail("data did not match any variant of untagged enum " + std::string(type.name),
                        value.end);
  }

  std::optional<std::string_view> text_;
  // Inside the variant of a tagged or untagged union the words for surplus elements differ.
  bool kept_ = false;
};

// ---- Records to text ----

void quote_valid(std::string_view text, std::string& out) {
  constexpr std::string_view kSpecial = "\"\\\b\f\n\r\t";
  constexpr std::string_view kLetters = "\"\\bfnrt";
  constexpr std::string_view kDigits = "0123456789abcdef";
  std::size_t run = 0;
  for (std::size_t i = 0; i < text.size(); ++i) {
    const auto character = std::uint8_t(text[i]);
    if (character >= 0x20 && character != '"' && character != '\\') continue;
    out.append(text, run, i - run);
    run = i + 1;
    out += '\\';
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

void quote(std::string_view text, std::string& out) {
  out += '"';
  // Each byte that isn't valid UTF-8 is replaced by U+FFFD, one at a time. For the bytes 61 ff fe
  // 62 the valid lengths are 1, 0 and 1, which gives a, two replacement characters and b.
  for (;;) {
    const std::size_t valid = base::valid_utf8_length(text);
    quote_valid(text.substr(0, valid), out);
    if (valid == text.size()) break;
    out += "\uFFFD";
    text.remove_prefix(valid + 1);
  }
  out += '"';
}

template <class T>
void write_number(T number, std::string& out) {
  if constexpr (std::is_floating_point_v<T>) {
    // JSON has no infinity or NaN. The null written instead is refused when it is read back into a
    // plain number.
    if (!std::isfinite(number)) {
      out += "null";
      return;
    }
  }
  char buffer[40];
  const auto end = std::to_chars(buffer, buffer + sizeof buffer, number).ptr;
  const std::string_view digits(buffer, std::size_t(end - buffer));
  out += digits;
  // Keeps real numbers apart from integers: to_chars prints 5.0 as 5, which becomes 5.0 again
  // here, so that Parser makes it a Real. 1e+30 stays as it is.
  if (std::is_floating_point_v<T> && digits.find_first_of(".e") == digits.npos) out += ".0";
}

// Appends to a text that the caller owns. depth_ and empty_ describe the innermost open bracket
// for all methods: each open() needs its close(), and each member needs one next(), which
// write_key() calls by itself.
class Writer {
 public:
  Writer(Layout layout, std::string& out) : layout_(layout), out_(out) {}

  void write(const Type& type, const void* object) {
    switch (type.kind) {
      case Type::Kind::Leaf:
        // The address of a Type tells which type it describes. A Value goes its own way because
        // its brackets need the layout and depth, which type.write doesn't get.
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
  void close(char bracket) {
    --depth_;
    if (!empty_) new_line();
    // The bracket just closed was itself a member of the one around it, which is therefore not
    // empty. Without this, [[],1] would lose its comma.
    empty_ = false;
    out_ += bracket;
  }
  void new_line() {
    if (layout_ != Layout::Indented) return;
    out_ += '\n';
    out_.append(2 * depth_, ' ');
  }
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
    // Covers empty optionals and lists. A union is kept out, because its size is the index of its
    // variant and 0 means the first one. Other types without a size function are always written.
    return type.size && type.kind != Type::Kind::Union && type.size(member) == 0;
  }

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
    if (is_left_out(field, type, member)) return;
    write_key(field.key);
    write(type, member);
  }
  void write_sorted(const Type& type, const void* object, std::string_view tag,
                    std::string_view variant) {
    std::vector<const Field*> fields;
    for (const Field& field : type.fields) fields.push_back(&field);
    std::ranges::sort(fields, {}, &Field::key);
    // Starts as true when there is no tag to write. Otherwise the tag goes in front of the first
    // greater key: the tag kind and the fields a and z come out as a, kind, z.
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

  void write_union(const Type& type, const void* object) {
    // For a union, size gives the index of the variant held, which also selects its name, type and
    // content. Untagged writes the content alone, External writes "move" or {"move": content}, and
    // any other tag becomes a member of the content's own object.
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
    // Sorts pointers, so the value stays untouched and nothing is copied. Equal keys are written
    // as often as they occur, while sort_keys leaves only one.
    std::vector<const Member*> members;
    for (const Member& member : value.members) members.push_back(&member);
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

// ---- Values ----

std::expected<Value, ReadError> parse(std::string_view text) {
  Parser parser(text);
  Value value;
  if (!parser.parse(value)) return std::unexpected(ReadError{std::move(parser.error)});
  return value;
}

void sort_keys(Value& value) {
  // Lists are walked for the objects inside them, but keep their own order.
  for (Member& member : value.members) sort_keys(member.value);
  if (value.kind != Kind::Object) return;
  auto& members = value.members;
  std::ranges::stable_sort(members, {}, &Member::key);
  // From the back, so that the last of equal keys stays.
  const auto same_key = [](const Member& one, const Member& other) { return one.key == other.key; };
  // With a:1, a:2, b:3 the reverse walk sees b:3, a:2, a:1 and gathers the first two at the back.
  // erase then removes the front up to kept, so a:2 and b:3 remain. This needs the stable sort
  // above, or the last of equal keys might not stand last.
  const auto kept = std::unique(members.rbegin(), members.rend(), same_key);
  members.erase(members.begin(), kept.base());
}

const Value* Value::find(std::string_view key) const {
  // Of equal keys the first is found. The pointer leads into members, so adding or removing
  // members can make it stale.
  if (kind != Kind::Object) return nullptr;
  const auto it = std::ranges::find(members, key, &Member::key);
  return it == members.end() ? nullptr : &it->value;
}
Value* Value::find(std::string_view key) {
  return const_cast<Value*>(std::as_const(*this).find(key));
}
Value& Value::set(std::string_view key, Value value) {
  // Anything but an object loses its content and becomes an object with this one key.
  if (kind != Kind::Object) {
    *this = {};
    kind = Kind::Object;
  }
  if (Value* old = find(key)) return *old = std::move(value);
  // A new key goes before the first greater one, so b lands between a and c, and an object that
  // was sorted stays sorted. key_end is 0, as this key comes from no text.
  const auto place =
      std::ranges::find_if(members, [&](const Member& member) { return member.key > key; });
  return members.insert(place, Member{std::string(key), 0, std::move(value)})->value;
}
bool Value::erase(std::string_view key) {
  return std::erase_if(members, [&](const Member& member) { return member.key == key; }) > 0;
}

// ---- Records ----

std::string write(const Type& type, const void* object, Layout layout) {
  std::string out;
  Writer(layout, out).write(type, object);
  return out;
}

std::expected<void, ReadError> read(const Type& type, void* object, std::string_view text) {
  const auto value = parse(text);
  if (!value) return std::unexpected(value.error());
  // The value came from this very text, so Reader may turn its offsets into lines and columns.
  Reader reader(text);
  if (reader.read(type, object, *value)) return {};
  return std::unexpected(ReadError{std::move(reader.error)});
}

std::expected<void, ReadError> read(const Type& type, void* object, const Value& value) {
  Reader reader;
  if (reader.read(type, object, value)) return {};
  return std::unexpected(ReadError{std::move(reader.error)});
}

std::string_view text_of(const Type& type, int value) {
  // Several texts may share a value. The first is the one that gets written; the others are
  // understood only when reading. An unknown value gives an empty text.
  const auto it = std::ranges::find(type.texts, value, &Text::value);
  return it == type.texts.end() ? std::string_view() : it->text;
}
std::optional<int> value_of(const Type& type, std::string_view text) {
  const auto index = find_text(type, text);
  return index ? std::optional(type.texts[*index].value) : std::nullopt;
}

// ---- Plain and special values ----

namespace {

using Outcome = std::expected<void, Refusal>;

Outcome refuse(Refusal::Reason reason, std::string message = {}) {
  return std::unexpected(Refusal{reason, std::move(message)});
}

template <class T>
Outcome read_number(void* object, const Value& value) {
  T& number = *static_cast<T*>(object);
  if constexpr (std::is_floating_point_v<T>) {
    // Integers are accepted too, so 5 is fine for a double, but large ones may be rounded.
    if (value.kind == Kind::Real)
      number = T(value.real);
    else if (value.kind == Kind::Unsigned)
      number = T(value.integer);
    else if (value.kind == Kind::Negative)
      number = T(std::int64_t(value.integer));
    else
      return refuse(Refusal::WrongType);
  } else {
    const bool negative = value.kind == Kind::Negative;
    // 5.0 is a Real and is refused for an integer, although its value would fit.
    if (value.kind != Kind::Unsigned && !negative) return refuse(Refusal::WrongType);
    // 300 for a std::uint8_t and -1 for an unsigned type are wrong values, not wrong types. Once
    // the number fits, the cast below is right for negative ones too, because it keeps the low
    // bits of the two's complement.
    const bool fits =
        negative ? std::in_range<T>(std::int64_t(value.integer)) : std::in_range<T>(value.integer);
    if (!fits) return refuse(Refusal::WrongValue);
    number = T(value.integer);
  }
  return {};
}

template <class T>
constexpr Type number_type(std::string_view name) {
  return {.kind = Type::Kind::Leaf,
          .name = name,
          .front_end = "number",
          .read = read_number<T>,
          .write = [](const void* object, std::string& out) {
            write_number(*static_cast<const T*>(object), out);
          }};
}

template <class T>
Outcome read_decimal(void* object, const Value& value, const char* message) {
  // As text these numbers keep all their digits in a front end, where a JavaScript number is exact
  // only up to 2^53. A bare JSON number is refused as a wrong type.
  if (value.kind != Kind::Text) return refuse(Refusal::WrongType);
  const auto number = parse_canonical_decimal_u64(value.text);
  if (!number) return refuse(Refusal::Custom, message);
  static_cast<T*>(object)->value = *number;
  return {};
}
template <class T>
void write_decimal(const void* object, std::string& out) {
  out += '"';
  write_number(static_cast<const T*>(object)->value, out);
  out += '"';
}

// Identifiers from outside may be written in four ways: 8-4-4-4-12 digits with hyphens, the same in
// braces or after "urn:uuid:", or the 32 digits alone.
Outcome read_uuid(void* object, const Value& value) {
  if (value.kind != Kind::Text) return refuse(Refusal::WrongType);
  auto refuse_uuid = [](const std::string& reason) {
    return refuse(Refusal::Custom, "UUID parsing failed: " + reason);
  };
  std::string_view text = value.text;
  // Counts what is cut off in front, so that errors name the place in the whole text: in {g} the g
  // has index 0 after the cut and is reported at 1 + 0 + 1 = 2.
  std::size_t skipped = 0;
  if (text.starts_with("urn:uuid:")) {
    skipped = 9;
    text.remove_prefix(skipped);
  } else if (text.size() > 1 && text.front() == '{' && text.back() == '}') {
    skipped = 1;
    text = text.substr(1, text.size() - 2);
  }

  std::string digits;
  std::vector<std::size_t> groups(1);  // their lengths
  for (std::size_t i = 0; i < text.size(); ++i) {
    const char character = text[i];
    const char lower = character >= 'A' && character <= 'F' ? char(character + 32) : character;
    if (character == '-') {
      groups.push_back(0);
    } else if (is_digit(lower) || (lower >= 'a' && lower <= 'f')) {
      digits += lower;
      ++groups.back();
    } else {
      std::size_t length = 1;  // the whole character, which may have several bytes
      while (i + length < text.size() && (text[i + length] & 0xc0) == 0x80) ++length;
      return refuse_uuid(
          "invalid character: expected an optional prefix of `urn:uuid:` followed by "
          "[0-9a-fA-F-], found `" +
          std::string(text.substr(i, length)) + "` at " + std::to_string(skipped + i + 1));
    }
  }
  // Digits without hyphens are allowed only on their own. In braces or after the prefix the five
  // groups are required, so {} fails with "expected 5, found 1".
  if (groups.size() == 1 && skipped == 0) {
    if (digits.size() != 32) {
      return refuse_uuid("invalid length: expected length 32 for simple format, found " +
                         std::to_string(digits.size()));
    }
  } else {
    // These add up to 32, so either way digits holds 16 bytes in hexadecimal, which the conversion
    // at the end relies on.
    constexpr std::size_t kLengths[] = {8, 4, 4, 4, 12};
    if (groups.size() != std::size(kLengths)) {
      return refuse_uuid("invalid group count: expected 5, found " + std::to_string(groups.size()));
    }
    for (std::size_t i = 0; i < groups.size(); ++i) {
      if (groups[i] == kLengths[i]) continue;
      return refuse_uuid("invalid group length in group " + std::to_string(i) + ": expected " +
                         std::to_string(kLengths[i]) + ", found " + std::to_string(groups[i]));
    }
  }
  *static_cast<base::Uuid*>(object) = *base::Uuid::from_bytes(*base::from_hex(digits));
  return {};
}

}  // namespace

std::optional<std::uint64_t> parse_canonical_decimal_u64(std::string_view text) {
  std::uint64_t value = 0;
  // Accepts one spelling for each number: 0 passes, while 007, +1, an empty text and anything
  // above 18446744073709551615 fail. Comparing stop with the end refuses leftovers, as in 12a.
  const char* const end = text.data() + text.size();
  const auto [stop, status] = std::from_chars(text.data(), end, value);
  if (status != std::errc{} || stop != end) return {};
  if (text.size() > 1 && text[0] == '0') return {};
  return value;
}

std::optional<base::Uuid> parse_canonical_uuid(std::string_view text) {
  // The nil UUID is treated like a text that doesn't parse, so a result is never nil.
  auto id = base::Uuid::parse(text);
  if (id && id->is_nil()) return {};
  return id;
}

template <>
const Type& Description<std::uint8_t>::type() {
  // Static, here and below, because Writer and Declarations compare the addresses of Types. Being
  // constexpr, it needs no initialization at run time.
  static constexpr Type type = number_type<std::uint8_t>("u8");
  return type;
}
template <>
const Type& Description<std::uint16_t>::type() {
  static constexpr Type type = number_type<std::uint16_t>("u16");
  return type;
}
template <>
const Type& Description<std::uint32_t>::type() {
  static constexpr Type type = number_type<std::uint32_t>("u32");
  return type;
}
template <>
const Type& Description<std::uint64_t>::type() {
  static constexpr Type type = number_type<std::uint64_t>("u64");
  return type;
}
template <>
const Type& Description<std::int32_t>::type() {
  static constexpr Type type = number_type<std::int32_t>("i32");
  return type;
}
template <>
const Type& Description<std::int64_t>::type() {
  static constexpr Type type = number_type<std::int64_t>("i64");
  return type;
}
template <>
const Type& Description<float>::type() {
  static constexpr Type type = number_type<float>("f32");
  return type;
}
template <>
const Type& Description<double>::type() {
  static constexpr Type type = number_type<double>("f64");
  return type;
}

template <>
const Type& Description<bool>::type() {
  static constexpr Type type{.kind = Type::Kind::Leaf,
                             .name = "a boolean",
                             .front_end = "boolean",
                             .read = [](void* object, const Value& value) -> Outcome {
                               if (value.kind != Kind::Boolean) return refuse(Refusal::WrongType);
                               *static_cast<bool*>(object) = value.integer != 0;
                               return {};
                             },
                             .write =
                                 [](const void* object, std::string& out) {
                                   out += *static_cast<const bool*>(object) ? "true" : "false";
                                 }};
  return type;
}
template <>
const Type& Description<std::string>::type() {
  static constexpr Type type{
      .kind = Type::Kind::Leaf,
      .name = "a string",
      .front_end = "string",
      .read = [](void* object, const Value& value) -> Outcome {
        if (value.kind != Kind::Text) return refuse(Refusal::WrongType);
        *static_cast<std::string*>(object) = value.text;
        return {};
      },
      .write = [](const void* object,
                  std::string& out) { quote(*static_cast<const std::string*>(object), out); }};
  return type;
}
template <>
const Type& Description<std::filesystem::path>::type() {
  static constexpr Type type{
      .kind = Type::Kind::Leaf,
      .name = "path string",
      .front_end = "string",
      .read = [](void* object, const Value& value) -> Outcome {
        if (value.kind != Kind::Text) return refuse(Refusal::WrongType);
        *static_cast<std::filesystem::path*>(object) = value.text;
        return {};
      },
      .write =
          [](const void* object, std::string& out) {
            // A file name may hold bytes that aren't UTF-8. quote() replaces them, so such a path
            // doesn't come back the same.
            quote(static_cast<const std::filesystem::path*>(object)->native(), out);
          }};
  return type;
}
template <>
const Type& Description<Value>::type() {
  static constexpr Type type{.kind = Type::Kind::Leaf,
                             .name = "any value",
                             .front_end = "unknown",
                             .read = [](void* object, const Value& value) -> Outcome {
                               *static_cast<Value*>(object) = value;
                               // Takes any kind and copies the whole subtree, offsets included.
                               return {};
                             }};  // Writer::write_value writes it
  return type;
}
template <>
const Type& Description<Counter>::type() {
  static constexpr Type type{.kind = Type::Kind::Leaf,
                             .name = "a string",
                             .front_end = "string",
                             .read =
                                 [](void* object, const Value& value) {
                                   return read_decimal<Counter>(
                                       object, value, "expected a canonical decimal u64 string");
                                 },
                             .write = write_decimal<Counter>};
  return type;
}
template <>
const Type& Description<TextOffset>::type() {
  static constexpr Type type{.kind = Type::Kind::Leaf,
                             .name = "a string",
                             .front_end = "string",
                             .read =
                                 [](void* object, const Value& value) {
                                   return read_decimal<TextOffset>(
                                       object, value, "expected canonical decimal u64 string");
                                 },
                             .write = write_decimal<TextOffset>};
  return type;
}
template <>
const Type& Description<base::Uuid>::type() {
  static constexpr Type type{.kind = Type::Kind::Leaf,
                             .name = "a formatted UUID string",
                             .front_end = "string",
                             .read = read_uuid,
                             .write = [](const void* object, std::string& out) {
                               // Reading takes several spellings, but writing gives only the one
                               // from text().
                               quote(static_cast<const base::Uuid*>(object)->text(), out);
                             }};
  return type;
}

// ---- Front-end types ----

namespace {

// Collects the declarations of named types in text. declared_ remembers them by address, so each
// is declared once however often it is used.
class Declarations {
 public:
  void add(const Type& type) {
    for (TypeOf content : type.contents) {
      // Optionals, lists and maps have no declaration of their own, so only their content is
      // followed. The contents of unions wait for add_references, which tells which of them need a
      // name.
      if (content && type.kind != Type::Kind::Union) add(content());
    }
    const bool named = type.kind == Type::Kind::Record || type.kind == Type::Kind::Texts ||
                       type.kind == Type::Kind::Union;
    if (!named || std::ranges::find(declared_, &type) != declared_.end()) return;
    // Has to be noted before its references are followed, or a record that contains a list of
    // itself would recurse without end.
    declared_.push_back(&type);
    add_references(type);
    text += declare(type);
  }
  std::string text;

 private:
  // The members of a variant are declared in place, those of any other record under its name.
  bool stands_in_place(const Type& union_type, const Type& content) const {
    // An internally tagged variant shares one object with its tag, so its members are written out
    // beside it. A name with "::" would be no valid TypeScript name.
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
      // Content written in place gets no declaration here, but the types of its fields do.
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
      // A Defaulted key may be missing when read and an Omit key when written, so either gets
      // "?:". An Optional field without these rules keeps a plain key, and its type ends in "|
      // null".
      const bool may_miss = (field.rules | type.rules) & (Omit | Defaulted);
      text.append(before).append(field.key).append(may_miss ? "?: " : ": ");
      text += front_end_name(field.type()) + ";";
    }
    return text;
  }

  std::string declare(const Type& type) const {
    const std::string head = "export type " + std::string(type.name) + " =";
    if (type.kind == Type::Kind::Record) return head + " {" + members(type, "\n  ") + "\n};\n";
    std::string declaration = head;
    std::vector<int> values;
    for (const Text& choice : type.texts) {
      if (std::ranges::find(values, choice.value) != values.end()) continue;  // only read
      values.push_back(choice.value);
      declaration.append("\n  | \"").append(choice.text).append("\"");
    }
    for (std::size_t i = 0; i < type.variants.size(); ++i) {
      declaration += "\n  | " + declare_variant(type, i);
    }
    return declaration + ";\n";
  }
  std::string declare_variant(const Type& type, std::size_t index) const {
    // For a variant move with a number x, the tag kind gives { kind: "move"; x: number; }. An
    // external union gives { "move": { x: number; } } if the record belongs to the variant, and
    // the record's name in place of the inner braces if not.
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
  // One collector serves all the types, so what several of them use is declared once, at its first
  // use.
  Declarations declarations;
  for (TypeOf type : types) declarations.add(type());
  return declarations.text;
}

std::string front_end_name(const Type& type) {
  // Builds the name from the inside out: a list of optional numbers becomes Array<number | null>,
  // where the brackets keep "| null" with the element. Records, texts and unions go by name and
  // need a declaration from Declarations.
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
