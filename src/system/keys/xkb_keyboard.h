// The user's keyboard, as the X server describes it at this moment. For this folder alone.
#pragma once

#include <xkbcommon/xkbcommon-x11.h>
#include <xkbcommon/xkbcommon.h>

#include <memory>
#include <optional>

#include "system/desktop/x11_connection.h"

namespace quillvox::keys {

struct XkbKeyboard {
  static std::optional<XkbKeyboard> read(const desktop::X11Connection& x);

  xkb_layout_index_t active_layout() const {
    return xkb_state_serialize_layout(state.get(), XKB_STATE_LAYOUT_EFFECTIVE);
  }

  struct Unref {
    void operator()(xkb_context* value) const { xkb_context_unref(value); }
    void operator()(xkb_keymap* value) const { xkb_keymap_unref(value); }
    void operator()(xkb_state* value) const { xkb_state_unref(value); }
  };
  std::unique_ptr<xkb_context, Unref> context;
  std::unique_ptr<xkb_keymap, Unref> map;
  std::unique_ptr<xkb_state, Unref> state;
};

}  // namespace quillvox::keys
