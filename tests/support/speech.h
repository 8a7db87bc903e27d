// Spoken words for tests.
#pragma once

#include <gtest/gtest.h>
#include <stdio.h>

#include <cctype>
#include <cstdint>
#include <string>
#include <vector>

namespace quillvox::tests {

// As the synthesiser "flite" says them, 32-bit float samples at 16 kHz.
inline std::vector<float> spoken(const std::string& text) {
  FILE* pipe = popen(("flite -voice rms -t '" + text + "' -o /dev/stdout").c_str(), "re");
  std::vector<std::int16_t> pcm(1 << 22);
  pcm.resize(fread(pcm.data(), 2, pcm.size(), pipe));
  EXPECT_EQ(pclose(pipe), 0);
  constexpr std::size_t kHeader = 22;
  std::vector<float> samples;
  for (std::size_t i = kHeader; i < pcm.size(); ++i) samples.push_back(pcm[i] / 32'768.0f);
  return samples;
}

// The words of an English text, without capitals and signs. words.py knows figures, too.
inline std::string words_of(const std::string& text) {
  std::string words;
  for (const char c : text) {
    if (std::isalnum(c) || c == '\'') {
      words += char(std::tolower(c));
    } else if (!words.empty() && words.back() != ' ') {
      words += ' ';
    }
  }
  if (words.ends_with(' ')) words.pop_back();
  return words;
}

}  // namespace quillvox::tests
