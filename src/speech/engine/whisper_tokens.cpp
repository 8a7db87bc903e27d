/*
 * Turns text into the numbers a model reads, and such numbers back into text. The constructor
 * fills two maps from one file, one for each direction, and the conversions then only look things
 * up in them. Text is cut into runs of one kind of character, and each run is merged from single
 * bytes into parts that the file lists.
 */
#include "speech/engine/whisper_tokens.h"

#include <algorithm>
#include <fstream>
#include <limits>

#include "base/encoding.h"

namespace quillvox::engine {
namespace {

std::string decoded(std::string text) {
  // The decoder wants the URL alphabet, so "+/8=" becomes "-_8" first.
  std::erase(text, '=');
  std::ranges::replace(text, '+', '-');
  std::ranges::replace(text, '/', '_');
  const auto bytes = base::from_base64url(text);
  return bytes ? std::string(bytes->begin(), bytes->end()) : "";
}

enum class Kind : std::uint8_t { Space, Letter, Digit, Sign };

Kind kind_of(unsigned char byte) {
  if (byte == ' ') return Kind::Space;
  if (byte >= '0' && byte <= '9') return Kind::Digit;
  // Sets the bit that tells small letters from capitals: 0x41 (A) becomes 0x61 (a).
  const unsigned char lower = byte | 0x20;
  // Nearly all that isn't ASCII is a letter.
  return byte >= 0x80 || (lower >= 'a' && lower <= 'z') ? Kind::Letter : Kind::Sign;
}

}  // namespace

WhisperVocabulary::WhisperVocabulary(const std::filesystem::path& file) {
  std::ifstream lines(file);
  std::string part;
  for (WhisperToken number = 0; lines >> part >> number;) {
    part = decoded(std::move(part));
    if (part.empty()) continue;
    // Of two lines with the same part or number, the first one counts.
    numbers_.emplace(part, number);
    parts_.emplace(number, std::move(part));
  }
}

std::string WhisperVocabulary::text(std::span<const WhisperToken> tokens) const {
  std::string text;
  for (WhisperToken token : tokens) {
    if (const auto part = parts_.find(token); part != parts_.end()) text += part->second;
  }
  while (!base::is_utf8(text)) text.erase(base::valid_utf8_length(text), 1);  // a cut letter
  return text;
}

WhisperTokens WhisperVocabulary::tokens(std::string_view text) const {
  WhisperTokens tokens;
  while (!text.empty()) {
    // A word begins with the space before it.
    std::size_t end = text.size() > 1 && text[0] == ' ' ? 1 : 0;
    // "in 2024, yes" falls into "in", " 2024", "," and " yes".
    const Kind kind = kind_of(text[end]);
    while (end < text.size() && kind_of(text[end]) == kind) ++end;
    add_word(text.substr(0, end), tokens);
    text.remove_prefix(end);
  }
  return tokens;
}

// The pair with the lowest number grows together first.
void WhisperVocabulary::add_word(std::string_view word, WhisperTokens& tokens) const {
  // Greater than any number in use, so an unknown pair can't win the comparison below.
  constexpr auto kNone = std::numeric_limits<WhisperToken>::max();
  const auto number = [&](const std::string& part) {
    const auto found = numbers_.find(part);
    return found == numbers_.end() ? kNone : found->second;
  };
  std::vector<std::string> parts;
  for (char byte : word) parts.emplace_back(1, byte);
  while (parts.size() > 1) {
    std::size_t best = 0;
    WhisperToken lowest = kNone;
    for (std::size_t i = 1; i < parts.size(); ++i) {
      // With "ab" as 300 and "bc" as 290, "abc" becomes "a" and "bc". Of equal pairs the leftmost
      // wins.
      if (const auto pair = number(parts[i - 1] + parts[i]); pair < lowest) {
        lowest = pair;
        best = i;
      }
    }
    if (lowest == kNone) break;
    parts[best - 1] += parts[best];
    parts.erase(parts.begin() + best);
  }
  for (const std::string& part : parts) {
    // A byte that the file doesn't list is dropped without notice.
    if (number(part) != kNone) tokens.push_back(number(part));
  }
}

}  // namespace quillvox::engine
