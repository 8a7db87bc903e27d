// Asking the program that owns the clipboard for its content. For this folder alone: others save
// and read it through clipboard.h.
#pragma once

#include <deque>

#include "base/time.h"
#include "system/desktop/clipboard.h"

namespace quillvox::desktop {

// A window that is never shown, for talking about selections.
xcb_window_t make_hidden_window(const X11Connection& x);

// For one attempt, on a connection of its own: an answer that comes too late is nobody's then.
class ClipboardReader {
 public:
  static std::optional<ClipboardReader> open(std::string_view selection);

  // As Clipboard::save and Clipboard::read have it.
  std::expected<ClipboardContent, ClipboardError> read_all(std::chrono::milliseconds patience);
  std::expected<ClipboardItem, ClipboardError> read_one(std::string_view target);

 private:
  ClipboardReader(X11Connection x, std::string_view selection);

  std::vector<std::string> names(base::ByteView atoms);
  std::expected<ClipboardItem, ClipboardError> read(xcb_atom_t target, std::size_t room,
                                                    std::chrono::milliseconds patience);
  std::expected<ClipboardItem, ClipboardError> read_pieces(std::size_t room,
                                                           std::chrono::milliseconds patience);
  std::expected<std::size_t, ClipboardError> take_property(ClipboardItem& item, std::size_t room);
  template <class Wanted>
  X11Owned<xcb_generic_event_t> wait(std::chrono::milliseconds patience, Wanted wanted);

  const base::MonotonicTime end_;
  X11Connection x_;
  xcb_atom_t selection_;
  xcb_window_t window_;
  xcb_atom_t property_;
  std::deque<X11Owned<xcb_generic_event_t>> queued_;
};

}  // namespace quillvox::desktop
