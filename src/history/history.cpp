#include "history/history.h"

#include "base/time.h"

namespace quillvox::history {

using base::Sqlite;
using base::Uuid;
using results::ResultRepository;
using enum ResultError::Kind;

namespace {

// The page ends before this place: behind the last entry that was seen, and before `until`.
EntryPlace upper_bound(const PageFilter& filter) {
  EntryPlace place = filter.after.value_or(EntryPlace{"~", {}});
  if (filter.until) {
    const std::string until = base::format_utc(*filter.until);
    if (until <= place.created_at) place = {until, {}};  // the lowest identifier of that time
  }
  return place;
}

}  // namespace

History::History(profile::AccessStore& store, ResultRepository& results,
                 const settings::HistoryPolicyOwner& policy)
    : store_(store), results_(results), policy_(policy) {}

std::expected<bool, ResultError> History::keep(Sqlite& db,
                                               const results::Publication& publication) const {
  const Uuid& operation = results::operation_of(publication.original);
  const settings::HistoryPolicy policy = policy_.snapshot();
  if (!policy.enabled || !settings::capture_saves_text(db, operation)) return false;
  const auto inserted = db.run(
      "INSERT INTO history_entry (operation_id, created_at, original, ready) "
      "SELECT operation_id, ?2, original, ready FROM result_entry "
      "WHERE operation_id = ?1 AND archived = 0 AND revision = ?3",
      operation, base::format_utc(base::Clock::system().utc()), base::counter_blob(1));
  if (inserted != 1) return std::unexpected(StaleRevision);
  // The stricter of what held when the dictation began and of what holds now.
  db.run(
      "INSERT INTO history_text_retention (operation_id, days) SELECT ?1, min(days) FROM ("
      "  SELECT days FROM history_capture_policy WHERE operation_id = ?1 UNION ALL SELECT ?2)",
      operation, policy.retention_days);
  return true;
}

std::expected<std::uint64_t, ResultError> History::revision() {
  return store_.write([](Sqlite& db) -> std::expected<std::uint64_t, ResultError> {
    auto row = db.prepare("SELECT revision FROM history_epoch WHERE slot = 1");
    if (!row.step()) return std::unexpected(ResultStorage);
    return static_cast<std::uint64_t>(row.integer(0));
  });
}

std::expected<std::vector<Entry>, ResultError> History::page(const PageFilter& filter) {
  return store_.write([&](Sqlite& db) -> std::expected<std::vector<Entry>, ResultError> {
    // One bound at each end, and none that may be absent: only so is the index used.
    const EntryPlace before = upper_bound(filter);
    auto row = db.prepare(
                     "SELECT operation_id, h.created_at, "
                     "coalesce(h.app_label, a.display, v.display) AS app "
                     "FROM history_entry h LEFT JOIN history_app a USING (operation_id) "
                     "LEFT JOIN history_visual v USING (operation_id) "
                     "WHERE h.created_at >= ? AND (h.created_at, h.operation_id) < (?, ?) "
                     "AND (?4 IS NULL OR app = ?4) "
                     "ORDER BY h.created_at DESC, h.operation_id DESC")
                   .bind(filter.from ? base::format_utc(*filter.from) : std::string(),
                         before.created_at, before.operation_id, filter.app);
    std::vector<Entry> entries;
    while (entries.size() < filter.limit && row.step()) {
      const Uuid operation = row.uuid(0);
      auto result = results_.load(db, operation);
      if (!result && result.error() == NotFound) continue;  // its time is over
      if (!result) return std::unexpected(result.error());
      entries.push_back({{row.text(1), operation}, row.optional_text(2), std::move(*result)});
    }
    return entries;
  });
}

std::expected<bool, ResultError> History::purge_expired() {
  const auto purged = store_.write([](Sqlite& db) {
    // Looks only at entries that are old enough for the strictest limit.
    const auto expired = db.run(
        "DELETE FROM history_entry WHERE operation_id IN ("
        "  SELECT operation_id FROM history_entry JOIN history_text_retention USING (operation_id) "
        "  WHERE created_at < (SELECT strftime('%Y-%m-%dT%H:%M:%S', 'now', '+1 second', "
        "                                      '-' || min(days) || ' days') "
        "                      FROM history_text_retention WHERE days IS NOT NULL) "
        "  AND unixepoch(created_at) + days * 86400 <= unixepoch())");
    if (expired) ResultRepository::release_unheld(db);
    return expired > 0;
  });
  if (!purged) return std::unexpected(ResultError(purged.error()));
  if (*purged) results_.retire_texts();
  return *purged;
}

std::expected<void, ResultError> History::remove(const Uuid& operation_id) {
  const auto removed = store_.write([&](Sqlite& db) -> std::expected<void, ResultError> {
    db.run("DELETE FROM history_audio_pending WHERE operation_id = ?", operation_id);
    const auto recordings =
        db.run("DELETE FROM history_audio WHERE operation_id = ?", operation_id);
    const auto entries = db.run("DELETE FROM history_entry WHERE operation_id = ?", operation_id);
    if (!recordings && !entries) return std::unexpected(NotFound);
    ResultRepository::release_unheld(db, operation_id);
    return {};
  });
  if (removed) results_.retire_texts();
  return removed;
}

std::expected<void, ResultError> History::clear() {
  const auto cleared = store_.write([](Sqlite& db) -> std::expected<void, ResultError> {
    db.run("DELETE FROM history_audio_pending");
    db.run("DELETE FROM history_audio");
    db.run("UPDATE history_capture_policy SET save_text = 0 WHERE save_text <> 0");
    db.run("DELETE FROM history_entry");
    ResultRepository::release_unheld(db);
    return {};
  });
  if (cleared) results_.retire_texts();
  return cleared;
}

}  // namespace quillvox::history
