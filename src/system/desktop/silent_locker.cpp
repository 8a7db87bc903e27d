#include "system/desktop/silent_locker.h"

namespace quillvox::desktop {
namespace {

constexpr int kLooks = 5;

}  // namespace

std::optional<SilentLocker> SilentLocker::watch(std::chrono::nanoseconds patience) {
  auto x = X11Connection::open();
  if (!x) return {};
  const std::uint32_t events = XCB_EVENT_MASK_SUBSTRUCTURE_NOTIFY;
  xcb_change_window_attributes(*x, x->root(), XCB_CW_EVENT_MASK, &events);
  xcb_flush(*x);
  return SilentLocker(std::move(*x), patience);
}

bool SilentLocker::is_there() {
  follow_windows();
  const auto now = std::chrono::steady_clock::now();
  if (covers_.empty()) {
    times_held_ = 0;
  } else if (times_held_ < kLooks && now >= next_look_) {
    next_look_ = now + pause();
    times_held_ = keyboard_is_held() ? times_held_ + 1 : 0;
  }
  return times_held_ == kLooks;
}

std::chrono::nanoseconds SilentLocker::pause() const {
  return patience_ / (kLooks + 1);
}

void SilentLocker::follow_windows() {
  while (X11Owned<xcb_generic_event_t> event{xcb_poll_for_event(x_)}) {
    const auto type = event_type(*event);
    if (type == XCB_MAP_NOTIFY) {
      auto& shown = event_as<xcb_map_notify_event_t>(*event);
      if (!shown.override_redirect || !covers_screen(shown.window)) continue;
      covers_.push_back(shown.window);
      // The locker takes the keyboard first.
      next_look_ = std::chrono::steady_clock::now() + pause();
    } else if (type == XCB_UNMAP_NOTIFY) {  // comes before a window's end, too
      std::erase(covers_, event_as<xcb_unmap_notify_event_t>(*event).window);
    }
  }
}

bool SilentLocker::covers_screen(xcb_window_t window) const {
  // What programs draw on when they put all windows together is the server's own.
  if ((window & ~xcb_get_setup(x_)->resource_id_mask) == 0) return false;
  const auto place = x_.reply(xcb_get_geometry_reply, xcb_get_geometry(x_, window));
  const auto screen = x_.reply(xcb_get_geometry_reply, xcb_get_geometry(x_, x_.root()));
  return place && screen && (*place)->x <= 0 && (*place)->y <= 0 &&
         (*place)->x + (*place)->width >= (*screen)->width &&
         (*place)->y + (*place)->height >= (*screen)->height;
}

// The server tells only those who want it themselves.
bool SilentLocker::keyboard_is_held() const {
  const auto taken = x_.reply(xcb_grab_keyboard_reply,
                              xcb_grab_keyboard(x_, false, x_.root(), XCB_CURRENT_TIME,
                                                XCB_GRAB_MODE_ASYNC, XCB_GRAB_MODE_ASYNC));
  if (!taken) return false;
  if ((*taken)->status != XCB_GRAB_STATUS_SUCCESS) return true;
  xcb_ungrab_keyboard(x_, XCB_CURRENT_TIME);
  xcb_flush(x_);
  return false;
}

}  // namespace quillvox::desktop
