#include "system/keys/press_tracker.h"

#include <algorithm>
#include <utility>

namespace quillvox::keys {

void PressTracker::report(PressKind kind, const KeyEvent& event) {
  bool numbered = kind != PressKind::Purity && kind != PressKind::Escape;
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
  if (event.pressed && mouse_ == Mouse::Held) {
    mouse_ = Mouse::EndedByKey;
    report_purity(true, event);
    report(PressKind::Up, event);
    report_purity(false, event);
  }
  // While the user speaks, clicks choose the window for the text.
  bool other_button = is_mouse_button(event.key) && event.key != chord_.key;
  if (other_button && hold_reached_at_ && event.time >= *hold_reached_at_) return;

  latest_time_ = std::max(latest_time_, event.time);
  bool late = event.time < latest_time_;
  if (down_at_reset_.any()) {
    down_at_reset_[event.place] = event.pressed;
    return;
  }

  if (event.pressed) {
    if (event.modifier != 0) {
      modifiers_ |= event.modifier;
    } else if (chord_key_ == event.place || others_[event.place]) {
      return;
    } else if (!chord_key_ && chord_.key != Key::None && event.key == chord_.key) {
      chord_key_ = event.place;
    } else {
      others_.set(event.place);
    }
  } else {
    bool was_held = event.modifier != 0 ? (modifiers_ & event.modifier) != 0
                                        : chord_key_ == event.place || others_[event.place];
    if (!was_held && active_ && event.time < active_changed_at_) return;
    if (event.modifier != 0) {
      modifiers_ &= ~event.modifier;
    } else if (chord_key_ == event.place) {
      chord_key_.reset();
    } else {
      others_.reset(event.place);
    }
  }

  auto held = chord_.modifiers & modifiers_;
  bool down = matches(chord_.modifiers, held) && (chord_.key == Key::None || chord_key_);
  bool both_sides =
      std::ranges::any_of(kModifierPairs, [&](Modifiers pair) { return (held & pair) == pair; });
  bool impure = modifiers_ != held || both_sides || others_.any();

  if (late && active_ && !(down && impure == impure_)) {
    hold_.reset();
    auto latest = event;
    latest.time = latest_time_;
    report(PressKind::Stale, latest);
  }
  if (impure != impure_) {
    impure_ = impure;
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
      if (!impure) hold_ = Hold{event.time + hold_threshold_, event.time_valid};
    }
    report(down ? PressKind::Down : PressKind::Up, event);
  }
  if (event.pressed && event.key == Key::Escape && modifiers_ == 0 && !late && !active_) {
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
  bool idle = !waits_for_keys() && !impure_ && !active_ && modifiers_ == 0 && !chord_key_;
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
  hold_reached_at_ = time;
  latest_time_ = std::max(latest_time_, time);
  report_(
      {.kind = PressKind::Hold, .number = press_number_, .time = time, .time_valid = time_valid});
}

void PressTracker::reset(const PlaceSet& down, std::optional<std::uint64_t> ended_at) {
  if (ended_at) report_({.kind = PressKind::Reset, .time = *ended_at});
  modifiers_ = 0;
  chord_key_.reset();
  others_.reset();
  down_at_reset_ = down;
  impure_ = false;
  active_ = false;
  hold_.reset();
  hold_reached_at_.reset();
  mouse_ = Mouse::Up;
}

}  // namespace quillvox::keys
