/*
 * Records a dictation's life as rows in the profile database, from admission to one decision,
 * cancel or commit, and then to publication. A job that comes to a text gets a bundle of staged
 * texts, then a decision that names the bundle, and is marked as published once the result
 * repository has accepted it. Admitting, cancelling and publishing look for an earlier decision
 * first, so that whoever comes second learns of it. Jobs left to the user take the same path in
 * bulk SQL, but stop short of publication. The rest answers questions from these rows: which job,
 * which texts, who owns a recording.
 */
#include "dictation/job/job_ledger.h"

#include "dictation/history/kept_recordings.h"
#include "store/settings/settings_store.h"

namespace quillvox::job {

using base::Sqlite;
using base::Uuid;

namespace {

// The two names go into the ledger as text, and find_job compares with "hands_free" to get the
// style back, so both places must change together.
std::string_view style_name(state::DictationStyle style) {
  return style == state::DictationStyle::HandsFree ? "hands_free" : "hold";
}

constexpr std::string_view kDictation = "dictation", kVoiceEdit = "voice_edit";

// Every job starts as held and granted. The disposition and the published flag aren't named here,
// so they start with the table's defaults; later steps look for them by value.
void insert_job(Sqlite& db, const JobId& job, std::string_view kind) {
  db.run(
      "INSERT INTO job_ledger (operation_id, account_id, install_id, intent_id, recovery_id, "
      "generation, capture_kind, capture_style, trial_context_id, state, granted) "
      "VALUES (?, ?, ?, ?, ?, ?, ?, ?, ?, 'held', 1)",
      job.dictation.id, job.who.account, job.who.install, job.intent_id, job.recovery_id,
      base::counter_blob(job.dictation.generation.value), kind, style_name(job.style),
      job.practice);
}

// Adds one text to the job's bundle under a role. Only the descriptor is written: identity,
// revision, length and digest, not the text itself. The roles are plain strings that staged_texts
// and the bulk statements rely on.
void stage(Sqlite& db, const JobId& job, const results::TextArtifactDescriptor& text,
           std::string_view role) {
  db.run(
      "INSERT INTO job_stage_part (operation_id, role, artifact_id, revision, byte_length, sha256) "
      "VALUES (?, ?, ?, ?, ?, ?)",
      job.dictation.id, role, text.artifact_id, base::counter_blob(text.revision),
      base::counter_blob(text.byte_length), text.sha256);
}

// A decision moves the job to its last state by itself.
void decide(Sqlite& db, const JobId& job, std::string_view decision,
            const std::optional<Uuid>& bundle_id = {}, std::string_view kind = kDictation) {
  // A cancellation passes no bundle, which leaves stage_bundle_id null; a commit names the bundle
  // whose parts were staged just before.
  db.run(
      "INSERT INTO job_terminal_intent (operation_id, account_id, generation, capture_kind, "
      "capture_style, trial_context_id, intent_revision, decision, stage_bundle_id) "
      "VALUES (?, ?, ?, ?, ?, ?, ?, ?, ?)",
      job.dictation.id, job.who.account, base::counter_blob(job.dictation.generation.value), kind,
      style_name(job.style), job.practice, base::counter_blob(1), decision, bundle_id);
}

// Nothing means that the job is still undecided, or that it was never admitted. Callers that only
// need to know whether someone came first test for a value; cancel_job also reads which decision
// it was.
std::optional<std::string> decision_of(Sqlite& db, const JobId& job) {
  auto row = db.prepare("SELECT decision FROM job_terminal_intent WHERE operation_id = ?")
                 .bind(job.dictation.id);
  return row.step() ? std::optional(row.text(0)) : std::nullopt;
}

// Of jobs that are left to the user: the program ended, or the profile failed, between the last
// word and the publication.
void commit_recognised(Sqlite& db) {
  // Three statements in a fixed order: the bundle, its parts, the decision. This one makes the
  // choice, with a fresh random bundle id for each manual, held dictation whose recognition is
  // complete; practice and voice edits are left out. A job without a segment_complete row gets no
  // bundle and stays undecided.
  db.run(
      "INSERT INTO job_stage (operation_id, bundle_id, selected) "
      "SELECT operation_id, randomblob(16), 'original' "
      "FROM job_ledger JOIN segment_complete USING (operation_id) "
      "WHERE disposition = 'manual' AND published = 0 AND state = 'held' AND granted = 1 "
      "AND capture_kind = 'dictation' AND trial_context_id IS NULL");
  // The complete recognition already describes its text, so its descriptor is copied as the
  // bundle's part. The join with job_stage limits this to jobs that have a bundle.
  db.run(
      "INSERT INTO job_stage_part (operation_id, role, artifact_id, revision, byte_length, sha256) "
      "SELECT operation_id, role, artifact_id, revision, byte_length, sha256 "
      "FROM job_ledger JOIN job_stage USING (operation_id) JOIN segment_complete USING "
      "(operation_id) WHERE disposition = 'manual' AND published = 0 AND state = 'held'");
  // Comes last, since the decision takes a job out of the held state on which all three statements
  // filter. That also keeps a later run from staging the same job twice.
  db.run(
      "INSERT INTO job_terminal_intent (operation_id, account_id, generation, capture_kind, "
      "capture_style, trial_context_id, intent_revision, decision, stage_bundle_id) "
      "SELECT operation_id, account_id, generation, capture_kind, capture_style, NULL, ?, "
      "'commit', "
      "bundle_id FROM job_ledger JOIN job_stage USING (operation_id) "
      "WHERE disposition = 'manual' AND published = 0 AND state = 'held'",
      base::counter_blob(1));
}

}  // namespace

// A cancellation can overtake the admission, as cancel_job writes its decision without needing a
// ledger row. Looking for it first keeps such a job from starting after all.
bool admit_job(Sqlite& db, const JobId& job, const settings::HistoryPolicy& policy) {
  if (decision_of(db, job)) return false;
  insert_job(db, job, kDictation);
  // Practice leaves before the history policy is recorded and the recording is scheduled to be
  // kept.
  if (job.practice) return true;  // which leaves nothing in the history
  settings::record_capture_policy(db, policy, job.dictation.id);
  history::KeptRecordings::schedule(db, policy, job.dictation.id);
  return true;
}

// Account, install and generation must all match, not just the operation, so another account's job
// or an older generation isn't found. Voice edits aren't found either.
std::optional<JobId> find_job(Sqlite& db, const profile::Identity& who,
                              const recordings::DictationId& dictation) {
  auto row =
      db.prepare(
            "SELECT intent_id, recovery_id, capture_style, trial_context_id FROM job_ledger "
            "WHERE operation_id = ? AND generation = ? AND account_id = ? AND install_id = ? "
            "AND capture_kind = 'dictation'")
          .bind(dictation.id, base::counter_blob(dictation.generation.value), who.account,
                who.install);
  if (!row.step()) return {};
  return JobId{.who = who,
               .dictation = dictation,
               .intent_id = row.uuid(0),
               .recovery_id = row.uuid(1),
               .style = row.text(2) == "hands_free" ? state::DictationStyle::HandsFree
                                                    : state::DictationStyle::Hold,
               .practice = row.optional_uuid(3)};
}

// An undecided job gets a cancel decision. One that was committed keeps its decision, and only its
// disposition can still change: manual and unpublished, it becomes discarded and the answer is
// Cancelled; with published = 1 the update finds no row and the answer is Committed.
Decision cancel_job(Sqlite& db, const JobId& job) {
  if (auto decision = decision_of(db, job)) {
    if (*decision != "commit") return Decision::CancelledBefore;
    const auto waited = db.run(
        "UPDATE job_ledger SET disposition = 'discarded' "
        "WHERE operation_id = ? AND disposition = 'manual' AND published = 0",
        job.dictation.id);
    return waited ? Decision::Cancelled : Decision::Committed;
  }
  decide(db, job, "cancel");
  return Decision::Cancelled;
}

// Only a job that is still live and undecided changes hands; for others the update finds nothing.
// The commit that follows covers all manual jobs that qualify, not just this one.
void keep_job(Sqlite& db, const JobId& job) {
  db.run(
      "UPDATE job_ledger SET disposition = 'manual' "
      "WHERE operation_id = ? AND state = 'held' AND disposition = 'live'",
      job.dictation.id);
  commit_recognised(db);
}

// Has no operation to filter by, so it would also take a dictation that is under way. It must run
// before the first one starts.
void keep_interrupted_jobs(Sqlite& db) {
  db.run(
      "UPDATE job_ledger SET disposition = 'manual' WHERE state = 'held' AND disposition = 'live'");
  commit_recognised(db);
}

// Everything is written before the repository is asked to publish, so an error from there comes
// when the job already looks committed. That is why the caller has to roll back.
std::expected<void, results::ResultError> publish_job(Sqlite& db, const JobId& job,
                                                      const results::ResultRepository& results,
                                                      const results::Publication& publication,
                                                      std::optional<editor::Fallback> fallback) {
  if (decision_of(db, job)) return std::unexpected(results::ResultError::NotFound);
  const Uuid bundle = Uuid::random();
  // The selected role names the text that counts: the edited one if there is one, else the
  // recognised one. The original is staged in both cases.
  db.run("INSERT INTO job_stage (operation_id, bundle_id, selected) VALUES (?, ?, ?)",
         job.dictation.id, bundle, publication.ready ? "ready" : "original");
  stage(db, job, publication.original, "original");
  if (publication.ready) stage(db, job, *publication.ready, "ready");
  if (fallback) {
    db.run("INSERT INTO editor_fallback (operation_id, bundle_id, reason) VALUES (?, ?, ?)",
           job.dictation.id, bundle, records::name_of(*fallback));
  }
  decide(db, job, "commit", bundle);
  return publish_committed_job(db, results, publication);
}

// The spoken dictation and the edit are two jobs. The first must be cancelled here, by this call;
// any other answer ends it before anything of the edit is written.
bool commit_selection_edit(Sqlite& db, const JobId& dictation, const JobId& edit,
                           const SelectionTexts& texts) {
  if (cancel_job(db, dictation) != Decision::Cancelled) return false;
  insert_job(db, edit, kVoiceEdit);
  const auto& source = texts.source;
  db.run(
      "INSERT INTO job_selection (operation_id, source_id, revision, byte_length, sha256) "
      "VALUES (?, ?, ?, ?, ?)",
      edit.dictation.id, source.artifact_id, base::counter_blob(source.revision),
      base::counter_blob(source.byte_length), source.sha256);
  const Uuid bundle = Uuid::random();
  db.run(
      "INSERT INTO job_stage (operation_id, bundle_id, selected, source_id, source_revision) "
      "VALUES (?, ?, 'replacement', ?, ?)",
      edit.dictation.id, bundle, source.artifact_id, base::counter_blob(source.revision));
  stage(db, edit, source, "source");
  stage(db, edit, texts.instruction, "instruction");
  stage(db, edit, texts.replacement, "replacement");
  // The kind must be the one given to insert_job, as the default would be a plain dictation.
  decide(db, edit, "commit", bundle, kVoiceEdit);
  return true;
}

std::expected<void, results::ResultError> publish_committed_job(
    Sqlite& db, const results::ResultRepository& results, const results::Publication& publication) {
  // The flag follows only on success. From then on cancel_job can't discard the job, and
  // recording_owner no longer gives out its recording.
  if (auto published = results.publish(db, publication); !published) return published;
  db.run("UPDATE job_ledger SET published = 1 WHERE operation_id = ?",
         results::operation_of(publication.original));
  return {};
}

void note_dispatch(Sqlite& db, const Uuid& operation_id) {
  db.run("UPDATE job_ledger SET dispatched = 1 WHERE operation_id = ?", operation_id);
}

void record_practice(Sqlite& db, const JobId& job) {
  db.run("INSERT INTO completed_trial_marker (operation_id, context_id) VALUES (?, ?)",
         job.dictation.id, job.practice);
  // This row waits until the settings, which are stored elsewhere, have taken over that the setup
  // is done.
  db.run("INSERT INTO trial_settings_outbox (operation_id) VALUES (?)", job.dictation.id);
}

void finish_setup_after_practice(profile::AccessStore& store, settings::SettingsStore& settings) {
  const auto has_practised = store.write(
      [](Sqlite& db) { return db.prepare("SELECT 1 FROM trial_settings_outbox").step(); });
  if (!has_practised || !*has_practised) return;
  // The row goes only after the settings were updated. If the program ends in between, or the
  // deletion fails, the next start sets the same flag again, which changes nothing.
  if (settings.update([](settings::AppSettings& now) { now.onboarding_completed = true; }))
    (void)store.write([](Sqlite& db) { db.run("DELETE FROM trial_settings_outbox"); });
}

std::vector<results::TextArtifactDescriptor> staged_texts(
    Sqlite& db, const results::ResultTexts& texts, const Uuid& account_id,
    const recordings::DictationId& dictation) {
  const results::TextOwner owner{account_id, dictation.id, dictation.generation.value};
  std::vector<results::TextArtifactDescriptor> staged;
  // Ordering by name puts "original" before "ready". The filter leaves out the roles of a voice
  // edit, so such a job yields an empty list.
  auto row = db.prepare(
                   "SELECT role, artifact_id, revision, byte_length, sha256 FROM job_stage_part "
                   "WHERE operation_id = ? AND role IN ('original', 'ready') ORDER BY role")
                 .bind(dictation.id);
  while (row.step()) {
    staged.push_back(texts.describe(owner, *records::from_name<state::ResultVariant>(row.text(0)),
                                    row.uuid(1), row.counter(2), row.counter(3), row.digest(4)));
  }
  return staged;
}

recordings::JobRecords recording_owner(profile::AccessStore& store) {
  return [&store](
             const recordings::DictationId& dictation,
             bool reading) -> std::expected<recordings::JobRecord, recordings::RecordingError> {
    auto authority = store.write([&](Sqlite& db) -> std::optional<recordings::JobRecord> {
      // Reading needs only a job that is neither discarded nor published. For anything else ?3 is
      // false, and the operation must also have a row in segment_live_grant.
      auto row = db.prepare(
                       "SELECT account_id, install_id, intent_id, trial_context_id "
                       "FROM job_ledger WHERE operation_id = ?1 AND generation = ?2 "
                       "AND disposition != 'discarded' AND published = 0 "
                       "AND (?3 OR operation_id IN (SELECT operation_id FROM segment_live_grant))")
                     .bind(dictation.id, base::counter_blob(dictation.generation.value), reading);
      if (!row.step()) return {};
      return recordings::JobRecord{.identity = {.capture_key = {row.uuid(0), row.uuid(1)},
                                                .holder_id = row.uuid(2),
                                                .dictation = dictation},
                                   .extra_id = row.optional_uuid(3)};
    });
    // Two layers: the store itself may fail, or it may work and find no matching job. Only the
    // second says something about the recording's owner.
    if (!authority) return std::unexpected(recordings::RecordingError::Sqlite);
    if (!*authority) return std::unexpected(recordings::RecordingError::IdentityMismatch);
    return **authority;
  };
}

}  // namespace quillvox::job
