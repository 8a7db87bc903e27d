#include "system/keys/hotkey.h"

#include <linux/input-event-codes.h>
#include <unicode/locid.h>
#include <unicode/uchar.h>
#include <unicode/unistr.h>
#include <xkbcommon/xkbcommon.h>

#include <algorithm>
#include <array>
#include <bit>
#include <vector>

namespace quillvox::keys {
namespace {

enum class Named : std::uint8_t { BySymbol, ByPlace };

struct KeyRow {
  std::string_view name;
  std::array<std::string_view, 4> more_words;  // read beside the name, all in lower case
  std::uint16_t position = 0;
  std::uint32_t symbol = 0;
  Named named = Named::BySymbol;
};

constexpr auto ByPlace = Named::ByPlace;

// The place in this table is the key's code.
constexpr KeyRow kKeys[] = {
    {"A", {}, KEY_A, XKB_KEY_a},
    {"B", {}, KEY_B, XKB_KEY_b},
    {"C", {}, KEY_C, XKB_KEY_c},
    {"D", {}, KEY_D, XKB_KEY_d},
    {"E", {}, KEY_E, XKB_KEY_e},
    {"F", {}, KEY_F, XKB_KEY_f},
    {"G", {}, KEY_G, XKB_KEY_g},
    {"H", {}, KEY_H, XKB_KEY_h},
    {"I", {}, KEY_I, XKB_KEY_i},
    {"J", {}, KEY_J, XKB_KEY_j},
    {"K", {}, KEY_K, XKB_KEY_k},
    {"L", {}, KEY_L, XKB_KEY_l},
    {"M", {}, KEY_M, XKB_KEY_m},
    {"N", {}, KEY_N, XKB_KEY_n},
    {"O", {}, KEY_O, XKB_KEY_o},
    {"P", {}, KEY_P, XKB_KEY_p},
    {"Q", {}, KEY_Q, XKB_KEY_q},
    {"R", {}, KEY_R, XKB_KEY_r},
    {"S", {}, KEY_S, XKB_KEY_s},
    {"T", {}, KEY_T, XKB_KEY_t},
    {"U", {}, KEY_U, XKB_KEY_u},
    {"V", {}, KEY_V, XKB_KEY_v},
    {"W", {}, KEY_W, XKB_KEY_w},
    {"X", {}, KEY_X, XKB_KEY_x},
    {"Y", {}, KEY_Y, XKB_KEY_y},
    {"Z", {}, KEY_Z, XKB_KEY_z},
    {"0", {"num0"}, KEY_0, XKB_KEY_0, ByPlace},
    {"1", {"num1"}, KEY_1, XKB_KEY_1, ByPlace},
    {"2", {"num2"}, KEY_2, XKB_KEY_2, ByPlace},
    {"3", {"num3"}, KEY_3, XKB_KEY_3, ByPlace},
    {"4", {"num4"}, KEY_4, XKB_KEY_4, ByPlace},
    {"5", {"num5"}, KEY_5, XKB_KEY_5, ByPlace},
    {"6", {"num6"}, KEY_6, XKB_KEY_6, ByPlace},
    {"7", {"num7"}, KEY_7, XKB_KEY_7, ByPlace},
    {"8", {"num8"}, KEY_8, XKB_KEY_8, ByPlace},
    {"9", {"num9"}, KEY_9, XKB_KEY_9, ByPlace},
    {"PlayPause", {}, KEY_PLAYPAUSE, XKB_KEY_XF86AudioPlay},
    {"Stop", {}, KEY_STOPCD, XKB_KEY_XF86AudioStop},
    {"PrevTrack", {}, KEY_PREVIOUSSONG, XKB_KEY_XF86AudioPrev},
    {"NextTrack", {}, KEY_NEXTSONG, XKB_KEY_XF86AudioNext},
    {"F1", {}, KEY_F1, XKB_KEY_F1},
    {"F2", {}, KEY_F2, XKB_KEY_F2},
    {"F3", {}, KEY_F3, XKB_KEY_F3},
    {"F4", {}, KEY_F4, XKB_KEY_F4},
    {"F5", {}, KEY_F5, XKB_KEY_F5},
    {"F6", {}, KEY_F6, XKB_KEY_F6},
    {"F7", {}, KEY_F7, XKB_KEY_F7},
    {"F8", {}, KEY_F8, XKB_KEY_F8},
    {"F9", {}, KEY_F9, XKB_KEY_F9},
    {"F10", {}, KEY_F10, XKB_KEY_F10},
    {"F11", {}, KEY_F11, XKB_KEY_F11},
    {"F12", {}, KEY_F12, XKB_KEY_F12},
    {"F13", {}, KEY_F13, XKB_KEY_F13},
    {"F14", {}, KEY_F14, XKB_KEY_F14},
    {"F15", {}, KEY_F15, XKB_KEY_F15},
    {"F16", {}, KEY_F16, XKB_KEY_F16},
    {"F17", {}, KEY_F17, XKB_KEY_F17},
    {"F18", {}, KEY_F18, XKB_KEY_F18},
    {"F19", {}, KEY_F19, XKB_KEY_F19},
    {"F20", {}, KEY_F20, XKB_KEY_F20},
    {"F21", {}, KEY_F21, XKB_KEY_F21},
    {"F22", {}, KEY_F22, XKB_KEY_F22},
    {"F23", {}, KEY_F23, XKB_KEY_F23},
    {"F24", {}, KEY_F24, XKB_KEY_F24},
    {"Space", {}, KEY_SPACE, XKB_KEY_space},
    {"Return", {"enter"}, KEY_ENTER, XKB_KEY_Return},
    {"Tab", {}, KEY_TAB, XKB_KEY_Tab},
    {"Escape", {"esc"}, KEY_ESC, XKB_KEY_Escape},
    {"Delete", {"backspace"}, KEY_BACKSPACE, XKB_KEY_BackSpace},
    {"ForwardDelete", {"del"}, KEY_DELETE, XKB_KEY_Delete},
    {"Insert", {"ins"}, KEY_INSERT, XKB_KEY_Insert},
    {"Pause", {"break"}, KEY_PAUSE, XKB_KEY_Pause},
    {"Home", {}, KEY_HOME, XKB_KEY_Home},
    {"End", {}, KEY_END, XKB_KEY_End},
    {"PageUp", {}, KEY_PAGEUP, XKB_KEY_Prior},
    {"PageDown", {}, KEY_PAGEDOWN, XKB_KEY_Next},
    {"Left", {"leftarrow"}, KEY_LEFT, XKB_KEY_Left},
    {"Right", {"rightarrow"}, KEY_RIGHT, XKB_KEY_Right},
    {"Up", {"uparrow"}, KEY_UP, XKB_KEY_Up},
    {"Down", {"downarrow"}, KEY_DOWN, XKB_KEY_Down},
    {"-", {"minus"}, KEY_MINUS, XKB_KEY_minus, ByPlace},
    {"=", {"equal", "equals"}, KEY_EQUAL, XKB_KEY_equal, ByPlace},
    {"[", {"leftbracket"}, KEY_LEFTBRACE, XKB_KEY_bracketleft, ByPlace},
    {"]", {"rightbracket"}, KEY_RIGHTBRACE, XKB_KEY_bracketright, ByPlace},
    {"\\", {"backslash"}, KEY_BACKSLASH, XKB_KEY_backslash, ByPlace},
    {";", {"semicolon"}, KEY_SEMICOLON, XKB_KEY_semicolon, ByPlace},
    {"'", {"quote"}, KEY_APOSTROPHE, XKB_KEY_apostrophe, ByPlace},
    {",", {"comma"}, KEY_COMMA, XKB_KEY_comma, ByPlace},
    {".", {"period"}, KEY_DOT, XKB_KEY_period, ByPlace},
    {"/", {"slash"}, KEY_SLASH, XKB_KEY_slash, ByPlace},
    {"`", {"grave", "backtick"}, KEY_GRAVE, XKB_KEY_grave, ByPlace},
    {"§", {"section"}, KEY_102ND, XKB_KEY_section, ByPlace},
    {"¥", {"yen", "jisyen"}},
    {"JisUnderscore", {}},
    {"Eisu", {"jiseisu", "英数"}},
    {"Kana", {"jiskana", "かな"}},
    {"Keypad0", {}, KEY_KP0, XKB_KEY_KP_0, ByPlace},
    {"Keypad1", {}, KEY_KP1, XKB_KEY_KP_1, ByPlace},
    {"Keypad2", {}, KEY_KP2, XKB_KEY_KP_2, ByPlace},
    {"Keypad3", {}, KEY_KP3, XKB_KEY_KP_3, ByPlace},
    {"Keypad4", {}, KEY_KP4, XKB_KEY_KP_4, ByPlace},
    {"Keypad5", {}, KEY_KP5, XKB_KEY_KP_5, ByPlace},
    {"Keypad6", {}, KEY_KP6, XKB_KEY_KP_6, ByPlace},
    {"Keypad7", {}, KEY_KP7, XKB_KEY_KP_7, ByPlace},
    {"Keypad8", {}, KEY_KP8, XKB_KEY_KP_8, ByPlace},
    {"Keypad9", {}, KEY_KP9, XKB_KEY_KP_9, ByPlace},
    {"KeypadDecimal", {"keypad."}, KEY_KPDOT, XKB_KEY_KP_Decimal, ByPlace},
    {"KeypadMultiply", {"keypad*"}, KEY_KPASTERISK, XKB_KEY_KP_Multiply, ByPlace},
    {"KeypadPlus", {"keypad+"}, KEY_KPPLUS, XKB_KEY_KP_Add, ByPlace},
    {"KeypadClear", {}, 0, XKB_KEY_Clear},
    {"KeypadDivide", {"keypad/"}, KEY_KPSLASH, XKB_KEY_KP_Divide, ByPlace},
    {"KeypadEnter", {}, KEY_KPENTER, XKB_KEY_KP_Enter, ByPlace},
    {"KeypadMinus", {"keypad-"}, KEY_KPMINUS, XKB_KEY_KP_Subtract, ByPlace},
    {"KeypadEquals", {"keypad="}},
    {"KeypadComma", {"keypad,"}},
    {"CapsLock", {"caps"}, KEY_CAPSLOCK, XKB_KEY_Caps_Lock},
    {"ScrollLock", {"scroll"}, KEY_SCROLLLOCK, XKB_KEY_Scroll_Lock},
    {"NumLock", {}, KEY_NUMLOCK, XKB_KEY_Num_Lock},
    {"PrintScreen", {"prtsc", "sysrq"}, KEY_SYSRQ, XKB_KEY_Print},
    {"ContextMenu", {"application", "apps", "menu"}, KEY_COMPOSE, XKB_KEY_Menu},
    {"Dictation", {"voice", "globe"}},
    {"MouseLeft", {"leftclick", "lmb", "mouse1"}},
    {"MouseRight", {"rightclick", "rmb", "mouse2"}},
    {"MouseMiddle", {"middleclick", "mmb", "mouse3"}},
    {"MouseX1", {"xbutton1", "mouse4", "back"}},
    {"MouseX2", {"xbutton2", "mouse5", "forward"}},
};
static_assert(std::size(kKeys) == kKeyCount);

struct ModifierName {
  std::string_view name;
  Modifiers pair;
  bool short_sides;  // "lctrl" and "rctrl" beside "ctrl_left" and "ctrl_right"
};
constexpr ModifierName kModifierNames[] = {
    {"cmd", Cmd, true},  {"command", Cmd, true},  {"super", Cmd, false}, {"meta", Cmd, false},
    {"win", Cmd, false}, {"windows", Cmd, false}, {"ctrl", Ctrl, true},  {"control", Ctrl, true},
    {"alt", Opt, true},  {"opt", Opt, true},      {"option", Opt, true}, {"shift", Shift, true},
};

constexpr Modifiers kLeft = CmdLeft | ShiftLeft | CtrlLeft | OptLeft;
constexpr Modifiers kRight = CmdRight | ShiftRight | CtrlRight | OptRight;

std::string to_utf8(const icu::UnicodeString& text) {
  std::string result;
  text.toUTF8String(result);
  return result;
}

std::string lower_case(std::string_view text) {
  return to_utf8(icu::UnicodeString::fromUTF8(icu::StringPiece(text.data(), int(text.size())))
                     .toLower(icu::Locale::getRoot()));
}

std::string trim(std::string_view text) {
  auto unicode = icu::UnicodeString::fromUTF8(icu::StringPiece(text.data(), int(text.size())));
  int begin = 0, end = unicode.length();  // all white space lies in the basic plane
  while (begin < end && u_isUWhiteSpace(unicode[begin])) ++begin;
  while (end > begin && u_isUWhiteSpace(unicode[end - 1])) --end;
  return to_utf8(unicode.tempSubStringBetween(begin, end));
}

// No bits when the word is no modifier.
Modifiers parse_modifier(std::string_view part) {
  auto word = lower_case(part);
  if (word == "fn" || word == "function") return Fn;
  if (word == "altgr") return OptRight;
  for (auto& [name, pair, short_sides] : kModifierNames) {
    if (word == name) return pair;
    if (short_sides && word == 'l' + std::string(name)) return pair & kLeft;
    if (short_sides && word == 'r' + std::string(name)) return pair & kRight;
    if (!word.starts_with(name)) continue;
    auto side = std::string_view(word).substr(name.size());
    if (side == "left" || side == "_left") return pair & kLeft;
    if (side == "right" || side == "_right") return pair & kRight;
  }
  return 0;
}

std::expected<Key, KeysError> parse_key(std::string_view part) {
  auto trimmed = trim(part);
  auto word = lower_case(trimmed);
  for (int code = 0; !word.empty() && code < kKeyCount; ++code) {
    auto& row = kKeys[code];
    if (word == lower_case(row.name) || std::ranges::count(row.more_words, word) > 0) {
      return Key(code);
    }
  }
  return std::unexpected(KeysError{KeysError::Kind::UnknownKey, trimmed});
}

std::string join(const std::vector<std::string>& parts) {
  std::string result;
  for (auto& part : parts) result += (result.empty() ? "" : "+") + part;
  return result;
}

}  // namespace

std::string KeysError::text() const {
  switch (kind) {
    case Kind::HotkeyNotFound:
      return "Hotkey with id " + detail + " not found";
    case Kind::HotkeyAlreadyRegistered:
      return "Hotkey already registered: " + detail;
    case Kind::EventLoopNotRunning:
      return "Event loop not running";
    case Kind::Platform:
      return "Platform error: " + detail;
    case Kind::EmptyHotkey:
      return "Hotkey cannot be empty (must have at least a key or modifiers)";
    case Kind::InvalidFormat:
      return "Invalid hotkey format: " + detail;
    case Kind::UnknownKey:
      return "Unknown key: " + detail;
  }
  return {};
}

std::expected<Hotkey, KeysError> make_hotkey(Modifiers modifiers, Key key) {
  if (modifiers == 0 && key == Key::None) {
    return std::unexpected(KeysError{KeysError::Kind::EmptyHotkey, {}});
  }
  return Hotkey{modifiers, key};
}

std::expected<Hotkey, KeysError> parse_hotkey(std::string_view text) {
  auto trimmed = trim(text);
  std::string_view rest = trimmed;
  Hotkey result;
  while (!rest.empty()) {
    auto part = rest.substr(0, rest.find('+'));
    rest.remove_prefix(std::min(part.size() + 1, rest.size()));
    if (part.empty()) continue;
    if (auto modifier = parse_modifier(part)) {
      result.modifiers |= modifier;
      continue;
    }
    if (result.key != Key::None) {
      return std::unexpected(KeysError{
          KeysError::Kind::InvalidFormat,
          "Multiple keys specified: already have a key, found '" + std::string(part) + "'"});
    }
    auto key = parse_key(part);
    if (!key) return std::unexpected(key.error());
    result.key = *key;
  }
  return make_hotkey(result.modifiers, result.key);
}

std::string format_hotkey(const Hotkey& hotkey) {
  constexpr std::string_view kWords[] = {"ctrl", "alt", "shift", "super"};  // as kModifierPairs
  std::vector<std::string> parts;
  for (int i = 0; i < 4; ++i) {
    auto held = hotkey.modifiers & kModifierPairs[i];
    if (held == 0) continue;
    bool either = held == kModifierPairs[i];
    parts.push_back(std::string(kWords[i]) + (either ? "" : held & kLeft ? "_left" : "_right"));
  }
  if (hotkey.key != Key::None) parts.push_back(lower_case(name_of(hotkey.key)));
  return join(parts);
}

std::string display_text(const Hotkey& hotkey) {
  constexpr std::string_view kWords[] = {"Ctrl", "Opt", "Shift", "Cmd"};  // as kModifierPairs
  std::vector<std::string> parts;
  for (int i = 0; i < 4; ++i) {
    auto held = hotkey.modifiers & kModifierPairs[i];
    if (held == 0) continue;
    bool either = held == kModifierPairs[i];
    parts.push_back(std::string(kWords[i]) + (either ? "" : held & kLeft ? "Left" : "Right"));
  }
  if (hotkey.modifiers & Fn) parts.push_back("Fn");
  if (hotkey.key != Key::None) parts.push_back(std::string(name_of(hotkey.key)));
  return parts.empty() ? "(none)" : join(parts);
}

std::string_view name_of(Key key) {
  return key == Key::None ? std::string_view() : kKeys[std::size_t(key)].name;
}

Key key_at(std::uint32_t position, std::uint32_t symbol) {
  auto find = [](auto fits) {
    auto row = std::ranges::find_if(kKeys, fits);
    return row == std::end(kKeys) ? Key::None : Key(row - std::begin(kKeys));
  };
  auto is_letter = [](const KeyRow& row) { return &row <= &kKeys[std::size_t(Key::Z)]; };
  auto gives_symbol = [&](const KeyRow& row) { return symbol != 0 && row.symbol == symbol; };
  auto stands_here = [&](const KeyRow& row) { return position != 0 && row.position == position; };

  auto key = find([&](auto& row) { return gives_symbol(row) && row.named == Named::BySymbol; });
  if (key == Key::None) {
    key = find([&](auto& row) { return stands_here(row) && !is_letter(row); });
  }
  // On a letter's place: other layouts have punctuation there, or no Latin letters at all.
  if (key == Key::None) key = find(gives_symbol);
  if (key == Key::None) key = find(stands_here);
  return key;
}

bool is_reported(Key key) {
  auto& row = kKeys[std::size_t(key)];
  return is_mouse_button(key) || row.position != 0 || row.symbol != 0;
}

bool types_text(const Hotkey& hotkey) {
  if (hotkey.key == Key::None || (hotkey.modifiers & (Ctrl | Opt)) != 0) return false;
  return xkb_keysym_to_utf32(kKeys[std::size_t(hotkey.key)].symbol) != 0;
}

bool matches(Modifiers wanted, Modifiers held) {
  for (auto pair : kModifierPairs) {
    auto side = wanted & pair;
    if (side == 0 ? (held & pair) != 0 : (held & side) == 0) return false;
  }
  return (wanted & Fn) == (held & Fn);
}

bool same_chord(const Hotkey& a, const Hotkey& b) {
  if (a.key != b.key || ((a.modifiers ^ b.modifiers) & Fn) != 0) return false;
  return std::ranges::all_of(kModifierPairs, [&](Modifiers pair) {
    auto in_a = a.modifiers & pair, in_b = b.modifiers & pair;
    return in_a == in_b || (in_a & in_b) != 0;
  });
}

}  // namespace quillvox::keys
