/*
 * Reads chosen metadata from the front of a GGUF file without loading the rest. A Cursor walks
 * over the bytes and remembers its first error; read_gguf_metadata() uses it to pass the header,
 * skip unwanted entries and keep the wanted ones. When the bytes end too early, the error tells
 * how many were needed, and read_gguf_file() tries again with a longer front. The gguf_ functions
 * then take typed values out of the result, and read_gguf_model_metadata() combines it all into
 * what is known about a speech model.
 */
#include "speech/models/gguf.h"

#include <fcntl.h>
#include <unicode/utf8.h>
#include <unistd.h>

#include <algorithm>
#include <cerrno>
#include <cstring>

#include "base/files.h"

namespace quillvox::models {
namespace {

constexpr std::uint64_t kMaxEntries = 1'000'000;
constexpr std::uint64_t kMaxText = 64 << 20;
constexpr std::uint64_t kMaxArray = 16 << 20;
// Arrays that are only skipped may be as long as kMaxArray, but those that are kept take memory
// for each item and so have a much lower limit.
constexpr std::uint64_t kMaxStoredArray = 4096;
constexpr std::size_t kFirstRead = 64 << 10;

std::string valid_utf8(base::ByteView bytes) {
  std::string result;
  // U8_NEXT works with signed 32-bit places. Texts of at most kMaxText bytes fit.
  const auto size = static_cast<std::int32_t>(bytes.size());
  for (std::int32_t at = 0; at < size;) {
    const std::int32_t start = at;
    UChar32 character;
    U8_NEXT(bytes.data(), at, size, character);
    if (character < 0) {
      // U8_NEXT has already moved `at` past the broken bytes, so the loop goes on behind them.
      result += "\uFFFD";
    } else {
      result.append(bytes.begin() + start, bytes.begin() + at);
    }
  }
  return result;
}

// Bytes of a value whose size its type tells; 0 for the others.
std::uint64_t fixed_width(GgufType type) {
  switch (type) {
    case GgufType::Uint8:
    case GgufType::Int8:
    case GgufType::Bool:
      return 1;
    case GgufType::Uint16:
    case GgufType::Int16:
      return 2;
    case GgufType::Uint32:
    case GgufType::Int32:
    case GgufType::Float32:
      return 4;
    case GgufType::Uint64:
    case GgufType::Int64:
    case GgufType::Float64:
      return 8;
    case GgufType::String:
    case GgufType::Array:
      break;
  }
  return 0;
}

// Walks through the data. After its first error everything it reads is empty, so that callers need
// to look for the error only where they would loop on.
class Cursor {
 public:
  explicit Cursor(base::ByteView data) : data_(data) {}

  const std::optional<GgufError>& error() const { return error_; }
  void fail(GgufError error) {
    // Later errors are mere consequences of the first, which alone tells what went wrong.
    if (!error_) error_ = error;
  }
  void fail(const char* broken_limit) { fail({GgufError::Kind::Invalid, 0, broken_limit}); }

  base::ByteView take(std::uint64_t size) {
    std::uint64_t end;
    // A huge length from the file could wrap around and then seem to lie within the data.
    if (__builtin_add_overflow(place_, size, &end))
      fail("length overflow");
    else if (end > data_.size())
      fail({GgufError::Kind::Truncated, end});
    if (error_) return {};
    // The exchange moves the cursor on and hands over the place where it was.
    return data_.subspan(std::exchange(place_, end), size);
  }

  template <class T>
  T number() {
    T value{};
    // A number may stand at any address, so it is copied instead of read through a pointer. Its
    // bytes are taken in the machine's own order. After an error it is 0.
    if (auto bytes = take(sizeof(T)); !bytes.empty()) std::memcpy(&value, bytes.data(), sizeof(T));
    return value;
  }

  base::ByteView text() {
    const auto length = number<std::uint64_t>();
    // No return is needed here: after the failure take() gives nothing and doesn't move.
    if (length > kMaxText) fail("string length too large");
    return take(length);
  }

  GgufType value_type() {
    const auto type = number<std::uint32_t>();
    // Float64 has the highest number of the known types. The unknown type is still returned, so
    // callers have to look at error() before they rely on it.
    if (type > static_cast<std::uint32_t>(GgufType::Float64)) fail("unknown value type");
    return GgufType{type};
  }

  struct ArrayHead {
    GgufType type;
    std::uint64_t count;
  };
  ArrayHead array_head() {
    const GgufType type{number<std::uint32_t>()};
    // This also keeps value() from calling itself more than one level deep, whatever the file
    // says.
    if (type == GgufType::Array) fail("nested arrays are not allowed");
    const auto count = number<std::uint64_t>();
    if (count > kMaxArray) fail("array length too large");
    return {type, count};
  }

