// How keys, buttons and a second start of the program act on the live dictation.
#pragma once

#include <expected>
#include <optional>

#include "dictation/delivery/target_watch.h"
#include "dictation/state/dictation_view.h"
#include "store/profile/refused.h"
#include "store/recordings/recording.h"
#include "system/keys/gate.h"

namespace quillvox::job {

using profile::Refused;
using recordings::DictationId;
using state::DictationStyle;

struct StartRequest {
  DictationStyle style = DictationStyle::HandsFree;
  // The press of the dictation key that starts it. It must be live, and is admitted here.
  std::optional<keys::PhysicalReservation> press = {};
  // The window that was in front at that moment. None: the text waits for copying by hand.
  std::optional<delivery::TargetWindow> target = {};
  bool is_for_front = false;  // the target is the window that is in front now
  // The field of the setup's practice, which gets the text instead.
  std::optional<base::Uuid> practice = {};
};

// The job coordinator is the one implementation, apart from tests. Any thread may call it; only
// what says so may wait for the disk, and the GTK thread must leave that alone.
class DictationControl {
 public:
  virtual ~DictationControl() = default;

  // Returns before the microphone is open; what goes wrong later shows on the indicator. May wait
  // for the disk. Superseded: the press isn't live any more. SessionRequired: nobody is signed in.
  // Unavailable: nothing can be recorded now. CoordinationRequired: somebody dictates already, or
  // nobody may now.
  virtual std::expected<DictationId, Refused> start(const StartRequest& request) = 0;

  // The user is done speaking: the text follows. Does nothing when that was said before. False:
  // this dictation isn't live.
  virtual bool finish(const DictationId& dictation) = 0;

  // The user wants the text as it was recognised, and copies it by hand: it isn't edited any more.
  // False: it's too late, or another dictation is live.
  virtual bool request_original(const DictationId& dictation) = 0;

  // The user doesn't want the latest live dictation, if there is one. Its recording goes, unless
  // its text is published already; that is then not pasted.
  virtual std::optional<DictationId> cancel_latest() = 0;
  // The same for one dictation, live or not, with the answer how it ended. May wait for the disk.
  virtual std::expected<state::DictationOutcome, Refused> retire_job(
      const DictationId& dictation) = 0;

  // The key was meant for something else: unless something was said already, the dictation is to be
  // retired, which the indicator then says nothing of. False: it goes on.
  virtual bool drop_if_silent(const DictationId& dictation) = 0;

  // Live is a dictation from the key press until its text is delivered, kept or thrown away. An
  // earlier one's text may still be on its way; whoever names that one still reaches it.
  virtual std::optional<DictationId> latest_live() const = 0;

  // The cancel key first takes away a notice that asks for attention, if one is showing.
  virtual bool absorb_cancel_press() = 0;
};

}  // namespace quillvox::job
