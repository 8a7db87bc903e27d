// The desktop's privacy switch for microphones.
#pragma once

#include <string_view>

namespace quillvox::microphone {

// Any thread may ask; it doesn't wait. A desktop without such a switch allows it.
bool microphone_allowed();

// What to tell somebody whose microphone is switched off.
std::string_view microphone_permission_advice();

}  // namespace quillvox::microphone
