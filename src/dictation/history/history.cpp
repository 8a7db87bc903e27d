#include "dictation/history/history.h"

#include <algorithm>
#include <set>
#include <utility>

#include "base/files.h"
#include "base/records.h"
#include "base/time.h"
#include "dictation/history/dates.h"
#include "dictation/history/kept_recordings.h"
#include "dictation/history/text_form.h"
#include "dictation/results/delivery_ledger.h"
#include "store/profile/mending.h"

namespace quillvox::history {

using base::Sqlite;
using base::Uuid;
using results::ResultRepository;
using state::ResultVariant;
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

constexpr std::string_view kRows =
    "SELECT operation_id, h.created_at, coalesce(h.app_label, a.display, v.display), d.words, "
    "d.duration_ms, d.delivery, EXISTS (SELECT 1 FROM history_feedback f "
    "                                   WHERE f.operation_id = h.operation_id), v.digest "
    "FROM history_entry h LEFT JOIN history_details d USING (operation_id) "
    "LEFT JOIN history_app a USING (operation_id) LEFT JOIN history_visual v USING (operation_id) ";

constexpr std::size_t kExportedAtOnce = 50;
constexpr int kClearedAtOnce = 100;  // takes as long as a paste can wait

struct ExportedEntry {
  Uuid id;
  records::Counter revision;
  std::string created_at;
  std::optional<std::string> app;
  ResultVariant effective{};
  std::optional<std::string> original, ready;
};
RECORD(ExportedEntry, FIELD(id), FIELD(revision), FIELD(created_at, "createdAt"),
       FIELD(app, "appLabel"), FIELD(effective, "effectiveVariant"), FIELD(original), FIELD(ready))

std::string text_of(const ExportedEntry& entry) {
  std::string out = entry.created_at + "  " + entry.id.text() + "  r" +
                    std::to_string(entry.revision.value) + '\n';
  if (entry.app) out += *entry.app + '\n';
  if (entry.original) out += "Original\n" + *entry.original + '\n';
  if (entry.ready) out += "Ready\n" + *entry.ready + '\n';
  return out;
}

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
  const settings::HistoryPolicy policy = policy_.snapshot();
  const bool is_wanted = policy.enabled && settings::capture_saves_text(db, operation);
  if (!is_wanted && !notes.spoken) return false;
  const auto inserted = db.run(
      "INSERT INTO history_entry (operation_id, created_at, original, ready) "
      "SELECT operation_id, ?2, original, ready FROM result_entry "
      "WHERE operation_id = ?1 AND archived = 0 AND revision = ?3",
      operation, base::format_utc(notes.spoken.value_or(base::Clock::system().utc())),
      base::counter_blob(1));
  if (inserted != 1) return std::unexpected(StaleRevision);
  settings::limit_text(db, policy, operation);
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
        db.run(
            "UPDATE history_entry SET ready = (SELECT ready FROM result_entry r "
            "                                  WHERE r.operation_id = history_entry.operation_id) "
            "WHERE operation_id = ?",
            operation);
        search = search_.seal(operation, original, std::string(ready));
        HistorySearch::keep(db, operation, search);
        revision = revision_of(db);
      });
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
  return record_delivery(operation_id, 1, RecordedDelivery::Verified);
}

std::expected<std::uint64_t, ResultError> History::revision() {
  return store_.write([](Sqlite& db) { return revision_of(db); });
}

// An entry whose texts stay where they are for as long as this lives.
struct History::Found {
  Entry entry;
  results::PinnedText original;
  std::optional<results::PinnedText> ready;
  bool is_counted = false;             // its words
  std::optional<base::Bytes> picture;  // its digest
};

