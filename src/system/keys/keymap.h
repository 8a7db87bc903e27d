// What the keys of the X keyboard mean in the user's layout.
#pragma once

#include <array>
#include <cstdint>
#include <optional>
#include <set>

#include "system/desktop/x11_connection.h"
#include "system/keys/hotkey.h"
#include "system/keys/key_event.h"

namespace quillvox::keys {

// X key codes are the kernel's, moved up by this much.
inline constexpr int kFirstKeyCode = 8;

// A key or button and the state of the modifiers, as passive grabs name them.
struct Grab {
  bool button = false;
  std::uint8_t code = 0;
  std::uint16_t modifiers = 0;

  auto operator<=>(const Grab&) const = default;
};

class Keymap {
 public:
  // Reads the keyboard's current map. With several layouts the letters are those of the first one
  // that has Latin letters. Nothing when the server doesn't tell.
  static std::optional<Keymap> read(const desktop::X11Connection& x);

  // `place` is one of the keyboard.
  Key key(Place place) const { return keys_[place]; }
  Modifiers modifier(Place place) const { return modifiers_[place]; }

  // All that must be grabbed so that no press of the hotkey is missed. As X knows no sides, it
  // may be more than the hotkey.
  std::set<Grab> grabs(const Hotkey& hotkey) const;

  bool operator==(const Keymap&) const = default;

 private:
  std::set<std::uint16_t> states(Modifiers held) const;

  std::array<Key, 256> keys_{};
  std::array<Modifiers, 256> modifiers_{};
  // For each bit of Modifiers: the X modifiers that it sets, for each key that stands for it.
  std::array<std::set<std::uint16_t>, 9> states_;
  std::uint16_t locks_ = 0;  // Caps Lock, Num Lock, Scroll Lock
  // Those that switch the layout when another one is held already, and then set nothing.
  Modifiers switches_ = 0;
};

// The X number of a mouse button, and back.
std::uint8_t button_number(Key button);
Key mouse_button(std::uint32_t number);  // Key::None for the wheel and unknown buttons

}  // namespace quillvox::keys
