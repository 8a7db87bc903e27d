// The dictation key: registering a chord, and the presses that come of it.
//
//   auto registration = register_physical_chord(listener, {CtrlLeft, Key::None}, 300ms);
//   auto events = registration->events();               // for the gesture thread
//   while (!events->gate()->is_closed()) {
//     auto press = events->next_physical_event(60ms);
//     if (!press) continue;
//     auto outcome = events->apply_physical_intent(press, intent, reservation);
//     ...
//   }
//
// The gate closes for good when the registration is dropped, when nobody takes the events, or when
// the listener has lost the X server. Then the owner registers the chord anew if it is still
// wanted.
#pragma once

#include <chrono>
#include <cstdint>
#include <expected>
#include <memory>
#include <optional>

#include "base/channel.h"
#include "system/keys/gate.h"
#include "system/keys/hotkey.h"

namespace quillvox::keys {

class Listener;

// What a press means for the dictation, as the gesture thread has decided.
enum class PhysicalIntent : std::uint8_t {
  None,
  Start,    // a dictation begins with this press
  Stop,     // the reservation's dictation ends as the user meant it to
  Terminal  // the reservation's dictation is void
};

struct IntentOutcome {
  bool rejected = false;  // not the next event of this registration: nothing happened
  std::optional<PhysicalReservation> reservation;  // of a start that went through
  bool ended = false;                              // a stop or an end went through
};

using PhysicalPressRef = std::shared_ptr<const PhysicalPress>;

// The events of one registration. Only the gesture thread calls it.
class PhysicalEvents {
 public:
  explicit PhysicalEvents(std::shared_ptr<PhysicalGate> gate) : gate_(std::move(gate)) {}

  const std::shared_ptr<PhysicalGate>& gate() const { return gate_; }

  PhysicalPressRef next_physical_event(std::chrono::nanoseconds timeout);  // null: none came

  // To be called for every event in its order: what isn't taken keeps all reservations waiting.
  IntentOutcome apply_physical_intent(const PhysicalPressRef& press, PhysicalIntent intent,
                                      const std::optional<PhysicalReservation>& reservation = {});

 private:
  friend class ChordWatcher;

  const std::shared_ptr<PhysicalGate> gate_;
  base::Channel<PhysicalPressRef> channel_{64};
  std::uint64_t last_started_press_ = 0;
};

// Registered as long as it lives. The listener must outlive it.
class PhysicalRegistration {
 public:
  PhysicalRegistration(PhysicalRegistration&&) noexcept;
  PhysicalRegistration& operator=(PhysicalRegistration&&) noexcept;
  ~PhysicalRegistration();

  const std::shared_ptr<PhysicalGate>& gate() const;
  const std::shared_ptr<PhysicalEvents>& events() const;

 private:
  friend std::expected<PhysicalRegistration, KeysError> register_physical_chord(
      Listener&, const Hotkey&, std::chrono::milliseconds);
  explicit PhysicalRegistration(std::unique_ptr<class ChordWatcher> watcher);

  std::unique_ptr<class ChordWatcher> watcher_;
};

// Whether the chord can serve as dictation key at all.
std::expected<void, KeysError> check_physical_chord(const Hotkey& chord);

std::expected<PhysicalRegistration, KeysError> register_physical_chord(
    Listener& listener, const Hotkey& chord, std::chrono::milliseconds hold_threshold);

}  // namespace quillvox::keys
