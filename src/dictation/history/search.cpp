/*
 * Finds dictations by their words or by the program they went to, in a copy of the history held in
 * memory. find() lets refresh() compare the copy's revision with the stored one, which adds newer
 * entries or loads all anew, and then walks the rows from newer to older. Rows point into pages_
 * and apps_ by number, so wipe() empties the three together. forget(), replace() and stay() follow
 * changes made elsewhere and need the exact revision these led to. mutex_ guards the copy and is
 * taken before an operation of the store, not within one.
 */
#include "dictation/history/search.h"

#include <algorithm>
#include <cstring>
#include <deque>
#include <future>
#include <limits>

#include "base/log.h"
#include "dictation/history/text_form.h"

namespace quillvox::history {

using base::Sqlite;
using base::Uuid;

namespace {

constexpr std::string_view kLabel = "history-search/v1";
constexpr std::size_t kPage = 2000;       // entries that one operation reads
constexpr std::size_t kOpenedAtOnce = 3;  // pages
// Stands in Row::page when the text didn't fit into memory; text_of() then opens it from the
// table.
constexpr std::uint32_t kNotHeld = std::numeric_limits<std::uint32_t>::max();

// read() relies on this order of columns. The left joins keep entries that have no program or no
// sealed text yet. Callers add their own WHERE.
constexpr std::string_view kEntries =
    "SELECT operation_id, h.created_at, coalesce(h.app_label, a.display, v.display), s.text "
    "FROM history_entry h LEFT JOIN history_search s USING (operation_id) "
    "LEFT JOIN history_app a USING (operation_id) LEFT JOIN history_visual v USING (operation_id) ";

// Programs that people know by another name, too.
constexpr std::pair<std::string_view, std::string_view> kOtherNames[] = {
    {"Notepad", "Блокнот"},
    {"Start menu", "Пуск"},
    {"File Explorer", "Проводник"},
    {"Windows Search", "Поиск Windows"}};

// Compares bytes, so both sides must have gone through search_form().
bool contains(std::string_view text, std::string_view word) {
  return memmem(text.data(), text.size(), word.data(), word.size()) != nullptr;
}

}  // namespace

// Call it in the same operation as the reads or changes it shall describe, or another change may
// slip in between.
std::uint64_t revision_of(Sqlite& db) {
  auto row = db.prepare("SELECT revision FROM history_epoch WHERE slot = 1");
  row.step();
  return static_cast<std::uint64_t>(row.integer(0));
}

// Texts that memory has no room for, opened for one search.
struct HistorySearch::Opened {
  std::size_t first = 0;
  std::vector<std::string> texts;
};

HistorySearch::HistorySearch(profile::AccessStore& store, results::ResultRepository& results,
                             std::size_t most_held)
    : store_(store), results_(results), most_held_(most_held) {}

base::Bytes HistorySearch::seal(const Uuid& operation_id, std::string_view original,
                                const std::optional<std::string>& ready) const {
  std::string text = search_form(original);
  // The zero byte keeps the end of one text and the start of the other from matching together as
  // one word.
  if (ready) text += '\0' + search_form(*ready);
  return store_.scoped_protect(kLabel, operation_id.bytes, base::as_bytes(text));
}

std::optional<std::string> HistorySearch::open(const Uuid& operation_id,
                                               base::ByteView sealed) const {
  const auto opened = store_.scoped_unprotect(kLabel, operation_id.bytes, sealed);
  if (!opened) return {};
  return std::string(base::as_text(*opened));
}

void HistorySearch::keep(Sqlite& db, const Uuid& operation_id, base::ByteView sealed) {
  db.run("INSERT OR REPLACE INTO history_search (operation_id, text) VALUES (?, ?)", operation_id,
         sealed);
}

std::vector<HistorySearch::Stored> HistorySearch::read(base::Statement rows) {
  std::vector<Stored> entries;
  while (rows.step()) {
    entries.push_back({{rows.text(1), rows.uuid(0)}, rows.optional_text(2), rows.bytes(3)});
  }
  return entries;
}

// From the texts themselves. One that can't be read isn't found by its words, and that is all.
std::string HistorySearch::make(const Uuid& operation_id) {
  struct Texts {
    results::Result result;
    results::PinnedText original;
    std::optional<results::PinnedText> ready;
  };
  // Both texts are pinned in one operation, so they belong to the same revision of the result.
  // They are read after it, which keeps the store free meanwhile.
  const auto pinned = store_.write([&](Sqlite& db) -> std::expected<Texts, ResultError> {
    auto result = results_.load(db, operation_id);
    if (!result) return std::unexpected(result.error());
    auto original = results_.pin(db, *result, state::ResultVariant::Original);
    if (!original) return std::unexpected(original.error());
    Texts texts{*result, *original, {}};
    if (!result->ready) return texts;
    auto ready = results_.pin(db, *result, state::ResultVariant::Ready);
    if (!ready) return std::unexpected(ready.error());
    texts.ready = *ready;
    return texts;
  });
  if (!pinned) return {};
  const auto original = results_.texts().read(pinned->original.text);
  if (!original) return {};
  std::optional<std::string> ready;
  if (pinned->ready) {
    const auto text = results_.texts().read(pinned->ready->text);
    if (!text) return {};
    ready = base::as_text(*text);
  }
  const base::Bytes sealed = seal(operation_id, base::as_text(*original), ready);
  (void)store_.write([&](Sqlite& db) {
    // The result may have been edited while its texts were read. Storing then would put the old
    // words over the newer copy.
    const auto now = results_.load(db, operation_id);
    if (now && now->revision == pinned->result.revision) keep(db, operation_id, sealed);
  });
  return open(operation_id, sealed).value_or("");
}

void HistorySearch::complete(const base::OperationBudget& budget) {
  // Walks the table by id, a page at a time, and ends when a page comes back empty and `next`
  // holds no id. The texts are made between the reads, as make() starts operations of its own.
  for (std::optional<Uuid> last = Uuid(); last && budget.may_continue();) {
    std::vector<Uuid> missing;
    const auto next = store_.write([&](Sqlite& db) {
      std::optional<Uuid> seen;
      auto row = db.prepare(
                       "SELECT operation_id, s.operation_id IS NULL FROM history_entry h "
                       "LEFT JOIN history_search s USING (operation_id) "
                       "WHERE h.operation_id > ? ORDER BY h.operation_id LIMIT ?")
                     .bind(*last, kPage);
      while (row.step()) {
        seen = row.uuid(0);
        if (row.integer(1)) missing.push_back(*seen);
      }
      return seen;
    });
    if (!next) return;
    for (const Uuid& operation : missing) {
      if (!budget.may_continue()) return;
      (void)make(operation);
    }
    last = *next;
  }
}

// The number is a place in apps_, which only grows until wipe(), so numbers already in rows stay
// right. "Notepad" gets the forms "notepad" and "блокнот", and either finds its entries.
int HistorySearch::number_of(const std::optional<std::string>& app) {
  if (!app) return -1;
  const auto known = std::ranges::find(apps_, *app, &App::name);
  if (known != apps_.end()) return int(known - apps_.begin());
  App added{*app, {search_form(*app)}};
  for (const auto& [name, other] : kOtherNames) {
    if (name == *app) added.forms.push_back(search_form(other));
  }
  apps_.push_back(std::move(added));
  return int(apps_.size()) - 1;
}

// Runs on threads of its own during load(), so it must not touch rows_, pages_ or apps_. A text
// that can't be unsealed is made anew; if that fails too, it gets length 0, which keeps lengths in
// step with the entries.
HistorySearch::Page HistorySearch::open(const std::vector<Stored>& entries) {
  std::size_t size = 0;
  for (const Stored& entry : entries) size += entry.sealed.size();
  Page page;
  page.texts.reserve(size);
  for (const Stored& entry : entries) {
    auto text = store_.scoped_unprotect(kLabel, entry.place.operation_id.bytes, entry.sealed);
    if (!text) text = base::secret_copy(base::as_bytes(make(entry.place.operation_id)));
    page.texts.insert(page.texts.end(), text->begin(), text->end());
    page.lengths.push_back(std::uint32_t(text->size()));
  }
  return page;
}

void HistorySearch::add(const std::vector<Stored>& entries, Page page) {
  // A page is held as a whole or not at all. Its rows are added in both cases, so that entries
  // without a held text can still be found.
  const bool is_held = held_ + page.texts.size() <= most_held_;
  std::uint32_t start = 0;
  for (std::size_t i = 0; i < entries.size(); ++i) {
    // Starts are the sum of the lengths before: 5, 3 and 7 bytes begin at 0, 5 and 8. This needs
    // entries and lengths in the same order.
    Row row{.operation_id = entries[i].place.operation_id,
            .app = number_of(entries[i].app),
            .page = is_held ? std::uint32_t(pages_.size()) : kNotHeld,
            .start = start,
            .length = page.lengths[i]};
    // The time must fit into the 30 bytes of the row.
    std::ranges::copy(entries[i].place.created_at, row.created_at.begin());
    rows_.push_back(row);
    start += row.length;
  }
  if (!is_held) return;
  held_ += page.texts.size();
  pages_.push_back(std::move(page.texts));
}

// The caller holds mutex_. With loaded_ false, the next refresh() loads all, whatever revision_
// says.
void HistorySearch::wipe() {
  loaded_ = false;
  rows_.clear();
  rows_.shrink_to_fit();
  pages_.clear();
  held_ = 0;
  apps_.clear();
}

// In the order of the table, which takes half as long as reading by time. Pages are opened while
// the next ones are read.
std::expected<void, ResultError> HistorySearch::load(std::uint64_t revision) {
  // The future comes after the entries, so it is destroyed first. On an early return it waits for
  // its thread, which still reads these entries.
  struct Part {
    std::vector<Stored> entries;
    std::future<Page> page;
  };
  wipe();
  std::deque<Part> parts;
  const auto finish_first = [&] {
    add(parts.front().entries, parts.front().page.get());
    parts.pop_front();
  };
  for (Uuid last;;) {
    auto page = store_.write([&](Sqlite& db) {
      return read(db.prepare(std::string(kEntries) +
                             "WHERE h.operation_id > ? ORDER BY h.operation_id LIMIT ?")
                      .bind(last, kPage));
    });
    if (!page) return std::unexpected(ResultError(page.error()));
    if (page->empty()) break;
    last = page->back().place.operation_id;
    // Bounds the work under way to three pages, or 6000 entries. Taking the oldest part first adds
    // pages in the order they were read.
    if (parts.size() == kOpenedAtOnce) finish_first();
    Part& part = parts.emplace_back(std::move(*page));
    // The thread keeps a reference to the part. A deque leaves its other elements in place when
    // one is added at the back or taken from the front.
    part.page = std::async(std::launch::async, [&] { return open(part.entries); });
  }
  while (!parts.empty()) finish_first();
  // Rows came in by id, but find() and refresh() need them by time, with the id deciding between
  // equal times.
  std::ranges::sort(rows_, {}, &Row::place);
  revision_ = revision;
  loaded_ = true;
  return {};
}

// Brings the copy up to date: mostly there are only some newer entries.
std::expected<void, ResultError> HistorySearch::refresh() {
  struct Newer {
    std::uint64_t revision = 0;
    std::vector<Stored> entries;
  };
  for (int tries = 0; tries < 3; ++tries) {
    const auto newer = store_.write([&](Sqlite& db) {
      Newer now{revision_of(db), {}};
      if (!loaded_ || now.revision == revision_) return now;
      // The newest row marks where newer entries begin. An empty copy asks from the empty time,
      // which is before all others.
      const Row last = rows_.empty() ? Row{} : rows_.back();
      now.entries =
          read(db.prepare(std::string(kEntries) + "WHERE (h.created_at, h.operation_id) > (?, ?) "
                                                  "ORDER BY h.created_at, h.operation_id LIMIT ?")
                   .bind(rows_.empty() ? "" : last.time(), last.operation_id, kPage));
      return now;
    });
    if (!newer) return std::unexpected(ResultError(newer.error()));
    // Each new entry raises the revision by one. From 40 to 42 with two newer entries, nothing
    // else has happened and they are just added. With only one, something was also edited, removed
    // or dated earlier, and all is loaded. More than a page of newer entries ends there too, as
    // the read stops at 2000.
    if (loaded_ && newer->revision - revision_ == newer->entries.size()) {
      if (!newer->entries.empty()) add(newer->entries, open(newer->entries));
      revision_ = newer->revision;
      return {};
    }
    // This revision was read before the pages, so a change made during the load shows up as a
    // difference in the next try.
    if (auto loaded = load(newer->revision); !loaded) return loaded;
  }
  return {};  // somebody dictates all the time; the next search sees the rest
}

// The view points into pages_ or into `opened`, where the next call may replace it, so use it at
// once.
std::string_view HistorySearch::text_of(std::size_t index, Opened& opened) const {
  const Row& row = rows_[index];
  if (row.page != kNotHeld) {
    return base::as_text(pages_[row.page]).substr(row.start, row.length);
  }
  if (index < opened.first || index >= opened.first + opened.texts.size()) {
    // The search goes from here to older ones.
    opened.first = index - std::min(index, kPage - 1);
    // For index 5000 the window is 3001 to 5000, for index 500 it is 0 to 500. The index asked for
    // is the last, as the search then moves down.
    const std::size_t count = index + 1 - opened.first;
    std::vector<base::Bytes> sealed(count);
    (void)store_.write([&](Sqlite& db) {
      auto text = db.prepare("SELECT text FROM history_search WHERE operation_id = ?");
      for (std::size_t i = 0; i < count; ++i) {
        // Held rows leave an empty string here, which is never returned, because they are answered
        // from pages_ above.
        if (rows_[opened.first + i].page != kNotHeld) continue;
        text.reset();
        if (text.bind(rows_[opened.first + i].operation_id).step()) sealed[i] = text.bytes(0);
      }
    });
    opened.texts.assign(count, {});
    for (std::size_t i = 0; i < count; ++i) {
      if (sealed[i].empty()) continue;
      opened.texts[i] = open(rows_[opened.first + i].operation_id, sealed[i]).value_or("");
    }
  }
  return opened.texts[index - opened.first];
}

std::expected<std::vector<EntryPlace>, ResultError> HistorySearch::find(const SearchQuery& query,
                                                                        std::size_t limit) {
  std::lock_guard lock(mutex_);
  if (auto fresh = refresh(); !fresh) return std::unexpected(fresh.error());
  last_used_ = std::chrono::steady_clock::now();

  // Tested once for each program rather than for each row, so an entry is also found by its
  // program's name.
  std::vector<bool> app_matches;
  for (const App& app : apps_) {
    app_matches.push_back(std::ranges::any_of(
        app.forms, [&](const std::string& form) { return contains(form, query.text); }));
  }
  // Finds the first row not before the given place, and the loop steps back before it looks. So
  // the last match of one call can be the `before` of the next without coming twice.
  auto row = std::ranges::lower_bound(
      rows_, std::pair(std::string_view(query.before.created_at), query.before.operation_id), {},
      &Row::place);
  std::vector<EntryPlace> found;
  Opened opened;
  while (row != rows_.begin() && found.size() < limit) {
    --row;
    // Times are compared as text. All further rows are older still, so the search can stop; an
    // empty `from` stops nothing.
    if (row->time() < query.from) break;
    if (query.app && (row->app < 0 || apps_[row->app].name != *query.app)) continue;
    // The text comes last, as it may have to be opened from the store.
    if (query.text.empty() || (row->app >= 0 && app_matches[row->app]) ||
        contains(text_of(row - rows_.begin(), opened), query.text)) {
      found.push_back({std::string(row->time()), row->operation_id});
    }
  }
  return found;
}

void HistorySearch::forget(const std::vector<Uuid>& removed, std::uint64_t revision) {
  std::lock_guard lock(mutex_);
  if (!loaded_) return;
  // Many at once, or after changes that no search has seen: the next one opens all anew.
  if (removed.size() > 100 || revision_ + removed.size() != revision) return wipe();
  std::erase_if(rows_, [&](const Row& row) {
    if (std::ranges::find(removed, row.operation_id) == removed.end()) return false;
    // Other rows share the page, so only these bytes are blanked. The page stays and held_ still
    // counts them.
    if (row.page != kNotHeld) base::wipe(pages_[row.page].data() + row.start, row.length);
    return true;
  });
  revision_ = revision;
}

void HistorySearch::replace(const Uuid& operation_id, base::ByteView sealed,
                            std::uint64_t revision) {
  std::lock_guard lock(mutex_);
  if (!loaded_) return;
  const auto row = std::ranges::find(rows_, operation_id, &Row::operation_id);
  auto text = store_.scoped_unprotect(kLabel, operation_id.bytes, sealed);
  // An edit must be the very next revision. Otherwise the copy is dropped and the next search
  // loads it.
  if (revision_ + 1 != revision || row == rows_.end() || !text) return wipe();
  // The new text may be longer than the old, so it gets a page of its own. A row that isn't held
  // needs nothing, as text_of() reads the table.
  if (row->page != kNotHeld) {
    base::wipe(pages_[row->page].data() + row->start, row->length);
    row->page = std::uint32_t(pages_.size());
    row->start = 0;
    row->length = std::uint32_t(text->size());
    held_ += text->size();
    pages_.push_back(std::move(*text));
  }
  revision_ = revision;
}

void HistorySearch::stay(std::uint64_t before, std::uint64_t after) {
  std::lock_guard lock(mutex_);
  // Without this, refresh() would see a new revision without new entries and load everything. A
  // copy at another revision keeps its number, so that refresh() still notices.
  if (revision_ == before) revision_ = after;
}

void HistorySearch::name_program(const Uuid& operation_id, const std::string& name) {
  std::lock_guard lock(mutex_);
  const auto row = std::ranges::find(rows_, operation_id, &Row::operation_id);
  // An entry that the copy doesn't have yet is skipped; its program is read from the tables when
  // it is loaded.
  if (row != rows_.end()) row->app = number_of(name);
}

void HistorySearch::release(std::chrono::seconds unused) {
  std::lock_guard lock(mutex_);
  if (loaded_ && std::chrono::steady_clock::now() - last_used_ >= unused) wipe();
}

}  // namespace quillvox::history
