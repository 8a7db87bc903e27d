// JSON text to values, and changes to values.
#include <algorithm>
#include <climits>

#include "base/encoding.h"
#include "base/records_internal.h"

namespace quillvox::records {

std::string position(std::string_view text, std::size_t at) {
  const std::string_view before = text.substr(0, at);
  const std::size_t line = 1 + std::size_t(std::ranges::count(before, '\n'));
  const std::size_t line_break = before.rfind('\n');
  const std::size_t column = line_break == before.npos ? at : at - line_break - 1;
  return " at line " + std::to_string(line) + " column " + std::to_string(column);
}

namespace {

using Kind = Value::Kind;

// The first byte tells the length by its high bits, the others carry six bits each. U+00E9 gives
// 0xc0 | 3 and 0x80 | 0x29, the bytes c3 a9.
void append_utf8(std::uint32_t character, std::string& out) {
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

// Reads the text once from front to back, with at_ on the next unread byte. A method that returns
// false has set the error through fail(), and its callers give up at once. Neither at_ nor depth_
// is reset, so a parser serves for one text.
class Parser {
 public:
  explicit Parser(std::string_view text, int depth = 128) : text_(text), depth_(depth) {}

  bool parse(Value& value) {
    // Values keep their places in the text as 32-bit numbers.
    if (text_.size() > UINT32_MAX) return fail("text too long", 0);
    // Checked once for the whole text, so that read_string() can copy bytes without looking at
    // their encoding.
    const std::size_t valid = base::valid_utf8_length(text_);
    if (valid != text_.size()) return fail("invalid unicode", valid + 1);
    if (!read_value(value)) return false;
    if (peek() != kEnd) return fail("trailing characters", at_ + 1);
    return true;
  }
  std::string error;

 private:
  static constexpr int kEnd = -1;

  bool fail(std::string_view message, std::size_t at) {
    // Callers pass at_ + 1 to count the byte at fault; at the end of the text there is none, hence
    // the limit.
    error = std::string(message) + position(text_, std::min(at, text_.size()));
    return false;
  }
  // Unsigned, or a byte of 0xff would look like kEnd where char is signed.
  int here() const { return at_ < text_.size() ? std::uint8_t(text_[at_]) : kEnd; }
  int peek() {  // the next character that isn't white space
    while (here() == ' ' || here() == '\t' || here() == '\n' || here() == '\r') ++at_;
    return here();
  }

  // Expects a fresh value: for null it sets no kind.
  bool read_value(Value& value) {
    const int first = peek();
    switch (first) {
      case kEnd:
        return fail("EOF while parsing a value", at_);
      case '{':
      case '[':
        // Lists and objects set their own start and end, so they must not reach the lines below
        // the switch.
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
    // Behind the last byte, so that a message about a plain value gives the column of that byte.
    value.start = value.end = std::uint32_t(at_);
    return true;
  }

  // Lists and objects differ in the closing bracket, the words of the errors and the key before
  // each value. Equal keys are all kept; read_record() refuses them and sort_keys() drops the
  // earlier ones.
  bool read_members(Value& value, bool object) {
    const char close = object ? '}' : ']';
    const std::string_view unfinished =
        object ? "EOF while parsing an object" : "EOF while parsing a list";
    value.kind = object ? Kind::Object : Kind::List;
    value.start = std::uint32_t(++at_);
    // With the usual 128, 127 levels can be open at once and the next bracket fails. This bounds
    // the recursion between read_value() and this method.
    if (--depth_ == 0) return fail("recursion limit exceeded", at_);
    while (peek() != close) {
      // A comma is due as soon as one member has been read, which also refuses a comma right
      // behind the opening bracket.
      if (!value.members.empty()) {
        if (here() == kEnd) return fail(unfinished, at_);
        if (here() != ',') {
          return fail(object ? "expected `,` or `}`" : "expected `,` or `]`", at_ + 1);
        }
        ++at_;
        if (peek() == close) return fail("trailing comma", at_ + 1);
      }
      if (here() == kEnd) return fail(unfinished, at_);
      // Filled in place. Nested values go into the member's own list, so this reference stays good
      // until the next round.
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
    // Given back on success alone, since after a failure the parser reads no further.
    ++depth_;
    value.end = std::uint32_t(++at_);
    return true;
  }

  bool read_word(std::string_view word) {
    // Looks no further than the word. In "nullx" the x is left over, and the caller reports it as
    // a trailing character or a missing comma.
    if (!text_.substr(at_).starts_with(word)) return fail("expected ident", at_ + 1);
    at_ += word.size();
    return true;
  }

  // Finds the extent by the rules of JSON first, since from_chars would also take forms such as
  // "01" or "1.". Then it converts to the first kind that fits: unsigned, negative, real.
  bool read_number(Value& value) {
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
    // from_chars reports too large and too small alike, and this flag tells them apart: a leading
    // zero or, if there is an exponent, its minus sign. So 1e-999 becomes 0 and 1e999 is an error.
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
    // An integer too large for 64 bits fails here and goes on to become a real.
    if (!real && !negative && std::from_chars(first, last, value.integer).ec == std::errc{}) {
      value.kind = Kind::Unsigned;
      return true;
    }
    std::int64_t signed_integer = 0;
    if (!real && negative && std::from_chars(first, last, signed_integer).ec == std::errc{}) {
      value.kind = Kind::Negative;
      // Kept in two's complement, -1 as 2^64 - 1. Whoever uses it must look at the kind and cast
      // it back.
      value.integer = std::uint64_t(signed_integer);
      return true;
    }
    value.kind = Kind::Real;
    value.integer = 0;
    if (std::from_chars(first, last, value.real).ec == std::errc{}) return true;
    value.real = 0;  // closer to zero than any number of ours
    return tiny || fail("number out of range", at_);
  }

  bool read_string(std::string& out) {  // from behind the opening quotation mark
    // The bytes from run to at_ are plain and not copied yet. They are appended in one piece at
    // the next backslash or at the closing quotation mark.
    for (std::size_t run = at_;;) {
      const int character = here();
      // Must come before the next check, as kEnd is below 0x20 too.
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
    constexpr std::string_view kLetters = "\"\\/bfnrt";
    // In the order of kLetters: n has index 5 there, and the line feed has index 5 here.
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
    const std::string_view digits = text_.substr(at_, 4);
    const char* const end = digits.data() + digits.size();
    const auto [stop, status] = std::from_chars(digits.data(), end, character, 16);
    // from_chars stops quietly at a character that isn't a digit, as in "12g4", so the place where
    // it stopped counts as well as its status.
    if (digits.size() < 4 || status != std::errc{} || stop != end) {
      return fail("invalid escape", at_);
    }
    at_ += 4;
    return true;
  }

  // Not a copy: the text must outlive the parser. The parsed value has strings of its own and may
  // outlive both.
  std::string_view text_;
  std::size_t at_ = 0;
  int depth_;
};

}  // namespace

std::expected<Value, ReadError> parse(std::string_view text) {
  Parser parser(text);
  Value value;
  if (!parser.parse(value)) return std::unexpected(ReadError{std::move(parser.error)});
  return value;
}

// Goes by way of the JSON text, so the value has just what write() would send, and its places
// refer to a text that is gone afterwards.
Value to_value(const Type& type, const void* object) {
  // Values inside the record may already be as deep as a text from outside may be.
  const std::string text = write(type, object, Layout::Sorted);
  Parser parser(text, INT_MAX);
  Value value;
  parser.parse(value);
  return value;
}

void sort_keys(Value& value) {
  // Before the check of the kind, so that objects inside lists are sorted too.
  for (Member& member : value.members) sort_keys(member.value);
  if (value.kind != Kind::Object) return;
  auto& members = value.members;
  // Stable, so that equal keys stay in the order they were written. From a:1 b:2 a:3 comes a:1 a:3
  // b:2, and after the lines below a:3 b:2.
  std::ranges::stable_sort(members, {}, &Member::key);
  // From the back, so that the last of equal keys stays.
  const auto same_key = [](const Member& one, const Member& other) { return one.key == other.key; };
  const auto kept = std::unique(members.rbegin(), members.rend(), same_key);
  // Seen from the back, the kept members end at kept; what lies before that in the vector is left
  // over.
  members.erase(members.begin(), kept.base());
}

// Gives the first of equal keys. The pointer leads into the members and is void once they are
// moved, as by set() or erase().
const Value* Value::find(std::string_view key) const {
  if (kind != Kind::Object) return nullptr;
  const auto it = std::ranges::find(members, key, &Member::key);
  return it == members.end() ? nullptr : &it->value;
}
Value* Value::find(std::string_view key) {
  return const_cast<Value*>(std::as_const(*this).find(key));
}
Value& Value::set(std::string_view key, Value value) {
  // Any other kind is dropped with its content and becomes an empty object.
  if (kind != Kind::Object) {
    *this = {};
    kind = Kind::Object;
  }
  if (Value* old = find(key)) return *old = std::move(value);
  // Before the first greater key, so that members in order stay in order. In an unsorted object
  // the place is merely somewhere before such a key.
  const auto place =
      std::ranges::find_if(members, [&](const Member& member) { return member.key > key; });
  // The key_end is 0 because this key has no place in a text.
  return members.insert(place, Member{std::string(key), 0, std::move(value)})->value;
}
// Removes all members with the key, and returns false if there was none.
bool Value::erase(std::string_view key) {
  return std::erase_if(members, [&](const Member& member) { return member.key == key; }) > 0;
}

}  // namespace quillvox::records
