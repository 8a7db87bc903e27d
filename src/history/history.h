// The dictations that the user can look up: published results that the history holds, each for as
// long as the user wants texts to be kept.
#pragma once

#include <cstdint>
#include <expected>
#include <optional>
#include <string>
#include <vector>

#include "results/result_repository.h"
#include "settings/history_policy.h"

namespace quillvox::history {

using results::ResultError;

// Where an entry stands in the history, which begins with the newest.
struct EntryPlace {
  std::string created_at;  // as base::format_utc writes it
  base::Uuid operation_id;
};

struct Entry {
  EntryPlace place;
  std::optional<std::string> app;  // the program that the text went to, if it has a name
  results::Result result;
};

struct PageFilter {
  std::optional<base::UtcTime> from, until;  // `until` itself is left out
  std::optional<std::string> app;
  std::optional<EntryPlace> after;  // the last entry of the page before
  std::uint32_t limit = 50;
};

// Made when profile and settings are open; all three must outlive it. Any thread may call it but
// the GTK thread: it waits for the store and removes files.
class History {
 public:
  History(profile::AccessStore& store, results::ResultRepository& results,
          const settings::HistoryPolicyOwner& policy);

  // For results::Publication::archive. Answers whether the history holds the result: not when the
  // user had saving switched off, at the start of the dictation or now.
  std::expected<bool, ResultError> keep(base::Sqlite& db,
                                        const results::Publication& publication) const;

  // Rises with every change, so that a reader knows whether what it saw still holds.
  std::expected<std::uint64_t, ResultError> revision();
  std::expected<std::vector<Entry>, ResultError> page(const PageFilter& filter);

  // With an entry goes everything by which its text could be had back. Each answers once the files
  // are gone too.

  // Removes the entries whose time is over, and answers whether there were any.
  std::expected<bool, ResultError> purge_expired();
  std::expected<void, ResultError> remove(const base::Uuid& operation_id);
  // Also keeps dictations that are still going on out of the history.
  std::expected<void, ResultError> clear();

 private:
  profile::AccessStore& store_;
  results::ResultRepository& results_;
  const settings::HistoryPolicyOwner& policy_;
};

}  // namespace quillvox::history
