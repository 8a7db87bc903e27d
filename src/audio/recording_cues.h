// The short sounds that say when to speak and that the recording is over.
#pragma once

#include <cstdint>
#include <functional>

#include "base/thread.h"

namespace quillvox::audio {

enum class RecordingCue : std::uint8_t { Start, Stop };

// Any thread may call it. The destructor waits for the sound that plays.
class RecordingCues {
 public:
  // Returns at once. A cue that is a second late is worse than none, and `wanted` is asked right
  // before it sounds.
  void play(RecordingCue cue, std::function<bool()> wanted);

 private:
  base::TaskPool player_{1, "recording-cue"};
};

}  // namespace quillvox::audio
