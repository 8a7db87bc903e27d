// Finding past dictations, exporting and removing them.
#include "base/encoding.h"
#include "commands/all_commands.h"
#include "commands/services.h"
#include "commands/snapshot_owner.h"
#include "history/history.h"

namespace quillvox::commands {

// ---- What the pages send and get ----

struct HistoryCursor {
  // Marks where a page ended: the time and id of its last row. The page sends it back unchanged to
  // get the rows after it.
  std::string created_at;
  std::string id;
};
RECORD_AS(HistoryCursor, "HistoryCursor", Strict, FIELD(created_at, "createdAt"), FIELD(id))

struct HistoryQuery {
  std::optional<std::string> search;
  std::optional<std::string> app_label;
  std::optional<std::string> from, to;  // `to` itself is left out
  std::optional<HistoryCursor> cursor;  // of the page before
  // The default can't be used as it is: query_history accepts only 1 to 100.
  std::uint32_t limit = 0;
};
RECORD_AS(HistoryQuery, "HistoryQuery", Strict, FIELD(search, Omit),
          FIELD(app_label, "appLabel", Omit), FIELD(from, Omit), FIELD(to, Omit),
          FIELD(cursor, Omit), FIELD(limit))

struct HistoryFilter {
  // filter_of reads these four fields by name from both this type and HistoryQuery, so they must
  // keep the same names and types in both.
  std::optional<std::string> search;
  std::optional<std::string> app_label;
  std::optional<std::string> from, to;
};
RECORD_AS(HistoryFilter, "HistoryFilter", Strict, FIELD(search, Omit),
          FIELD(app_label, "appLabel", Omit), FIELD(from, Omit), FIELD(to, Omit))

struct AllEntries {};
struct FilteredEntries {
  HistoryFilter query;
};
struct ChosenEntries {
  // Kept as text and parsed only in export_history, so that a malformed id is answered with
  // NotFound.
  std::vector<std::string> ids;
};
RECORD_AS(FilteredEntries, "HistorySelection::Filtered", Strict, FIELD(query))
RECORD_AS(ChosenEntries, "HistorySelection::Ids", Strict, FIELD(ids))
using HistorySelection = std::variant<AllEntries, FilteredEntries, ChosenEntries>;
// The tags follow the order of the variant's alternatives: "all" is AllEntries, "filtered"
// FilteredEntries, "ids" ChosenEntries. Reordering one without the other would mix them up.
UNION(HistorySelection, "kind", "all", "filtered", "ids")

struct HistoryRow {
  base::Uuid id;
  // Refers to HistoryPage::icons, so a picture that several rows share is sent only once.
  std::optional<std::uint32_t> icon;  // which of the page's
  bool has_ready = false;
  records::Counter revision;
  std::string created_at;
  std::optional<std::string> app_label;
  std::string preview;
  std::optional<std::uint32_t> duration_ms;
  std::uint32_t word_count = 0;
  std::string delivery;
  bool reported = false;
};
RECORD(HistoryRow, FIELD(id), FIELD(icon, Omit), FIELD(has_ready, "hasReady"), FIELD(revision),
       FIELD(created_at, "createdAt"), FIELD(app_label, "appLabel"), FIELD(preview),
       FIELD(duration_ms, "durationMs", Omit), FIELD(word_count, "wordCount"), FIELD(delivery),
       FIELD(reported))

struct HistoryPage {
  std::vector<HistoryRow> entries;
  // Absent when no further page follows.
  std::optional<HistoryCursor> next_cursor;
  std::vector<std::string> icons;  // PNG in Base64
};
RECORD(HistoryPage, FIELD(entries), FIELD(next_cursor, "nextCursor"), FIELD(icons, Omit))

namespace {

using history::History;
using results::ResultError;

constexpr Refusals kHistory{.identifier = "\"not_found\"",
                            .service = "\"history_unavailable\"",
                            .crash = "\"history_worker\""};

// Has three results: no text is a success without a time, good text a success with one, and bad
// text is InvalidSpan. Callers must therefore look through two layers, the expected and the
// optional.
std::expected<std::optional<base::UtcTime>, ResultError> time_of(
    const std::optional<std::string>& text) {
  if (!text) return std::nullopt;
  const auto time = base::parse_rfc3339(*text);
  if (!time) return std::unexpected(ResultError::InvalidSpan);
  return time;
}

// Of a query or a HistoryFilter.
template <class Query>
std::expected<history::PageFilter, ResultError> filter_of(const Query& query) {
  // An absent bound passes this check and stays open in the filter; only text that can't be parsed
  // is refused. A missing search becomes the empty string, while a missing app stays missing.
  // Limit and cursor are left to query_history.
  const auto from = time_of(query.from);
  const auto until = time_of(query.to);
  if (!from || !until) return std::unexpected(ResultError::InvalidSpan);
  return history::PageFilter{
      .search = query.search.value_or(""), .from = *from, .until = *until, .app = query.app_label};
}

std::expected<HistoryPage, ResultError> query_history(History& all, HistoryQuery query) {
  // Refused, not clamped: 0 and 101 both give InvalidSpan, before the history is asked.
  if (query.limit < 1 || query.limit > 100) return std::unexpected(ResultError::InvalidSpan);
  auto filter = filter_of(query);
  if (!filter) return std::unexpected(filter.error());
  filter->limit = query.limit;
  if (query.cursor) {
    // The cursor's time is a plain string, so time_of can't return its success without a time, and
    // the double dereference below always finds one.
    const auto time = time_of(query.cursor->created_at);
    if (!time) return std::unexpected(ResultError::InvalidSpan);
    const auto id = records::parse_canonical_uuid(query.cursor->id);
    if (!id) return std::unexpected(ResultError::NotFound);
    // The time is written anew, so the filter gets format_utc's form whatever form the page sent:
    // 12:00 at +02:00 becomes 10:00 in UTC.
    filter->after = {base::format_utc(**time), *id};
  }
  auto found = all.page(*filter);
  if (!found) return std::unexpected(found.error());
  HistoryPage page;
  // Not const, because the strings are moved into the rows. After this loop they must be read from
  // page.entries, no longer from found->entries.
  for (history::Entry& entry : found->entries) {
    page.entries.push_back({.id = entry.place.operation_id,
                            .icon = entry.picture,
                            .has_ready = entry.result.ready.has_value(),
                            .revision = {entry.result.revision},
                            .created_at = std::move(entry.place.created_at),
                            .app_label = std::move(entry.app),
                            .preview = std::move(entry.preview),
                            .duration_ms = entry.duration_ms,
                            .word_count = entry.words,
                            .delivery = std::move(entry.delivery),
                            .reported = entry.reported});
  }
  // Keeps the order of the pictures, since the rows refer to them by number.
  for (const auto& picture : found->pictures) page.icons.push_back(base::to_base64(picture));
  // Uses the last row of this page, whose time has been moved there. back() needs at least one
  // row, so `more` may be set only together with entries.
  if (found->more)
    page.next_cursor = {page.entries.back().created_at, page.entries.back().id.text()};
  return page;
}

// For AllEntries neither branch is taken, and the selection stays as it was made, with no filter
// and no list of ids.
std::expected<void, ResultError> export_history(History& all, HistorySelection selection,
                                                history::ExportFormat format, std::string path) {
  history::Selection selected;
  if (const auto* filtered = std::get_if<FilteredEntries>(&selection)) {
    const auto filter = filter_of(filtered->query);
    if (!filter) return std::unexpected(filter.error());
    selected.filter = *filter;
  } else if (const auto* chosen = std::get_if<ChosenEntries>(&selection)) {
    // Set before the loop, so that an empty list of ids still means "only these", namely none, and
    // isn't taken for a selection without a list.
    selected.only.emplace();
    for (const std::string& text : chosen->ids) {
      const auto id = records::parse_canonical_uuid(text);
      // One bad id ends the whole export before anything is written.
      if (!id) return std::unexpected(ResultError::NotFound);
      selected.only->push_back(*id);
    }
  }
  return all.write(selected, format, path);
}

// The last result may have gone with them.

std::expected<void, ResultError> delete_history_entry(History& all, SnapshotOwner* snapshot,
                                                      base::Uuid id) {
  const auto removed = all.remove(id);
  // Only after a removal that succeeded. The snapshot's owner may be absent; the entry is removed
  // all the same. clear_history does likewise.
  if (removed && snapshot) snapshot->wake();
  return removed;
}

std::expected<void, ResultError> clear_history(History& all, SnapshotOwner* snapshot) {
  const auto cleared = all.clear();
  if (cleared && snapshot) snapshot->wake();
  return cleared;
}

}  // namespace

// All four are open to the indicator as well as the main window and run on the pool, so several
// may use the History at the same time.
void add_history_commands(Commands& c) {
  c.add(kHistory, "query_history", From::Pages, On::Pool, &query_history, "query");
  c.add(kHistory, "export_history", From::Pages, On::Pool, &export_history, "selection", "format",
        "path");
  c.add(kHistory, "delete_history_entry", From::Pages, On::Pool, &delete_history_entry, "id");
  c.add(kHistory, "clear_history", From::Pages, On::Pool, &clear_history);
}

}  // namespace quillvox::commands
