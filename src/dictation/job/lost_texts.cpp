/*
 * Brings the store back in line with the texts and recordings found on the disk. The ids of the
 * text files are compared with those the store knows; unknown ones are grouped by dictation, and a
 * dictation then corrects its existing result, is published under its own operation id, or is
 * written again under a new one. History entries with none of their files left are removed.
 * Recordings come last: those whose dictation the ledger doesn't have are admitted as jobs, so
 * what the texts have just brought back is passed over.
 */
#include "dictation/job/lost_texts.h"

#include <algorithm>
#include <map>

#include "base/log.h"
#include "dictation/job/job_ledger.h"
#include "speech/recognition/segment_journal.h"

namespace quillvox::job {

using base::Sqlite;
using base::Uuid;
using results::ResultError;
using results::TextArtifactDescriptor;
using state::ResultVariant;

namespace {

// Of one dictation: what was recognised, and the last text that was made of it.
struct Texts {
  // unknown_of sets at least one of the two in every group it makes; take_back relies on that when
  // it dereferences the original it has chosen.
  std::optional<TextArtifactDescriptor> original, ready;
  std::int64_t ready_written = 0;
};

class LostTexts {
 public:
  LostTexts(profile::AccessStore& store, results::ResultRepository& results,
            history::History& history, history::KeptRecordings& recordings,
            const settings::HistoryPolicy& policy)
      : store_(store),
        results_(results),
        history_(history),
        recordings_(recordings),
        policy_(policy) {}

  bool take_back() {
    auto files = results_.texts().take_earlier();
    if (!files) return false;
    // Sorted once for both users: set_difference in unknown_of and binary_search in
    // remove_empty_entries give wrong answers on an unsorted list.
    std::ranges::sort(*files);
    const auto unknown = unknown_of(*files);
    if (!unknown) return false;
    bool all = remove_empty_entries(*files);
    // &= doesn't short-circuit, so a dictation that fails makes the answer false but doesn't keep
    // the others from being tried.
    for (const auto& [operation, texts] : *unknown) all &= take_back(operation, texts);
    base::log_diagnostic(base::LogLevel::Info,
                         std::to_string(unknown->size()) + " dictations were found on the disk");
    return all;
  }

 private:
  // With the files 1, 3, 5 and the known ids 1, 2, 5 only 3 is looked at; a known id without a
  // file, such as 2, plays no part. ORDER BY must agree with the order of Uuid, since
  // set_difference walks both lists in step.
  std::expected<std::map<Uuid, Texts>, ResultError> unknown_of(const std::vector<Uuid>& files) {
    const auto known = store_.write([](Sqlite& db) {
      std::vector<Uuid> ids;
      auto row = db.prepare(
          "SELECT artifact_id FROM result_artifact UNION SELECT artifact_id FROM segment_complete "
          "ORDER BY artifact_id");
      while (row.step()) ids.push_back(row.uuid(0));
      return ids;
    });
    if (!known) return std::unexpected(ResultError(known.error()));
    std::vector<Uuid> ids;
    std::ranges::set_difference(files, *known, std::back_inserter(ids));
    std::map<Uuid, Texts> found;
    for (const Uuid& id : ids) {
      const auto text = results_.texts().identify(id);
      if (!text) continue;  // damaged, or another profile's
      if (text->part > std::uint8_t(ResultVariant::Ready)) continue;  // of an edited selection
      Texts& texts = found[results::operation_of(*text)];
      if (ResultVariant(text->part) == ResultVariant::Original) {
        texts.original = *text;
      } else if (const auto written = results_.texts().written(id);
                 !texts.ready || written > texts.ready_written) {
        // The newest ready text wins: of three written at 10, 30 and 20 the second stays. On a tie
        // the earlier find stays.
        texts.ready = *text;
        texts.ready_written = written;
      }
    }
    return found;
  }

  // The user has deleted them since the copy was made.
  bool remove_empty_entries(const std::vector<Uuid>& files) {
    const auto is_there = [&](const Uuid& id) { return std::ranges::binary_search(files, id); };
    // An entry goes only if both files are missing; a ready text alone keeps it. The removal
    // itself follows after this store call has ended.
    const auto empty = store_.write([&](Sqlite& db) {
      std::vector<Uuid> ids;
      auto row = db.prepare("SELECT operation_id, original, ready FROM history_entry");
      while (row.step()) {
        const auto ready = row.optional_uuid(2);
        if (!is_there(row.uuid(1)) && !(ready && is_there(*ready))) ids.push_back(row.uuid(0));
      }
      return ids;
    });
    if (!empty) return false;
    return std::ranges::all_of(*empty,
                               [&](const Uuid& id) { return history_.remove(id).has_value(); });
  }

