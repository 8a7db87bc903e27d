// How dictations leave the history. Many at once go in small steps: others need the profile, too.
#include "dictation/history/dates.h"
#include "dictation/history/history.h"
#include "dictation/history/kept_recordings.h"
#include "store/profile/mending.h"

namespace quillvox::history {

using base::Sqlite;
using base::Uuid;
using results::ResultRepository;
using enum ResultError::Kind;

// A step of this size still fits HistorySearch::forget(), which drops its whole copy for more than
// 100 entries at once.
constexpr int kClearedAtOnce = 100;  // takes as long as a paste can wait

// Goes round until a round finds nothing, and only that last one returns: 250 expired entries go
// as 100, 100 and 50, then the empty fourth round returns true.
std::expected<bool, ResultError> History::purge_expired() {
  for (bool any = false;; any = true) {
    std::vector<Uuid> expired;
    const auto revision = store_.write([&](Sqlite& db) {
      // The delete compares created_at with the shortest limit first, then with the entry's own.
      // With limits of 7 and 30 days, an entry ten days old passes the first test but goes only if
      // its own limit is 7.
      const std::int64_t date = removal_date(db);
      // Looks only at entries that are old enough for the strictest limit.
      auto row =
          db.prepare(
                "DELETE FROM history_entry WHERE operation_id IN ("
                "  SELECT operation_id FROM history_entry "
                "  JOIN history_text_retention USING (operation_id) "
                "  WHERE created_at < (SELECT strftime('%Y-%m-%dT%H:%M:%S', ?1, 'unixepoch', "
                "                                      '+1 second', '-' || min(days) || ' days') "
                "                      FROM history_text_retention WHERE days IS NOT NULL) "
                "  AND unixepoch(created_at) + days * 86400 <= ?1 LIMIT ?2) "
                "RETURNING operation_id")
              .bind(date, kClearedAtOnce);
      while (row.step()) expired.push_back(row.uuid(0));
      if (!expired.empty()) ResultRepository::release_unheld(db);
      // Read after the delete and in the same operation, as forget() checks this number against
      // the count of removed entries.
      return revision_of(db);
    });
    if (!revision) return std::unexpected(ResultError(revision.error()));
    if (expired.empty()) {
      if (any) results_.retire_texts();
      return any;
    }
    search_.forget(expired, *revision);
  }
}

std::expected<void, ResultError> History::remove(const Uuid& operation_id) {
  std::vector<Uuid> removed;
  const auto revision = store_.write([&](Sqlite& db) -> std::expected<std::uint64_t, ResultError> {
    const bool recordings = KeptRecordings::forget(db, operation_id);
    const auto entries = db.run("DELETE FROM history_entry WHERE operation_id = ?", operation_id);
    // Recordings may be there without an entry, or the other way round; it is NotFound only when
    // both are missing.
    if (!recordings && !entries) return std::unexpected(NotFound);
    ResultRepository::release_unheld(db, operation_id);
    if (entries) removed.push_back(operation_id);
    return revision_of(db);
  });
  if (!revision) return std::unexpected(revision.error());
  search_.forget(removed, *revision);
  results_.retire_texts();
  return {};
}

std::expected<void, ResultError> History::clear() {
  std::string newest;  // which may be ahead of the clock
  // The newest time is fixed before the first step, so entries with a later one are left alone and
  // cannot keep the loop going.
  auto cleared = store_.write([&](Sqlite& db) -> std::expected<void, ResultError> {
    auto row = db.prepare("SELECT max(created_at) FROM history_entry");
    row.step();
    newest = row.text(0);
    KeptRecordings::forget(db);
    settings::keep_no_texts(db);
    return {};
  });
  for (bool more = true; cleared && more;) {
    cleared = store_.write([&](Sqlite& db) -> std::expected<void, ResultError> {
      more = db.run(
                 "DELETE FROM history_entry WHERE operation_id IN ("
                 "  SELECT operation_id FROM history_entry WHERE created_at <= ? LIMIT ?)",
                 newest, kClearedAtOnce) > 0;
      ResultRepository::release_unheld(db);
      return {};
    });
  }
  // With zero seconds any loaded copy is wiped. This runs after a failed step too, since earlier
  // steps may have removed entries.
  search_.release(std::chrono::seconds(0));
  results_.retire_texts();
  profile::drop_copy(store_.folder());  // which tells when and where the user dictated
  return cleared;
}

}  // namespace quillvox::history
