// The mouse button that stands in for the dictation key.
#pragma once

#include <xcb/xproto.h>

#include <condition_variable>
#include <cstdint>
#include <functional>
#include <mutex>
#include <optional>
#include <vector>

#include "base/budget.h"

namespace quillvox::keys {

enum class MouseButton : std::uint8_t { Middle, Back, Forward };

// Belongs to a registration of the dictation key. Any thread may call it.
class DictationMouse {
 public:
  // Called whenever wanted_buttons() may have changed, until the end of the registration.
  void on_change(std::function<void()> changed);

  void set_button(std::optional<MouseButton> button);
  std::optional<MouseButton> button() const;

  // Waits until the user presses a button while `window` is the active one; that click reaches no
  // application. Nothing when the budget ended first.
  std::optional<MouseButton> capture(xcb_window_t window, const base::OperationBudget& budget);

  // The registration has ended: so does a capture, and on_change's function isn't called any more.
  void close();

  // For the listener.
  std::vector<MouseButton> wanted_buttons() const;  // those whose clicks it must be able to keep
  bool is_capturing() const;
  bool offer(MouseButton button, xcb_window_t active_window);  // true: captured

 private:
  struct Capture {
    xcb_window_t window;
    std::optional<MouseButton> button;
  };

  void tell_change();

  std::mutex change_mutex_;  // held while changed_ runs; never together with mutex_
  std::function<void()> changed_;
  mutable std::mutex mutex_;
  std::condition_variable_any captured_;
  std::optional<MouseButton> button_;
  bool closed_ = false;
  Capture* capture_ = nullptr;  // lies on the stack of the newest caller of capture()
};

}  // namespace quillvox::keys
