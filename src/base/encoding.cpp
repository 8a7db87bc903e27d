/*
 * Turns bytes into hexadecimal or base64 text and back, and measures well-formed UTF-8. The
 * decoders look characters up in tables made from the same alphabets that the encoders index, and
 * give nothing at the first character outside them. They accept one spelling for each value, so
 * what they decode encodes to the same text again.
 */
#include "base/encoding.h"

#include <algorithm>
#include <array>
#include <cstring>

namespace quillvox::base {
namespace {

constexpr std::string_view kHex = "0123456789abcdef";
constexpr std::string_view kBase64 =
    "ABCDEFGHIJKLMNOPQRSTUVWXYZabcdefghijklmnopqrstuvwxyz0123456789-_";

// Maps a character to its place in the alphabet, or to -1. The index is cast to unsigned because a
// plain char may be negative.
constexpr std::array<std::int8_t, 256> places(std::string_view alphabet) {
  std::array<std::int8_t, 256> table;
  table.fill(-1);
  for (std::size_t i = 0; i < alphabet.size(); ++i) {
    table[static_cast<unsigned char>(alphabet[i])] = static_cast<std::int8_t>(i);
  }
  return table;
}

}  // namespace

std::string to_hex(ByteView bytes) {
  std::string text;
  text.reserve(bytes.size() * 2);
  for (auto byte : bytes) {
    text += kHex[byte >> 4];
    text += kHex[byte & 15];
  }
  return text;
}

std::optional<Bytes> from_hex(std::string_view text) {
  static constexpr auto kPlaces = places(kHex);
  if (text.size() % 2 != 0) return {};
  Bytes bytes(text.size() / 2);
  for (std::size_t i = 0; i < bytes.size(); ++i) {
    int high = kPlaces[static_cast<unsigned char>(text[2 * i])];
    int low = kPlaces[static_cast<unsigned char>(text[2 * i + 1])];
    if (high < 0 || low < 0) return {};
    bytes[i] = static_cast<std::uint8_t>(high << 4 | low);
  }
  return bytes;
}

std::string to_base64(ByteView bytes) {
  std::string text = to_base64url(bytes);
  std::ranges::replace(text, '-', '+');
  std::ranges::replace(text, '_', '/');
  // One byte gives two characters, and (1 + 2) / 3 * 4 = 4 adds two padding signs.
  text.resize((bytes.size() + 2) / 3 * 4, '=');
  return text;
}

std::string to_base64url(ByteView bytes) {
  std::string text;
  text.reserve((bytes.size() * 4 + 2) / 3);
  std::uint32_t held = 0;
  int bits = 0;
  for (auto byte : bytes) {
    held = held << 8 | byte;
    // `bits` counts the bits not yet written; older ones above them are masked away. For 0xff this
    // writes 63, "_", and keeps two bits, which the line below the loop fills up to 110000, "w".
    for (bits += 8; bits >= 6; bits -= 6) text += kBase64[held >> (bits - 6) & 63];
  }
  if (bits > 0) text += kBase64[held << (6 - bits) & 63];
  return text;
}

std::optional<Bytes> from_base64url(std::string_view text) {
  static constexpr auto kPlaces = places(kBase64);
  // A single character left over carries six bits, too few for a byte.
  if (text.size() % 4 == 1) return {};
  Bytes bytes;
  bytes.reserve(text.size() * 3 / 4);
  std::uint32_t held = 0;
  int bits = 0;
  for (unsigned char character : text) {
    if (kPlaces[character] < 0) return {};
    held = held << 6 | static_cast<std::uint32_t>(kPlaces[character]);
    bits += 6;
    if (bits >= 8) {
      bits -= 8;
      bytes.push_back(static_cast<std::uint8_t>(held >> bits));
    }
  }
  // "_w" leaves four zero bits and is 0xff; "_x" would leave 0001 and is refused, or two texts
  // would mean the same byte.
  if ((held & ((1u << bits) - 1)) != 0) return {};
  return bytes;
}

std::size_t valid_utf8_length(std::string_view text) {
  const auto* const begin = reinterpret_cast<const std::uint8_t*>(text.data());
  const auto* const end = begin + text.size();
  const auto* at = begin;
  while (at != end) {
    if (end - at >= 8) {  // eight ASCII characters at once
      std::uint64_t word;
      std::memcpy(&word, at, 8);
      // ASCII has the top bit clear in every byte, so one test covers all eight.
      if ((word & 0x8080808080808080) == 0) {
        at += 8;
        continue;
      }
    }
    const std::uint8_t lead = *at;
    if (lead < 0x80) {
      ++at;
      continue;
    }
    // The second byte's range shuts out overlong forms, surrogates and all above U+10FFFF.
    std::ptrdiff_t length = 0;
    std::uint8_t least = 0x80, most = 0xbf;
    if (lead >= 0xc2 && lead <= 0xdf) {
      length = 2;
    } else if (lead >= 0xe0 && lead <= 0xef) {
      length = 3;
      if (lead == 0xe0) least = 0xa0;
      // 0xed 0xa0 0x80 would be U+D800, the first surrogate.
      if (lead == 0xed) most = 0x9f;
    } else if (lead >= 0xf0 && lead <= 0xf4) {
      length = 4;
      if (lead == 0xf0) least = 0x90;
      // 0xf4 0x90 would begin U+110000.
      if (lead == 0xf4) most = 0x8f;
    }
    // The length is still 0 for a byte that can't lead. It is checked against the end before at[1]
    // is read, and a character cut off by the end isn't counted: "a" and then 0xe2 0x82 gives 1.
    if (length == 0 || end - at < length || at[1] < least || at[1] > most) break;
    if (length > 2 && (at[2] & 0xc0) != 0x80) break;
    if (length > 3 && (at[3] & 0xc0) != 0x80) break;
    at += length;
  }
  return std::size_t(at - begin);
}

}  // namespace quillvox::base
