// What stands at the leaves of a record: booleans, numbers, texts and the special values.
#include "base/encoding.h"
#include "base/records_internal.h"

namespace quillvox::records {
namespace {

using Kind = Value::Kind;
using Outcome = std::expected<void, Refusal>;

// Lets a reader hand back its refusal in one return statement. Only Custom refusals are given
// words in the readers below; the other reasons go out with empty words.
Outcome refuse(Refusal::Reason reason, std::string words = {}) {
  return std::unexpected(Refusal{reason, std::move(words)});
}

// Picks the conversion from the kind the value was parsed as, not from its size. A floating-point
// T takes all three number kinds, but an integer T refuses a Real with WrongType even when it is
// whole, such as 3.0.
template <class T>
Outcome read_number(void* object, const Value& value) {
  // The caller must pass the address of a T. Nothing here can check that, because the type is gone
  // from the pointer.
  T& number = *static_cast<T*>(object);
  if constexpr (std::is_floating_point_v<T>) {
    if (value.kind == Kind::Real)
      number = T(value.real);
    else if (value.kind == Kind::Unsigned)
      number = T(value.integer);
    else if (value.kind == Kind::Negative)
      number = T(std::int64_t(value.integer));
    else
      return refuse(Refusal::WrongType);
    // As a float, 1e39 becomes infinity and is refused, while a double holds it. The number is
    // stored before this check, so the target has already changed when the refusal comes.
    if (!std::isfinite(number)) return refuse(Refusal::WrongValue);  // too large for a float
  } else {
    // A negative integer lies in the unsigned field as its 64-bit two's complement, so -1 is
    // stored as 2^64 - 1. The kind alone tells the two apart.
    const bool negative = value.kind == Kind::Negative;
    if (value.kind != Kind::Unsigned && !negative) return refuse(Refusal::WrongType);
    // The range check needs the true sign: for std::uint8_t, 255 fits, while 256 and -1 don't.
    // Without the cast back to signed, -1 would be compared as 2^64 - 1 and refused by
    // std::int32_t too.
    const bool fits =
        negative ? std::in_range<T>(std::int64_t(value.integer)) : std::in_range<T>(value.integer);
    if (!fits) return refuse(Refusal::WrongValue);
    // The cast keeps the low bits, which is exact for negatives as well once the range is checked:
    // -5 cut down to 32 bits is still -5.
    number = T(value.integer);
  }
  return {};
}

// T is fixed when the template is instantiated, so both functions need no captures and fit the
// plain function pointers of a constant Type.
template <class T>
constexpr Type number_type(std::string_view name) {
  return {.kind = Type::Kind::Leaf,
          .name = name,
          .front_end = "z.number()",
          .read = read_number<T>,
          .write = [](const void* object, std::string& out) {
            write_number(*static_cast<const T*>(object), out);
          }};
}

// Takes the number only as text, so a plain number is refused with WrongType. Text keeps every
// digit, also above 2^53, where a reader that holds numbers as doubles would round. The message
// differs by type, so it comes from the caller.
template <class T>
Outcome read_decimal(void* object, const Value& value, const char* message) {
  if (value.kind != Kind::Text) return refuse(Refusal::WrongType);
  const auto number = parse_canonical_decimal_u64(value.text);
  if (!number) return refuse(Refusal::Custom, message);
  static_cast<T*>(object)->value = *number;
  return {};
}
// Digits need no escapes, so the quotation marks are added directly and not through quote().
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
  // Counts the bytes cut from the front, so that messages can give positions in the whole text.
  // Not being 0 also means that a prefix or braces were there, and then the hyphens are required.
  std::size_t skipped = 0;
  if (text.starts_with("urn:uuid:")) {
    skipped = 9;
    text.remove_prefix(skipped);
  } else if (text.size() > 1 && text.front() == '{' && text.back() == '}') {
    // Only the opening brace shifts positions. The size is tested first because front() of an
    // empty text is undefined.
    skipped = 1;
    text = text.substr(1, text.size() - 2);
  }

