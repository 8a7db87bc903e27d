// The steps of a job's life in the profile database. What may follow what is the schema's business:
// a job is cancelled or committed, once, and whoever comes second is told so.
//
// All but the last run inside an operation of the store.
#pragma once

#include <expected>
#include <optional>

#include "dictation/results/result_repository.h"
#include "dictation/state/dictation_view.h"
#include "dictation/state/result_view.h"
#include "store/profile/access_store.h"
#include "store/recordings/recording.h"
#include "store/settings/history_policy.h"
#include "text/editor/edit.h"

namespace quillvox::settings {
class SettingsStore;
}

namespace quillvox::job {

// Never changes from the key press on.
struct JobId {
  profile::Identity who;
  recordings::DictationId dictation;
  base::Uuid intent_id = base::Uuid::random();  // this one start
  base::Uuid recovery_id = base::Uuid::random();
  state::DictationStyle style{};
  std::optional<base::Uuid> practice = {};  // the field, where it is the setup's practice

  bool operator==(const JobId&) const = default;
};

// False when the job was cancelled before.
bool admit_job(base::Sqlite& db, const JobId& job, const settings::HistoryPolicy& policy);

// The job of this account, if there is one.
std::optional<JobId> find_job(base::Sqlite& db, const profile::Identity& who,
                              const recordings::DictationId& dictation);

enum class Decision : std::uint8_t { Cancelled, CancelledBefore, Committed };
// Throws the job away, with its recording, unless it is committed; even then, while its text only
// waits for the user. It needn't be admitted yet.
Decision cancel_job(base::Sqlite& db, const JobId& job);

// Leaves an undecided job to the user, who finds it among the unfinished ones. What was recognised
// to its end is committed, so that they can fetch the text.
void keep_job(base::Sqlite& db, const JobId& job);

// At the program's start: the same for all that an earlier run has left.
void keep_interrupted_jobs(base::Sqlite& db);

// Commits the job with its texts, of which the recognised one has been pinned, and publishes it.
// Where there is no edited one, `fallback` may say why. NotFound when the job was cancelled. Roll
// back on an error.
std::expected<void, results::ResultError> publish_job(base::Sqlite& db, const JobId& job,
                                                      const results::ResultRepository& results,
                                                      const results::Publication& publication,
                                                      std::optional<editor::Fallback> fallback);

// In the transaction in which the paste of its text is recorded, just before the keys are sent.
void note_dispatch(base::Sqlite& db, const base::Uuid& operation_id);

// In the same transaction: the user has practised, and is through with the setup.
void record_practice(base::Sqlite& db, const JobId& job);
// At the program's start, for a user who practised and didn't get to say that they are through.
void finish_setup_after_practice(profile::AccessStore& store, settings::SettingsStore& settings);

// The texts of an edited selection. As parts of their job they follow on those of a result.
enum class SelectionText : std::uint8_t { Source = 2, Instruction, Replacement };
struct SelectionTexts {
  results::TextArtifactDescriptor source, instruction, replacement;
};
// Cancels the dictation in which the instruction was spoken, and commits the edit as a job of its
// own. False when the dictation was cancelled before.
bool commit_selection_edit(base::Sqlite& db, const JobId& dictation, const JobId& edit,
                           const SelectionTexts& texts);

// Publishes what is committed and waited for the user. Roll back on an error.
std::expected<void, results::ResultError> publish_committed_job(
    base::Sqlite& db, const results::ResultRepository& results,
    const results::Publication& publication);

// The texts that a job has committed, the original first.
std::vector<results::TextArtifactDescriptor> staged_texts(base::Sqlite& db,
                                                          const results::ResultTexts& texts,
                                                          const base::Uuid& account_id,
                                                          const recordings::DictationId& dictation);

// Tells store/recordings whose a recording is. The store must outlive it.
recordings::JobRecords recording_owner(profile::AccessStore& store);

}  // namespace quillvox::job