  void skip(GgufType type) {
    if (type == GgufType::String) {
      text();
    } else if (type != GgufType::Array) {
      take(fixed_width(type));
    } else {
      auto [element, count] = array_head();
      if (element == GgufType::String) {
        // Each text has a length of its own, so there is no way but to walk through them. Without
        // the look at the error a broken array could go on for millions of empty rounds.
        for (; count > 0 && !error_; --count) text();
      } else if (const auto width = fixed_width(element)) {
        // This can't overflow: the count is at most 16777216 and the width at most 8, as
        // array_head() has failed otherwise and left an error that makes take() return nothing.
        take(count * width);
      } else {
        fail("unknown array element type");
      }
    }
  }

  GgufValue value(GgufType type) {
    GgufValue result;
    result.type = type;
    switch (type) {
      case GgufType::Uint8:
        result.integer = number<std::uint8_t>();
        break;
      case GgufType::Int8:
        // Widening with the sign first keeps a negative number's value in 64 bits: -1 stays -1 and
        // doesn't become 255.
        result.integer = static_cast<std::int64_t>(number<std::int8_t>());
        break;
      case GgufType::Uint16:
        result.integer = number<std::uint16_t>();
        break;
      case GgufType::Int16:
        result.integer = static_cast<std::int64_t>(number<std::int16_t>());
        break;
      case GgufType::Uint32:
        result.integer = number<std::uint32_t>();
        break;
      case GgufType::Int32:
        result.integer = static_cast<std::int64_t>(number<std::int32_t>());
        break;
      case GgufType::Float32:
        result.real = number<float>();
        break;
      case GgufType::Bool:
        result.integer = number<std::uint8_t>() != 0;
        break;
      case GgufType::String:
        result.text = valid_utf8(text());
        break;
      case GgufType::Array: {
        auto [element, count] = array_head();
        // After this failure the loop below doesn't start, so nothing is stored.
        if (count > kMaxStoredArray) fail("stored array length too large");
        // An element type that is unknown ends in the default case of the inner call, whose error
        // stops the loop.
        for (; count > 0 && !error_; --count) result.items.push_back(value(element));
        break;
      }
      case GgufType::Uint64:
      case GgufType::Int64:
        // Both types share the eight bytes as they are; `type` tells whether they have a sign.
        result.integer = number<std::uint64_t>();
        break;
      case GgufType::Float64:
        result.real = number<double>();
        break;
      default:
        fail("unknown value type");
    }
    return result;
  }

