/*
 * Makes presses out of a portal that tells only down and up. hear() takes what is told, and pass()
 * adds what time alone brings: the hold, and a release that nobody told. Both go through step(),
 * which classifies them and sends Start or End. The caller sleeps until due() and calls pass()
 * before hear(), so that a late release still finds its Hold sent first.
 */
#include "dictation/shortcut/portal_key.h"

#include <utility>

namespace quillvox::shortcut {

using namespace std::chrono_literals;
using base::MonotonicTime;
using keys::PressKind;

namespace {

// A key that is held is told again and again, and the silence may tell that it was let go.
constexpr auto kLongestSilence = 700ms;

}  // namespace

void PortalKey::hear(bool is_down, MonotonicTime now) {
  // A repeated down only moves the start of the silence; it is no new press.
  if (is_down && is_down_) repeated_ = now;
  if (is_down == is_down_) return;
  is_down_ = is_down;
  if (is_down) {
    ++press_;
    since_ = now;
    is_held_ = false;
    repeated_.reset();
    place_at_down_ = place_();
  }
  step(is_down ? PressKind::Down : PressKind::Up, now);
}

void PortalKey::lose() {
  is_down_ = false;
  step(PressKind::Reset, since_);
}

std::optional<MonotonicTime> PortalKey::due() const {
  if (!is_down_) return {};
  if (!is_held_) return since_ + kHoldTime;
  if (repeated_) return *repeated_ + kLongestSilence;
  return {};
}

void PortalKey::pass(MonotonicTime now) {
  if (!is_down_) return;
  if (!is_held_ && now >= since_ + kHoldTime) {
    is_held_ = true;
    step(PressKind::Hold, now);
  }
  if (!repeated_ || now < *repeated_ + kLongestSilence) return;
  // With the last repeat at 2000 ms, this is reached at 2700 ms. The exchange clears the repeat,
  // so if silence tells nothing, due() no longer wakes the caller for it.
  if (silence_tells_(*std::exchange(repeated_, {}))) hear(false, now);
}

void PortalKey::step(PressKind kind, MonotonicTime now) {
  if (started_ && started_->over) {
    started_.reset();
    classifier_.forget();
  }
  using std::chrono::duration_cast, std::chrono::milliseconds;
  const auto time = std::uint64_t(duration_cast<milliseconds>(now.time_since_epoch()).count());
  const auto meaning = classifier_.step({.kind = kind, .number = press_, .time = time});
  const bool begins = meaning == PressMeaning::StartHold || meaning == PressMeaning::StartHandsFree;
  if (begins && !started_) {
    const auto place = place_();
    // The target counts only if the user is still in the place where the key went down.
    started_ = std::make_shared<StartedPress>(job::StartRequest{
        .style = meaning == PressMeaning::StartHold ? job::DictationStyle::Hold
                                                    : job::DictationStyle::HandsFree,
        .target = place == place_at_down_ ? place : std::nullopt});
    handoff_.send({PressMessage::Start, started_});
  } else if (meaning == PressMeaning::End && started_) {
    handoff_.send({PressMessage::End, std::exchange(started_, nullptr)});
    classifier_.forget();
  }
}

}  // namespace quillvox::shortcut
