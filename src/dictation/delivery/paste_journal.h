// What the paste tells the delivery ledger, so that a crash at any moment leaves on record which
// text may have reached another program, and where the user's clipboard is kept.
#pragma once

#include <cstdint>
#include <expected>
#include <functional>

#include "base/uuid.h"
#include "dictation/delivery/target_watch.h"

namespace quillvox::delivery {

struct PasteAttempt {
  base::Uuid attempt_id;
  // The backup of the user's clipboard that this attempt wrote; nil when there was nothing to save,
  // or when it can't be saved or must not lie on a disk.
  base::Uuid backup_id;
};

// How an attempt ended, as far as the program can know.
struct PasteOutcome {
  enum class Kind : std::uint8_t {
    TargetChanged,         // given up before any key was sent
    ClipboardUnavailable,  // given up before any key was sent
    PasteSentUnverified,   // the text went in without the keys that paste
    DispatchUncertain,
    InputNotCalled,  // no key was sent
    InputReported,   // `events` of four key events went out; longer chords are counted as four
  };
  Kind kind = Kind::DispatchUncertain;
  std::uint32_t events = 0;

  bool operator==(const PasteOutcome&) const = default;
};

// The ledger's side of one job's delivery. Called on the thread that pastes, but `restored` also
// on another one, seconds later.
class PasteJournal {
 public:
  virtual ~PasteJournal() = default;

  // Commits the attempt as a possible dispatch. Before that neither the clipboard is touched nor a
  // key sent.
  virtual std::expected<void, PasteFailure> reserve(const PasteAttempt& attempt) = 0;

  // Runs `send` if the attempt on record is still this one and the job may still deliver, and keeps
  // both so until `send` returns. That takes some milliseconds; only where the clipboard holds what
  // can't be saved it may take a second or two. When `send` answers false it has done nothing and
  // may be run again; otherwise never.
  virtual std::expected<void, PasteFailure> dispatch(const PasteAttempt& attempt,
                                                     const std::function<bool()>& send) = 0;

  // Called once for every attempt that was reserved.
  virtual void settle(const PasteAttempt& attempt, const PasteOutcome& outcome) = 0;

  // Nobody needs the attempt's backup any more: the clipboard or the backup of a later attempt
  // holds the same, or the user has copied something else. True: that is on record, and the backup
  // may go.
  virtual bool restored(const PasteAttempt& attempt) = 0;
};

}  // namespace quillvox::delivery
