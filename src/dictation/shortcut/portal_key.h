// The dictation key as the desktop tells of it, on Wayland.
#pragma once

#include <functional>
#include <memory>
#include <optional>

#include "base/time.h"
#include "dictation/shortcut/press_classifier.h"
#include "dictation/shortcut/press_handoff.h"

namespace quillvox::shortcut {

// Belongs to one thread, which also tells it the time.
class PortalKey {
 public:
  // `place` answers the window that the user is in now. The hand-off must outlive the key.
  using Place = std::function<std::optional<delivery::TargetWindow>()>;
  // `silence_tells`: whether it was let go if nothing has been heard of it for a while since then.
  using SilenceTells = std::function<bool(base::MonotonicTime since)>;
  PortalKey(PressHandoff& handoff, Place place, SilenceTells silence_tells)
      : handoff_(handoff), place_(std::move(place)), silence_tells_(std::move(silence_tells)) {}

  void hear(bool is_down, base::MonotonicTime now);
  // Nobody hears it any more. What was said still counts.
  void lose();

  // When it wants to be told the time, unless something is heard before.
  std::optional<base::MonotonicTime> due() const;
  void pass(base::MonotonicTime now);

 private:
  void step(keys::PressKind kind, base::MonotonicTime now);

  PressHandoff& handoff_;
  const Place place_;
  const SilenceTells silence_tells_;
  PressClassifier classifier_;
  std::shared_ptr<StartedPress> started_;
  std::uint64_t press_ = 0;  // their number
  std::optional<delivery::TargetWindow> place_at_down_;
  bool is_down_ = false;
  base::MonotonicTime since_;
  bool is_held_ = false;  // for so long that it isn't tapped any more
  std::optional<base::MonotonicTime> repeated_;
};

}  // namespace quillvox::shortcut
