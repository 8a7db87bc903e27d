// A program with one text field, as far as X11 sees: its window has the focus, and when it is told
// to paste it takes the text from the clipboard.
#pragma once

#include <atomic>
#include <chrono>
#include <functional>
#include <string>
#include <thread>
#include <vector>

#include "base/watch.h"
#include "support/eventually.h"
#include "system/desktop/active_window.h"
#include "system/desktop/clipboard.h"

namespace quillvox::delivery {

using tests::eventually;

class TargetProgram {
 public:
  // Opens the window and waits until it is in front. `on_paste` runs when Ctrl+V arrives; without
  // it the text is read.
  explicit TargetProgram(std::function<void()> on_paste = {}) : on_paste_(std::move(on_paste)) {
    std::uint32_t events = XCB_EVENT_MASK_KEY_PRESS;
    xcb_create_window(x_, XCB_COPY_FROM_PARENT, window, x_.root(), 0, 0, 200, 100, 0,
                      XCB_WINDOW_CLASS_INPUT_OUTPUT, XCB_COPY_FROM_PARENT, XCB_CW_EVENT_MASK,
                      &events);
    xcb_map_window(x_, window);
    xcb_flush(x_);
    in_front = eventually([&] {
      auto now = desktop::active_window(looks_);
      return now.active == window && now.focus_in_active;
    });
    thread_ = std::jthread([this] { run(); });
  }

  ~TargetProgram() { close(); }

  void close() {
    if (!thread_.joinable()) return;
    closing_ = true;
    xcb_client_message_event_t wake{};
    wake.response_type = XCB_CLIENT_MESSAGE;
    wake.format = 32;
    wake.window = window;
    xcb_send_event(looks_, false, window, 0, reinterpret_cast<const char*>(&wake));
    xcb_flush(looks_);
    thread_.join();
    xcb_destroy_window(x_, window);
    xcb_flush(x_);
  }

  desktop::X11Connection& x() { return x_; }

  void copy(std::string_view text) {
    auto content = std::make_shared<const desktop::ClipboardContent>(desktop::passing_text(text));
    clipboard_->replace(clipboard_->stamp().value(), std::move(content));
  }

 private:
  desktop::X11Connection x_ = desktop::X11Connection::open().value();
  desktop::X11Connection looks_ = desktop::X11Connection::open().value();
  std::unique_ptr<desktop::Clipboard> clipboard_ = desktop::Clipboard::open().value();

 public:
  const xcb_window_t window = xcb_generate_id(x_);
  bool in_front = false;
  base::Watch<std::vector<std::string>> pasted;

 private:
  void run() {
    while (desktop::X11Owned<xcb_generic_event_t> event{xcb_wait_for_event(x_)}) {
      if (closing_) return;
      if ((event->response_type & 0x7f) != XCB_KEY_PRESS) continue;
      auto& key = reinterpret_cast<xcb_key_press_event_t&>(*event);
      constexpr int kV = 55;
      if (key.detail != kV || !(key.state & XCB_MOD_MASK_CONTROL)) continue;
      if (on_paste_)
        on_paste_();
      else
        take_text();
    }
  }

  void take_text() {
    auto text = clipboard_->read("UTF8_STRING");
    pasted.change([&](auto& all) {
      all.push_back(text ? std::string(base::as_text(text->bytes)) : "nothing");
      return true;
    });
  }

  std::function<void()> on_paste_;
  std::atomic<bool> closing_ = false;
  std::jthread thread_;
};

}  // namespace quillvox::delivery
