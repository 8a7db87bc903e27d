/*
 * Keeps a dictation's automatic paste on record, so that its text goes out once at most. reserve()
 * commits an attempt as "possible_dispatch", dispatch() looks it up again and sends the keys,
 * settle() writes how it ended, and restored() notes that the clipboard is back. The first two are
 * tied together by `reserved_`, which lives in memory alone, so they must run on the same object
 * and in this order. The free functions carry outcomes over to the results, clean up after a crash
 * and record deliveries into the program's own windows.
 */
#include "dictation/results/delivery_ledger.h"

#include "base/log.h"
#include "dictation/results/result_repository.h"

namespace quillvox::results {

using base::Sqlite;
using base::Uuid;
using delivery::PasteAttempt;
using delivery::PasteFailure;
using delivery::PasteOutcome;
using profile::Refused;

namespace {

// What the schema stores of an outcome. No number: the keys were not counted; -1: none was sent.
struct Terminal {
  std::string_view reason;
  std::optional<std::int64_t> input_report = {};
};

constexpr std::uint32_t kWholeChord = 4;
// On a busy machine, others may keep the store for that long. Where the text goes and whether a key
// is held is looked at afterwards.
constexpr std::chrono::seconds kPatience{1};

// The reasons are stored as text, and settle() compares them when an outcome is told again, so the
// same outcome must give the same reason and number each time.
Terminal terminal_of(const PasteOutcome& outcome) {
  using enum PasteOutcome::Kind;
  switch (outcome.kind) {
    case TargetChanged:
      return {"ordinary_target_changed"};
    case ClipboardUnavailable:
      return {"ordinary_clipboard_unavailable"};
    case PasteSentUnverified:
      return {"ordinary_paste_sent_unverified"};
    case DispatchUncertain:
      // Shares the last return, which stores no number.
      break;
    case InputNotCalled:
      return {"ordinary_dispatch_uncertain", -1};
    case InputReported:
      // Only a full count passes as sent: 4 events give "ordinary_paste_sent_unverified", 3 give
      // "ordinary_dispatch_uncertain". The count is stored in both cases.
      return {outcome.events == kWholeChord ? "ordinary_paste_sent_unverified"
                                            : "ordinary_dispatch_uncertain",
              outcome.events};
  }
  return {"ordinary_dispatch_uncertain"};
}

// Only a session's last result is delivered by itself, as it was published. The schema checks the
// rest: a live dictation that nobody has delivered or edited, with its texts still the same.
constexpr std::string_view kReserve = R"sql(
  INSERT INTO ordinary_attempt (
    attempt_id, origin, operation_id, profile_id, account_id, install_id, generation, scope_id,
    scope_epoch, bundle_id, result_revision, intent_id, recovery_id, variant, original, ready,
    artifact_id, artifact_revision, artifact_length, artifact_sha256, rollback_backup_id,
    restore_backup_id, phase, reason)
  SELECT ?1, 'automatic', operation_id, ?2, j.account_id, j.install_id, j.generation, j.account_id,
    ?3, r.bundle_id, r.revision, j.intent_id, j.recovery_id, r.effective, r.original, r.ready,
    t.artifact_id, t.revision, t.byte_length, t.sha256, ?4,
    ?4, 'possible_dispatch', 'ordinary_dispatch_pending'
  FROM result_entry r
  JOIN job_ledger j USING (operation_id)
  JOIN result_session_last l USING (operation_id)
  JOIN result_artifact t USING (operation_id)
  WHERE operation_id = ?5 AND l.session_id = ?6 AND j.account_id = ?7 AND j.install_id = ?8
    AND j.granted = 1
    AND t.artifact_id = CASE r.effective WHEN 'ready' THEN r.ready ELSE r.original END
    AND NOT EXISTS (SELECT 1 FROM result_receipt c WHERE c.operation_id = r.operation_id))sql";

// Why a paste may not go on, from inside an operation of the store.
struct Refusal {
  // Both constructors are implicit, so that the code's own failures and those of the store end up
  // in one error type.
  constexpr Refusal(PasteFailure reason) : failure(reason) {}
  // Only a busy store is told apart; any other refusal by it becomes Authority.
  constexpr Refusal(Refused error)
      : failure(error == Refused::OwnedEffectBusy ? PasteFailure::Busy : PasteFailure::Authority) {}
  PasteFailure failure;
};
using Permission = std::expected<void, Refusal>;

std::expected<void, PasteFailure> answer(const Permission& permission) {
  if (!permission) return std::unexpected(permission.error().failure);
  return {};
}

}  // namespace

DeliveryLedger::DeliveryLedger(profile::AccessStore& store, const ResultRepository& results,
                               const profile::Identity& who, const Uuid& operation_id,
                               NoteDispatch note)
    : store_(store),
      session_id_(results.session_id()),
      who_(who),
      operation_id_(operation_id),
      note_dispatch_(std::move(note)) {}

