// Sounds for measurements: clips from files, and noise.
#pragma once

#include <algorithm>
#include <cmath>
#include <filesystem>
#include <fstream>
#include <random>
#include <vector>

namespace quillvox::tests {

using Audio = std::vector<float>;  // at 16 kHz

enum class Color { White, Pink, Brown };

inline Audio noise(Color color, std::size_t samples, double dbfs, unsigned seed) {
  std::mt19937 random(seed);
  std::normal_distribution<float> white;
  Audio result(samples);
  float low[3] = {}, brown = 0;
  double energy = 0;
  for (float& sample : result) {
    const float w = white(random);
    if (color == Color::White) sample = w;
    if (color == Color::Brown) sample = brown = 0.995f * brown + w;
    if (color == Color::Pink) {  // three poles come close enough to -3 dB an octave
      low[0] = 0.99765f * low[0] + w * 0.0990460f;
      low[1] = 0.96300f * low[1] + w * 0.2965164f;
      low[2] = 0.57000f * low[2] + w * 1.0526913f;
      sample = low[0] + low[1] + low[2] + w * 0.1848f;
    }
    energy += double(sample) * sample;
  }
  const double scale = std::pow(10, dbfs / 20) / std::sqrt(energy / samples);
  for (float& sample : result) sample *= static_cast<float>(scale);
  return result;
}

// A file of bare 32-bit float samples.
inline Audio read_clip(const std::filesystem::path& file) {
  Audio clip(std::filesystem::file_size(file) / sizeof(float));
  std::ifstream(file, std::ios::binary)
      .read(reinterpret_cast<char*>(clip.data()), clip.size() * sizeof(float));
  return clip;
}

// All of a folder, in the order of their names.
inline std::vector<Audio> read_clips(const std::filesystem::path& folder) {
  std::vector<std::filesystem::path> files;
  for (const auto& entry : std::filesystem::directory_iterator(folder)) files.push_back(entry);
  std::sort(files.begin(), files.end());
  std::vector<Audio> clips;
  for (const auto& file : files) clips.push_back(read_clip(file));
  return clips;
}

}  // namespace quillvox::tests
