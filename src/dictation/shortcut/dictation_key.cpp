/*
 * Turns the events of one registered chord into messages for the hand-off. A thread of its own
 * runs each event through a PressClassifier, applies the intent that follows from it, and sends
 * Start, End or Abort by the outcome. The StartedPress goes along with these messages, and its
 * `over` tells the loop that the dictation has ended elsewhere. Once the gate is closed, the loop
 * ends and so does a dictation that still runs.
 */
#include "dictation/shortcut/dictation_key.h"

#include "base/thread.h"
#include "dictation/shortcut/press_classifier.h"

namespace quillvox::shortcut {
namespace {

using namespace std::chrono_literals;
using job::DictationStyle;
using keys::PhysicalIntent;
using keys::PressKind;

// While a dictation runs, a meaning that would start one gives no intent, so StartHold can't
// reserve a second press on top of the first.
PhysicalIntent intent_of(PressMeaning meaning, bool dictates) {
  switch (meaning) {
    case PressMeaning::StartHold:
    case PressMeaning::StartHandsFree:
      return dictates ? PhysicalIntent::None : PhysicalIntent::Start;
    case PressMeaning::End:
      return PhysicalIntent::Stop;
    case PressMeaning::Abort:
      return PhysicalIntent::Terminal;
    case PressMeaning::AbortIfSilent:  // the press goes on
    case PressMeaning::None:
      break;
  }
  return PhysicalIntent::None;
}

// The window that the user was in from the moment the key went down.
std::optional<delivery::TargetWindow> target(const std::optional<keys::ForegroundSnapshot>& before,
                                             const std::optional<keys::ForegroundSnapshot>& now) {
  // If the focus was unknown at either moment, or the windows differ, there is no target.
  const bool is_same =
      before && now && before->focus_known && now->focus_known && before->window == now->window;
  return is_same ? std::optional(now->window) : std::nullopt;
}

void follow_gestures(keys::PhysicalEvents& events, PressHandoff& handoff,
                     const std::stop_token& stop) {
  PressClassifier classifier;
  std::shared_ptr<StartedPress> started;
  std::optional<keys::ForegroundSnapshot> at_down;

  while (!events.gate()->is_closed()) {
    // The end of the registration ends the wait.
    const auto press = events.next_physical_event(1h);
    if (!press) continue;
    const auto& event = press->event;
    // Has to come before the event is classified: the classifier would otherwise judge it as part
    // of the press that is over.
    if (started && started->over) {
      started.reset();
      classifier.forget();
    }
    // Kept for target(), since the start may come with a later event of the same press.
    if (event.kind == PressKind::Down) at_down = press->foreground;

    auto meaning = classifier.step(event);
    if (event.kind == PressKind::Escape && started) meaning = PressMeaning::Abort;
    // Every event must be applied, or no press counts as the latest.
    const auto outcome = events.apply_physical_intent(
        press, intent_of(meaning, started != nullptr),
        started ? started->request.press : std::optional<keys::PhysicalReservation>());

    if (meaning == PressMeaning::AbortIfSilent && started) {
      handoff.send({PressMessage::AbortIfSilent, started});
    } else if (outcome.reservation) {
      const auto style =
          meaning == PressMeaning::StartHold ? DictationStyle::Hold : DictationStyle::HandsFree;
      started = std::make_shared<StartedPress>(
          job::StartRequest{style, outcome.reservation, target(at_down, press->foreground)});
      handoff.send({PressMessage::Start, started});
    } else if (outcome.ended) {
      // What ends the press without the meaning End, such as Escape, goes out as Abort.
      handoff.send(
          {meaning == PressMeaning::End ? PressMessage::End : PressMessage::Abort, started});
      started.reset();
      classifier.forget();
    }
  }

  // The user can't end the dictation with this key any more; what was said still counts.
  if (started) handoff.send({PressMessage::End, started});
  // The destructor asks for the stop before the registration goes, so a key that is given up on
  // purpose isn't told as lost.
  if (!stop.stop_requested()) handoff.send({PressMessage::KeyLost});
}

}  // namespace

std::expected<std::unique_ptr<DictationKey>, keys::KeysError> DictationKey::listen(
    keys::Listener& listener, const keys::Hotkey& chord, PressHandoff& handoff) {
  auto registration = keys::register_physical_chord(listener, chord, kHoldTime);
  if (!registration) return std::unexpected(registration.error());
  return std::unique_ptr<DictationKey>(new DictationKey(std::move(*registration), handoff));
}

DictationKey::DictationKey(keys::PhysicalRegistration registration, PressHandoff& handoff)
    : registration_(std::move(registration)) {
  // Not in the initialiser list: gestures_ is declared before registration_, so the thread would
  // start before there are events to read.
  gestures_ = base::start_thread(
      "gestures", [events = registration_.events(), &handoff](const std::stop_token& stop) {
        follow_gestures(*events, handoff, stop);
      });
}

}  // namespace quillvox::shortcut
