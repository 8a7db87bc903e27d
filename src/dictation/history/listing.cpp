// How the history is looked through, page by page.
#include <algorithm>

#include "dictation/history/found.h"
#include "dictation/history/text_form.h"

namespace quillvox::history {

using base::Sqlite;
using base::Uuid;
using state::ResultVariant;
using enum ResultError::Kind;

namespace {

// The page ends before this place: behind the last entry that was seen, and before `until`.
EntryPlace upper_bound(const PageFilter& filter) {
  // "~" sorts behind every digit, so without `after` the list begins at the newest entry.
  EntryPlace place = filter.after.value_or(EntryPlace{"~", {}});
  if (filter.until) {
    const std::string until = base::format_utc(*filter.until);
    // The earlier bound counts. At equal times `until` wins as well: it leaves out all entries of
    // that moment, while `after` would let those with lower identifiers through.
    if (until <= place.created_at) place = {until, {}};  // the lowest identifier of that time
  }
  return place;
}

// History::read takes these columns by their position, 0 to 7, so both must change together. The
// left joins keep an entry that has no details, program or picture, with nulls in their place. The
// callers append their WHERE directly, hence the space at the end.
constexpr std::string_view kRows =
    "SELECT operation_id, h.created_at, coalesce(h.app_label, a.display, v.display), d.words, "
    "d.duration_ms, d.delivery, EXISTS (SELECT 1 FROM history_feedback f "
    "                                   WHERE f.operation_id = h.operation_id), v.digest "
    "FROM history_entry h LEFT JOIN history_details d USING (operation_id) "
    "LEFT JOIN history_app a USING (operation_id) LEFT JOIN history_visual v USING (operation_id) ";

}  // namespace

// `wanted` is the size that `found` may reach, including what it held before, not a number of rows
// to add. Rows that are skipped don't count towards it, so the query needs no LIMIT: stepping just
// goes on until enough entries are there.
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
    // Must be asked before the entry is built: the initialisers run in order, and `result` has
    // been moved away by the time `delivery` gets its value.
    const bool is_verified = std::holds_alternative<state::DeliveryVerified>(result->delivery);
    Entry entry{.place = {row.text(1), operation},
                .app = row.optional_text(2),
                .result = std::move(*result),
                .words = std::uint32_t(row.integer(3)),
                .delivery = row.optional_text(5).value_or(is_verified ? "verified" : "saved"),
                .reported = row.integer(6) != 0};
    if (!row.is_null(4)) entry.duration_ms = std::uint32_t(row.integer(4));
    // Whether a number of words was stored is kept apart from the number itself, so that page()
    // can tell a text of 0 words from one that still has to be counted.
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
      // Room for one more lets each identifier add its entry at most. One whose row or result is
      // gone adds nothing, so `found` may grow by less than the number of identifiers.
      if (auto one = read(db, std::move(row), found.size() + 1, found); !one) return one;
    }
    return {};
  });
}

std::expected<std::vector<Found>, ResultError> History::find(const PageFilter& filter,
                                                             std::size_t wanted) {
  std::vector<Found> found;
  SearchQuery query{.text = search_form(filter.search),
                    .app = filter.app,
                    .from = filter.from ? base::format_utc(*filter.from) : "",
                    .before = upper_bound(filter)};
  if (query.text.empty() && !query.app) {
    // One bound at each end, and none that may be absent: only so is the index used.
    const auto done = store_.write([&](Sqlite& db) {
      // Time and identifier are compared as a pair. If a page ends between two entries of the same
      // time, the next one goes on with the lower identifier, and neither repeats nor loses any.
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
    // Places may lead to entries that are gone by now, so the search is asked again for the rest.
    // If 21 are wanted and 2 of 21 places yield nothing, the next round asks for 2.
    const std::size_t missing = wanted - found.size();
    const auto places = search_.find(query, missing);
    if (!places) return std::unexpected(places.error());
    std::vector<Uuid> ids;
    for (const EntryPlace& place : *places) ids.push_back(place.operation_id);
    if (auto done = read(ids, found); !done) return std::unexpected(done.error());
    // Fewer places than asked for means that the search has no more. This also covers an empty
    // answer, so back() below has a last place to take: `missing` is at least 1 here.
    if (places->size() < missing) break;
    // Goes on from the last place even if its entry was skipped; otherwise the same places would
    // come again.
    query.before = places->back();
  }
  return found;
}

// Adds the recordings whose dictation has no entry in the history. Call it after find() with the
// same filter and `wanted`: each then brings its newest ones up to that number, which is enough to
// choose the newest of both.
std::expected<void, ResultError> History::add_recordings(const PageFilter& filter,
                                                         std::size_t wanted,
                                                         std::vector<Found>& found) {
  // Such a recording has neither a text nor a program that a filter could match.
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
  sort_newest_first(found);
  // What is cut off is the oldest. It comes on a later page, whose bound lies behind the last
  // entry shown.
  if (found.size() > wanted) found.erase(found.begin() + std::ptrdiff_t(wanted), found.end());
  return {};
}

// Revision 0 means that the caller knows of no listed text, and passes while there is none. Any
// other needs a listed entry with just that revision. A result that can't be loaded counts as not
// listed, whatever the error.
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
  // With a limit of 20, 21 are asked for: if all 21 came, there are more, and the last is dropped.
  // This has to wait until the recordings are in, as they count too.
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
    // `effective` may be Ready only where the result has a ready text, since read() pins one only
    // then.
    one.entry.preview = results_.preview(is_ready ? *one.ready : one.original).value_or("");
    if (!one.is_counted) {
      const auto text = results_.texts().read(one.original.text);
      if (text) one.entry.words = count_words(base::as_text(*text));
    }
    if (one.picture) {
      const auto known = std::ranges::find(digests, *one.picture);
      // The index is taken before push_back, which may invalidate `known`. For a new digest it
      // equals the old size, which is just where the digest goes: pictures A, A, B get 0, 0, 1.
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
      // A picture that is gone leaves empty bytes, so that the indices of those behind it still
      // fit.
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
    // An aggregate without GROUP BY gives one row even for an empty history.
    row.step();
    Totals all{.count = std::uint32_t(row.integer(0)), .words = std::uint32_t(row.integer(1))};
    // count(length) leaves out nulls. If 2 of 3 entries have a length, the sum would be too low
    // for all of them, and no duration is given.
    if (row.integer(3) == row.integer(0)) all.duration_ms = std::uint64_t(row.integer(2));
    return all;
  });
  if (!totals) return std::unexpected(ResultError(totals.error()));
  return *totals;
}

}  // namespace quillvox::history
