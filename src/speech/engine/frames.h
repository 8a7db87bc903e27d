// How messages travel between the program and its workers. Each is one frame, all little-endian:
//
//   4 bytes   length of the message
//   ...       the message as JSON
//   4 bytes   length of the audio in bytes, 0 without audio
//   ...       the samples, each a 32-bit float
//
// No length may exceed 2^30. Whoever can't read a frame gives the connection up: what follows in it
// has no meaning any more.
#pragma once

#include <cstdint>
#include <expected>
#include <functional>
#include <optional>
#include <span>
#include <string>
#include <vector>

#include "base/bytes.h"
#include "speech/engine/messages.h"

namespace quillvox::engine {

template <class Message>
struct Frame {
  Message message;
  std::vector<float> samples;
};

// The whole frame in one piece; users' words are wiped from memory with it.
std::expected<base::SecretBytes, std::string> write_frame(const Request& request,
                                                          std::span<const float> samples = {});
std::expected<base::SecretBytes, std::string> write_frame(const Response& response);

// Reads at least one byte into the buffer and answers how many; 0 at the end of the input.
using ReadSome = std::function<std::expected<std::size_t, std::string>(std::span<std::uint8_t>)>;

// Nothing when the input ended before a frame began. Defined for Request and Response.
template <class Message>
std::expected<std::optional<Frame<Message>>, std::string> read_frame(const ReadSome& read_some);

}  // namespace quillvox::engine