std::expected<void, ResultError> History::read(Sqlite& db, base::Statement row, std::size_t wanted,
                                               std::vector<Found>& found) {
  while (found.size() < wanted && row.step()) {
    const Uuid operation = row.uuid(0);
    auto result = results_.load(db, operation);
    if (!result && result.error() == NotFound) continue;  // its time is over
    if (!result) return std::unexpected(result.error());
    auto original = results_.pin(db, *result, ResultVariant::Original);
    if (!original) return std::unexpected(original.error());
    std::optional<results::PinnedText> ready;
    if (result->ready) {
      auto pinned = results_.pin(db, *result, ResultVariant::Ready);
      if (!pinned) return std::unexpected(pinned.error());
      ready = std::move(*pinned);
    }
    const bool is_verified = std::holds_alternative<state::DeliveryVerified>(result->delivery);
    Entry entry{.place = {row.text(1), operation},
                .app = row.optional_text(2),
                .result = std::move(*result),
                .words = std::uint32_t(row.integer(3)),
                .delivery = row.optional_text(5).value_or(is_verified ? "verified" : "saved"),
                .reported = row.integer(6) != 0};
    if (!row.is_null(4)) entry.duration_ms = std::uint32_t(row.integer(4));
    found.push_back({std::move(entry), std::move(*original), std::move(ready), !row.is_null(3),
                     row.optional_bytes(7)});
  }
  return {};
}

std::expected<void, ResultError> History::read(const std::vector<Uuid>& ids,
                                               std::vector<Found>& found) {
  return store_.write([&](Sqlite& db) -> std::expected<void, ResultError> {
    for (const Uuid& id : ids) {
      auto row = db.prepare(std::string(kRows) + "WHERE h.operation_id = ?").bind(id);
      if (auto one = read(db, std::move(row), found.size() + 1, found); !one) return one;
    }
    return {};
  });
}

std::expected<std::vector<History::Found>, ResultError> History::find(const PageFilter& filter,
                                                                      std::size_t wanted) {
  std::vector<Found> found;
  SearchQuery query{.text = search_form(filter.search),
                    .app = filter.app,
                    .from = filter.from ? base::format_utc(*filter.from) : "",
                    .before = upper_bound(filter)};
  if (query.text.empty() && !query.app) {
    // One bound at each end, and none that may be absent: only so is the index used.
    const auto done = store_.write([&](Sqlite& db) {
      return read(db,
                  db.prepare(std::string(kRows) +
                             "WHERE h.created_at >= ? AND (h.created_at, h.operation_id) < (?, ?) "
                             "ORDER BY h.created_at DESC, h.operation_id DESC")
                      .bind(query.from, query.before.created_at, query.before.operation_id),
                  wanted, found);
    });
    if (!done) return std::unexpected(done.error());
    return found;
  }
  while (found.size() < wanted) {
    const std::size_t missing = wanted - found.size();
    const auto places = search_.find(query, missing);
    if (!places) return std::unexpected(places.error());
    std::vector<Uuid> ids;
    for (const EntryPlace& place : *places) ids.push_back(place.operation_id);
    if (auto done = read(ids, found); !done) return std::unexpected(done.error());
    if (places->size() < missing) break;
    query.before = places->back();
  }
  return found;
}

std::expected<void, ResultError> History::add_recordings(const PageFilter& filter,
                                                         std::size_t wanted,
                                                         std::vector<Found>& found) {
  if (!filter.search.empty() || filter.app) return {};
  const std::size_t texts = found.size();
  const auto done = store_.write([&](Sqlite& db) {
    const EntryPlace before = upper_bound(filter);
    auto row = db.prepare(
                     "SELECT operation_id, created_at, frames FROM history_audio "
                     "WHERE expires > unixepoch() "
                     "AND operation_id NOT IN (SELECT operation_id FROM history_entry) "
                     "AND created_at >= ? AND (created_at, operation_id) < (?, ?) "
                     "ORDER BY created_at DESC, operation_id DESC LIMIT ?")
                   .bind(filter.from ? base::format_utc(*filter.from) : "", before.created_at,
                         before.operation_id, wanted);
    while (row.step()) {
      found.push_back({.entry = {.place = {row.text(1), row.uuid(0)},
                                 .duration_ms = std::uint32_t((row.integer(2) + 15) / 16),
                                 .delivery = "saved",
                                 .has_text = false}});
    }
  });
  if (!done) return std::unexpected(ResultError(done.error()));
  if (found.size() == texts) return {};
  std::ranges::sort(found, std::greater(), [](const Found& one) {
    return std::pair(one.entry.place.created_at, one.entry.place.operation_id);
  });
  if (found.size() > wanted) found.erase(found.begin() + std::ptrdiff_t(wanted), found.end());
  return {};
}

