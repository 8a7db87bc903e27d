/*
 * Turns the listener's keys into numbered press events for one chord, and lets their reader start
 * and end generations by them. ChordWatcher feeds a PressTracker on the listener's thread; what
 * comes out gets an ordinal from the gate and goes into the channel of PhysicalEvents. The reader
 * takes the presses from there and must apply an intent to each one in turn, as a skipped ordinal
 * blocks those that follow. Gate and channel are shared and may outlive the watcher, which closes
 * both when it goes.
 */
#include "system/keys/physical_registration.h"

#include <algorithm>
#include <mutex>

#include "base/log.h"
#include "system/keys/listener.h"
#include "system/keys/press_tracker.h"

namespace quillvox::keys {
namespace {

std::optional<MouseButton> dictation_button(Key key) {
  switch (key) {
    case Key::MouseMiddle:
      return MouseButton::Middle;
    case Key::MouseX1:
      return MouseButton::Back;
    case Key::MouseX2:
      return MouseButton::Forward;
    default:
      return {};
  }
}

Hotkey hotkey_of(MouseButton button) {
  // Indexed by the value of MouseButton, so the order here must be that of the enum.
  constexpr Key kKeys[] = {Key::MouseMiddle, Key::MouseX1, Key::MouseX2};
  return {0, kKeys[std::size_t(button)]};
}

// The kinds for which emit() asks X about the window in front; the others are spared these
// requests.
bool has_snapshot(PressKind kind) {
  return kind == PressKind::Down || kind == PressKind::Up || kind == PressKind::MouseUp ||
         kind == PressKind::Hold;
}

}  // namespace

// Follows one chord for the listener.
class ChordWatcher final : public InputSink {
 public:
  ChordWatcher(Listener& listener, const Hotkey& chord, std::chrono::milliseconds hold_threshold)
      : listener_(listener),
        chord_(chord),
        gate_(std::make_shared<PhysicalGate>()),
        events_(std::make_shared<PhysicalEvents>(gate_)),
        tracker_(chord, hold_threshold, [this](const PressEvent& event) { emit(event); }) {}

  // The gate and the listener both keep `this`, so a watcher must stay where it is.
  // PhysicalRegistration therefore holds it by pointer and can itself be moved.
  std::expected<void, KeysError> start() {
    gate_->mouse().on_change([this] { grab_buttons(gate_->mouse().wanted_buttons()); });
    return listener_.add(*this);
  }

  // After remove() the listener no longer calls in, so the tracker and the channel are at rest
  // when the buttons are let go and the channel is closed. This also works for a watcher whose
  // start failed.
  ~ChordWatcher() override {
    gate_->mouse().close();
    listener_.remove(*this);
    grab_buttons({});
    on_end();
  }

  const std::shared_ptr<PhysicalGate>& gate() const { return gate_; }
  const std::shared_ptr<PhysicalEvents>& events() const { return events_; }

  bool on_key(const KeyEvent& event) override {
    if (auto button = dictation_button(event.key)) {
      auto& mouse = gate_->mouse();
      // While a button is being chosen, a press is offered together with the active window and
      // kept from the application if taken. Releases go to the tracker even then.
      if (event.pressed && mouse.is_capturing()) {
        if (mouse.offer(*button, listener_.active_window())) return true;
      } else if (tracker_.on_mouse(event, mouse.button() == button && !gate_->is_closed())) {
        return true;
      }
    }
    // Keys of the chord are watched but reach the application all the same; only a mouse button
    // can be kept from it.
    tracker_.on_key(event);
    return false;
  }

  void on_start(const PlaceSet& down) override { tracker_.reset(down); }
  void on_session_change(const PlaceSet& down) override { tracker_.reset(down, monotonic_ms()); }

  std::optional<std::uint64_t> tick(std::uint64_t now) override {
    tracker_.tick(now);
    if (!tracker_.waits_for_keys()) return tracker_.deadline();
    // The release of such a key may have been lost with the session change.
    tracker_.forget_released(listener_.keys_down());
    // A lost release brings no event that would wake the listener, so it looks again every 50 ms,
    // at 1000 and then at 1050, until the tracker waits for nothing more.
    return tracker_.waits_for_keys() ? std::optional(now + 50) : std::nullopt;
  }

  void on_end() override {
    gate_->close();
    events_->channel_.close();
  }

 private:
  void emit(const PressEvent& event) {
    // Without an ordinal the event is dropped before it can leave a gap in the count.
    auto ordinal = gate_->count_event(event.kind);
    if (!ordinal) return;
    auto press = std::make_shared<PhysicalPress>(PhysicalPress{event, gate_, *ordinal, {}});
    if (has_snapshot(event.kind)) {
      auto& foreground = press->foreground.emplace(listener_.foreground());
      // The focus counts as known only if the snapshot isn't older than the event. For an event at
      // 5000, one from 4999 says nothing about the window it went to.
      if (!event.time_valid || foreground.time < event.time) foreground.focus_known = false;
    }
    // A press that the channel doesn't take leaves a gap in the ordinals, after which every later
    // one would be rejected; so the gate is closed.
    if (!events_->channel_.try_send(std::move(press))) gate_->close();
  }

