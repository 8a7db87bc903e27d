// The record of the automatic deliveries: one row for each dictation whose text was pasted or may
// have been. The row is committed before the paste, which can't be taken back. One that is still a
// "possible dispatch" after a crash says that the text may or may not have arrived, and no text is
// ever pasted twice.
//
// The free functions run inside an operation of the profile store.
#pragma once

#include <functional>
#include <optional>
#include <vector>

#include "dictation/delivery/clipboard_backup.h"
#include "dictation/delivery/paste_journal.h"
#include "dictation/results/result_error.h"
#include "store/profile/access_store.h"

namespace quillvox::results {

class ResultRepository;

// The ledger's side of one dictation's paste. The coordinator makes one for a published job; where
// it must keep the job from being cancelled meanwhile, it wraps `reserve` and `dispatch` into its
// own lock, which comes before the store's.
class DeliveryLedger final : public delivery::PasteJournal {
 public:
  // Notes of the job that its text goes out, in the transaction in which the attempt is recorded.
  using NoteDispatch = std::function<void(base::Sqlite&, const base::Uuid& operation_id)>;

  // The store must outlive it.
  DeliveryLedger(
      profile::AccessStore& store, const ResultRepository& results, const profile::Identity& who,
      const base::Uuid& operation_id, NoteDispatch note = [](auto&&...) {});

  std::expected<void, delivery::PasteFailure> reserve(
      const delivery::PasteAttempt& attempt) override;
  std::expected<void, delivery::PasteFailure> dispatch(const delivery::PasteAttempt& attempt,
                                                       const std::function<bool()>& send) override;
  void settle(const delivery::PasteAttempt& attempt,
              const delivery::PasteOutcome& outcome) override;
  bool restored(const delivery::PasteAttempt& attempt) override;

 private:
  profile::AccessStore& store_;
  const base::Uuid session_id_;
  const profile::Identity who_;
  const base::Uuid operation_id_;
  const NoteDispatch note_dispatch_;
  std::optional<delivery::PasteAttempt> reserved_;  // until it is dispatched
};

// Brings results that still show a pending delivery up to date with their attempts' outcomes.
void project_delivery(base::Sqlite& db, const std::optional<base::Uuid>& attempt_id = {});

// At the start of the program: if the last one was killed while a text stood on the clipboard in
// place of what the user had copied, the user gets that back. Afterwards no backup is left.
void return_clipboard(profile::AccessStore& store, const delivery::ClipboardBackups& backups,
                      desktop::Clipboard& clipboard);

// ---- Texts that go into a window of our own ----

enum class OwnedDeliveryOutcome : std::uint8_t {
  Verified,
  ReceiptUncertain,  // handed over, but not seen to arrive
  TargetChanged,
};
// StaleRevision when the result was edited, or delivered in any way, before.
std::expected<void, ResultError> record_owned_delivery(base::Sqlite& db,
                                                       const base::Uuid& operation_id,
                                                       OwnedDeliveryOutcome outcome);

}  // namespace quillvox::results
