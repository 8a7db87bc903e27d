#include "dictation/shortcut/press_classifier.h"

#include <algorithm>
#include <utility>

namespace quillvox::shortcut {
namespace {

using keys::PressKind;

constexpr std::uint64_t kHeld = kHoldTime.count();

}  // namespace

void PressClassifier::forget() {
  state_ = State::Idle;
  ignored_ = down_;
}

PressMeaning PressClassifier::step(const keys::PressEvent& event) {
  switch (event.kind) {
    case PressKind::Escape:
      return PressMeaning::None;
    case PressKind::Down:
      if (down_ || event.number <= press_) return PressMeaning::None;
      break;
    case PressKind::Up:
    case PressKind::MouseUp:
    case PressKind::Hold:
    case PressKind::Stale:
    case PressKind::Wheel:
      if (!down_ || event.number != press_) return PressMeaning::None;
      break;
    case PressKind::Purity:
    case PressKind::Reset:
      break;
  }
  const bool in_order = event.time >= latest_time_;
  latest_time_ = std::max(latest_time_, event.time);
  const bool was_ignored = ignored_;

  // An event from before the last one says what is held now, but not for how long.
  const auto begin_anew = [&] {
    forget();
    return was_ignored ? PressMeaning::None : PressMeaning::End;
  };

  switch (event.kind) {
    case PressKind::Down:
      press_ = event.number;
      down_ = true;
      return in_order ? pressed(event.time) : begin_anew();

    case PressKind::Up:
    case PressKind::MouseUp:
      down_ = ignored_ = false;
      if (was_ignored) return PressMeaning::None;
      return in_order ? released(event.time, event.kind == PressKind::MouseUp) : begin_anew();

    case PressKind::Hold:
      if (!in_order || state_ != State::Pressed || event.time < since_ + kHeld) {
        return PressMeaning::None;
      }
      state_ = State::Holding;
      return PressMeaning::StartHold;

    case PressKind::Stale:
      return begin_anew();

    case PressKind::Wheel:
      if (state_ == State::Pressed) state_ = State::Idle;
      if (state_ == State::Ending) state_ = State::HandsFree;
      return state_ == State::Holding ? PressMeaning::AbortIfSilent : PressMeaning::None;

    case PressKind::Purity: {
      impure_ = event.impure;
      if (!in_order) return begin_anew();
      if (!impure_) return PressMeaning::None;
      const bool is_hands_free = state_ == State::HandsFree || state_ == State::Ending;
      const auto before = std::exchange(state_, is_hands_free ? State::HandsFree : State::Idle);
      return before == State::Holding ? PressMeaning::Abort : PressMeaning::None;
    }

    case PressKind::Reset:
      impure_ = down_ = false;
      forget();
      return PressMeaning::End;

    case PressKind::Escape:
      break;
  }
  return PressMeaning::None;
}

PressMeaning PressClassifier::pressed(std::uint64_t time) {
  if (impure_) return PressMeaning::None;
  if (state_ == State::HandsFree) {
    state_ = State::Ending;
  } else {
    after_tap_ = state_ == State::Tapped && time <= since_ + kHeld;
    state_ = State::Pressed;
    since_ = time;
  }
  return PressMeaning::None;
}

PressMeaning PressClassifier::released(std::uint64_t time, bool by_mouse) {
  switch (state_) {
    case State::Holding:
    case State::Ending:
      state_ = State::Idle;
      return PressMeaning::End;
    case State::Pressed:
      if (by_mouse || (after_tap_ && time < since_ + kHeld)) {
        state_ = State::HandsFree;
        return PressMeaning::StartHandsFree;
      }
      state_ = time < since_ + kHeld ? State::Tapped : State::Idle;
      since_ = time;
      return PressMeaning::None;
    default:
      return PressMeaning::None;
  }
}

}  // namespace quillvox::shortcut
