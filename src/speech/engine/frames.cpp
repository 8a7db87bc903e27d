/*
 * Packs a message and its samples into one block of bytes, and reads such blocks back from a
 * source that may deliver them in bits. Both directions handle a frame as two sections, each a
 * length and its content, and hold both to the same limit. An input that ends before a frame's
 * first byte is a normal end and gives nothing; an end anywhere later is an error.
 */
#include "speech/engine/frames.h"

#include <algorithm>
#include <bit>
#include <cstring>

namespace quillvox::engine {
namespace {

// Lengths and samples are copied as they lie in memory, which gives the little-endian format only
// on such a machine.
static_assert(std::endian::native == std::endian::little);

constexpr std::uint64_t kMaxSection = 1 << 30;
constexpr std::size_t kPart = 1 << 20;  // read at once
// Bytes in a minute of audio: 60 * 16,000 * 4 = 3,840,000. The limit of 2^30 bytes is therefore
// shown as 279 minutes.
constexpr std::uint64_t kMinute = 60 * kSampleRate * sizeof(float);

using Length = std::uint32_t;

std::unexpected<std::string> too_large(std::uint64_t length) {
  return std::unexpected("frame section too large: " + std::to_string(length));
}

std::expected<base::SecretBytes, std::string> frame_of(const std::string& json,
                                                       std::span<const float> samples) {
  if (json.size() > kMaxSection) return too_large(json.size());
  if (samples.size_bytes() > kMaxSection) {
    return std::unexpected(
        "audio too long for one transcription: " + std::to_string(samples.size_bytes() / kMinute) +
        " minutes (limit " + std::to_string(kMaxSection / kMinute) + " minutes)");
  }
  base::SecretBytes frame;
  // The exact size, with two lengths of 4 bytes, so the frame doesn't move in memory while the
  // sections are added.
  frame.reserve(json.size() + samples.size_bytes() + 2 * sizeof(Length));
  auto section = [&](const void* data, std::size_t size) {
    // Fits: both sizes were held to 2^30 above.
    const auto length = static_cast<Length>(size);
    const auto* length_bytes = reinterpret_cast<const std::uint8_t*>(&length);
    const auto* bytes = static_cast<const std::uint8_t*>(data);
    frame.insert(frame.end(), length_bytes, length_bytes + sizeof(length));
    frame.insert(frame.end(), bytes, bytes + size);
  };
  section(json.data(), json.size());
  section(samples.data(), samples.size_bytes());
  return frame;
}

// Fills the buffer. False when the input ended before its first byte.
std::expected<bool, std::string> read_exactly(const ReadSome& read_some,
                                              std::span<std::uint8_t> buffer) {
  // A source may give less than was asked for, so this goes on until the buffer is full. An end
  // counts as clean only while nothing has been read.
  for (std::size_t filled = 0; filled < buffer.size();) {
    const auto got = read_some(buffer.subspan(filled));
    if (!got) return std::unexpected(got.error());
    if (*got == 0 && filled == 0) return false;
    if (*got == 0) return std::unexpected("the input ended within a frame");
    filled += *got;
  }
  return true;
}

// A section's length and content, in elements of T. Nothing when the input ended before it.
template <class T>
std::expected<std::optional<std::vector<T>>, std::string> read_section(const ReadSome& read_some) {
  Length length = 0;
  const auto begun =
      read_exactly(read_some, std::span(reinterpret_cast<std::uint8_t*>(&length), sizeof(length)));
  if (!begun) return std::unexpected(begun.error());
  if (!*begun) return std::nullopt;
  if (length > kMaxSection) return too_large(length);
  // Checked before the content is read, so the division by the size of T below leaves no rest. For
  // the message, T is one byte and this can't fail.
  if (length % sizeof(T) != 0) {
    return std::unexpected("PCM section is not a whole number of f32s");
  }
  // Room for what arrives, not for what a broken process claims.
  std::vector<T> content;
  for (std::size_t filled = 0; filled < length;) {
    const std::size_t part = std::min<std::size_t>(length - filled, kPart);
    // Grows with what has come in: a section of 2.5 MiB takes three steps, to 1, 2 and 2.5 MiB.
    // The part size is a multiple of 4, so no step splits a float.
    content.resize((filled + part) / sizeof(T));
    const auto whole = read_exactly(
        read_some, std::span(reinterpret_cast<std::uint8_t*>(content.data()) + filled, part));
    if (!whole) return std::unexpected(whole.error());
    // The length has been read already, so even an end before the first byte of this part cuts a
    // frame short.
    if (!*whole) return std::unexpected("the input ended within a frame");
    filled += part;
  }
  return content;
}

}  // namespace

std::expected<base::SecretBytes, std::string> write_frame(const Request& request,
                                                          std::span<const float> samples) {
  if (const auto* load = std::get_if<LoadRequest>(&request)) {
    // JSON can't carry other bytes; the worker would look for another file.
    const std::string path = load->path.string();
    // The path goes to JSON and back; if it is refused or comes back different, the request isn't
    // sent.
    if (records::from_json<std::string>(records::to_json(path)) != path) {
      return std::unexpected("path contains invalid UTF-8 characters");
    }
  }
  return frame_of(records::to_json(request), samples);
}

std::expected<base::SecretBytes, std::string> write_frame(const Response& response) {
  return frame_of(records::to_json(response), {});
}

template <class Message>
std::expected<std::optional<Frame<Message>>, std::string> read_frame(const ReadSome& read_some) {
  const auto json = read_section<char>(read_some);
  if (!json) return std::unexpected(json.error());
  if (!*json) return std::nullopt;
  auto message = records::from_json<Message>(std::string_view((*json)->data(), (*json)->size()));
  if (!message) return std::unexpected(message.error().message);
  auto samples = read_section<float>(read_some);
  if (!samples) return std::unexpected(samples.error());
  // A message without audio still has a second length, of 0, so its absence means a broken frame.
  if (!*samples) return std::unexpected("the input ended within a frame");
  return Frame<Message>{std::move(*message), std::move(**samples)};
}

// The template's body is only in this file, so each message type that others read needs its line
// here.
template std::expected<std::optional<Frame<Request>>, std::string> read_frame(const ReadSome&);
template std::expected<std::optional<Frame<Response>>, std::string> read_frame(const ReadSome&);

}  // namespace quillvox::engine
