// The native window of the recording indicator: it floats over all others, lets the mouse through,
// and never takes the focus.
#pragma once

#include <functional>
#include <memory>
#include <optional>

#include "windows/web/placement.h"
#include "windows/web/web_host.h"

namespace quillvox::windows {

// What the indicator's logic asks of its window. Main thread only. The answers tell what really is
// the case afterwards.
class IndicatorSurface {
 public:
  virtual ~IndicatorSurface() = default;
  virtual bool set_click_through(bool on) = 0;
  // Whatever clicks it takes, it takes them there alone.
  virtual bool place(const Rectangle& where, const Rectangle& clicked) = 0;
  virtual bool show() = 0;  // above all others, without activating it
  virtual void hide() = 0;

  // The monitor on which the user works: that of the window in front, else the primary one.
  virtual std::optional<Monitor> working_monitor() = 0;
  virtual std::optional<Monitor> monitor() = 0;  // the window's own
  virtual double text_scale() = 0;
  // Nobody moves the window then, not even off a monitor that was taken away.
  virtual void when_monitors_change(std::function<void()> tell) = 0;
};

class IndicatorWindow final : public IndicatorSurface {
 public:
  // Hidden at first. The host outlives it.
  explicit IndicatorWindow(WebHost& host);
  ~IndicatorWindow() override;

  bool set_click_through(bool on) override;
  bool place(const Rectangle& where, const Rectangle& clicked) override;
  bool show() override;
  void hide() override;
  std::optional<Monitor> working_monitor() override;
  std::optional<Monitor> monitor() override;
  double text_scale() override;
  void when_monitors_change(std::function<void()> tell) override;

 private:
  struct State;
  std::unique_ptr<State> state_;
};

}  // namespace quillvox::windows
