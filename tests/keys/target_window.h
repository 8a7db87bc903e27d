// A window in front, as a program that the user types into would have it.
#pragma once

#include <gtest/gtest.h>

#include <chrono>
#include <functional>
#include <string>
#include <thread>
#include <vector>

#include "system/desktop/active_window.h"
#include "system/desktop/x11_connection.h"
#include "system/keys/key_sender.h"

namespace quillvox::test {

inline bool within(std::chrono::milliseconds time, const std::function<bool()>& true_at_last) {
  auto end = std::chrono::steady_clock::now() + time;
  while (!true_at_last()) {
    if (std::chrono::steady_clock::now() > end) return false;
    std::this_thread::sleep_for(std::chrono::milliseconds(1));
  }
  return true;
}

class TargetWindow {
 public:
  TargetWindow() : x_(desktop::X11Connection::open().value()) {
    window_ = xcb_generate_id(x_);
    std::uint32_t events[] = {XCB_EVENT_MASK_KEY_PRESS | XCB_EVENT_MASK_KEY_RELEASE |
                              XCB_EVENT_MASK_BUTTON_PRESS | XCB_EVENT_MASK_BUTTON_RELEASE};
    xcb_create_window(x_, XCB_COPY_FROM_PARENT, window_, x_.root(), 0, 0, 300, 200, 0,
                      XCB_WINDOW_CLASS_INPUT_OUTPUT, XCB_COPY_FROM_PARENT, XCB_CW_EVENT_MASK,
                      events);
    xcb_map_window(x_, window_);
    xcb_flush(x_);
    EXPECT_TRUE(within(std::chrono::seconds(20), [&] {
      auto now = desktop::active_window(x_);
      return now.active == window_ && now.focus_in_active;
    }));
  }

  xcb_window_t id() const { return window_; }
  desktop::X11Connection& connection() { return x_; }

  // What arrived since the last call: "+38 -38" for key code 38 pressed and released, "+b1 -b1" for
  // a mouse button. Repeats of a held key are left out.
  std::string received() {
    x_.synchronize();
    std::string result, last;
    while (desktop::X11Owned<xcb_generic_event_t> event{xcb_poll_for_event(x_)}) {
      auto type = event->response_type & 0x7f;
      if (type < XCB_KEY_PRESS || type > XCB_BUTTON_RELEASE) continue;
      bool down = type == XCB_KEY_PRESS || type == XCB_BUTTON_PRESS;
      bool button = type >= XCB_BUTTON_PRESS;
      auto detail = reinterpret_cast<xcb_key_press_event_t*>(event.get())->detail;
      auto text = (down ? "+" : "-") + std::string(button ? "b" : "") + std::to_string(detail);
      if (text == last) continue;
      result += (result.empty() ? "" : " ") + text;
      last = text;
    }
    return result;
  }

 private:
  desktop::X11Connection x_;
  xcb_window_t window_;
};

}  // namespace quillvox::test
