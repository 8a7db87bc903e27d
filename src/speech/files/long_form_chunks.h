// Cuts a long recording in its pauses, into chunks that are recognised one by one.
#pragma once

#include <cstddef>
#include <cstdint>
#include <functional>
#include <memory>
#include <span>
#include <vector>

#include "speech/engine/voice_activity.h"

namespace quillvox::files {

// Positions are samples at 16 kHz.
struct Stretch {
  std::size_t start = 0;
  std::size_t end = 0;
  bool operator==(const Stretch&) const = default;
};

// Together the chunks are the whole recording. None is longer than 40 seconds, and each cut lies in
// a pause where there is one to choose. Only a recording that must be cut needs the detector; when
// that fails, the recording stays in one piece.
using MakeDetector = std::function<engine::EngineResult<std::shared_ptr<const engine::VadModel>>()>;
std::vector<Stretch> cut_long_recording(std::span<const float> samples,
                                        const MakeDetector& make_detector);

// The steps to it. Speech, from the probability of each frame:
std::vector<Stretch> detect_speech_segments(std::span<const float> probabilities,
                                            std::size_t frame_size, std::size_t total);
// ... the middle of each pause between, before and after it ...
struct Pause {
  std::size_t middle = 0;
  double seconds = 0;
};
std::vector<Pause> find_pauses(std::span<const Stretch> speech, std::size_t total);
// ... and where to cut.
std::vector<std::size_t> choose_cut_points(std::span<const Pause> pauses, std::size_t total);

}  // namespace quillvox::files
