// What Whisper reads and writes instead of letters: numbers that stand for parts of words.
#pragma once

#include <cstdint>
#include <filesystem>
#include <map>
#include <span>
#include <string>
#include <string_view>
#include <vector>

namespace quillvox::engine {

using WhisperToken = std::int64_t;
using WhisperTokens = std::vector<WhisperToken>;

class WhisperVocabulary {
 public:
  // A file of lines with a part of a word, in base64, and its number.
  explicit WhisperVocabulary(const std::filesystem::path& file);
  bool empty() const { return parts_.empty(); }

  // Tokens that stand for no letters are left out. Always UTF-8.
  std::string text(std::span<const WhisperToken> tokens) const;
  // As in training.
  WhisperTokens tokens(std::string_view text) const;

 private:
  void add_word(std::string_view word, WhisperTokens& tokens) const;

  std::map<WhisperToken, std::string> parts_;
  std::map<std::string, WhisperToken, std::less<>> numbers_;
};

}  // namespace quillvox::engine
