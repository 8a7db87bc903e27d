// The short sounds that say when to speak and that the recording is over.
#pragma once

#include <cstdint>
#include <functional>

namespace quillvox::recording {

enum class RecordingCue : std::uint8_t { Start, Stop };

// Any thread may call it; it returns at once. A cue that is a second late is worse than none, and
// `wanted` is asked right before it sounds.
void play(RecordingCue cue, std::function<bool()> wanted);

}  // namespace quillvox::recording
