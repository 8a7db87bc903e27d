/*
 * Checks the life of one press by driving the gate by hand, with no listener and no X server. A
 * helper plays both sides: it counts an event in the gate, as the listener would, then applies it,
 * as the gesture thread would. A Down and then a Hold applied with Start yield a reservation,
 * which the tests admit, stop, end or let go stale. Several tests act between the counting and the
 * applying, where the two threads can disagree.
 */
#include "system/keys/gate.h"

#include <gtest/gtest.h>

#include <barrier>
#include <thread>

#include "system/keys/physical_registration.h"

namespace quillvox::keys {
namespace {

// A gate whose events the test makes and takes.
struct Presses {
  // Stands before events, which is initialized from it: members are set up in the order of
  // declaration.
  std::shared_ptr<PhysicalGate> gate = std::make_shared<PhysicalGate>();
  PhysicalEvents events{gate};
  std::uint64_t number = 0;

  // Counts the event without applying it, so that a test can act in between. Null means that the
  // gate refused to count it, as after close().
  PhysicalPressRef report(PressKind kind) {
    auto ordinal = gate->count_event(kind);
    if (!ordinal) return nullptr;
    return std::make_shared<PhysicalPress>(
        PhysicalPress{{.kind = kind, .number = number}, gate, *ordinal, {}});
  }
  IntentOutcome take(PressKind kind, PhysicalIntent intent = PhysicalIntent::None,
                     const std::optional<PhysicalReservation>& reservation = {}) {
    return events.apply_physical_intent(report(kind), intent, reservation);
  }
  // The new number makes this a new press; a second Start under the same number gives no
  // reservation.
  PhysicalReservation start() {
    ++number;
    take(PressKind::Down);
    return take(PressKind::Hold, PhysicalIntent::Start).reservation.value();
  }
};

TEST(Gate, APressGoesFromLiveToDelivered) {
  constexpr std::uint8_t kDone =
      PhysicalGate::Pending | PhysicalGate::Stopping | PhysicalGate::Released;
  Presses presses;
  auto press = presses.start();
  EXPECT_TRUE(press.is_live());
  EXPECT_TRUE(press.admit());
  EXPECT_FALSE(press.admit());
  EXPECT_FALSE(press.is_live());

  auto release = presses.report(PressKind::Up);
  press.mark_stopping();
  // The Up is counted but not yet applied, so Released is still missing from the three states.
  EXPECT_FALSE(press.in_state(kDone)) << "the gesture thread has not seen the release";
  auto outcome = presses.events.apply_physical_intent(release, PhysicalIntent::Stop, press);
  EXPECT_TRUE(outcome.ended);
  EXPECT_TRUE(press.in_state(kDone));

  EXPECT_TRUE(press.mark_terminal());
  EXPECT_FALSE(press.in_state(kDone));
}

TEST(Gate, TheNextPressMakesTheLastOneStale) {
  Presses presses;
  auto first = presses.start();
  auto second = presses.start();
  EXPECT_FALSE(first.is_live());
  EXPECT_TRUE(second.is_live());
  EXPECT_FALSE(first.mark_terminal());
  EXPECT_FALSE(first.mark_stopping());
  EXPECT_TRUE(second.is_live());
  EXPECT_FALSE(presses.take(PressKind::Up, PhysicalIntent::Stop, first).ended);
}

TEST(Gate, APressStartsOneDictationAtMost) {
  Presses presses;
  presses.start();
  EXPECT_FALSE(presses.take(PressKind::Up, PhysicalIntent::Start).reservation);

  ++presses.number;
  presses.take(PressKind::Down);
  auto hold = presses.report(PressKind::Hold);
  auto release = presses.report(PressKind::Up);  // the listener is ahead
  // The Up was counted after this Hold, so Start comes too late. The Up itself is the newest event
  // and is not rejected.
  EXPECT_FALSE(presses.events.apply_physical_intent(hold, PhysicalIntent::Start).reservation);
  EXPECT_TRUE(presses.events.apply_physical_intent(hold, PhysicalIntent::Start).rejected);
  EXPECT_FALSE(presses.events.apply_physical_intent(release, PhysicalIntent::Start).rejected);
}

TEST(Gate, EscapeCountsBetweenReleaseAndEnd) {
  Presses presses;
  EXPECT_FALSE(presses.report(PressKind::Escape));
  auto press = presses.start();
  press.admit();
  // The key is still down here; Escape is refused until the Up has been applied.
  EXPECT_FALSE(presses.report(PressKind::Escape));
  presses.take(PressKind::Up, PhysicalIntent::Stop, press);
  EXPECT_FALSE(press.is_escaped());
  EXPECT_TRUE(presses.take(PressKind::Escape, PhysicalIntent::Terminal, press).ended);
  EXPECT_TRUE(press.is_escaped());
  EXPECT_FALSE(presses.report(PressKind::Escape));
}

TEST(Gate, ClosingEndsEverything) {
  Presses presses;
  auto press = presses.start();
  press.admit();
  EXPECT_TRUE(press.in_state(PhysicalGate::Pending));
  presses.gate->close();
  EXPECT_FALSE(press.in_state(PhysicalGate::Pending));
  EXPECT_FALSE(presses.report(PressKind::Down));
}

TEST(Gate, ClosesWhenItHasCountedToTheEnd) {
  Presses presses;
  // 0x7ffff is 524287 presses, each with its own number, and all of them must start. The next one
  // gets no reservation and leaves the gate closed.
  for (int i = 0; i < 0x7ffff; ++i) {
    ++presses.number;
    ASSERT_TRUE(presses.take(PressKind::Hold, PhysicalIntent::Start).reservation);
  }
  ++presses.number;
  EXPECT_FALSE(presses.take(PressKind::Hold, PhysicalIntent::Start).reservation);
  EXPECT_TRUE(presses.gate->is_closed());
}

// The job admits the press on one thread while the listener reports on another: either the job got
// it while it was live, or not at all.
TEST(Gate, AdmittingRacesWithTheListener) {
  constexpr int kRounds = 2000;
  std::optional<PhysicalReservation> press;
  // Needs no atomic: the job writes it before the second meeting and the test reads it after.
  bool admitted = false;
  std::barrier meet(2);
  std::thread job([&] {
    for (int i = 0; i < kRounds; ++i) {
      meet.arrive_and_wait();
      admitted = press->admit();
      meet.arrive_and_wait();
    }
  });
  for (int i = 0; i < kRounds; ++i) {
    Presses presses;
    press = presses.start();
    meet.arrive_and_wait();
    auto reset = presses.report(PressKind::Reset);
    meet.arrive_and_wait();
    presses.events.apply_physical_intent(reset, PhysicalIntent::None);
    // An admission that won keeps Pending beside Terminal; one that lost must leave Terminal
    // alone.
    auto pending = admitted ? PhysicalGate::Pending : 0;
    EXPECT_TRUE(press->in_state(static_cast<std::uint8_t>(PhysicalGate::Terminal | pending)));
    EXPECT_FALSE(press->admit());
  }
  job.join();
}

}  // namespace
}  // namespace quillvox::keys