 private:
  base::ByteView data_;
  std::uint64_t place_ = 0;
  std::optional<GgufError> error_;
};

const GgufValue* find(const GgufMetadata& metadata, std::string_view key, GgufType type) {
  auto entry = metadata.find(key);
  // A value of another type counts as missing, so callers can use the field that belongs to the
  // type they asked for.
  return entry != metadata.end() && entry->second.type == type ? &entry->second : nullptr;
}

// Reads the file's first bytes, as many as fit.
std::optional<base::Bytes> read_front(const std::filesystem::path& path, std::size_t size) {
  // Without O_NONBLOCK, opening a named pipe would wait until somebody writes to it.
  base::FileDescriptor file(open(path.c_str(), O_RDONLY | O_CLOEXEC | O_NONBLOCK));
  if (!file) return {};
  base::Bytes bytes(size);
  std::size_t filled = 0;
  while (filled < size) {
    // One call may deliver less than was asked for, so it goes on until the buffer is full or the
    // file ends.
    const ssize_t got = read(file.get(), bytes.data() + filled, size - filled);
    if (got < 0 && errno == EINTR) continue;
    if (got < 0) return {};
    if (got == 0) break;
    filled += got;
  }
  // A result shorter than `size` tells read_gguf_file() that it has the whole file.
  bytes.resize(filled);
  return bytes;
}

}  // namespace

std::expected<GgufMetadata, GgufError> read_gguf_metadata(
    base::ByteView data, std::span<const std::string_view> wanted) {
  Cursor cursor(data);
  const auto magic = cursor.take(4);
  // Checked before the comparison, so that fewer than four bytes count as truncated and not as
  // another format.
  if (cursor.error()) return std::unexpected(*cursor.error());
  if (base::as_text(magic) != "GGUF") return std::unexpected(GgufError{GgufError::Kind::NotGguf});
  const auto version = cursor.number<std::uint32_t>();
  // A version that couldn't be read is 0. Without the look at the error it would be reported as
  // unsupported, and the caller wouldn't try a longer front.
  if (!cursor.error() && version != 2 && version != 3) {
    return std::unexpected(GgufError{GgufError::Kind::UnsupportedVersion, version});
  }
  cursor.number<std::uint64_t>();  // how many tensors
  auto entries = cursor.number<std::uint64_t>();
  if (entries > kMaxEntries) cursor.fail("absurd metadata kv count");

  GgufMetadata metadata;
  // The walk ends as soon as every wanted key has been found, so what follows needn't be in
  // `data`. If one is missing, all entries have to be there.
  for (; entries > 0 && !cursor.error() && metadata.size() < wanted.size(); --entries) {
    // The key is only a view into `data`; it is copied when its value is stored.
    const auto key = base::as_text(cursor.text());
    const GgufType type = cursor.value_type();
    if (cursor.error()) break;
    if (std::ranges::find(wanted, key) == wanted.end()) {
      cursor.skip(type);
    } else if (auto value = cursor.value(type); !cursor.error()) {
      // If a key comes twice before the walk ends, the later value replaces the earlier.
      metadata.insert_or_assign(std::string(key), std::move(value));
    }
  }
  if (cursor.error()) return std::unexpected(*cursor.error());
  return metadata;
}

std::optional<GgufMetadata> read_gguf_file(const std::filesystem::path& path,
                                           std::span<const std::string_view> wanted,
                                           std::size_t limit) {
  for (std::size_t size = kFirstRead;;) {
    const auto front = read_front(path, size);
    if (!front) return {};
    auto metadata = read_gguf_metadata(*front, wanted);
    if (metadata) return std::move(*metadata);
    // Fewer bytes than asked for mean that the file itself ends there, and a longer front would
    // bring nothing new. A file of exactly `size` bytes takes one more round to show it.
    const bool whole_file = front->size() < size;
    if (metadata.error().kind != GgufError::Kind::Truncated || whole_file) return {};
    // From 65536 bytes it goes to 131072 at least. If a text would end only at byte 5000000, it
    // goes there at once, but not beyond `limit`.
    const auto larger =
        std::min<std::uint64_t>(std::max<std::uint64_t>(2 * size, metadata.error().number), limit);
    // The limit has been reached, and without this the loop would read the same bytes for ever.
    if (larger <= size) return {};
    size = larger;
  }
}

std::optional<std::string> gguf_text(const GgufMetadata& metadata, std::string_view key) {
  const GgufValue* value = find(metadata, key, GgufType::String);
  return value ? std::optional(value->text) : std::nullopt;
}

std::optional<std::vector<std::string>> gguf_text_list(const GgufMetadata& metadata,
                                                       std::string_view key) {
  const GgufValue* value = find(metadata, key, GgufType::Array);
  if (!value) return {};
  std::vector<std::string> result;
  for (const GgufValue& item : value->items) {
    // The items of an array share one type, so an array of numbers gives an empty list, while a
    // missing key gives nothing.
    if (item.type != GgufType::String) break;
    result.push_back(item.text);
  }
  return result;
}

std::optional<bool> gguf_flag(const GgufMetadata& metadata, std::string_view key) {
  // A flag may also be stored as one of these integers, where all but 0 means true. A key has one
  // value of one type, so the order of the attempts doesn't matter.
  for (GgufType type :
       {GgufType::Bool, GgufType::Uint8, GgufType::Int8, GgufType::Uint32, GgufType::Int32}) {
    if (const GgufValue* value = find(metadata, key, type)) return value->integer != 0;
  }
  return {};
}

std::optional<GgufModelProbe> read_gguf_model_metadata(const std::filesystem::path& path) {
  static constexpr std::string_view kWanted[] = {"general.architecture",
                                                 "general.name",
                                                 "stt.variant",
                                                 "general.languages",
                                                 "stt.capability.streaming",
                                                 "stt.capability.translate",
                                                 "stt.capability.lang_detect"};
  static constexpr std::string_view kArchitectures[] = {"whisper",
                                                        "parakeet",
                                                        "qwen3_asr",
                                                        "voxtral",
                                                        "voxtral_realtime",
                                                        "cohere",
                                                        "cohere_asr",
                                                        "canary",
                                                        "canary_qwen",
                                                        "moonshine",
                                                        "moonshine_streaming",
                                                        "sensevoice",
                                                        "gigaam",
                                                        "granite",
                                                        "granite_speech",
                                                        "granite_nar",
                                                        "granite_speech_nar",
                                                        "funasr_nano",
                                                        "granite5_ctc",
                                                        "medasr",
                                                        "moss",
                                                        "sortformer",
                                                        "pocketsphinx"};
  // Keys that the file lacks don't make this fail; their fields below stay empty. It is nothing
  // only when the file can't be read as GGUF within the limit.
  auto metadata = read_gguf_file(path, kWanted);
  if (!metadata) return {};
  const auto architecture = gguf_text(*metadata, "general.architecture");
  // An architecture that is missing counts as not known, just like one that isn't in the list.
  return GgufModelProbe{
      .name = gguf_text(*metadata, "general.name"),
      .architecture_known = architecture && std::ranges::find(kArchitectures, *architecture) !=
                                                std::end(kArchitectures),
      .languages = gguf_text_list(*metadata, "general.languages"),
      .streaming = gguf_flag(*metadata, "stt.capability.streaming"),
      .translate = gguf_flag(*metadata, "stt.capability.translate"),
      .lang_detect = gguf_flag(*metadata, "stt.capability.lang_detect"),
  };
}

}  // namespace quillvox::models
