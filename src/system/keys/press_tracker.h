// Turns the changes of single keys into presses of the dictation key.
#pragma once

#include <chrono>
#include <functional>
#include <optional>

#include "system/keys/dictation_mouse.h"
#include "system/keys/gate.h"
#include "system/keys/key_event.h"

namespace quillvox::keys {

// What is held at a moment, as seen from a chord.
struct HeldKeys {
  Modifiers modifiers = 0;
  std::optional<Place> chord_key;  // the chord's own key, here
  PlaceSet others;

  bool has(const KeyEvent& event) const;
  HeldKeys after(const KeyEvent& event, const Hotkey& chord) const;

  bool hold(const Hotkey& chord) const;            // perhaps with other keys
  bool hold_more_than(const Hotkey& chord) const;  // than its keys, or some of them
};

// Knows no platform and no clock. Belongs to one thread.
class PressTracker {
 public:
  using Report = std::function<void(const PressEvent&)>;
  PressTracker(Hotkey chord, std::chrono::milliseconds hold_threshold, Report report)
      : chord_(chord), hold_threshold_(hold_threshold.count()), report_(std::move(report)) {}

  void on_key(const KeyEvent& event);

  // Offered first for each mouse button that can stand in for the chord; `stands_in` tells whether
  // this one does. Answers whether the click is the tracker's own: then no application may see it,
  // and on_key must not get it.
  bool on_mouse(const KeyEvent& event, bool stands_in);

  // When tick() has something to do, if at all.
  std::optional<std::uint64_t> deadline() const;
  void tick(std::uint64_t now);

  // Forgets what is held. Keys that are down at that moment are waited for: until they are up, no
  // change counts. With `ended_at`, whatever was running has ended with the reset.
  void reset(const PlaceSet& down, std::optional<std::uint64_t> ended_at = {});
  bool waits_for_keys() const { return down_at_reset_.any(); }
  void forget_released(const PlaceSet& down) { down_at_reset_ &= down; }

 private:
  struct Hold {
    std::uint64_t deadline;
    bool time_valid;
  };
  enum class Mouse : std::uint8_t { Up, Held, EndedByKey };

  void on_wheel(const KeyEvent& event);
  void end_mouse_press(const KeyEvent& event);
  bool chooses_target(const KeyEvent& event) const;
  bool counts(const KeyEvent& event) const;
  void report_changes(const KeyEvent& event);
  void report(PressKind kind, const KeyEvent& event);
  void report_purity(bool impure, const KeyEvent& event);

  const Hotkey chord_;
  const std::uint64_t hold_threshold_;
  const Report report_;

  HeldKeys held_;
  PlaceSet down_at_reset_;
  bool impure_ = false;  // as last reported

  bool active_ = false;  // the chord is held
  std::uint64_t active_changed_at_ = 0;
  std::uint64_t press_number_ = 0;
  std::optional<Hold> hold_;  // not yet reached
  std::optional<std::uint64_t> hold_reached_at_;
  std::uint64_t latest_time_ = 0;

  Mouse mouse_ = Mouse::Up;
  Key mouse_button_ = Key::None;
};

}  // namespace quillvox::keys
