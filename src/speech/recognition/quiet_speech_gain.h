// Makes quiet speakers loud enough to be understood.
#pragma once

#include <span>

namespace quillvox::recognition {

// By how much to multiply a recording of quiet speech before it is recognised: 1 to 8. Noise isn't
// raised with it: a recording that is loud enough, or more noise than speech, gets 1.
float quiet_speech_gain(std::span<const float> samples);

}  // namespace quillvox::recognition
