// A recording that goes on, as seen from outside.
#pragma once

#include <cstdint>
#include <optional>

#include "store/recordings/recording.h"

namespace quillvox::recordings {

// How far a running recording has come, for who recognises it meanwhile. Positions count its
// samples.
struct RecordingProgress {
  std::uint64_t written = 0;  // can be read
  // Where the last word ended, while nobody speaks. That is told after 60 ms.
  std::optional<std::uint64_t> pause = {};
  static constexpr std::uint64_t kPause = kSampleRate * 60 / 1000;
  // The same of the last pause in which one could breathe, and of the last that was as long as one
  // between two sentences.
  std::optional<std::uint64_t> breath = {}, long_pause = {};
  static constexpr std::uint64_t kBreath = kSampleRate / 4;
  static constexpr std::uint64_t kLongPause = kSampleRate / 2;

  bool operator==(const RecordingProgress&) const = default;
};

}  // namespace quillvox::recordings
