/*
 * Asks the X server what the keyboard is doing, to find the strokes that paste and to tell whether
 * anything is held down. For the strokes it opens a connection of its own, has xkbcommon build the
 * device's keymap and state, and searches the keymap for a key that gives the wanted symbol. The
 * check for held keys uses the caller's connection instead. Nothing is kept between calls, so a
 * changed layout counts from the next call on.
 */
#include "platform/keyboard_layout.h"

#include <xkbcommon/xkbcommon-x11.h>
#include <xkbcommon/xkbcommon.h>

#include <algorithm>
#include <memory>

namespace quillvox::platform {
namespace {

// The overload is picked by the pointer's type, so one deleter serves all three kinds of handle.
struct Unref {
  void operator()(xkb_context* value) const { xkb_context_unref(value); }
  void operator()(xkb_keymap* value) const { xkb_keymap_unref(value); }
  void operator()(xkb_state* value) const { xkb_state_unref(value); }
};
template <class T>
using Owned = std::unique_ptr<T, Unref>;

// The key that gives the symbol without any modifier under this layout; 0: none does.
std::uint8_t key_for(xkb_keymap* map, xkb_layout_index_t layout, xkb_keysym_t symbol) {
  // X11 keycodes lie between 8 and 255, so they fit the narrower type, and 0 stays free to mean
  // that no key was found.
  for (auto key = xkb_keymap_min_keycode(map); key <= xkb_keymap_max_keycode(map); ++key) {
    // A key may have fewer layouts than the keymap as a whole; it has no symbol of its own under
    // this one.
    if (layout >= xkb_keymap_num_layouts_for_key(map, key)) continue;
    const xkb_keysym_t* symbols = nullptr;
    int count = xkb_keymap_key_get_syms_by_level(map, key, layout, 0, &symbols);
    // Level 0 is the one without Shift. A key that gives several symbols at once doesn't count,
    // and of several fitting keys the lowest code wins.
    if (count == 1 && symbols[0] == symbol) return static_cast<std::uint8_t>(key);
  }
  return 0;
}

// Keys such as Control have one layout, whatever the others do.
std::uint8_t key_for(xkb_keymap* map, xkb_keysym_t symbol) {
  return key_for(map, 0, symbol);
}

// The modifier goes down first and comes up last, so that the key is struck while it is held:
// Control down, V down, V up, Control up.
std::array<KeyStroke, 4> chord(std::uint8_t modifier, std::uint8_t key) {
  return {{{modifier, true}, {key, true}, {key, false}, {modifier, false}}};
}

}  // namespace

std::optional<std::array<KeyStroke, 4>> paste_chord() {
  auto x = X11Connection::open();
  // The extension has to be set up on this connection before the calls below can ask for the
  // device.
  if (!x || !xkb_x11_setup_xkb_extension(
                *x, XKB_X11_MIN_MAJOR_XKB_VERSION, XKB_X11_MIN_MINOR_XKB_VERSION,
                XKB_X11_SETUP_XKB_EXTENSION_NO_FLAGS, nullptr, nullptr, nullptr, nullptr)) {
    return {};
  }
  auto keyboard = xkb_x11_get_core_keyboard_device_id(*x);
  Owned<xkb_context> context(xkb_context_new(XKB_CONTEXT_NO_FLAGS));
  if (!context || keyboard < 0) return {};
  Owned<xkb_keymap> map(
      xkb_x11_keymap_new_from_device(context.get(), *x, keyboard, XKB_KEYMAP_COMPILE_NO_FLAGS));
  if (!map) return {};
  Owned<xkb_state> state(xkb_x11_state_new_from_device(map.get(), *x, keyboard));
  if (!state) return {};

  // Toolkits look for the shortcut under the active layout first, then under the others in order.
  auto active = xkb_state_serialize_layout(state.get(), XKB_STATE_LAYOUT_EFFECTIVE);
  auto v = key_for(map.get(), active, XKB_KEY_v);
  // With Russian active as layout 0 and English as layout 1, the search above finds nothing,
  // layout 0 again gives nothing, and layout 1 gives the key.
  for (xkb_layout_index_t layout = 0; v == 0 && layout < xkb_keymap_num_layouts(map.get());
       ++layout) {
    v = key_for(map.get(), layout, XKB_KEY_v);
  }
  auto control = key_for(map.get(), XKB_KEY_Control_L);
  if (v != 0 && control != 0) return chord(control, v);

  auto shift = key_for(map.get(), XKB_KEY_Shift_L);
  auto insert = key_for(map.get(), XKB_KEY_Insert);
  if (shift != 0 && insert != 0) return chord(shift, insert);
  return {};
}

bool any_key_held(const X11Connection& x) {
  constexpr unsigned kButtons = XCB_BUTTON_MASK_1 | XCB_BUTTON_MASK_2 | XCB_BUTTON_MASK_3 |
                                XCB_BUTTON_MASK_4 | XCB_BUTTON_MASK_5;
  auto keys = x.reply(xcb_query_keymap_reply, xcb_query_keymap(x));
  auto pointer = x.reply(xcb_query_pointer_reply, xcb_query_pointer(x, x.root()));
  if (!keys || !pointer) return true;  // who can't know must not type
  // The keymap comes as 32 bytes with one bit for each key, so a byte other than 0 means a key is
  // down. The pointer's mask also carries modifiers, which kButtons leaves out.
  return std::ranges::any_of((*keys)->keys, [](std::uint8_t eight) { return eight != 0; }) ||
         ((*pointer)->mask & kButtons) != 0;
}

}  // namespace quillvox::platform
