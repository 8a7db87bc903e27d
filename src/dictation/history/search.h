// The search in all dictations.
//
// Beside each entry of the history lies a sealed copy of its texts in the form that is compared, so
// that no text can be read on disk. The first search opens all of them into memory, and the next
// ones, one for each key that the user presses, take some milliseconds.
#pragma once

#include <array>
#include <chrono>
#include <expected>
#include <mutex>
#include <optional>
#include <string>
#include <string_view>
#include <vector>

#include "base/budget.h"
#include "dictation/results/result_repository.h"

namespace quillvox::history {

using results::ResultError;

// Of the history, inside an operation of the store. It rises with every change.
std::uint64_t revision_of(base::Sqlite& db);

// Where an entry stands in the history, which begins with the newest.
struct EntryPlace {
  std::string created_at;  // as base::format_utc writes it
  base::Uuid operation_id;
};

struct SearchQuery {
  std::string text;                // in the form that is compared; empty: any
  std::optional<std::string> app;  // the name of the program that the text went to
  std::string from;                // no older ones; empty: any
  EntryPlace before;               // only what stands behind this
};

// Any thread may call it but the GTK thread. Nobody may hold the profile store meanwhile.
class HistorySearch {
 public:
  // Both must outlive it. In memory it keeps no more than this many bytes of texts; the others are
  // opened for each search.
  HistorySearch(profile::AccessStore& store, results::ResultRepository& results,
                std::size_t most_held = 64 << 20);

  // The first matches, at most `limit`. Some may have left the history since.
  std::expected<std::vector<EntryPlace>, ResultError> find(const SearchQuery& query,
                                                           std::size_t limit);

  // What is stored beside an entry, and storing it, inside an operation of the store.
  base::Bytes seal(const base::Uuid& operation_id, std::string_view original,
                   const std::optional<std::string>& ready) const;
  static void keep(base::Sqlite& db, const base::Uuid& operation_id, base::ByteView sealed);
  // Makes it for the entries that have none: they are older than the search, or it was damaged.
  void complete(const base::OperationBudget& budget);

  // These entries were removed, by which the history got this revision.
  void forget(const std::vector<base::Uuid>& removed, std::uint64_t revision);
  // This entry's texts were edited, by which the history got this revision.
  void replace(const base::Uuid& operation_id, base::ByteView sealed, std::uint64_t revision);
  // The history went from this revision to that one, and no entry's texts have changed.
  void stay(std::uint64_t before, std::uint64_t after);
  // The entry's text went to this program.
  void name_program(const base::Uuid& operation_id, const std::string& name);
  // Wipes the copy in memory unless it was used within this time.
  void release(std::chrono::seconds unused);

 private:
  struct Stored {
    EntryPlace place;
    std::optional<std::string> app;
    base::Bytes sealed;
  };
  struct Row {
    std::array<char, 30> created_at;
    base::Uuid operation_id;
    int app;             // which of apps_; -1: unknown
    std::uint32_t page;  // which of pages_
    std::uint32_t start, length;

    std::string_view time() const { return {created_at.data(), created_at.size()}; }
    std::pair<std::string_view, base::Uuid> place() const { return {time(), operation_id}; }
  };
  struct App {
    std::string name;
    std::vector<std::string> forms;  // of its names
  };
  struct Opened;
  struct Page {
    base::SecretBytes texts;
    std::vector<std::uint32_t> lengths;
  };

  std::expected<void, ResultError> refresh();
  std::expected<void, ResultError> load(std::uint64_t revision);
  void add(const std::vector<Stored>& entries, Page page);
  void wipe();
  int number_of(const std::optional<std::string>& app);
  std::string_view text_of(std::size_t row, Opened& opened) const;
  std::optional<std::string> open(const base::Uuid& operation_id, base::ByteView sealed) const;
  Page open(const std::vector<Stored>& entries);
  std::string make(const base::Uuid& operation_id);
  static std::vector<Stored> read(base::Statement rows);

  profile::AccessStore& store_;
  results::ResultRepository& results_;
  const std::size_t most_held_;

  std::mutex mutex_;  // never taken inside an operation of the store
  bool loaded_ = false;
  std::uint64_t revision_ = 0;  // of the history that the copy shows
  std::vector<Row> rows_;       // the oldest first
  std::vector<base::SecretBytes> pages_;
  std::size_t held_ = 0;  // bytes in all pages
  std::vector<App> apps_;
  std::chrono::steady_clock::time_point last_used_;
};

}  // namespace quillvox::history
