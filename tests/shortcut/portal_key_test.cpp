/*
 * Feeds a portal key with presses and releases at simulated times and checks which dictations
 * reach the scripted coordinator. No real time passes: the helpers count milliseconds from a fixed
 * base, and each event first lets the key handle what fell due before it.
 */
#include "dictation/shortcut/portal_key.h"

#include <gtest/gtest.h>

#include "shortcut/scripted_coordinator.h"

namespace quillvox::shortcut {
namespace {

using namespace std::chrono_literals;

class PortalKeyTest : public testing::Test {
 protected:
  // The desktop tells of the key after so many milliseconds. What was due before happens first.
  void down(int at) { hear(true, at); }
  void up(int at) { hear(false, at); }
  // Goes from one due time to the next and passes that time, not the target, so the key meets each
  // deadline at its exact moment. The loop relies on pass() to move due() on.
  void until(int at) {
    const auto now = base::MonotonicTime(1h) + std::chrono::milliseconds(at);
    while (const auto due = key.due()) {
      if (*due > now) break;
      key.pass(*due);
    }
  }

  test::ScriptedCoordinator coordinator;
  PressHandoff handoff{coordinator, [] {}};
  std::optional<delivery::TargetWindow> place = delivery::TargetWindow{.native = "letter"};
  // With false, a hold outlasts repeats that stop coming.
  bool silence_tells = true;
  PortalKey key{handoff, [this] { return place; }, [this](auto) { return silence_tells; }};

 private:
  void hear(bool is_down, int at) {
    until(at);
    key.hear(is_down, base::MonotonicTime(1h) + std::chrono::milliseconds(at));
  }
};

TEST_F(PortalKeyTest, DictatesWhileItIsHeldHoweverOftenThatIsTold) {
  for (int at = 0; at <= 2000; at += 30) down(at);
  coordinator.expect("hold");
  EXPECT_EQ(coordinator.last_start.target, place);
  up(2010);
  coordinator.expect("end");
}

TEST_F(PortalKeyTest, DictatesHandsFreeAfterTwoTapsUntilTheNext) {
  down(0), up(100), down(200), up(300);
  coordinator.expect("hands-free");
  down(3000), up(3100);
  coordinator.expect("end");
}

TEST_F(PortalKeyTest, IsLetGoOfWhenTheDesktopTellsOfItNoMore) {
  // The last repeat is at 430 ms: the dictation still lives 570 ms later, and has ended 770 ms
  // after it.
  down(0), down(400), down(430);
  coordinator.expect("hold");
  until(1000);
  EXPECT_TRUE(coordinator.latest_live());
  until(1200);
  coordinator.expect("end");
}

// As when the text before is inserted meanwhile.
TEST_F(PortalKeyTest, IsHeldAlthoughItRepeatsNoMore) {
  silence_tells = false;
  down(0), down(400), down(430);
  until(5000);
  coordinator.expect("hold");
  EXPECT_TRUE(coordinator.latest_live());
  up(5010);
  coordinator.expect("end");
}

TEST_F(PortalKeyTest, KeepsWhatWasSaidWhenNobodyHearsItAnyMore) {
  down(0);
  until(500);
  coordinator.expect("hold");
  key.lose();
  coordinator.expect("end");
}

TEST_F(PortalKeyTest, DictatesIntoNoWindowThatCameMeanwhile) {
  down(0);
  // Changed between the press and the start of the hold, so the two windows differ and the
  // dictation starts without a target.
  place->native = "another letter";
  until(500);
  coordinator.expect("hold");
  EXPECT_EQ(coordinator.last_start.target, std::nullopt);
}

}  // namespace
}  // namespace quillvox::shortcut
