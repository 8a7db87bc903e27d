// What the presses of the dictation key mean.
#pragma once

#include <chrono>
#include <cstdint>

#include "system/keys/gate.h"

namespace quillvox::shortcut {

// A key that is held for so long dictates until it is let go. A second tap may come as late.
inline constexpr std::chrono::milliseconds kHoldTime{300};

enum class PressMeaning : std::uint8_t {
  None,
  StartHold,       // the key has been held for 300 ms: the user dictates until letting go
  StartHandsFree,  // it was tapped twice, or the mouse button clicked: until the next press
  End,             // also where the presses can't be trusted any more: what was said is kept
  Abort,           // other keys joined the held one, so no dictation was meant
  AbortIfSilent,   // the wheel was turned: to zoom, unless the user speaks already
};

// Belongs to one thread. Knows no clock: all times come with the events.
class PressClassifier {
 public:
  PressMeaning step(const keys::PressEvent& event);

  // The dictation has ended in another way. A press that is still held means nothing any more.
  void forget();

 private:
  enum class State : std::uint8_t {
    Idle,
    Tapped,   // let go of within 300 ms: a second tap may follow
    Pressed,  // it may become a tap or a hold
    Holding,  // dictating until the key is let go
    HandsFree,
    Ending,  // pressed while dictating hands-free: letting go ends it
  };

  PressMeaning pressed(std::uint64_t time);
  PressMeaning released(std::uint64_t time, bool by_mouse);

  State state_ = State::Idle;
  std::uint64_t since_ = 0;  // when the key was pressed, or the tap ended
  bool after_tap_ = false;   // the press follows a tap
  bool impure_ = false;      // other keys are held
  bool down_ = false;
  bool ignored_ = false;  // the press that is held began before the last forget()
  std::uint64_t press_ = 0;
  std::uint64_t latest_time_ = 0;
};

}  // namespace quillvox::shortcut
