/*
 * Lists the dictations that wait for the user and lets them be previewed, received or discarded.
 * Rows are read anew from the store, and before an action goes on, find compares the revision that
 * the caller saw with the current one. A row with staged texts can be received: they are published
 * once, and from then on the receipt answers. A row without texts has only its recording, which
 * entry_of reads and remembers in kept_, guarded by mutex_.
 */
#include "dictation/job/recovery.h"

#include "dictation/job/job_ledger.h"
#include "speech/recognition/segment_journal.h"

namespace quillvox::job {

using base::Sqlite;
using base::Uuid;
using recordings::RecordingError;

struct Recovery::Row {
  Uuid id;
  std::uint64_t revision = 0;
  recordings::RecordingIdentity recording;
  bool is_practice = false;
  std::optional<std::uint64_t> receipt;                // its revision, once the user has the text
  std::vector<results::TextArtifactDescriptor> texts;  // none: there is only the recording
};

namespace {

// Whatever is none of the three kinds tested here becomes an unknown tail, so a further kind of
// gap needs a branch of its own.
GapView view_of(const recordings::Gap& gap) {
  if (const auto* missing = std::get_if<recordings::MissingInterval>(&gap)) {
    return MissingIntervalView{{missing->start}, {missing->end}};
  }
  if (const auto* rejected = std::get_if<recordings::RejectedAt>(&gap)) {
    return RejectedAtView{{rejected->position}};
  }
  if (const auto* lost = std::get_if<recordings::Unlocated>(&gap)) {
    return UnlocatedView{{lost->dropped_frames}, lost->device_rate};
  }
  return UnknownTailView{};
}

std::vector<state::ResultVariant> parts_of(
    const std::vector<results::TextArtifactDescriptor>& texts) {
  std::vector<state::ResultVariant> parts;
  for (const auto& text : texts) parts.push_back(state::ResultVariant(text.part));
  return parts;
}

}  // namespace

std::expected<std::vector<Recovery::Row>, Refused> Recovery::read_rows(
    const std::optional<Uuid>& id) {
  const auto session = store_.current_session();
  if (!session) return std::unexpected(session.error());
  const auto live = dictations_.latest_live();
  return store_.as(session->identity, [&](Sqlite& db) {
    // SQLite doesn't reorder the tables of a CROSS JOIN, so the subquery stays the outer loop and
    // job_ledger is looked up by operation_id. With a plain JOIN the planner could start at the
    // ledger.
    auto row =
        db.prepare(
              // From what waits to its jobs, not through all that there ever were.
              "SELECT recovery_id, v.hi, v.lo, operation_id, generation, intent_id, r.revision, "
              "trial_context_id IS NOT NULL "
              "FROM (SELECT operation_id FROM job_ledger "
              "      WHERE disposition = 'manual' AND published = 0 "
              "      UNION ALL SELECT operation_id FROM result_receipt) "
              "CROSS JOIN job_ledger USING (operation_id) "
              "JOIN recovery_version v USING (account_id, install_id, recovery_id) "
              "LEFT JOIN result_receipt r USING (operation_id) "
              "WHERE account_id = ?1 AND install_id = ?2 AND (?3 IS NULL OR recovery_id = ?3) "
              "AND state IN ('held', 'committed') AND granted = 1 "
              "AND capture_kind = 'dictation' "
              "ORDER BY recovery_id, operation_id")
            .bind(session->identity.account, session->identity.install, id);
    std::vector<Row> rows;
    while (row.step()) {
      const recordings::DictationId dictation{row.uuid(3), row.counter(4)};
      if (dictation == live) continue;
      // The version is stored in two halves: hi 1 and lo 5 make 4294967301. lo has to stay below 2
      // to the power of 32, or it would change the upper half.
      rows.push_back(
          {.id = row.uuid(0),
           .revision = std::uint64_t(row.integer(1)) << 32 | row.integer(2),
           .recording = {.capture_key = {session->identity.account, session->identity.install},
                         .holder_id = row.uuid(5),
                         .dictation = dictation},
           .is_practice = row.integer(7) != 0,
           .receipt = row.is_null(6) ? std::nullopt : std::optional(row.counter(6)),
           .texts = staged_texts(db, results_.texts(), session->identity.account, dictation)});
    }
    return rows;
  });
}

std::expected<Recovery::Row, Refused> Recovery::find(const Uuid& id,
                                                     std::uint64_t expected_revision) {
  const auto rows = read_rows(id);
  if (!rows) return std::unexpected(rows.error());
  // An entry that is gone and one that has changed get the same answer. The test for empty must
  // come first, as front needs a row.
  if (rows->empty() || rows->front().revision != expected_revision) {
    return std::unexpected(Refused::Superseded);
  }
  return rows->front();
}

// Texts decide the kind: with them the recording isn't opened. Without them it is read once, and
// later calls use kept_ until discard erases it. This is no mere query: a job whose recording
// holds nothing is retired here.
std::optional<RecoveryEntry> Recovery::entry_of(const Row& row) {
  const Uuid& operation = row.recording.dictation.id;
  if (!row.texts.empty()) {
    return RecoveryEntry{.id = row.id,
                         .revision = {row.revision},
                         .operation_id = operation,
                         .kind = RecoveryKind::Sealed,
                         .parts = parts_of(row.texts),
                         .state = row.receipt ? RecoveryState::Received : RecoveryState::Committed,
                         .actions = {RecoveryAction::Receive, RecoveryAction::Discard}};
  }
  // Held while the recording is read, so two threads don't both read it. std::mutex isn't
  // recursive: retire_job and the journal must not come back into this function or discard.
  std::lock_guard lock(mutex_);
  auto known = kept_.find(operation);
  if (known == kept_.end()) {
    const auto outcome =
        recordings::read_outcome(recording_files_, recording_owner(store_),
                                 row.recording.capture_key, row.recording.dictation);
    // With other errors nothing is put into kept_, so the next call tries to read the recording
    // again.
    if (!outcome && outcome.error() != RecordingError::Corrupt &&
        outcome.error() != RecordingError::IdentityMismatch) {
      return {};
    }
    // A damaged recording is still listed, so that it can be thrown away.
    Kept kept;
    const std::uint64_t end = outcome ? outcome->verification.usable_end : 0;
    if (outcome) {
      kept.coverage.committed_end = {end};
      for (const auto& gap : outcome->verification.gaps) kept.coverage.gaps.push_back(view_of(gap));
    }
    // An unverified or Corrupt recording is damaged; one with IdentityMismatch isn't. With end at
    // 0 the damaged ones stay in the list and the others are retired; with end at 48000 the entry
    // stays either way.
    const bool is_damaged =
        outcome ? !outcome->verification.verified : outcome.error() == RecordingError::Corrupt;
    if (end == 0 && !is_damaged) {
      (void)dictations_.retire_job(row.recording.dictation);  // killed before it heard anything
      return {};
    }
    if (const auto session = store_.current_session(); session && end > 0) {
      recognition::SegmentJournal journal(store_, session->identity, row.recording.dictation);
      kept.no_words = journal.is_wordless(end);
    }
    known = kept_.emplace(operation, std::move(kept)).first;
  }
  // kind and state are left at zero, which is Audio and AudioAvailable as long as these come first
  // in their enums.
  RecoveryEntry entry{
      .id = row.id,
      .revision = {row.revision},
      .operation_id = operation,
      .operation_kind = row.is_practice ? RecoveryOperation::Trial : RecoveryOperation::Dictation,
      .coverage = known->second.coverage,
      .actions = {RecoveryAction::Preview, RecoveryAction::Discard},
      .no_words = known->second.no_words};
  // preview looks at the first action, so this replacement also closes it for practice recordings
  // and for those without usable sound.
  if (row.is_practice || entry.coverage->committed_end.value == 0)
    entry.actions = {RecoveryAction::Discard};
  return entry;
}

std::expected<RecoveryList, Refused> Recovery::list() {
  const auto rows = read_rows({});
  if (!rows) return std::unexpected(rows.error());
  RecoveryList list;
  for (const Row& row : *rows) {
    if (auto entry = entry_of(row)) list.entries.push_back(std::move(*entry));
  }
  const auto revision = store_.write([](Sqlite& db) {
    auto sum = db.prepare("SELECT revision FROM recovery_epoch WHERE slot = 1");
    sum.step();
    return std::uint64_t(sum.integer(0));
  });
  if (!revision) return std::unexpected(revision.error());
  list.pending_revision = {*revision};
  return list;
}

std::expected<std::string, Refused> Recovery::preview(const Uuid& id,
                                                      std::uint64_t expected_revision,
                                                      const std::optional<std::string>& language) {
  const auto row = find(id, expected_revision);
  if (!row) return std::unexpected(row.error());
  const auto entry = entry_of(*row);
  // Sealed entries begin with Receive and are refused here, too. An entry that begins with Preview
  // has its coverage set, which is dereferenced below.
  if (!entry || entry->actions.front() != RecoveryAction::Preview) {
    return std::unexpected(Refused::AccessDenied);
  }

  // Behind the sound part there may be samples, too.
  const auto owner = recording_owner(store_);
  const std::uint64_t sound_end = entry->coverage->committed_end.value;
  recordings::RecordingWindowCache cache;
  const recognition::RecordingReader read = [&](std::uint64_t start, std::uint64_t length) {
    if (start == sound_end) {
      return std::expected<recordings::RecordingWindow, RecordingError>(
          recordings::RecordingWindow{.start = start, .readable_limit = sound_end});
    }
    // The length is cut at the sound end: with sound_end 48000, start 32000 and length 32000,
    // 16000 samples are asked for. start must not lie past sound_end, since the unsigned
    // difference would wrap.
    auto window = recordings::read_window(recording_files_, owner, row->recording.capture_key,
                                          row->recording.dictation, cache, start,
                                          std::min(length, sound_end - start));
    if (window) window->readable_limit = sound_end;
    return window;
  };
  const auto text = speech_.recognise(read, language);
  if (!text) return text;
  // mutex_ isn't held during the recognition, so the entry may have been discarded or changed; the
  // text is then dropped, and Superseded goes before Unavailable.
  if (!find(id, expected_revision)) return std::unexpected(Refused::Superseded);
  if (text->empty()) return std::unexpected(Refused::Unavailable);
  return text;
}

std::expected<void, Refused> Recovery::publish(const Row& row) {
  const recordings::RecordingIdentity& recording = row.recording;
  const auto original = results_.texts().read(row.texts.front());
  if (!original) return std::unexpected(Refused::Storage);
  results::Publication publication{.original = row.texts.front(), .receipt = true};
  std::optional<std::string> ready;
  // The order of staged_texts counts: the original is in front, the ready text at the back. With a
  // single text both ends are the same, and there is no ready one.
  if (row.texts.size() > 1) {
    publication.ready = row.texts.back();
    const auto text = results_.texts().read(*publication.ready);
    if (!text) return std::unexpected(Refused::Storage);
    ready = base::as_text(*text);
  }
  std::optional<std::uint32_t> duration_ms;
  if (const auto heard = recordings::read_outcome(recording_files_, recording_owner(store_),
                                                  recording.capture_key, recording.dictation)) {
    const recordings::RecordingCheck& sound = heard->verification;
    // The rate is divided first: at 16 kHz that is 16 samples to the millisecond, so a usable_end
    // of 48000 gives 3000 ms.
    duration_ms = std::uint32_t(sound.usable_end / (recordings::kSampleRate / 1000));
    publication.completeness =
        sound.is_complete() ? results::Completeness::Complete : results::Completeness::Partial;
  }
  const history::Notes notes =
      history_.note(recording.dictation.id, base::as_text(*original), ready, duration_ms);
  publication.archive = [&](Sqlite& db, const results::Publication& result) {
    return history_.keep(db, result, notes);
  };
  const auto session = store_.current_session();
  if (!session) return std::unexpected(session.error());
  const auto published = store_.as(session->identity, [&](Sqlite& db) {
    return publish_committed_job(db, results_, publication);
  });
  if (!published) return std::unexpected(Refused::Storage);
  return {};
}

std::expected<RecoveredText, Refused> Recovery::receive(const Uuid& id,
                                                        std::uint64_t expected_revision) {
  auto row = find(id, expected_revision);
  if (!row) return std::unexpected(row.error());
  if (row->texts.empty()) return std::unexpected(Refused::Unavailable);
  if (!row->receipt) {
    // The outcome isn't returned yet: even after a failure the row is read again, and a receipt
    // made by another thread counts. read_rows takes no expected revision, which the publication
    // may have outdated.
    const auto published = publish(*row);
    const auto now = read_rows(id);  // another click may have been quicker
    if (!now || now->empty() || !now->front().receipt) {
      // Superseded: the publication succeeded, but the receipt can't be found again. Otherwise the
      // error of publish is passed on.
      return std::unexpected(published ? Refused::Superseded : published.error());
    }
    row = now->front();
  }

  const recordings::DictationId& dictation = row->recording.dictation;
  RecoveredText recovered{.receipt = {.recovery_id = id,
                                      .publication_id = dictation.id,
                                      .token = dictation,
                                      .revision = {*row->receipt},
                                      .parts = parts_of(row->texts)}};
  // The parts are read through the receipt, not from the descriptors in row, and one that can't be
  // read fails the whole call.
  for (const state::ResultVariant part : recovered.receipt.parts) {
    const auto text =
        results_.read_window({id, *row->receipt, true}, part, 0, results::kPreviewLength);
    if (!text) return std::unexpected(Refused::Storage);
    recovered.receipt.preview[std::string(records::name_of(part))] = text->text;
  }
  if (auto result = results_.view(dictation.id)) recovered.handle = std::move(*result);
  return recovered;
}

std::expected<void, Refused> Recovery::discard(const Uuid& id, std::uint64_t expected_revision) {
  const auto row = find(id, expected_revision);
  if (!row) return std::unexpected(row.error());
  // The job is retired first: if that is refused, neither the texts nor the receipt have been
  // touched.
  const auto outcome = dictations_.retire_job(row->recording.dictation);
  if (!outcome) return std::unexpected(outcome.error());
  if (row->receipt) {
    if (results_.remove_receipt({id, *row->receipt, true})) return {};
    return std::unexpected(Refused::Storage);
  }
  // The job is retired by now, so a text that can't be removed doesn't turn the answer into a
  // failure.
  for (const auto& text : row->texts) (void)results_.texts().remove(text.artifact_id);
  std::lock_guard lock(mutex_);
  kept_.erase(row->recording.dictation.id);
  return {};
}

}  // namespace quillvox::job
