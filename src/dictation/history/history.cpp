/*
 * Keeps the rows of the history in step with a dictation, from its publication through edits and
 * delivery to the program it went to. What takes time is prepared by note, and keep then inserts
 * it inside the transaction of the publication. Later changes run in transactions of their own or,
 * for edit, in that of the result. The search also has a state outside the database, which is told
 * of a change only after the transaction has succeeded, along with the revision where that
 * matters.
 */
#include "dictation/history/history.h"

#include "base/time.h"
#include "dictation/history/text_form.h"
#include "dictation/results/delivery_ledger.h"

namespace quillvox::history {

using base::Sqlite;
using base::Uuid;
using results::ResultRepository;
using enum ResultError::Kind;

History::History(profile::AccessStore& store, ResultRepository& results,
                 const settings::HistoryPolicyOwner& policy)
    : store_(store), results_(results), policy_(policy), search_(store, results) {}

// Touches no row, so it can run before the transaction that calls keep. A duration of 0 is stored
// as unknown rather than as a length.
Notes History::note(const Uuid& operation_id, std::string_view original,
                    const std::optional<std::string>& ready,
                    std::optional<std::uint32_t> duration_ms,
                    std::optional<std::string> language) const {
  // Any other language is dropped, not refused. An empty optional equals none of the three and
  // stays empty.
  const bool known = language == "auto" || language == "en" || language == "ru";
  return {.search = search_.seal(operation_id, original, ready),
          .words = count_words(original),
          .duration_ms = duration_ms && *duration_ms > 0 ? duration_ms : std::nullopt,
          .language = known ? std::move(language) : std::nullopt};
}

std::expected<bool, ResultError> History::keep(Sqlite& db, const results::Publication& publication,
                                               const Notes& notes) const {
  const Uuid& operation = results::operation_of(publication.original);
  const settings::HistoryPolicy policy = policy_.snapshot();
  // Both must agree: the setting as it is now and the one noted for this dictation. `notes.spoken`
  // overrides them, because such an entry had been kept before.
  const bool is_wanted = policy.enabled && settings::capture_saves_text(db, operation);
  if (!is_wanted && !notes.spoken) return false;
  const auto inserted = db.run(
      "INSERT INTO history_entry (operation_id, created_at, original, ready) "
      "SELECT operation_id, ?2, original, ready FROM result_entry "
      "WHERE operation_id = ?1 AND archived = 0 AND revision = ?3",
      operation, base::format_utc(notes.spoken.value_or(base::Clock::system().utc())),
      base::counter_blob(1));
  // The SELECT finds no row if the result is already archived or its revision isn't 1. That is an
  // error, unlike the `false` above, which means that the user doesn't want it kept.
  if (inserted != 1) return std::unexpected(StaleRevision);
  settings::limit_text(db, policy, operation);
  // Nothing was noted, so no row of details is written either; zero words would otherwise pass for
  // a real count.
  if (notes.search.empty()) return true;
  HistorySearch::keep(db, operation, notes.search);
  db.run(
      "INSERT INTO history_details (operation_id, words, duration_ms, language) "
      "VALUES (?, ?, ?, ?)",
      operation, notes.words, notes.duration_ms, notes.language);
  return true;
}

std::expected<state::ResultView, ResultError> History::edit(const results::Edit& edit) {
  base::Bytes search;
  std::uint64_t revision = 0;
  auto edited =
      results_.edit(edit, [&](Sqlite& db, std::string_view original, std::string_view ready) {
        const Uuid& operation = edit.result.id;
        // The text is copied from the result's row, so this relies on that row already holding the
        // edit. A result without an entry matches nothing here.
        db.run(
            "UPDATE history_entry SET ready = (SELECT ready FROM result_entry r "
            "                                  WHERE r.operation_id = history_entry.operation_id) "
            "WHERE operation_id = ?",
            operation);
        search = search_.seal(operation, original, std::string(ready));
        HistorySearch::keep(db, operation, search);
        // Read inside the transaction, so it is the revision that this edit led to and not one
        // that somebody else's change has raised since.
        revision = revision_of(db);
      });
  // A revision of 0 means that the callback never ran, and then the search has nothing to replace.
  if (edited && revision != 0) search_.replace(edit.result.id, search, revision);
  return edited;
}

std::expected<void, ResultError> History::record_delivery(const Uuid& operation_id,
                                                          std::uint64_t revision,
                                                          RecordedDelivery delivery) const {
  return store_.write([&](Sqlite& db) -> std::expected<void, ResultError> {
    const auto result = results_.load(db, operation_id);
    if (!result) return std::unexpected(result.error());
    if (!result->archived || result->revision != revision) return {};
    // keep leaves `delivery` NULL in the row it writes. IS NOT counts NULL as different from
    // 'verified', where != would yield NULL and skip the update. So "copied" can still become
    // "failed", but "verified" stays.
    db.run(
        "INSERT INTO history_details (operation_id, delivery) VALUES (?, ?) "
        "ON CONFLICT (operation_id) DO UPDATE SET delivery = excluded.delivery "
        "WHERE delivery IS NOT 'verified'",
        operation_id, records::name_of(delivery));
    return {};
  });
}

std::expected<void, ResultError> History::record_insertion(const Uuid& operation_id) const {
  const auto recorded = store_.write([&](Sqlite& db) {
    return results::record_owned_delivery(db, operation_id,
                                          results::OwnedDeliveryOutcome::Verified);
  });
  if (!recorded) return recorded;
  // Revision 1 is the text as published; if it was edited since, record_delivery changes nothing.
  // This is a second transaction, so the ledger keeps its record even if this one fails.
  return record_delivery(operation_id, 1, RecordedDelivery::Verified);
}

std::expected<std::uint64_t, ResultError> History::revision() {
  return store_.write([](Sqlite& db) { return revision_of(db); });
}

std::expected<void, ResultError> History::remark(const profile::Identity& who,
                                                 const Remark& change) {
  std::uint64_t before = 0, after = 0;
  const auto done = store_.as(
      who, [&](Sqlite& db, const profile::AuthRecord& record) -> std::expected<void, ResultError> {
        // Both revisions are read around the change in one transaction, so the span between them
        // holds this change alone and the search may skip it without missing another.
        before = revision_of(db);
        auto changed = change(db, record);
        after = revision_of(db);
        return changed;
      });
  if (done) search_.stay(before, after);
  return done;
}

bool History::name_program(const Uuid& operation_id, const Program& program) {
  const auto named = store_.write([&](Sqlite& db) {
    // Yields a row only if the entry exists and has no picture yet; a name without a picture can
    // still be replaced.
    auto entry = db.prepare(
                       "SELECT 1 FROM history_entry WHERE operation_id = ?1 AND NOT EXISTS ("
                       "  SELECT 1 FROM history_visual WHERE operation_id = ?1 "
                       "  AND digest IS NOT NULL)")
                     .bind(operation_id);
    if (!entry.step()) return false;
    std::optional<base::Sha256Digest> digest;
    if (program.picture) {
      // Pictures are stored under their digest, so entries of the same program share one row and a
      // repeated insert is ignored.
      digest = base::sha256(*program.picture);
      db.run("INSERT OR IGNORE INTO history_icon (digest, png) VALUES (?, ?)", *digest,
             *program.picture);
    }
    // A call without a name keeps the name from before. The digest can be overwritten freely, as
    // the query above has made sure that there was none.
    db.run(
        "INSERT INTO history_visual (operation_id, display, digest) VALUES (?, ?, ?) "
        "ON CONFLICT (operation_id) DO UPDATE SET digest = excluded.digest, "
        "display = coalesce(excluded.display, display)",
        operation_id, program.name, digest);
    return true;
  });
  if (!named || !*named) return false;
  if (program.name) search_.name_program(operation_id, *program.name);
  return true;
}

}  // namespace quillvox::history