  // Brings the grabs in line with `wanted` by taking or dropping just the difference. Its mutex
  // stays locked while the listener's is taken, so that two changes can't mix.
  void grab_buttons(const std::vector<MouseButton>& wanted) {
    std::lock_guard lock(buttons_mutex_);
    for (auto button : {MouseButton::Middle, MouseButton::Back, MouseButton::Forward}) {
      bool is_grabbed = std::ranges::count(grabbed_buttons_, button) > 0;
      bool is_wanted = std::ranges::count(wanted, button) > 0;
      if (is_grabbed && !is_wanted) {
        listener_.release(hotkey_of(button));
        std::erase(grabbed_buttons_, button);
      } else if (is_wanted && !is_grabbed) {
        // A refused button isn't noted as grabbed, so the next change tries it again.
        if (listener_.grab(hotkey_of(button))) {
          grabbed_buttons_.push_back(button);
        } else {
          base::log_diagnostic(base::LogLevel::Warn,
                               "Another program holds the dictation mouse button");
        }
      }
    }
  }

  Listener& listener_;
  const Hotkey chord_;
  // Must stand before events_, whose construction uses it.
  const std::shared_ptr<PhysicalGate> gate_;
  const std::shared_ptr<PhysicalEvents> events_;
  PressTracker tracker_;  // the listener's thread alone uses it
  std::mutex buttons_mutex_;
  std::vector<MouseButton> grabbed_buttons_;
};

// Null when the channel gives nothing within `timeout`. Such a result must not go to
// apply_physical_intent(), which reads the press at once.
PhysicalPressRef PhysicalEvents::next_physical_event(std::chrono::nanoseconds timeout) {
  return channel_.receive(timeout).value_or(nullptr);
}

IntentOutcome PhysicalEvents::apply_physical_intent(
    const PhysicalPressRef& press, PhysicalIntent intent,
    const std::optional<PhysicalReservation>& reservation) {
  IntentOutcome outcome;
  // After ordinal 4 only 5 is accepted, and only from the same gate. A rejected press changes
  // nothing, not even the count.
  if (press->gate != gate_ || press->ordinal != gate_->consumed_ordinal() + 1) {
    outcome.rejected = true;
    return outcome;
  }
  auto& event = press->event;
  if (intent == PhysicalIntent::Start) {
    bool starts = event.kind == PressKind::Up || event.kind == PressKind::MouseUp ||
                  event.kind == PressKind::Hold;
    // Events with the same number start one generation at most: if a Hold with number 7 has
    // started one, an Up with number 7 starts none. A Down doesn't start anything.
    if (starts && event.number > last_started_press_) {
      last_started_press_ = event.number;
      outcome.reservation = gate_->begin_generation(press);
    }
  } else if (intent != PhysicalIntent::None && reservation && reservation->press().gate == gate_ &&
             reservation->press().ordinal < press->ordinal) {
    bool escape = event.kind == PressKind::Escape;
    // The reservation must come from an earlier press of this gate. Escape can't mark it as
    // stopping, and ends it for good only when the gate is already stopping and escaped.
    if (intent == PhysicalIntent::Terminal) {
      if (!escape || gate_->is_stopping_and_escaped()) {
        outcome.ended = reservation->mark_terminal();
      }
    } else if (!escape) {
      outcome.ended = reservation->mark_stopping();
    }
  }
  // Counted even when the intent had no effect, or the next press would be rejected.
  gate_->set_consumed_ordinal(press->ordinal);
  return outcome;
}

PhysicalRegistration::PhysicalRegistration(std::unique_ptr<ChordWatcher> watcher)
    : watcher_(std::move(watcher)) {}
// These are defined here because destroying the watcher needs its complete type, which this file
// defines.
PhysicalRegistration::PhysicalRegistration(PhysicalRegistration&&) noexcept = default;
PhysicalRegistration& PhysicalRegistration::operator=(PhysicalRegistration&&) noexcept = default;
PhysicalRegistration::~PhysicalRegistration() = default;

const std::shared_ptr<PhysicalGate>& PhysicalRegistration::gate() const {
  return watcher_->gate();
}
const std::shared_ptr<PhysicalEvents>& PhysicalRegistration::events() const {
  return watcher_->events();
}

std::expected<void, KeysError> check_physical_chord(const Hotkey& chord) {
  if (chord.modifiers & Fn) {
    return std::unexpected(KeysError{KeysError::Kind::InvalidFormat, "No keyboard reports Fn"});
  }
  // Key::None passes, as a chord may consist of modifiers alone.
  if (chord.key == Key::Pause || (chord.key != Key::None && !is_reported(chord.key))) {
    return std::unexpected(
        KeysError{KeysError::Kind::InvalidFormat, "No keyboard reports how long this key is held"});
  }
  return {};
}

std::expected<PhysicalRegistration, KeysError> register_physical_chord(
    Listener& listener, const Hotkey& chord, std::chrono::milliseconds hold_threshold) {
  if (auto usable = check_physical_chord(chord); !usable) return std::unexpected(usable.error());
  // The watcher refers to the listener, which must outlive the registration. If the start fails,
  // the watcher's destructor undoes what was set up.
  auto watcher = std::make_unique<ChordWatcher>(listener, chord, hold_threshold);
  if (auto started = watcher->start(); !started) return std::unexpected(started.error());
  return PhysicalRegistration(std::move(watcher));
}

}  // namespace quillvox::keys
