/*
 * Stores finished dictations in SQLite, lists them and removes them, keeping the search and the
 * result texts in step. note() prepares the search data and figures that keep() writes beside the
 * entry. page() takes rows straight from the table or through the search, loads the results inside
 * a store write and makes the previews after it. The removing methods first delete rows in one
 * write; once that has succeeded, they update the search and then have the repository retire its
 * texts.
 */
#include "history/history.h"

#include "base/time.h"
#include "history/text_form.h"

namespace quillvox::history {

using base::Sqlite;
using base::Uuid;
using results::ResultRepository;
using enum ResultError::Kind;

namespace {

// The page ends before this place: behind the last entry that was seen, and before `until`.
EntryPlace upper_bound(const PageFilter& filter) {
  // "~" sorts behind the digits that a time begins with, so without `after` the page starts at the
  // newest entry.
  EntryPlace place = filter.after.value_or(EntryPlace{"~", {}});
  if (filter.until) {
    const std::string until = base::format_utc(*filter.until);
    // Times compare as text. With the last seen entry at 12:00, an `until` of 11:00 moves the
    // bound down, and one of 13:00 changes nothing. On a tie `until` wins, because the rest of
    // that moment must stay out too.
    if (until <= place.created_at) place = {until, {}};  // the lowest identifier of that time
  }
  return place;
}

// page() reads the columns by number, so their order matters, and appends a WHERE, hence the space
// at the end. The outer joins keep entries without details, whose words, duration and delivery are
// then NULL.
constexpr std::string_view kRows =
    "SELECT operation_id, h.created_at, coalesce(h.app_label, a.display, v.display), d.words, "
    "d.duration_ms, d.delivery, EXISTS (SELECT 1 FROM history_feedback f "
    "                                   WHERE f.operation_id = h.operation_id) "
    "FROM history_entry h LEFT JOIN history_details d USING (operation_id) "
    "LEFT JOIN history_app a USING (operation_id) LEFT JOIN history_visual v USING (operation_id) ";

std::uint64_t revision_of(Sqlite& db) {
  auto row = db.prepare("SELECT revision FROM history_epoch WHERE slot = 1");
  row.step();
  return static_cast<std::uint64_t>(row.integer(0));
}

}  // namespace

History::History(profile::AccessStore& store, ResultRepository& results,
                 const settings::HistoryPolicyOwner& policy)
    : store_(store), results_(results), policy_(policy), search_(store, results) {}

Notes History::note(const Uuid& operation_id, std::string_view original,
                    const std::optional<std::string>& ready,
                    std::optional<std::uint32_t> duration_ms,
                    std::optional<std::string> language) const {
  const bool known = language == "auto" || language == "en" || language == "ru";
  return {.search = search_.seal(operation_id, original, ready),
          .words = count_words(original),
          .duration_ms = duration_ms && *duration_ms > 0 ? duration_ms : std::nullopt,
          .language = known ? std::move(language) : std::nullopt};
}

std::expected<bool, ResultError> History::keep(Sqlite& db, const results::Publication& publication,
                                               const Notes& notes) const {
  const Uuid& operation = results::operation_of(publication.original);
  // One snapshot serves both the switch and the days. In the retention below, min() skips NULL: 30
  // days then and 7 now give 7, and a NULL on one side leaves the other.
  const settings::HistoryPolicy policy = policy_.snapshot();
  if (!policy.enabled || !settings::capture_saves_text(db, operation)) return false;
  // The conditions sit in the insert itself, so a result that is archived or not at revision 1
  // adds no row and is reported as StaleRevision.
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
  // The entry then stands without search data or details, and page() counts its words from the
  // text.
  if (notes.search.empty()) return true;
  HistorySearch::keep(db, operation, notes.search);
  db.run(
      "INSERT INTO history_details (operation_id, words, duration_ms, language) "
      "VALUES (?, ?, ?, ?)",
      operation, notes.words, notes.duration_ms, notes.language);
  return true;
}

std::expected<std::uint64_t, ResultError> History::revision() {
  return store_.write([](Sqlite& db) { return revision_of(db); });
}

std::expected<Page, ResultError> History::page(const PageFilter& filter) {
  // Holds a row until the write is over, since the pinned text is read afterwards. `counted` tells
  // a stored word count from a missing one.
  struct Found {
    Entry entry;
    results::PinnedText text;
    bool counted = false;
  };
  std::vector<Found> found;
  // One more than fits tells that there are more.
  const std::size_t wanted = std::size_t(filter.limit) + 1;
  const auto read = [&](Sqlite& db, base::Statement row) -> std::expected<void, ResultError> {
    while (found.size() < wanted && row.step()) {
      const Uuid operation = row.uuid(0);
      auto result = results_.load(db, operation);
      if (!result && result.error() == NotFound) continue;  // its time is over
      if (!result) return std::unexpected(result.error());
      auto text = results_.pin(db, *result, result->effective);
      if (!text) return std::unexpected(text.error());
      // Must be worked out before *result is moved into the entry.
      const bool verified = std::holds_alternative<base::DeliveryVerified>(result->delivery);
      Entry entry{.place = {row.text(1), operation},
                  .app = row.optional_text(2),
                  .result = std::move(*result),
                  .words = std::uint32_t(row.integer(3)),
                  .delivery = row.optional_text(5).value_or(verified ? "verified" : "saved"),
                  .reported = row.integer(6) != 0};
      if (!row.is_null(4)) entry.duration_ms = std::uint32_t(row.integer(4));
      found.push_back({std::move(entry), std::move(*text), !row.is_null(3)});
    }
    return {};
  };

  SearchQuery query{.text = search_form(filter.search),
                    .app = filter.app,
                    .from = filter.from ? base::format_utc(*filter.from) : "",
                    .before = upper_bound(filter)};
  if (query.text.empty() && !query.app) {
    // One bound at each end, and none that may be absent: only so is the index used.
    const auto done = store_.write([&](Sqlite& db) {
      // The pair comparison follows the sort order, so entries of the same time are split between
      // pages by their identifier.
      return read(db, db.prepare(std::string(kRows) +
                                 "WHERE h.created_at >= ? AND (h.created_at, h.operation_id) < "
                                 "(?, ?) ORDER BY h.created_at DESC, h.operation_id DESC")
                          .bind(query.from, query.before.created_at, query.before.operation_id));
    });
    if (!done) return std::unexpected(done.error());
  } else {
    while (found.size() < wanted) {
      // read() leaves out entries whose result is gone, so a round may add fewer than it asked
      // for. If 51 are wanted and 3 of the 51 places are gone, the next round asks for 3 beyond
      // the last place.
      const std::size_t missing = wanted - found.size();
      const auto places = search_.find(query, missing);
      if (!places) return std::unexpected(places.error());
      const auto done = store_.write([&](Sqlite& db) -> std::expected<void, ResultError> {
        for (const EntryPlace& place : *places) {
          auto row =
              db.prepare(std::string(kRows) + "WHERE h.operation_id = ?").bind(place.operation_id);
          if (auto one = read(db, std::move(row)); !one) return one;
        }
        return {};
      });
      if (!done) return std::unexpected(done.error());
      // Fewer places than asked for means that the search has reached the end. This also guards
      // back(): missing is at least 1, so past this line the list isn't empty.
      if (places->size() < missing) break;
      query.before = places->back();
    }
  }

  // With a limit of 50, a 51st entry sets `more` and is then dropped.
  Page page{.more = found.size() == wanted};
  if (page.more) found.pop_back();
  for (Found& one : found) {
    // The others are shown even if one file is damaged.
    one.entry.preview = results_.preview(one.text).value_or("");
    if (!one.counted) {
      if (const auto text = results_.texts().read(one.text.text)) {
        one.entry.words = count_words(base::as_text(*text));
      }
    }
    page.entries.push_back(std::move(one.entry));
  }
  return page;
}

// The first condition takes the smallest number of days and compares times as text; one second is
// added because that test is strict. The second applies the entry's own days: with 7, it goes once
// 604,800 seconds have passed, not at 604,799. Entries with NULL days or no retention row stay.
std::expected<bool, ResultError> History::purge_expired() {
  std::vector<Uuid> expired;
  const auto revision = store_.write([&](Sqlite& db) {
    // Looks only at entries that are old enough for the strictest limit.
    auto row = db.prepare(
        "DELETE FROM history_entry WHERE operation_id IN ("
        "  SELECT operation_id FROM history_entry JOIN history_text_retention USING (operation_id) "
        "  WHERE created_at < (SELECT strftime('%Y-%m-%dT%H:%M:%S', 'now', '+1 second', "
        "                                      '-' || min(days) || ' days') "
        "                      FROM history_text_retention WHERE days IS NOT NULL) "
        "  AND unixepoch(created_at) + days * 86400 <= unixepoch()) RETURNING operation_id");
    while (row.step()) expired.push_back(row.uuid(0));
    if (!expired.empty()) ResultRepository::release_unheld(db);
    // Read in the same write, so that the search gets the revision that belongs to this deletion.
    return revision_of(db);
  });
  if (!revision) return std::unexpected(ResultError(revision.error()));
  if (expired.empty()) return false;
  search_.forget(expired, *revision);
  results_.retire_texts();
  return true;
}

std::expected<void, ResultError> History::remove(const Uuid& operation_id) {
  std::vector<Uuid> removed;
  const auto revision = store_.write([&](Sqlite& db) -> std::expected<std::uint64_t, ResultError> {
    db.run("DELETE FROM history_audio_pending WHERE operation_id = ?", operation_id);
    const auto recordings =
        db.run("DELETE FROM history_audio WHERE operation_id = ?", operation_id);
    const auto entries = db.run("DELETE FROM history_entry WHERE operation_id = ?", operation_id);
    if (!recordings && !entries) return std::unexpected(NotFound);
    ResultRepository::release_unheld(db, operation_id);
    // A recording may exist without an entry; the search then gets an empty list but still the
    // revision.
    if (entries) removed.push_back(operation_id);
    return revision_of(db);
  });
  if (!revision) return std::unexpected(revision.error());
  search_.forget(removed, *revision);
  results_.retire_texts();
  return {};
}

std::expected<void, ResultError> History::clear() {
  const auto cleared = store_.write([](Sqlite& db) -> std::expected<void, ResultError> {
    db.run("DELETE FROM history_audio_pending");
    db.run("DELETE FROM history_audio");
    // keep() asks settings::capture_saves_text, so a dictation under way ends without an entry.
    db.run("UPDATE history_capture_policy SET save_text = 0 WHERE save_text <> 0");
    db.run("DELETE FROM history_entry");
    ResultRepository::release_unheld(db);
    return {};
  });
  if (!cleared) return cleared;
  // No identifiers were gathered, so release() takes the place of forget() here.
  search_.release(std::chrono::seconds(0));
  results_.retire_texts();
  return {};
}

}  // namespace quillvox::history