  // Decides by what the store knows of the operation. With a result, only a newer ready text
  // matters. With a job but no result, or without an original, the texts move to a new operation
  // id. Otherwise they are published under the id they have.
  bool take_back(const Uuid& operation, const Texts& texts) {
    struct Known {
      bool job = false;
      std::optional<results::Result> result;
    };
    const auto known = store_.write([&](Sqlite& db) {
      Known now{
          .job =
              db.prepare("SELECT 1 FROM job_ledger WHERE operation_id = ?").bind(operation).step()};
      if (auto result = results_.load(db, operation)) now.result = std::move(*result);
      return now;
    });
    if (!known) return false;
    if (known->result) return !texts.ready || correct(*known->result, texts);
    // If only a ready text is left, it takes the place of the original, which publish needs, and
    // there is no ready one.
    auto original = texts.original ? texts.original : texts.ready;
    auto ready = texts.original ? texts.ready : std::nullopt;
    // Read before write_again replaces the descriptor, so the time is that of the file that was
    // found, not of its new copy.
    const base::UtcTime spoken{
        std::chrono::nanoseconds(results_.texts().written(original->artifact_id))};
    // The copy was made while this was spoken: what it knows of it can't go on.
    const bool is_new = known->job || !texts.original;
    if (is_new) {
      const results::TextOwner owner{results::account_of(*original), Uuid::random(),
                                     original->generation};
      original = write_again(owner, ResultVariant::Original, original);
      if (!original) return false;
      ready = write_again(owner, ResultVariant::Ready, ready);
    }
    return publish(*original, ready, spoken);
  }

  // The text was corrected after the copy was made.
  bool correct(const results::Result& result, const Texts& texts) {
    // The text of the result is at least as new, so an older file doesn't undo a later correction.
    if (result.ready && results_.texts().written(*result.ready) >= texts.ready_written) return true;
    const auto text = results_.texts().read(*texts.ready);
    if (!text) return true;
    return history_
        .edit({{result.operation_id, result.revision},
               results::NewText{std::string(base::as_text(*text))}})
        .has_value();
  }

  std::optional<TextArtifactDescriptor> write_again(
      const results::TextOwner& owner, ResultVariant part,
      const std::optional<TextArtifactDescriptor>& from) {
    const auto text = from ? results_.texts().read(*from) : std::unexpected(ResultError::NotFound);
    if (!text) return {};
    const auto written = results_.texts().write(owner, part, base::as_text(*text));
    return written ? std::optional(*written) : std::nullopt;
  }

  bool publish(const TextArtifactDescriptor& original,
               const std::optional<TextArtifactDescriptor>& ready, base::UtcTime spoken) {
    const auto text = results_.texts().read(original);
    if (!text) return true;  // there is nothing to be had
    std::optional<std::string> edited;
    if (ready) {
      if (const auto content = results_.texts().read(*ready)) edited = base::as_text(*content);
    }
    // Taken from the descriptor, so after write_again it is the new id, and the notes, the job and
    // the kept recording all use that one.
    const Uuid& operation = results::operation_of(original);
    history::Notes notes = history_.note(operation, base::as_text(*text), edited);
    notes.spoken = spoken;
    // archive holds notes by reference, so the publication must not outlive this call.
    const results::Publication publication{
        .original = original,
        .ready = edited ? ready : std::nullopt,
        .archive = [&](Sqlite& db, const auto& it) { return history_.keep(db, it, notes); }};
    const JobId job{.who = {results::account_of(original), store_.install_id()},
                    .dictation = {operation, {original.generation}}};
    const auto published = store_.write([&](Sqlite& db) -> std::expected<void, ResultError> {
      admit_job(db, job, policy_);
      recognition::SegmentJournal(store_, job.who, job.dictation).adopt(db, original);
      return publish_job(db, job, results_, publication, {});
    });
    return published && recordings_.take_back(operation);
  }

  profile::AccessStore& store_;
  results::ResultRepository& results_;
  history::History& history_;
  history::KeptRecordings& recordings_;
  const settings::HistoryPolicy& policy_;
};

// The coordinator then takes them for interrupted.
bool take_back_recordings(profile::AccessStore& store, const settings::HistoryPolicy& policy,
                          const std::filesystem::path& recording_files) {
  const auto found = recordings::list_recordings(recording_files);
  if (!found) return false;
  return store
      .write([&](Sqlite& db) {
        for (const recordings::RecordingIdentity& one : *found) {
          auto known = db.prepare("SELECT 1 FROM job_ledger WHERE operation_id = ?");
          if (known.bind(one.dictation.id).step()) continue;
          // holder_id goes in as the intent_id; Recovery::read_rows goes the way back, from
          // intent_id to holder_id.
          admit_job(db,
                    {.who = {one.capture_key[0], one.capture_key[1]},
                     .dictation = one.dictation,
                     .intent_id = one.holder_id},
                    policy);
        }
      })
      .has_value();
}

}  // namespace

bool take_back_texts(profile::AccessStore& store, results::ResultRepository& results,
                     history::History& history, history::KeptRecordings& recordings,
                     const settings::HistoryPolicy& policy,
                     const std::filesystem::path& recording_files) {
  // The answer is held back until the recordings are done: with both calls joined by && in this
  // order, a failed text would skip them.
  const bool texts = LostTexts(store, results, history, recordings, policy).take_back();
  return take_back_recordings(store, policy, recording_files) && texts;
}

}  // namespace quillvox::job
