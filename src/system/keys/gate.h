// Which press of the dictation key owns the current dictation, and how far it got.
//
// Several threads act for one press: the listener sees the key, the gesture thread decides what the
// press means, the job and the delivery carry it out. They all ask one shared object, the gate,
// whose whole state is one atomic word. No question and no change waits for anybody.
//
// The life of a press that starts a dictation:
//   begin_generation   a reservation is made; the press is live
//   admit              the job has taken it: pending
//   mark_stopping      the user is done speaking: the text may be delivered
//   mark_terminal      it is over; nothing may be done for it any more
// In between the key may go up, and Escape after that says that the text is unwanted (is_escaped).
// The next press that starts a dictation makes every older reservation stale.
#pragma once

#include <atomic>
#include <cstdint>
#include <memory>
#include <optional>

#include "system/desktop/active_window.h"
#include "system/keys/dictation_mouse.h"

namespace quillvox::keys {

class PhysicalGate;
class PhysicalReservation;

enum class PressKind : std::uint8_t {
  Down,     // the chord, or the mouse button that stands in for it, became held
  Up,       // the chord is no longer held, or a key was pressed beside a held mouse button
  MouseUp,  // the mouse button was released
  Hold,     // the chord has been held alone for the hold threshold
  Stale,    // an event came too late to be trusted while the chord was held
  Purity,   // other keys joined the chord (or are held without it), or are all released
  Escape,   // Escape alone, while the chord wasn't held
  Reset,    // the session changed: whatever was held counts no more
  Wheel,    // the mouse's wheel was turned while a chord with a modifier was held
};

struct PressEvent {
  PressKind kind;
  bool impure = false;       // of Purity: other keys are held
  std::uint64_t number = 0;  // of the press, counted from 1; 0 for Purity, Escape and Reset
  std::uint64_t time = 0;    // milliseconds on the monotonic clock
  bool time_valid = true;    // false: the time is a guess

  bool operator==(const PressEvent&) const = default;
};

// Where the user was when the event happened.
struct ForegroundSnapshot {
  std::uint64_t time = 0;  // when it was taken, in monotonic milliseconds
  desktop::ActiveWindow window;
  bool focus_known = false;  // the window stood still and has the focus
};

// What the listener reports.
struct PhysicalPress {
  PressEvent event;
  std::shared_ptr<PhysicalGate> gate;
  std::uint64_t ordinal = 0;                     // of the event, counted by the gate from 1
  std::optional<ForegroundSnapshot> foreground;  // of Down, Up, MouseUp and Hold
};

// One press that may own a dictation. Copies are the same press; any thread may call them.
class PhysicalReservation {
 public:
  PhysicalReservation(std::shared_ptr<const PhysicalPress> press, std::uint32_t generation)
      : press_(std::move(press)), generation_(generation) {}

  const PhysicalPress& press() const { return *press_; }

  bool is_live() const;  // the current press, and nothing has happened to it yet
  // Makes a live press pending. Only one caller succeeds, and none when anything changed meanwhile.
  bool admit() const;
  bool in_state(std::uint8_t) const;  // exactly these bits of PhysicalGate::State
  bool is_escaped() const;            // Escape was pressed: its text is unwanted

  // False: it is no longer the current press.
  bool mark_stopping() const;
  bool mark_terminal() const;

 private:
  bool is_current(std::uint64_t word) const;
  bool mark(std::uint64_t bits) const;

  std::shared_ptr<const PhysicalPress> press_;
  std::uint32_t generation_;
};

class PhysicalGate {
 public:
  enum State : std::uint8_t { Pending = 1, Stopping = 2, Terminal = 4, Escaped = 8, Released = 16 };

  // For everybody.
  bool is_closed() const;
  void close();  // for good: no further event and no further press
  DictationMouse& mouse() { return mouse_; }

  // For the listener. Counts an event and changes the state as its kind demands; answers the
  // event's ordinal, or nothing when the event must not be reported.
  std::optional<std::uint64_t> count_event(PressKind kind);

  // For the gesture thread, which alone takes the events, one after the other.
  std::uint64_t consumed_ordinal() const { return consumed_ordinal_; }
  void set_consumed_ordinal(std::uint64_t ordinal) { consumed_ordinal_ = ordinal; }
  // Escape may end the current press: the user is done speaking, and doesn't want the text.
  bool is_stopping_and_escaped() const;
  // Makes the press of this event the current one, unless the listener has already reported more.
  std::optional<PhysicalReservation> begin_generation(std::shared_ptr<const PhysicalPress> press);

 private:
  friend class PhysicalReservation;

  template <class Allowed, class Next>
  std::optional<std::uint64_t> update(Allowed&& allowed, Next&& next);

  // From the lowest bit: 5 bits of State, 19 bits generation (how many presses became
  // reservations), 39 bits count of events, and the highest bit for "closed".
  std::atomic<std::uint64_t> word_ = 0;
  std::atomic<std::uint64_t> consumed_ordinal_ = 0;
  DictationMouse mouse_;
};

}  // namespace quillvox::keys
