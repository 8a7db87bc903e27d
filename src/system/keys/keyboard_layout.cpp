#include "system/keys/keyboard_layout.h"

#define explicit explicit_  // a C header that uses the word as a name
#include <xcb/xkb.h>
#undef explicit

#include <algorithm>
#include <initializer_list>

#include "system/keys/xkb_keyboard.h"

namespace quillvox::keys {
namespace {

// The key that gives the symbol without any modifier under this layout; 0: none does.
std::uint8_t key_for(xkb_keymap* map, xkb_layout_index_t layout, xkb_keysym_t symbol) {
  for (auto key = xkb_keymap_min_keycode(map); key <= xkb_keymap_max_keycode(map); ++key) {
    if (layout >= xkb_keymap_num_layouts_for_key(map, key)) continue;
    const xkb_keysym_t* symbols = nullptr;
    int count = xkb_keymap_key_get_syms_by_level(map, key, layout, 0, &symbols);
    if (count == 1 && symbols[0] == symbol) return static_cast<std::uint8_t>(key);
  }
  return 0;
}

// Toolkits look for a shortcut under the active layout first, then under the others in order. Keys
// such as Control have one layout, whatever the others do.
std::uint8_t key_for(const XkbKeyboard& keyboard, xkb_keysym_t symbol) {
  auto* map = keyboard.map.get();
  auto key = key_for(map, keyboard.active_layout(), symbol);
  for (xkb_layout_index_t layout = 0; key == 0 && layout < xkb_keymap_num_layouts(map); ++layout) {
    key = key_for(map, layout, symbol);
  }
  return key;
}

constexpr std::uint32_t kModifierTime = 12;  // milliseconds; without, some programs paste twice

// Those who have turned on slow keys must hold each one for a while before it counts.
std::uint32_t slow_keys_delay(const desktop::X11Connection& x) {
  const auto controls =
      x.reply(xcb_xkb_get_controls_reply, xcb_xkb_get_controls(x, XCB_XKB_ID_USE_CORE_KBD));
  const bool on = controls && (*controls)->enabledControls & XCB_XKB_BOOL_CTRL_SLOW_KEYS;
  return on ? (*controls)->slowKeysDelay + kModifierTime : 0;
}

// Presses the keys in their order and lets them go in reverse.
std::optional<std::vector<KeyStroke>> chord(const XkbKeyboard& keyboard, std::uint32_t delay,
                                            std::initializer_list<xkb_keysym_t> symbols) {
  std::vector<KeyStroke> strokes;
  for (auto symbol : symbols) {
    auto key = key_for(keyboard, symbol);
    if (key == 0) return {};
    strokes.push_back({key, true, strokes.empty() ? 0 : std::max(delay, kModifierTime)});
  }
  for (auto pressed = symbols.size(); pressed-- > 0;) strokes.push_back({strokes[pressed].key});
  strokes[symbols.size()].after = delay;
  return strokes;
}

}  // namespace

std::optional<XkbKeyboard> XkbKeyboard::read(const desktop::X11Connection& x) {
  if (!xkb_x11_setup_xkb_extension(x, XKB_X11_MIN_MAJOR_XKB_VERSION, XKB_X11_MIN_MINOR_XKB_VERSION,
                                   XKB_X11_SETUP_XKB_EXTENSION_NO_FLAGS, nullptr, nullptr, nullptr,
                                   nullptr)) {
    return {};
  }
  const auto device = xkb_x11_get_core_keyboard_device_id(x);
  XkbKeyboard keyboard;
  keyboard.context.reset(xkb_context_new(XKB_CONTEXT_NO_FLAGS));
  if (!keyboard.context || device < 0) return {};
  keyboard.map.reset(xkb_x11_keymap_new_from_device(keyboard.context.get(), x, device,
                                                    XKB_KEYMAP_COMPILE_NO_FLAGS));
  if (!keyboard.map) return {};
  keyboard.state.reset(xkb_x11_state_new_from_device(keyboard.map.get(), x, device));
  if (!keyboard.state) return {};
  return keyboard;
}

std::optional<std::vector<KeyStroke>> strokes_of(Shortcut shortcut) {
  const auto x = desktop::X11Connection::open();
  const auto keyboard = x ? XkbKeyboard::read(*x) : std::nullopt;
  if (!keyboard) return {};
  const auto of = [&, delay = slow_keys_delay(*x)](std::initializer_list<xkb_keysym_t> symbols) {
    return chord(*keyboard, delay, symbols);
  };
  std::optional<std::vector<KeyStroke>> strokes;
  switch (shortcut) {
    case Shortcut::CtrlV:
      strokes = of({XKB_KEY_Control_L, XKB_KEY_v});
      break;
    case Shortcut::CtrlShiftV:
      strokes = of({XKB_KEY_Control_L, XKB_KEY_Shift_L, XKB_KEY_v});
      break;
    case Shortcut::ShiftInsert:
      break;
    case Shortcut::Enter:
      return of({XKB_KEY_Return});
    case Shortcut::CtrlEnter:
      return of({XKB_KEY_Control_L, XKB_KEY_Return});
    case Shortcut::SuperEnter:
      return of({XKB_KEY_Super_L, XKB_KEY_Return});
  }
  return strokes ? strokes : of({XKB_KEY_Shift_L, XKB_KEY_Insert});
}

bool any_key_held(const desktop::X11Connection& x) {
  constexpr unsigned kButtons = XCB_BUTTON_MASK_1 | XCB_BUTTON_MASK_2 | XCB_BUTTON_MASK_3 |
                                XCB_BUTTON_MASK_4 | XCB_BUTTON_MASK_5;
  auto keys = x.reply(xcb_query_keymap_reply, xcb_query_keymap(x));
  auto pointer = x.reply(xcb_query_pointer_reply, xcb_query_pointer(x, x.root()));
  if (!keys || !pointer) return true;  // who can't know must not type
  return std::ranges::any_of((*keys)->keys, [](std::uint8_t eight) { return eight != 0; }) ||
         ((*pointer)->mask & kButtons) != 0;
}

}  // namespace quillvox::keys
