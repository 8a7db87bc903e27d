#include "system/keys/press_tracker.h"

#include <gtest/gtest.h>

#include <sstream>

namespace quillvox::keys {
namespace {

using namespace std::chrono_literals;

// Steps like "+ctrl@100 -ctrl@650": a key goes down or up at a time. The reports come back as
// "Down1@100 Hold1@400 Up1@650".
class Tracking {
 public:
  explicit Tracking(Hotkey chord)
      : tracker(chord, 300ms, [this](const PressEvent& event) { note(event); }) {}

  std::string operator()(const std::string& steps) {
    reports_.clear();
    std::istringstream input(steps);
    for (std::string step; input >> step;) {
      auto at = step.find('@');
      auto name = step.substr(1, at - 1);
      KeyEvent event;
      event.pressed = step[0] == '+';
      event.time = std::stoul(step.substr(at + 1));
      auto hotkey = name == "ctrl"    ? Hotkey{CtrlLeft, Key::None}
                    : name == "wheel" ? Hotkey()
                                      : parse_hotkey(name).value();
      event.key = hotkey.key;
      event.modifier = hotkey.modifiers;
      event.place = event.key == Key::None ? 200 + hotkey.modifiers : std::size_t(event.key);
      if (name == "wheel") event.place = kMousePlaces + 5;
      if (!is_mouse_button(event.key) || !tracker.on_mouse(event, event.key == Key::MouseX1)) {
        tracker.on_key(event);
      }
    }
    return reports_;
  }
  std::string reset(const PlaceSet& down, std::optional<std::uint64_t> ended_at) {
    reports_.clear();
    tracker.reset(down, ended_at);
    return reports_;
  }

  PressTracker tracker;

 private:
  void note(const PressEvent& event) {
    constexpr const char* kNames[] = {"Down",   "Up",     "MouseUp", "Hold", "Stale",
                                      "Purity", "Escape", "Reset",   "Wheel"};
    if (!reports_.empty()) reports_ += ' ';
    reports_ += kNames[std::size_t(event.kind)];
    if (event.kind == PressKind::Purity) reports_ += event.impure ? "(others)" : "(alone)";
    if (event.number) reports_ += std::to_string(event.number);
    reports_ += '@' + std::to_string(event.time);
  }

  std::string reports_;
};

TEST(PressTracker, FollowsTheChord) {
  struct Case {
    Hotkey chord;
    std::string steps, reports;
  };
  const Hotkey ctrl{CtrlLeft, Key::None}, either_ctrl{Ctrl, Key::None},
      ctrl_space{Ctrl, Key::Space};
  for (auto& [chord, steps, reports] : std::vector<Case>{
           {ctrl, "+ctrl@100 -ctrl@650", "Down1@100 Hold1@400 Up1@650"},
           {ctrl, "+ctrl@100 -ctrl@220 +ctrl@300 -ctrl@399", "Down1@100 Up1@220 Down2@300 Up2@399"},
           // Ctrl+C is no dictation.
           {ctrl, "+ctrl@100 +c@200 -c@250 -ctrl@900",
            "Down1@100 Purity(others)@200 Purity(alone)@250 Up1@900"},
           // Typing fast, the last letter is still down.
           {ctrl, "+a@50 +ctrl@100 -a@120 -ctrl@900",
            "Purity(others)@50 Down1@100 Purity(alone)@120 Up1@900"},
           {ctrl, "+ctrl_right@100 -ctrl_right@900", "Purity(others)@100 Purity(alone)@900"},
           {either_ctrl, "+ctrl@100 +ctrl_right@200 -ctrl_right@900 -ctrl@950",
            "Down1@100 Purity(others)@200 Purity(alone)@900 Up1@950"},
           {ctrl_space, "+ctrl@100 +space@200 -space@600 -ctrl@700", "Down1@200 Hold1@500 Up1@600"},
           // With the wheel it zooms. A key of its own doesn't.
           {ctrl, "+ctrl@100 +wheel@200 -wheel@200 -ctrl@900", "Down1@100 Wheel1@200 Up1@900"},
           {ctrl, "+ctrl@100 +wheel@500 -wheel@500 -ctrl@900",
            "Down1@100 Hold1@400 Wheel1@500 Up1@900"},
           {parse_hotkey("f9").value(), "+f9@100 +wheel@200 -wheel@200 -f9@900",
            "Down1@100 Hold1@400 Up1@900"},
           {ctrl, "+wheel@100 -wheel@100", ""},
           // Once the hold is reached, clicks choose the target. Before, they spoil the press.
           {ctrl, "+ctrl@100 +mouseleft@500 -mouseleft@550 -ctrl@900",
            "Down1@100 Hold1@400 Up1@900"},
           {ctrl, "+ctrl@100 +mouseleft@200 -mouseleft@250 -ctrl@900",
            "Down1@100 Purity(others)@200 Purity(alone)@250 Up1@900"},
           {ctrl, "+escape@100 -escape@110", "Purity(others)@100 Escape@100 Purity(alone)@110"},
           {ctrl, "+shift_left@90 +escape@100", "Purity(others)@90"},
           // A millisecond short of a hold.
           {ctrl, "+ctrl@100 -ctrl@399", "Down1@100 Up1@399"},
           // The button that stands in for the chord.
           {ctrl, "+mousex1@100 -mousex1@200", "Down1@100 MouseUp1@200"},
           {ctrl, "+mousex1@100 +a@150 -mousex1@200 -a@250",
            "Down1@100 Purity(others)@150 Up1@150 Purity(alone)@150 Purity(others)@150 "
            "Purity(alone)@250"},
           {ctrl, "+ctrl@100 +mousex1@150", "Down1@100 Purity(others)@150"},
       }) {
    EXPECT_EQ(Tracking(chord)(steps), reports) << steps;
  }
}

TEST(PressTracker, DistrustsWhatComesTooLate) {
  Tracking track({CtrlLeft, Key::None});
  track("+ctrl@100");
  track.tracker.tick(400);  // the hold was reached before the release at 390 arrived
  EXPECT_EQ(track("-ctrl@390"), "Stale1@400 Up1@390");
}

TEST(PressTracker, WaitsForKeysThatWereDownAtAReset) {
  Tracking track({CtrlLeft, Key::None});
  track("+ctrl@100");
  PlaceSet down;
  down.set(200 + CtrlLeft);
  EXPECT_EQ(track.reset(down, 300), "Reset@300");
  EXPECT_EQ(track("+a@400 -ctrl@500 +ctrl@550 -ctrl@900"), "");
  EXPECT_EQ(track("-a@950 +ctrl@1000"), "Down2@1000");

  track.reset(down, {});
  track.tracker.forget_released({});  // its release was never seen
  EXPECT_EQ(track("+ctrl@2000"), "Down3@2000");
}

}  // namespace
}  // namespace quillvox::keys
