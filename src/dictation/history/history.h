// The dictations that the user can look up: published results that the history holds, each for as
// long as the user wants texts to be kept.
#pragma once

#include <cstdint>
#include <expected>
#include <filesystem>
#include <functional>
#include <optional>
#include <string>
#include <vector>

#include "dictation/history/search.h"
#include "store/settings/history_policy.h"

namespace quillvox::history {

// What the history notes of a dictation beside its texts.
struct Notes {
  base::Bytes search;  // see HistorySearch::seal
  std::uint32_t words = 0;
  std::optional<std::uint32_t> duration_ms;
  std::optional<std::string> language;  // "auto" or the one that the user had chosen
  // It had been kept before, and the profile has lost it. Usually it was spoken just now.
  std::optional<base::UtcTime> spoken = {};
};

// The one that a text went to.
struct Program {
  std::optional<std::string> name;
  std::optional<base::Bytes> picture;  // PNG
};

// How the history tells what became of a text.
enum class RecordedDelivery : std::uint8_t { Verified, Copied, Failed };
TEXTS(RecordedDelivery, {Verified, "verified"}, {Copied, "copied"}, {Failed, "failed"})

struct Entry {
  EntryPlace place;
  std::optional<std::string> app;      // the name of the program that the text went to
  std::optional<std::size_t> picture;  // which of the page's
  results::Result result;
  std::string preview;  // the beginning of the text; empty when it can't be read
  std::uint32_t words = 0;
  std::optional<std::uint32_t> duration_ms;
  std::string delivery;   // a RecordedDelivery, or "saved"
  bool reported = false;  // the user told what was recognised wrongly
  bool has_text = true;   // otherwise only its recording is kept, and there is no result
};

struct PageFilter {
  std::string search;                        // in a text, or in the program's name
  std::optional<base::UtcTime> from, until;  // `until` itself is left out
  std::optional<std::string> app;
  std::optional<EntryPlace> after;  // the last entry of the page before
  std::uint32_t limit = 50;
};
struct Page {
  std::vector<Entry> entries;
  std::vector<base::Bytes> pictures;  // each one once
  bool more = false;
};

// Of the dictations whose texts are listed.
struct Totals {
  std::uint32_t count = 0, words = 0;
  std::optional<std::uint64_t> duration_ms;  // none: that of one of them isn't known
};

enum class ExportFormat : std::uint8_t { Text, Json };
TEXTS(ExportFormat, {Text, "txt"}, {Json, "json"})

struct Selection {
  PageFilter filter;                            // its limit doesn't count
  std::optional<std::vector<base::Uuid>> only;  // these, and no filter
};

struct Found;

// Made when profile and settings are open; all three must outlive it. Any thread may call it but
// the GTK thread: it waits for the store and removes files.
class History {
 public:
  History(profile::AccessStore& store, results::ResultRepository& results,
          const settings::HistoryPolicyOwner& policy);

  // Made before the publication, which holds up everybody else.
  Notes note(const base::Uuid& operation_id, std::string_view original,
             const std::optional<std::string>& ready, std::optional<std::uint32_t> duration_ms = {},
             std::optional<std::string> language = {}) const;
  // For results::Publication::archive. Answers whether the history holds the result: not when the
  // user had saving switched off, at the start of the dictation or now. What wasn't noted is read
  // from the texts later.
  std::expected<bool, ResultError> keep(base::Sqlite& db, const results::Publication& publication,
                                        const Notes& notes = {}) const;

  // The way to edit any result: its entry, if it has one, changes in the same transaction.
  std::expected<state::ResultView, ResultError> edit(const results::Edit& edit);

  // Notes how the text arrived. What was verified stays so; a result that the history doesn't have,
  // or that has another revision by now, is left alone.
  std::expected<void, ResultError> record_delivery(const base::Uuid& operation_id,
                                                   std::uint64_t revision,
                                                   RecordedDelivery delivery) const;
  // The text stands in a field of our own window, as it was published.
  std::expected<void, ResultError> record_insertion(const base::Uuid& operation_id) const;

  // Changes rows of the account that stand beside the entries, such as that one was reported. The
  // texts are as they were, so the search needn't read them anew.
  using Remark =
      std::function<std::expected<void, ResultError>(base::Sqlite&, const profile::AuthRecord&)>;
  std::expected<void, ResultError> remark(const profile::Identity& who, const Remark& change);

  // Once an entry has a picture, its program stays. Answers whether anything changed.
  bool name_program(const base::Uuid& operation_id, const Program& program);

  // Rises with every change, so that a reader knows whether what it saw still holds.
  std::expected<std::uint64_t, ResultError> revision();
  std::expected<Page, ResultError> page(const PageFilter& filter);
  // All since then, without a look at each.
  std::expected<Totals, ResultError> totals(base::UtcTime from);
  // Whether the entry still is what the user saw; 0 stands for one without a text.
  std::expected<void, ResultError> check(const base::Uuid& operation_id, std::uint64_t revision);
  HistorySearch& search() { return search_; }
  // Into a file, which stays as it was unless all of it can be written and still holds then. A
  // damaged text is left out, and its dictation isn't; answers how many lack theirs.
  std::expected<std::uint32_t, ResultError> write(const Selection& selection, ExportFormat format,
                                                  const std::filesystem::path& path);

  // With an entry goes everything by which its text could be had back. Each answers once the files
  // are gone too.

  // Removes the entries whose time is over, and answers whether there were any.
  std::expected<bool, ResultError> purge_expired();
  std::expected<void, ResultError> remove(const base::Uuid& operation_id);
  // Also keeps dictations that are still going on out of the history.
  std::expected<void, ResultError> clear();

 private:
  std::expected<void, ResultError> read(base::Sqlite& db, base::Statement row, std::size_t wanted,
                                        std::vector<Found>& found);
  std::expected<void, ResultError> read(const std::vector<base::Uuid>& ids,
                                        std::vector<Found>& found);
  std::expected<std::vector<Found>, ResultError> find(const PageFilter& filter, std::size_t wanted);
  // Hands over all that is selected, some at a time.
  std::expected<void, ResultError> read_all(
      const Selection& selection,
      const std::function<std::expected<void, ResultError>(const std::vector<Found>&)>& use);
  // Dictations of which only the recording was kept.
  std::expected<void, ResultError> add_recordings(const PageFilter& filter, std::size_t wanted,
                                                  std::vector<Found>& found);

  profile::AccessStore& store_;
  results::ResultRepository& results_;
  const settings::HistoryPolicyOwner& policy_;
  HistorySearch search_;
};

}  // namespace quillvox::history
