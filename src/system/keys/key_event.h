// What the listener tells about a key, a modifier or a mouse button.
#pragma once

#include <bitset>
#include <cstdint>

#include "system/keys/hotkey.h"

namespace quillvox::keys {

// Which physical key it is: the kernel's code for a key of the keyboard, `kMousePlaces` plus the
// number of the button for the mouse.
using Place = std::uint16_t;
inline constexpr Place kMousePlaces = 0x300;
inline constexpr std::size_t kPlaces = 1024;
using PlaceSet = std::bitset<kPlaces>;

// Each step of a wheel, or of two fingers on a touchpad, is a press of a button without a name.
constexpr bool is_wheel(Place place) {
  return place >= kMousePlaces + 4 && place <= kMousePlaces + 7;
}

struct KeyEvent {
  Key key = Key::None;     // None for a modifier, and for keys that hotkeys can't name
  Modifiers modifier = 0;  // the one that changed
  bool pressed = false;
  Modifiers modifiers = 0;  // all that are held after the change

  Place place = 0;
  std::uint64_t time = 0;  // milliseconds on the monotonic clock
  bool time_valid = true;  // false: the X server's time made no sense, and it is about now
};

}  // namespace quillvox::keys