std::expected<void, ResultError> History::check(const Uuid& operation_id, std::uint64_t revision) {
  return store_.write([&](Sqlite& db) -> std::expected<void, ResultError> {
    const auto result = results_.load(db, operation_id);
    const bool is_listed = result && result->archived;
    if (revision == 0 && !is_listed) return {};
    if (!is_listed) return std::unexpected(NotFound);
    if (result->revision != revision) return std::unexpected(StaleRevision);
    return {};
  });
}

std::expected<Page, ResultError> History::page(const PageFilter& filter) {
  // One more than fits tells that there are more.
  const std::size_t wanted = std::size_t(filter.limit) + 1;
  auto found = find(filter, wanted);
  if (!found) return std::unexpected(found.error());
  if (auto added = add_recordings(filter, wanted, *found); !added) {
    return std::unexpected(added.error());
  }
  Page page{.more = found->size() == wanted};
  if (page.more) found->pop_back();
  std::vector<base::Bytes> digests;
  for (Found& one : *found) {
    if (!one.entry.has_text) {
      page.entries.push_back(std::move(one.entry));
      continue;
    }
    // The others are shown even if one file is damaged.
    const bool is_ready = one.entry.result.effective == ResultVariant::Ready;
    one.entry.preview = results_.preview(is_ready ? *one.ready : one.original).value_or("");
    if (!one.is_counted) {
      const auto text = results_.texts().read(one.original.text);
      if (text) one.entry.words = count_words(base::as_text(*text));
    }
    if (one.picture) {
      const auto known = std::ranges::find(digests, *one.picture);
      one.entry.picture = known - digests.begin();
      if (known == digests.end()) digests.push_back(*one.picture);
    }
    page.entries.push_back(std::move(one.entry));
  }
  if (digests.empty()) return page;
  const auto pictures = store_.write([&](Sqlite& db) {
    std::vector<base::Bytes> all;
    for (const base::Bytes& digest : digests) {
      auto row = db.prepare("SELECT png FROM history_icon WHERE digest = ?").bind(digest);
      all.push_back(row.step() ? row.bytes(0) : base::Bytes());
    }
    return all;
  });
  if (!pictures) return std::unexpected(ResultError(pictures.error()));
  page.pictures = *pictures;
  return page;
}

std::expected<Totals, ResultError> History::totals(base::UtcTime from) {
  const auto totals = store_.write([&](Sqlite& db) {
    auto row = db.prepare(
                     "SELECT count(*), coalesce(sum(words), 0), sum(length), count(length) FROM ("
                     "  SELECT d.words, coalesce(d.duration_ms, (a.frames + 15) / 16) AS length "
                     "  FROM history_entry LEFT JOIN history_details d USING (operation_id) "
                     "  LEFT JOIN history_audio a USING (operation_id) "
                     "  WHERE history_entry.created_at >= ?)")
                   .bind(base::format_utc(from));
    row.step();
    Totals all{.count = std::uint32_t(row.integer(0)), .words = std::uint32_t(row.integer(1))};
    if (row.integer(3) == row.integer(0)) all.duration_ms = std::uint64_t(row.integer(2));
    return all;
  });
  if (!totals) return std::unexpected(ResultError(totals.error()));
  return *totals;
}

