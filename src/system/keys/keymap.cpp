/*
 * Turns the X server's keymap and its modifier mapping into tables indexed by place, the key code
 * less 8, and works out from them which passive grabs cover a hotkey. Keymap::read fills the
 * tables in one go; states and grabs only look things up in them. So after a change of layout the
 * map has to be read again and the grabs made anew. X tells modifiers by state bits and not by
 * side, hence the detour from sided modifiers over the keys that set them to X states.
 */
#include "system/keys/keymap.h"

#include <algorithm>
#include <bit>
#include <utility>

#include "system/keys/xkb_keyboard.h"

namespace quillvox::keys {
namespace {

// X gives the numbers 4 to 7 to the wheel, so the side buttons start at 8.
constexpr std::pair<Key, std::uint8_t> kButtons[] = {{Key::MouseLeft, 1},
                                                     {Key::MouseMiddle, 2},
                                                     {Key::MouseRight, 3},
                                                     {Key::MouseX1, 8},
                                                     {Key::MouseX2, 9}};

// Meta counts as Alt, and AltGr as the right Alt. Zero means that the key is no modifier of a
// hotkey, and read() then enters it among the ordinary keys; Caps Lock is such a one.
Modifiers modifier_of(xkb_keysym_t symbol) {
  switch (symbol) {
    case XKB_KEY_Shift_L:
      return ShiftLeft;
    case XKB_KEY_Shift_R:
      return ShiftRight;
    case XKB_KEY_Control_L:
      return CtrlLeft;
    case XKB_KEY_Control_R:
      return CtrlRight;
    case XKB_KEY_Alt_L:
    case XKB_KEY_Meta_L:
      return OptLeft;
    case XKB_KEY_Alt_R:
    case XKB_KEY_Meta_R:
    case XKB_KEY_ISO_Level3_Shift:
      return OptRight;
    case XKB_KEY_Super_L:
      return CmdLeft;
    case XKB_KEY_Super_R:
      return CmdRight;
    default:
      return 0;
  }
}

// What the key gives without Shift, at level 0. A key with fewer layouts than asked for answers
// with its last one. One without layouts is sorted out first, as `layouts - 1` would wrap around.
xkb_keysym_t symbol_of(xkb_keymap* map, xkb_keycode_t key, xkb_layout_index_t layout) {
  auto layouts = xkb_keymap_num_layouts_for_key(map, key);
  if (layouts == 0) return XKB_KEY_NoSymbol;
  const xkb_keysym_t* symbols = nullptr;
  int count =
      xkb_keymap_key_get_syms_by_level(map, key, std::min(layout, layouts - 1), 0, &symbols);
  return count > 0 ? symbols[0] : XKB_KEY_NoSymbol;
}

// Such as Shift, where Alt and Shift together switch the layout.
bool switches_layout(xkb_keymap* map, xkb_keycode_t key) {
  // Level 0 is what the key means on its own, so the search starts above it.
  for (xkb_level_index_t level = 1; level < xkb_keymap_num_levels_for_key(map, key, 0); ++level) {
    const xkb_keysym_t* symbols = nullptr;
    const int count = xkb_keymap_key_get_syms_by_level(map, key, 0, level, &symbols);
    for (int i = 0; i < count; ++i) {
      if (symbols[i] >= XKB_KEY_ISO_Next_Group && symbols[i] <= XKB_KEY_ISO_Last_Group_Lock) {
        return true;
      }
    }
  }
  return false;
}

// With Russian first and US second this is 1, so that hotkeys with letters can be found. Without
// an `a` in any layout it is the first one.
xkb_layout_index_t latin_layout(xkb_keymap* map) {
  for (xkb_layout_index_t layout = 0; layout < xkb_keymap_num_layouts(map); ++layout) {
    for (int key = kFirstKeyCode; key < 256; ++key) {
      if (symbol_of(map, key, layout) == XKB_KEY_a) return layout;
    }
  }
  return 0;
}

}  // namespace

std::optional<Keymap> Keymap::read(const desktop::X11Connection& x) {
  std::unique_ptr<xkb_context, XkbKeyboard::Unref> context(
      xkb_context_new(XKB_CONTEXT_NO_DEFAULT_INCLUDES));
  auto device = xkb_x11_get_core_keyboard_device_id(x);
  std::unique_ptr<xkb_keymap, XkbKeyboard::Unref> map(
      xkb_x11_keymap_new_from_device(context.get(), x, device, XKB_KEYMAP_COMPILE_NO_FLAGS));
  auto rows = x.reply(xcb_get_modifier_mapping_reply, xcb_get_modifier_mapping(x));
  if (!map || !rows) return {};

  Keymap result;
  result.keys_.fill(Key::None);
  auto layout = latin_layout(map.get());
  std::array<xkb_keysym_t, 256> symbols{};
  for (int code = kFirstKeyCode; code < 256; ++code) {
    symbols[code] = symbol_of(map.get(), code, layout);
    auto place = code - kFirstKeyCode;
    result.modifiers_[place] = modifier_of(symbols[code]);
    // Gathered by modifier and not by key: one key that switches marks every key of the same
    // modifier and side.
    if (switches_layout(map.get(), code)) result.switches_ |= result.modifiers_[place];
    if (result.modifiers_[place] == 0) result.keys_[place] = key_at(place, symbols[code]);
  }

  // Eight rows of key codes: the keys that set Shift, Lock, Control and Mod1 to Mod5.
  auto* codes = xcb_get_modifier_mapping_keycodes(rows->get());
  int width = (*rows)->keycodes_per_modifier;
  std::array<std::uint16_t, 256> state_of{};
  // The row is the index divided by the width: with four codes to a row, index 9 lies in row 2,
  // Control, and sets bit 4. Unused slots hold code 0, which the loops from kFirstKeyCode on don't
  // look at.
  for (int i = 0; i < 8 * width; ++i) state_of[codes[i]] |= 1 << i / width;
  for (int code = kFirstKeyCode; code < 256; ++code) {
    if (state_of[code] == 0) continue;
    auto symbol = symbols[code];
    if (symbol == XKB_KEY_Caps_Lock || symbol == XKB_KEY_Num_Lock ||
        symbol == XKB_KEY_Scroll_Lock) {
      result.locks_ |= state_of[code];
    }
    // The number of the modifier's bit is the index into states_. Keys that share a modifier may
    // set different X states, and each is kept.
    if (auto modifier = result.modifiers_[code - kFirstKeyCode]) {
      result.states_[std::countr_zero(modifier)].insert(state_of[code]);
    }
  }
  return result;
}

// What X may call it while these are held. Right Alt, for one, is AltGr in some layouts.
std::set<std::uint16_t> Keymap::states(Modifiers held) const {
  std::set<std::uint16_t> result{0};
  for (int bit = 0; bit < 9; ++bit) {
    if ((held & 1u << bit) == 0) continue;
    // Each held modifier multiplies the combinations: Ctrl with {4} and right Alt with {8, 128}
    // make {12, 132}.
    std::set<std::uint16_t> with_this;
    for (auto before : result) {
      for (auto state : states_[bit]) with_this.insert(before | state);
    }
    result = std::move(with_this);  // empty: this keyboard has no such modifier
  }
  return result;
}

std::set<Grab> Keymap::grabs(const Hotkey& hotkey) const {
  std::set<Grab> result;
  auto add = [&](bool button, int code, Modifiers held) {
    auto wanted = states(held);
    // A modifier that switches the layout sets no state when pressed after another one, so the
    // state without it is wanted too: for Alt+Shift, 8 as well as 9. Held alone it sets its state
    // as usual.
    for (Modifiers one = 1; one < 0x200; one <<= 1) {
      if ((held & switches_ & one) && held != one) wanted.merge(states(held & ~one));
    }
    for (int state : wanted) {
      // Every combination of the locks: they must not keep the hotkey from working.
      int locks = 0;
      do {
        result.insert(
            {button, static_cast<std::uint8_t>(code), static_cast<std::uint16_t>(state | locks)});
        // Steps through the subsets of the lock bits: for 18 it goes 0, 2, 16, 18 and back to 0,
        // which ends the loop. Without locks there is one pass.
        locks = (locks - locks_) & locks_;
      } while (locks != 0);
    }
  };

  for (Modifiers held = 0; held < 0x200; ++held) {
    if (!matches(hotkey.modifiers, held)) continue;
    if (is_mouse_button(hotkey.key)) {
      add(true, button_number(hotkey.key), held);
      continue;
    }
    // X names the state from before the press. A chord of modifiers alone therefore needs a grab
    // for each of its keys, with the others held: Ctrl+Shift gives Ctrl while Shift is down, and
    // Shift while Ctrl is down.
    for (int place = 0; place < 256 - kFirstKeyCode; ++place) {
      if (hotkey.key != Key::None && keys_[place] == hotkey.key) {
        add(false, place + kFirstKeyCode, held);
      } else if (hotkey.key == Key::None && (modifiers_[place] & held) != 0) {
        // The last modifier of the chord to go down.
        add(false, place + kFirstKeyCode, held & ~modifiers_[place]);
      }
    }
  }
  return result;
}

// `button` must be one of kButtons, as the result of the search is used without a check; grabs()
// asks is_mouse_button first.
std::uint8_t button_number(Key button) {
  return std::ranges::find(kButtons, button, &std::pair<Key, std::uint8_t>::first)->second;
}

Key mouse_button(std::uint32_t number) {
  auto found = std::ranges::find(kButtons, number, &std::pair<Key, std::uint8_t>::second);
  return found == std::end(kButtons) ? Key::None : found->first;
}

}  // namespace quillvox::keys
