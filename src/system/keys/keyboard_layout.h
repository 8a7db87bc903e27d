// What the user's keyboard is doing: which keys are down, and which of them make programs do
// something.
#pragma once

#include <optional>
#include <vector>

#include "system/keys/key_sender.h"

namespace quillvox::keys {

enum class Shortcut : std::uint8_t {
  CtrlV,
  CtrlShiftV,
  ShiftInsert,
  Enter,
  CtrlEnter,
  SuperEnter,
};

// The strokes of a shortcut, held for as long as programs and the keyboard's settings need; in
// place of one with a `v`, Shift+Insert where no layout of the user has that letter. To be asked
// for anew each time; takes a few milliseconds. Nothing: the keyboard can't be read, or lacks the
// key. Any thread may call it.
std::optional<std::vector<KeyStroke>> strokes_of(Shortcut shortcut);

// Whether any key or mouse button is down, whatever window it was meant for.
bool any_key_held(const desktop::X11Connection& x);

}  // namespace quillvox::keys
