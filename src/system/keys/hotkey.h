// Hotkeys as values: their keys and modifiers, the texts that users and settings write them in, and
// which keys held on a keyboard match them. Pure functions; any thread may call them.
#pragma once

#include <cstdint>
#include <expected>
#include <string>
#include <string_view>

namespace quillvox::keys {

// A set of modifiers. Both bits of a pair mean "either side": "ctrl" is CtrlLeft | CtrlRight.
using Modifiers = std::uint32_t;
inline constexpr Modifiers CmdLeft = 0x001, ShiftLeft = 0x002, CtrlLeft = 0x004, OptLeft = 0x008;
inline constexpr Modifiers Fn = 0x010;  // no keyboard reports it; it exists in texts only
inline constexpr Modifiers CmdRight = 0x020, ShiftRight = 0x040, CtrlRight = 0x080;
inline constexpr Modifiers OptRight = 0x100;  // also AltGr
inline constexpr Modifiers Cmd = CmdLeft | CmdRight, Shift = ShiftLeft | ShiftRight;
inline constexpr Modifiers Ctrl = CtrlLeft | CtrlRight, Opt = OptLeft | OptRight;
inline constexpr Modifiers kModifierPairs[] = {Ctrl, Opt, Shift, Cmd};

// All codes from 0 to 125 are keys; the table in hotkey.cpp names them. These are the ones that the
// code speaks of.
enum class Key : std::uint8_t {
  A = 0,
  Z = 25,
  Space = 64,
  Escape = 67,
  Pause = 71,
  MouseLeft = 121,
  MouseRight,
  MouseMiddle,
  MouseX1,
  MouseX2,
  None = 255,
};
inline constexpr int kKeyCount = 126;

constexpr bool is_mouse_button(Key key) {
  return key >= Key::MouseLeft && key != Key::None;
}

using HotkeyId = std::uint32_t;

struct KeysError {
  enum class Kind : std::uint8_t {
    HotkeyNotFound,
    HotkeyAlreadyRegistered,  // here or by another program
    EventLoopNotRunning,
    Platform,
    EmptyHotkey,
    InvalidFormat,
    UnknownKey,
  };
  Kind kind;
  std::string detail;

  std::string text() const;  // for the user
  bool operator==(const KeysError&) const = default;
};

struct Hotkey {
  Modifiers modifiers = 0;
  Key key = Key::None;

  bool operator==(const Hotkey&) const = default;
};

std::expected<Hotkey, KeysError> make_hotkey(Modifiers modifiers, Key key);  // refuses an empty one

// Reads texts like "ctrl+shift+space", "ctrl_right" or "F13".
std::expected<Hotkey, KeysError> parse_hotkey(std::string_view text);
// "ctrl+shift+space": parse_hotkey reads it back, except for Fn, which is left out.
std::string format_hotkey(const Hotkey& hotkey);
// "Ctrl+Shift+Space", as error texts name it.
std::string display_text(const Hotkey& hotkey);

std::string_view name_of(Key key);  // empty for None, as which all unknown keys are heard
// The key at a place of the keyboard (the kernel's key code) that gives this symbol (XKB's) in the
// user's layout. Letters go by what is printed on them, punctuation by its place.
Key key_at(std::uint32_t position, std::uint32_t symbol);
// Whether any keyboard or mouse reports this key; the others exist in texts only.
bool is_reported(Key key);

// Whether a field takes the keys as text or as its correction.
bool types_text(const Hotkey& hotkey);

// Whether the modifiers that are held are the wanted ones and no others.
bool matches(Modifiers wanted, Modifiers held);
// Whether two hotkeys could be pressed by the same keys.
bool same_chord(const Hotkey& a, const Hotkey& b);

}  // namespace quillvox::keys