std::expected<void, PasteFailure> DeliveryLedger::reserve(const PasteAttempt& attempt) {
  using profile::AuthRecord;
  // Declared outside the operation, as in dispatch(), so it lives until the function returns.
  auto effect = store_.effect(kPatience);
  if (!effect) return std::unexpected(Refusal(effect.error()).failure);
  const Permission reserved = effect->as(who_, [&](Sqlite& db, const AuthRecord& record) {
    auto earlier = db.prepare("SELECT 1 FROM ordinary_attempt WHERE operation_id = ?");
    // An attempt in any phase counts, even one that ended without a paste. Asking before the
    // insert lets the caller tell AlreadyTaken from Authority.
    if (earlier.bind(operation_id_).step()) {
      return Permission(std::unexpect, PasteFailure::AlreadyTaken);
    }
    // The row is selected from the result's own tables, so a condition that doesn't hold yields no
    // row instead of an error: another session's result, another account or install, a job that
    // isn't granted, or a receipt that exists already. The count is then 0 and the answer
    // Authority.
    const auto inserted = db.run(kReserve, attempt.attempt_id, store_.profile_id(),
                                 base::counter_blob(record.scope_epoch), attempt.backup_id,
                                 operation_id_, session_id_, who_.account, who_.install);
    if (inserted != 1) return Permission(std::unexpect, PasteFailure::Authority);
    note_dispatch_(db, operation_id_);
    return Permission();
  });
  // Remembered only once the store has accepted the attempt, since dispatch() takes this as proof
  // that the row is its own.
  if (reserved) reserved_ = attempt;
  return answer(reserved);
}

std::expected<void, PasteFailure> DeliveryLedger::dispatch(const PasteAttempt& attempt,
                                                           const std::function<bool()>& send) {
  // An attempt that an earlier run has left on record may have been pasted.
  const auto reserved = std::exchange(reserved_, std::nullopt);
  // The reservation is already taken out here, so a wrong attempt id or a refusal by the store
  // uses it up as well, and a second dispatch() gets Authority.
  if (!reserved || reserved->attempt_id != attempt.attempt_id) {
    return std::unexpected(PasteFailure::Authority);
  }
  auto effect = store_.effect(kPatience);
  if (!effect) return std::unexpected(Refusal(effect.error()).failure);
  // The reservation was committed in an earlier operation, and the job may have changed since. The
  // attempt must still be pending with the same backup, and its job still live.
  const auto permitted = answer(effect->as(who_, [&](Sqlite& db) -> Permission {
    auto row = db.prepare(
                     "SELECT 1 FROM ordinary_attempt p "
                     "JOIN ordinary_attached_attempt a USING (attempt_id, operation_id) "
                     "JOIN job_ledger j USING (operation_id) "
                     "WHERE attempt_id = ? AND operation_id = ? AND p.rollback_backup_id = ? "
                     "AND p.phase = 'possible_dispatch' AND j.disposition = 'live'")
                   .bind(attempt.attempt_id, operation_id_, attempt.backup_id);
    if (!row.step()) return std::unexpected(PasteFailure::Authority);
    return {};
  }));
  // Keys are sent only with permission, and while `effect` is still in scope. When send() returns
  // false, the reservation is put back, so the same attempt can be dispatched again; the caller
  // still gets success, as this result tells of the permission alone.
  if (permitted && !send()) reserved_ = reserved;
  return permitted;
}

void DeliveryLedger::settle(const PasteAttempt& attempt, const PasteOutcome& outcome) {
  const Terminal terminal = terminal_of(outcome);
  // The number is compared with IS because it may be NULL: with "=", an outcome without a number
  // would not match itself when it is told a second time.
  const auto settled = store_.write([&](Sqlite& db) -> Permission {
    // The same outcome may be told twice; another one is refused.
    const auto marked = db.run(
        "UPDATE ordinary_attempt SET phase = 'terminal', reason = ?3, native_input_report = ?4 "
        "WHERE attempt_id = ?1 AND operation_id = ?2 AND (phase = 'possible_dispatch' "
        "  OR (reason = ?3 AND native_input_report IS ?4))",
        attempt.attempt_id, operation_id_, terminal.reason, terminal.input_report);
    if (marked != 1) return std::unexpected(PasteFailure::Authority);
    // Must follow the update, as it copies only from attempts that are already terminal.
    project_delivery(db, attempt.attempt_id);
    return {};
  });
  if (!settled) {
    base::log_diagnostic(base::LogLevel::Warn, "The outcome of a paste could not be recorded");
  }
}

