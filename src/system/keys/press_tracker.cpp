/*
 * Reduces a stream of key changes to Down, Hold, Up and related events of one chord. A key change
 * first lets tick() deliver a hold that is already due, then passes filters for wheel turns,
 * target clicks and keys left over from a reset, and only then updates the held keys.
 * report_changes() compares that new state with what was last reported and sends the difference.
 * Clicks that stand in for the chord take their own path through on_mouse(), but share the press
 * numbers and the latest time with the keys.
 */
#include "system/keys/press_tracker.h"

#include <algorithm>
#include <utility>

namespace quillvox::keys {

bool HeldKeys::has(const KeyEvent& event) const {
  if (event.modifier != 0) return (modifiers & event.modifier) != 0;
  return chord_key == event.place || others[event.place];
}

// Only the first place that gives the chord's key becomes chord_key. A second place with the same
// key goes to the others, and so makes the press impure.
HeldKeys HeldKeys::after(const KeyEvent& event, const Hotkey& chord) const {
  HeldKeys now = *this;
  if (event.modifier != 0) {
    now.modifiers = event.pressed ? modifiers | event.modifier : modifiers & ~event.modifier;
  } else if (chord_key == event.place) {
    if (!event.pressed) now.chord_key.reset();
  } else if (event.pressed && !chord_key && chord.key != Key::None && event.key == chord.key) {
    now.chord_key = event.place;
  } else {
    now.others[event.place] = event.pressed;
  }
  return now;
}

bool HeldKeys::hold(const Hotkey& chord) const {
  return matches(chord.modifiers, chord.modifiers & modifiers) &&
         (chord.key == Key::None || chord_key);
}

// A chord may name both sides of a modifier pair. Holding both of them at once then counts as more
// than the chord.
bool HeldKeys::hold_more_than(const Hotkey& chord) const {
  const bool has_both_sides = std::ranges::any_of(
      kModifierPairs, [&](Modifiers pair) { return (chord.modifiers & modifiers & pair) == pair; });
  return (modifiers & ~chord.modifiers) != 0 || has_both_sides || others.any();
}

void PressTracker::report(PressKind kind, const KeyEvent& event) {
  const bool numbered = kind != PressKind::Purity && kind != PressKind::Escape;
  report_({.kind = kind,
           .number = numbered ? press_number_ : 0,
           .time = event.time,
           .time_valid = event.time_valid});
}

void PressTracker::report_purity(bool impure, const KeyEvent& event) {
  report_({.kind = PressKind::Purity,
           .impure = impure,
           .time = event.time,
           .time_valid = event.time_valid});
}

void PressTracker::on_key(const KeyEvent& event) {
  if (event.place >= kPlaces) return;
  tick(event.time);  // what was due before comes first, even if the listener was held up
  if (is_wheel(event.place)) return on_wheel(event);
  if (event.pressed) end_mouse_press(event);
  if (chooses_target(event)) return;

  // Raised before the changes are examined, so an event that is still below it there must have
  // come out of order.
  latest_time_ = std::max(latest_time_, event.time);
  // A key pressed during the wait sets its bit too and prolongs it. The release that ends the wait
  // isn't counted itself.
  if (down_at_reset_.any()) {
    down_at_reset_[event.place] = event.pressed;
  } else if (counts(event)) {
    held_ = held_.after(event, chord_);
    report_changes(event);
  }
}

// With a modifier it zooms, or turns pages.
void PressTracker::on_wheel(const KeyEvent& event) {
  if (!event.pressed || !active_ || chord_.modifiers == 0) return;
  hold_.reset();
  report(PressKind::Wheel, event);
}

void PressTracker::end_mouse_press(const KeyEvent& event) {
  if (mouse_ != Mouse::Held) return;
  // Not Up yet: on_mouse() must still swallow the button's release. The Up goes out between the
  // two purity reports, so the press ends impure while impure_ can stay false.
  mouse_ = Mouse::EndedByKey;
  report_purity(true, event);
  report(PressKind::Up, event);
  report_purity(false, event);
}

// While the user speaks, clicks choose the window for the text.
bool PressTracker::chooses_target(const KeyEvent& event) const {
  return is_mouse_button(event.key) && event.key != chord_.key && hold_reached_at_ &&
         event.time >= *hold_reached_at_;
}

// Held keys repeat themselves, and a release may come from before the press.
bool PressTracker::counts(const KeyEvent& event) const {
  if (event.pressed) return event.modifier != 0 || !held_.has(event);
  return held_.has(event) || !active_ || event.time >= active_changed_at_;
}

void PressTracker::report_changes(const KeyEvent& event) {
  const bool down = held_.hold(chord_), impure = held_.hold_more_than(chord_);
  const bool late = event.time < latest_time_;
  // A late event that would alter a running press is announced as Stale, stamped with the latest
  // time. With 1000 seen and an event of 900, Stale carries 1000 and the reports after it carry
  // 900.
  if (late && active_ && !(down && impure == impure_)) {
    hold_.reset();
    auto latest = event;
    latest.time = latest_time_;
    report(PressKind::Stale, latest);
  }
  if (impure != impure_) {
    impure_ = impure;
    // Cancels the hold for the rest of this press, since only a new Down sets one.
    if (impure) hold_.reset();
    report_purity(impure, event);
  }
  if (down != active_) {
    active_ = down;
    active_changed_at_ = event.time;
    hold_reached_at_.reset();
    hold_.reset();
    if (down) {
      ++press_number_;
      // Counted from the event's own time: a press at 1000 with a threshold of 300 ms is due at
      // 1300, however late it is handled.
      if (!impure) hold_ = Hold{event.time + hold_threshold_, event.time_valid};
    }
    report(down ? PressKind::Down : PressKind::Up, event);
  }
  if (event.pressed && event.key == Key::Escape && held_.modifiers == 0 && !late && !active_) {
    report(PressKind::Escape, event);
  }
}

bool PressTracker::on_mouse(const KeyEvent& event, bool stands_in) {
  if (mouse_ != Mouse::Up) {
    if (event.key != mouse_button_) return false;
    if (!event.pressed && std::exchange(mouse_, Mouse::Up) == Mouse::Held) {
      report(PressKind::MouseUp, event);
    }
    return true;
  }
  // Other held keys need no test here, as they show in impure_.
  bool idle = !waits_for_keys() && !impure_ && !active_ && held_.modifiers == 0 && !held_.chord_key;
  if (!event.pressed || !stands_in || !idle) return false;
  ++press_number_;
  latest_time_ = std::max(latest_time_, event.time);
  mouse_ = Mouse::Held;
  mouse_button_ = event.key;
  report(PressKind::Down, event);
  return true;
}

std::optional<std::uint64_t> PressTracker::deadline() const {
  return hold_ ? std::optional(hold_->deadline) : std::nullopt;
}

void PressTracker::tick(std::uint64_t now) {
  if (!hold_ || now < hold_->deadline) return;
  auto [time, time_valid] = *hold_;
  hold_.reset();
  // The hold is dated by its deadline and not by now: due at 1300 and ticked at 1350, it is
  // reported with 1300.
  hold_reached_at_ = time;
  latest_time_ = std::max(latest_time_, time);
  report_(
      {.kind = PressKind::Hold, .number = press_number_, .time = time, .time_valid = time_valid});
}

// The press number and the latest time survive, so later presses don't reuse a number.
void PressTracker::reset(const PlaceSet& down, std::optional<std::uint64_t> ended_at) {
  if (ended_at) report_({.kind = PressKind::Reset, .time = *ended_at});
  held_ = {};
  down_at_reset_ = down;
  impure_ = false;
  active_ = false;
  hold_.reset();
  hold_reached_at_.reset();
  mouse_ = Mouse::Up;
}

}  // namespace quillvox::keys
