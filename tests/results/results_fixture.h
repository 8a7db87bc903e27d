// A profile with dictations that were recognised and are ready to be published.
#pragma once

#include "dictation/results/result_repository.h"
#include "profile/profile_fixture.h"

namespace quillvox::results {

using base::Sqlite;
using base::Uuid;

inline const Uuid kAccount = *Uuid::parse("00000000-0000-4000-8000-0000000000aa");

// One run of the program on a data folder.
struct Program {
  // Opening a folder a second time plays a restart, or a second process, on the same profile; the
  // earlier Program may still be open.
  explicit Program(const std::filesystem::path& data_folder,
                   const base::Sealer& key = profile::user_key())
      : folder(data_folder),
        store(profile::open_store(data_folder, base::Clock::system(), key)),
        results(*store, *ResultTexts::open(data_folder, store->profile_id(), key)) {
    (void)store->change([](Sqlite&, profile::AuthRecord& record) {
      // Signs in only where no session is recorded, so a later Program on the same folder keeps
      // the session it finds.
      if (!record.session) record.session = profile::Session{.account_id = kAccount};
    });
  }

  profile::Identity who() { return store->current_session()->identity; }
  // Builds the path from the store's profile id and the artifact id, without asking the
  // repository, so tests can look for a file whose result is gone. Two profiles in one data folder
  // give different paths.
  std::filesystem::path file(const TextArtifactDescriptor& text) const {
    return folder / "results" / store->profile_id().text() /
           texts::TextArtifactStore::file_name(text.artifact_id);
  }
  // Reads the first column of the first row, so the statement must yield one. An SQL NULL reads as
  // 0 here; text() tells it apart.
  std::int64_t number(std::string_view sql) {
    return *store->write([&](Sqlite& db) {
      auto row = db.prepare(sql);
      row.step();
      return row.integer(0);
    });
  }
  std::string text(std::string_view sql) {
    return *store->write([&](Sqlite& db) {
      auto row = db.prepare(sql);
      row.step();
      return row.is_null(0) ? std::string("NULL") : row.text(0);
    });
  }

  // A dictation whose text is stored and staged, and whose job is decided.
  Publication recognise(std::string_view original, std::optional<std::string_view> ready = {},
                        bool practice = false) {
    // Each call draws a new operation id and starts at revision 1, which is why tests ask for
    // {operation, 1}.
    const TextOwner owner{kAccount, Uuid::random(), 1};
    Publication publication{
        .original = *results.texts().write(owner, state::ResultVariant::Original, original),
        .completeness = Completeness::Complete};
    if (ready) {
      publication.ready = *results.texts().write(owner, state::ResultVariant::Ready, *ready);
    }
    if (practice) {
      // A practice gets practise and an ordinary dictation gets archive. Publishing refuses a
      // dictation whose own callback is missing, so one of them must be set.
      publication.practise = [](Sqlite&, const Publication&) {
        return std::expected<void, ResultError>();
      };
    } else {
      // False means that no history entry was written: the text then lasts no longer than its
      // place as the last result. Tests that need it longer replace this callback.
      publication.archive = [](Sqlite&, const Publication&) { return false; };
    }
    // The text files are written first and all the rows follow in one write, so a staged row never
    // names a text that is still to be stored.
    if (!store->write([&](Sqlite& db) { stage(db, publication, practice); })) {
      throw std::runtime_error("the dictation can't be staged");
    }
    return publication;
  }

  // The rows of a dictation up to its decision.
  void stage(Sqlite& db, const Publication& publication, bool practice = false) const {
    const auto& text = publication.original;
    const Uuid& operation = operation_of(text);
    // Counters are stored as blobs, so revisions, generations and lengths go through counter_blob
    // instead of being bound as integers.
    const auto one = base::counter_blob(1);
    // The job starts as held, and a trial context is set for a practice alone.
    db.run(
        "INSERT INTO job_ledger (operation_id, account_id, install_id, recovery_id, generation, "
        "capture_kind, capture_style, trial_context_id, state) "
        "VALUES (?, ?, ?, ?, ?, 'dictation', 'hold', ?, 'held')",
        operation, account_of(text), store->install_id(), Uuid::random(), one,
        practice ? std::optional(Uuid::random()) : std::nullopt);
    db.run("UPDATE job_ledger SET granted = 1 WHERE operation_id = ?", operation);
    db.run("INSERT INTO segment_worker VALUES (?, ?, 0, x'01', NULL)", operation, one);
    db.run("INSERT INTO segment_snapshot VALUES (?, x'01')", operation);
    // The single checkpoint has number 0, and the worker's sequence moves on to 1 after it is
    // stored.
    db.run("INSERT INTO segment_checkpoint VALUES (?, 0, ?, x'01')", operation, one);
    db.run("UPDATE segment_worker SET sequence = 1 WHERE operation_id = ?", operation);
    // Repeats id, length and hash of the original as stage_part() writes them; the two have to
    // agree.
    db.run("INSERT INTO segment_complete VALUES (?, ?, ?, 'original', ?, ?, ?)", operation,
           text.artifact_id, one, one, base::counter_blob(text.byte_length), text.sha256);
    db.run("UPDATE segment_worker SET complete_id = ? WHERE operation_id = ?", text.artifact_id,
           operation);
    db.run("INSERT INTO job_stage (operation_id, bundle_id, selected) VALUES (?, ?, ?)", operation,
           Uuid::random(), publication.ready ? "ready" : "original");
    stage_part(db, text, "original");
    if (publication.ready) stage_part(db, *publication.ready, "ready");
    // Copies its values from the job and its stage, so both rows must exist by now: with no match
    // the SELECT would insert nothing and report no error. The numbered parameters let the
    // operation be bound first although it stands last in the statement.
    db.run(
        "INSERT INTO job_terminal_intent SELECT operation_id, account_id, generation, "
        "capture_kind, capture_style, trial_context_id, ?2, 'commit', bundle_id "
        "FROM job_ledger JOIN job_stage USING (operation_id) WHERE operation_id = ?1",
        operation, one);
  }

  // For callers already inside a write. The job is marked as published in the same transaction,
  // and after a refusal the mark isn't reached.
  std::expected<void, ResultError> publish(Sqlite& db, const Publication& publication) const {
    if (auto done = results.publish(db, publication); !done) return done;
    db.run("UPDATE job_ledger SET published = 1 WHERE operation_id = ?",
           operation_of(publication.original));
    return {};
  }
  std::expected<void, ResultError> publish(const Publication& publication) {
    return store->write([&](Sqlite& db) { return publish(db, publication); });
  }
  // Answers what was published.
  Publication dictate(std::string_view original, std::optional<std::string_view> ready = {}) {
    const Publication publication = recognise(original, ready);
    // Throws because its callers need the dictation as a given; tests of a refusal call publish()
    // and look at the error.
    if (!publish(publication)) throw std::runtime_error("the dictation can't be published");
    return publication;
  }

  // Members are initialised in this order, whatever the constructor's list says. results is built
  // from *store and its profile id, so store must stay above it, and results is destroyed first.
  const std::filesystem::path folder;
  const std::unique_ptr<profile::AccessStore> store;
  ResultRepository results;

 private:
  static void stage_part(Sqlite& db, const TextArtifactDescriptor& text, std::string_view role) {
    db.run("INSERT INTO job_stage_part VALUES (?, ?, ?, ?, ?, ?)", operation_of(text), role,
           text.artifact_id, base::counter_blob(text.revision),
           base::counter_blob(text.byte_length), text.sha256);
  }
};

}  // namespace quillvox::results
