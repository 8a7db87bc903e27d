// What the user's keyboard is doing: which keys are down, and which of them make programs paste.
#pragma once

#include <array>
#include <optional>

#include "platform/key_sender.h"

namespace quillvox::platform {

// The strokes that make programs paste: Ctrl+V, or Shift+Insert where no layout of the user has a
// `v`. To be asked for anew before each paste; takes a few milliseconds. Nothing: the keyboard
// can't be read. Any thread may call it.
std::optional<std::array<KeyStroke, 4>> paste_chord();

// Whether any key or mouse button is down, whatever window it was meant for.
bool any_key_held(const X11Connection& x);

}  // namespace quillvox::platform