std::expected<void, ResultError> History::remark(const profile::Identity& who,
                                                 const Remark& change) {
  std::uint64_t before = 0, after = 0;
  const auto done = store_.as(
      who, [&](Sqlite& db, const profile::AuthRecord& record) -> std::expected<void, ResultError> {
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
    auto entry = db.prepare(
                       "SELECT 1 FROM history_entry WHERE operation_id = ?1 AND NOT EXISTS ("
                       "  SELECT 1 FROM history_visual WHERE operation_id = ?1 "
                       "  AND digest IS NOT NULL)")
                     .bind(operation_id);
    if (!entry.step()) return false;
    std::optional<base::Sha256Digest> digest;
    if (program.picture) {
      digest = base::sha256(*program.picture);
      db.run("INSERT OR IGNORE INTO history_icon (digest, png) VALUES (?, ?)", *digest,
             *program.picture);
    }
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

std::expected<std::uint32_t, ResultError> History::write(const Selection& selection,
                                                         ExportFormat format,
                                                         const std::filesystem::path& path) {
  const settings::HistoryPolicy policy = policy_.snapshot();
  if (auto purged = purge_expired(); !purged) return std::unexpected(purged.error());
  const auto before = revision();
  if (!before) return std::unexpected(before.error());
  auto file = base::StagedFile::create(path);
  if (!file) return std::unexpected(ResultStorage);

  const bool is_json = format == ExportFormat::Json;
  std::string out = is_json ? R"({"schemaVersion":1,"entries":[)" : "";
  bool is_first = true;
  std::uint32_t lacking = 0;
  const auto read_text = [&](const results::PinnedText& pinned) -> std::optional<std::string> {
    const auto text = results_.texts().read(pinned.text);
    if (!text) return {};
    return std::string(base::as_text(*text));
  };
  const auto add = [&](const std::vector<Found>& entries) -> std::expected<void, ResultError> {
    for (const Found& one : entries) {
      ExportedEntry exported{.id = one.entry.place.operation_id,
                             .revision = {one.entry.result.revision},
                             .created_at = one.entry.place.created_at,
                             .app = one.entry.app,
                             .effective = one.entry.result.effective};
      exported.original = read_text(one.original);
      if (one.ready) exported.ready = read_text(*one.ready);
      lacking += !exported.original || (one.ready && !exported.ready);
      if (!std::exchange(is_first, false)) out += is_json ? ',' : '\n';
      out += is_json ? records::to_json(exported) : text_of(exported);
    }
    if (!base::write_all(file->descriptor(), base::as_bytes(out))) {
      return std::unexpected(ResultStorage);
    }
    out.clear();
    return {};
  };

  if (selection.only) {
    std::vector<Found> found;
    const std::set<Uuid> ids(selection.only->begin(), selection.only->end());
    if (auto done = read({ids.begin(), ids.end()}, found); !done) {
      return std::unexpected(done.error());
    }
    if (found.size() != ids.size()) return std::unexpected(NotFound);
    std::ranges::sort(found, std::greater(), [](const Found& one) {
      return std::pair(one.entry.place.created_at, one.entry.place.operation_id);
    });
    if (auto done = add(found); !done) return std::unexpected(done.error());
  } else {
    PageFilter filter = selection.filter;
    for (;;) {
      const auto found = find(filter, kExportedAtOnce);
      if (!found) return std::unexpected(found.error());
      if (auto done = add(*found); !done) return std::unexpected(done.error());
      if (found->size() < kExportedAtOnce) break;
      filter.after = found->back().entry.place;
    }
  }
  if (is_json) out = "]}";
  if (auto done = add({}); !done) return std::unexpected(done.error());
  if (!file->finish()) return std::unexpected(ResultStorage);
  // Nothing that was deleted meanwhile may be in it.
  return store_.write([&](Sqlite& db) -> std::expected<std::uint32_t, ResultError> {
    if (revision_of(db) != *before || policy_.snapshot() != policy) {
      return std::unexpected(StaleRevision);
    }
    if (!file->publish()) return std::unexpected(ResultStorage);
    return lacking;
  });
}

std::expected<bool, ResultError> History::purge_expired() {
  for (bool any = false;; any = true) {
    std::vector<Uuid> expired;
    const auto revision = store_.write([&](Sqlite& db) {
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
  search_.release(std::chrono::seconds(0));
  results_.retire_texts();
  profile::drop_copy(store_.folder());  // which tells when and where the user dictated
  return cleared;
}

}  // namespace quillvox::history