// True only if the attempt has this very backup and no other attempt of the profile shares it. The
// upsert sets the id to itself, so that a repeated call also counts one changed row and returns
// true; DO NOTHING would count none. A failure of the store gives false.
bool DeliveryLedger::restored(const PasteAttempt& attempt) {
  const auto done = store_.write([&](Sqlite& db) {
    return db.run(
               "INSERT INTO ordinary_clipboard_resolved (attempt_id) "
               "SELECT attempt_id FROM ordinary_attempt a "
               "WHERE attempt_id = ?1 AND rollback_backup_id = ?2 "
               "AND rollback_backup_id != zeroblob(16) AND NOT EXISTS ("
               "  SELECT 1 FROM ordinary_attempt other "
               "  WHERE other.profile_id = a.profile_id AND other.attempt_id != a.attempt_id "
               "  AND other.rollback_backup_id = a.rollback_backup_id) "
               "ON CONFLICT (attempt_id) DO UPDATE SET attempt_id = excluded.attempt_id",
               attempt.attempt_id, attempt.backup_id) == 1;
  });
  return done.value_or(false);
}

// Without an id, ?1 is NULL and all pending results are looked at; settle() passes its one
// attempt. Results that no longer show the pending reason are left alone, so a second run changes
// nothing. Without the EXISTS, a result with no attached attempt would get NULL in both columns.
void project_delivery(Sqlite& db, const std::optional<Uuid>& attempt_id) {
  db.run(
      "UPDATE result_entry AS r SET (delivery, delivery_reason) = ("
      "  SELECT delivery, reason FROM ordinary_attached_attempt a "
      "  WHERE a.attempt_id = r.ordinary_attempt_id) "
      "WHERE (?1 IS NULL OR ordinary_attempt_id = ?1) "
      "AND delivery = 'uncertain' AND delivery_reason = 'ordinary_dispatch_pending' "
      "AND EXISTS (SELECT 1 FROM ordinary_attached_attempt a "
      "            WHERE a.attempt_id = r.ordinary_attempt_id AND a.phase = 'terminal')",
      attempt_id);
}

void return_clipboard(profile::AccessStore& store, const delivery::ClipboardBackups& backups,
                      desktop::Clipboard& clipboard) {
  if (backups.empty()) return;
  struct Displaced {
    delivery::BackupKey key;
    base::Sha256Digest text;
  };
  // Picks the unresolved attempt of the highest generation: of several backups, only that one is
  // offered to the clipboard.
  const auto last = store.write([](Sqlite& db) -> std::optional<Displaced> {
    auto row = db.prepare(
        "SELECT attempt_id, rollback_backup_id, artifact_sha256 FROM ordinary_attempt "
        "WHERE rollback_backup_id != zeroblob(16) "
        "AND attempt_id NOT IN (SELECT attempt_id FROM ordinary_clipboard_resolved) "
        "ORDER BY generation DESC LIMIT 1");
    if (!row.step()) return {};
    return Displaced{{row.uuid(0), row.uuid(1)}, row.digest(2)};
  });
  // The outer level is the store's failure, the inner one "no such attempt". On a failure the
  // backups stay, so that the next start can try again; without an attempt, they are still removed
  // below.
  if (!last) return;
  if (*last) {
    const auto& [key, text] = **last;
    const auto returned = delivery::put_back(backups, key, text, clipboard);
    if (returned == delivery::BackupReturn::Done) {
      base::log_diagnostic(base::LogLevel::Info, "The clipboard of before a crash is back");
    }
  }
  (void)store.write([](Sqlite& db) {
    // Marks all open attempts, not just the one handled above, and whether or not its text could
    // be put back: their backups are about to go, so a later start must not pick them.
    db.run(
        "INSERT INTO ordinary_clipboard_resolved (attempt_id) SELECT attempt_id "
        "FROM ordinary_attempt WHERE rollback_backup_id != zeroblob(16) "
        "AND attempt_id NOT IN (SELECT attempt_id FROM ordinary_clipboard_resolved)");
  });
  // Comes last, since put_back() needs the backup.
  backups.remove_all();
}

std::expected<void, ResultError> record_owned_delivery(Sqlite& db, const Uuid& operation_id,
                                                       OwnedDeliveryOutcome outcome) {
  struct Row {
    std::string_view delivery;
    std::optional<std::string_view> reason;
  };
  // Indexed by the enumeration's value, so the rows must keep its order: TargetChanged is 2 and
  // gives "manual" with "owned_target_changed".
  constexpr Row kRows[] = {{"verified", std::nullopt},
                           {"uncertain", "owned_receipt_uncertain"},
                           {"manual", "owned_target_changed"}};
  const Row& row = kRows[static_cast<std::size_t>(outcome)];
  // Matches only a result at revision 1 that still waits for manual delivery. Each outcome
  // replaces the reason "manual_delivery", even TargetChanged, which leaves the delivery "manual";
  // so a second call for the same result finds no row and gets StaleRevision.
  const auto changed = db.run(
      "UPDATE result_entry SET delivery = ?, delivery_reason = ? WHERE operation_id = ? "
      "AND revision = ? AND delivery = 'manual' AND delivery_reason = 'manual_delivery'",
      row.delivery, row.reason, operation_id, base::counter_blob(1));
  if (changed != 1) return std::unexpected(ResultError::StaleRevision);
  return {};
}

}  // namespace quillvox::results
