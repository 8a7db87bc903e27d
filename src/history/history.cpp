#include "history/history.h"

#include "base/time.h"

namespace quillvox::history {

using base::Sqlite;
using base::Uuid;
using results::ResultRepository;
using enum ResultError::Kind;

namespace {

// Of one dictation, or of all. Answers how many recordings there were.
std::int64_t forget_audio(Sqlite& db, const std::optional<Uuid>& operation_id) {
  db.run("DELETE FROM history_audio_pending WHERE ?1 IS NULL OR operation_id = ?1", operation_id);
  return db.run("DELETE FROM history_audio WHERE ?1 IS NULL OR operation_id = ?1", operation_id);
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
    const auto text_of = [](const std::optional<base::UtcTime>& time) {
      return time ? std::optional(base::format_utc(*time)) : std::nullopt;
    };
    auto row =
        db.prepare(
              "SELECT operation_id, h.created_at, "
              "coalesce(h.app_label, a.display, v.display) AS app "
              "FROM history_entry h LEFT JOIN history_app a USING (operation_id) "
              "LEFT JOIN history_visual v USING (operation_id) "
              "WHERE (?1 IS NULL OR h.created_at >= ?1) AND (?2 IS NULL OR h.created_at < ?2) "
              "AND (?3 IS NULL OR app = ?3) "
              "AND (h.created_at, h.operation_id) < (coalesce(?4, '~'), coalesce(?5, x'ff')) "
              "ORDER BY h.created_at DESC, h.operation_id DESC")
            .bind(text_of(filter.from), text_of(filter.until), filter.app,
                  filter.after ? std::optional(filter.after->created_at) : std::nullopt,
                  filter.after ? std::optional(filter.after->operation_id) : std::nullopt);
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
    const auto expired = db.run(
        "DELETE FROM history_entry WHERE operation_id IN ("
        "  SELECT operation_id FROM history_text_retention JOIN history_entry USING (operation_id) "
        "  WHERE unixepoch(created_at) + days * 86400 <= unixepoch())");
    if (expired) ResultRepository::release_unheld(db);
    return expired > 0;
  });
  if (!purged) return std::unexpected(ResultError(purged.error()));
  if (*purged) results_.retire_texts();
  return *purged;
}

std::expected<void, ResultError> History::remove(const Uuid& operation_id) {
  const auto removed = store_.write([&](Sqlite& db) -> std::expected<void, ResultError> {
    const auto recordings = forget_audio(db, operation_id);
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
    forget_audio(db, {});
    db.run("UPDATE history_capture_policy SET save_text = 0 WHERE save_text <> 0");
    db.run("DELETE FROM history_entry");
    ResultRepository::release_unheld(db);
    return {};
  });
  if (cleared) results_.retire_texts();
  return cleared;
}

}  // namespace quillvox::history
