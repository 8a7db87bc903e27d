#include "system/keys/dictation_mouse.h"

namespace quillvox::keys {

void DictationMouse::on_change(std::function<void()> changed) {
  std::lock_guard lock(change_mutex_);
  changed_ = std::move(changed);
}

void DictationMouse::tell_change() {
  std::lock_guard lock(change_mutex_);
  if (changed_) changed_();
}

void DictationMouse::close() {
  {
    std::lock_guard lock(mutex_);
    closed_ = true;
    capture_ = nullptr;
  }
  captured_.notify_all();
  on_change(nullptr);
}

void DictationMouse::set_button(std::optional<MouseButton> button) {
  {
    std::lock_guard lock(mutex_);
    button_ = button;
  }
  tell_change();
}

std::optional<MouseButton> DictationMouse::button() const {
  std::lock_guard lock(mutex_);
  return button_;
}

std::optional<MouseButton> DictationMouse::capture(xcb_window_t window,
                                                   const base::OperationBudget& budget) {
  if (window == XCB_NONE) return {};
  Capture capture{window, {}};
  {
    std::lock_guard lock(mutex_);
    if (closed_) return {};
    capture_ = &capture;
  }
  captured_.notify_all();  // an earlier caller has lost its turn
  tell_change();
  {
    std::unique_lock lock(mutex_);
    auto over = [&] { return capture.button || capture_ != &capture; };
    while (!over()) {
      auto wait = budget.next_wait();
      if (!wait) break;
      captured_.wait_for(lock, budget.stop_token(), *wait, over);
    }
    if (capture_ == &capture) capture_ = nullptr;
  }
  tell_change();
  return capture.button;
}

std::vector<MouseButton> DictationMouse::wanted_buttons() const {
  std::lock_guard lock(mutex_);
  if (capture_) return {MouseButton::Middle, MouseButton::Back, MouseButton::Forward};
  if (button_) return {*button_};
  return {};
}

bool DictationMouse::is_capturing() const {
  std::lock_guard lock(mutex_);
  return capture_ != nullptr;
}

bool DictationMouse::offer(MouseButton button, xcb_window_t active_window) {
  std::lock_guard lock(mutex_);
  if (!capture_ || capture_->window != active_window) return false;
  if (!capture_->button) capture_->button = button;
  captured_.notify_all();
  return true;
}

}  // namespace quillvox::keys
