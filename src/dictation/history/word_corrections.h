// Correcting a single word of a prepared text, and teaching it to the dictionary.
//
// The page opens a view on the result first. What it sends later counts only while that view is
// open, so that a click that was overtaken changes nothing.
#pragma once

#include "dictation/history/history.h"
#include "text/dictionary/dictionary.h"

namespace quillvox::history {

struct WordCorrection {
  base::Uuid view_id;
  results::ResultReference result;
  std::uint64_t start = 0, end = 0;  // the word's bytes in the prepared text
  std::string replacement;
  bool remember = false;  // for other dictations, too
};

// Any thread may call it but the GTK thread.
class WordCorrections {
 public:
  // All must outlive it. Without a dictionary no word is remembered.
  WordCorrections(profile::AccessStore& store, results::ResultRepository& results, History& history,
                  dictionary::Dictionary* dictionary)
      : store_(store), results_(results), history_(history), dictionary_(dictionary) {}

  // In place of the view that was open. False: the result isn't what the page shows.
  bool open(const base::Uuid& view_id, const results::ResultReference& result,
            const base::Uuid& scope);
  void close(const base::Uuid& view_id);  // nothing happens if another one is open by now
  void close_any();                       // the page is gone

  // Whether the dictionary would take it.
  std::expected<bool, ResultError> can_remember(const WordCorrection& correction);
  std::expected<state::CorrectionOutcome, ResultError> correct(const WordCorrection& correction);
  // The user wants it although the dictionary says something else.
  std::expected<state::CorrectionOutcome, ResultError> confirm(const base::Uuid& proposal_id,
                                                               std::uint64_t result_revision,
                                                               std::uint64_t rule_revision);

 private:
  struct Proposal {
    base::Uuid id;
    WordCorrection correction;
    base::Uuid rule_id;
    std::uint64_t rule_revision = 0;
  };
  std::expected<state::CorrectionOutcome, ResultError> apply(
      const WordCorrection& correction, const std::optional<Proposal>& confirmed);

  profile::AccessStore& store_;
  results::ResultRepository& results_;
  History& history_;
  dictionary::Dictionary* const dictionary_;

  std::mutex mutex_;  // held while a text is changed: a closed view can't write
  std::optional<base::Uuid> view_;
  std::optional<Proposal> proposal_;
};

}  // namespace quillvox::history