  std::string digits;
  // Starts with one empty group, so that the first digit has a length to count in. Four hyphens
  // make five groups, and a hyphen at either end makes a group of length 0.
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
      // The position counts bytes and starts at 1: in "urn:uuid:g" the letter g is at 9 + 0 + 1 =
      // 10.
      return refuse_uuid(
          "invalid character: expected an optional prefix of `urn:uuid:` followed by "
          "[0-9a-fA-F-], found `" +
          std::string(text.substr(i, length)) + "` at " + std::to_string(skipped + i + 1));
    }
  }
  // Only a bare text may do without hyphens. In braces, 32 digits alone take the other branch and
  // are refused for having one group and not five.
  if (groups.size() == 1 && skipped == 0) {
    if (digits.size() != 32) {
      return refuse_uuid("invalid length: expected length 32 for simple format, found " +
                         std::to_string(digits.size()));
    }
  } else {
    constexpr std::size_t kLengths[] = {8, 4, 4, 4, 12};
    if (groups.size() != std::size(kLengths)) {
      return refuse_uuid("invalid group count: expected 5, found " + std::to_string(groups.size()));
    }
    // Groups are numbered from 0 in the message. Once this loop is through, there are 8 + 4 + 4 +
    // 4 + 12 = 32 digits, as in the form without hyphens, and the unchecked conversion to 16 bytes
    // below relies on that.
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

// Gives each number exactly one accepted text, so equal numbers have equal texts.
std::optional<std::uint64_t> parse_canonical_decimal_u64(std::string_view text) {
  std::uint64_t value = 0;
  const char* const end = text.data() + text.size();
  const auto [stop, status] = std::from_chars(text.data(), end, value);
  // Stopping early refuses "12a", and the status refuses an empty text, a sign and
  // 18446744073709551616, which is one too large.
  if (status != std::errc{} || stop != end) return {};
  // "0" passes because of the size test; "00" and "07" don't.
  if (text.size() > 1 && text[0] == '0') return {};
  return value;
}

// The nil UUID gives the same empty result as text that doesn't parse, so a caller can't tell them
// apart.
std::optional<base::Uuid> parse_canonical_uuid(std::string_view text) {
  auto id = base::Uuid::parse(text);
  if (id && id->is_nil()) return {};
  return id;
}

// The description is a static constant, so type() returns the same address at each call. Writer
// relies on such addresses when it compares types.
#define NUMBER(TYPE, NAME)                                \
  template <>                                             \
  const Type& Description<TYPE>::type() {                 \
    static constexpr Type type = number_type<TYPE>(NAME); \
    return type;                                          \
  }
NUMBER(std::uint8_t, "u8")
NUMBER(std::uint16_t, "u16")
NUMBER(std::uint32_t, "u32")
NUMBER(std::uint64_t, "u64")
NUMBER(std::int32_t, "i32")
NUMBER(std::int64_t, "i64")
NUMBER(float, "f32")
NUMBER(double, "f64")
#undef NUMBER

template <>
const Type& Description<bool>::type() {
  static constexpr Type type{.kind = Type::Kind::Leaf,
                             .name = "a boolean",
                             .front_end = "z.boolean()",
                             .read = [](void* object, const Value& value) -> Outcome {
                               // There is no conversion: the numbers 0 and 1 and the text "true"
                               // are refused.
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
      .front_end = "z.string()",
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
      .front_end = "z.string()",
      .read = [](void* object, const Value& value) -> Outcome {
        if (value.kind != Kind::Text) return refuse(Refusal::WrongType);
        *static_cast<std::filesystem::path*>(object) = value.text;
        return {};
      },
      .write =
          [](const void* object, std::string& out) {
            // native() gives the bytes of the path unchanged; quote() then puts U+FFFD for what
            // isn't UTF-8.
            quote(static_cast<const std::filesystem::path*>(object)->native(), out);
          }};
  return type;
}
template <>
const Type& Description<Value>::type() {
  // Reading copies the whole tree and can't refuse. There is no write function, since one would
  // get neither the layout nor the depth that nested brackets need.
  static constexpr Type type{.kind = Type::Kind::Leaf,
                             .name = "any value",
                             .front_end = "z.unknown()",
                             .read = [](void* object, const Value& value) -> Outcome {
                               *static_cast<Value*>(object) = value;
                               return {};
                             }};  // Writer::write_value writes it
  return type;
}
template <>
const Type& Description<Counter>::type() {
  static constexpr Type type{.kind = Type::Kind::Leaf,
                             .name = "a string",
                             .front_end = "revision",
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
                             .front_end = "revision",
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
  // Only the UUID itself is kept, so whichever of the four forms came in, the same text goes out.
  static constexpr Type type{.kind = Type::Kind::Leaf,
                             .name = "a formatted UUID string",
                             .front_end = "identifier",
                             .read = read_uuid,
                             .write = [](const void* object, std::string& out) {
                               quote(static_cast<const base::Uuid*>(object)->text(), out);
                             }};
  return type;
}

}  // namespace quillvox::records
