/*
 * Checks the profile database's schema from two sides: migrating from each older version must end
 * in the schema of a fresh database and keep its rows, and triggers and constraints must refuse
 * writes that break the rules for texts and recordings. Migration tests build an old version with
 * apply_versions, fill it and migrate. The SchemaTest cases start from a migrated database in
 * memory and take jobs through admit, recognise, stage and decide with DictationRows. The SQL here
 * holds placeholders such as @live, #1 and %source, which are expanded before SQLite parses it.
 */
#include "store/profile/schema.h"

#include <map>
#include <set>

#include "dictation_rows.h"
#include "profile_fixture.h"

namespace quillvox::profile {
namespace {

base::Sqlite new_database() {
  auto db = base::Sqlite::open(":memory:", base::Sqlite::Mode::ReadWrite);
  // SQLite keeps this setting per connection and usually starts with it off. It is also ignored
  // inside a transaction, so it is set before anything else runs.
  db.execute("PRAGMA foreign_keys = 1");
  return db;
}

std::int64_t version_of(base::Sqlite& db) {
  auto row = db.prepare("PRAGMA user_version");
  row.step();
  return row.integer(0);
}

// Maps each object's name to its SQL, so that two databases can be compared with ==. Automatic
// indexes have NULL there, which coalesce turns into an empty text; their names still take part in
// the comparison.
std::map<std::string, std::string> schema_of(base::Sqlite& db) {
  std::map<std::string, std::string> schema;
  auto rows = db.prepare("SELECT name, coalesce(sql, '') FROM sqlite_schema");
  while (rows.step()) schema[rows.text(0)] = rows.text(1);
  return schema;
}

// What the database answers to a write; empty when it lets it through. Nothing stays of it.
std::string refusal(base::Sqlite& db, const std::string& sql) {
  std::string message;
  db.execute("BEGIN");
  try {
    db.execute(expand(sql));
    // Deferred foreign keys are checked only at COMMIT, so the write is committed to bring them
    // out. A write that gets through stays in the database, which the voice edit test below counts
    // on; BEGIN then opens an empty transaction for the ROLLBACK.
    db.execute("COMMIT; BEGIN");
  } catch (const base::SqliteError& error) {
    message = error.what();
  }
  // After an error the transaction may still be open, as when COMMIT itself is refused, or may
  // have been ended by SQLite. ROLLBACK without a transaction would be an error of its own.
  if (db.in_transaction()) db.execute("ROLLBACK");
  return message;
}

TEST(Migration, CarriesOnFromEveryVersion) {
  // A database migrated from nothing is the measure for all the others.
  auto fresh = new_database();
  migrate(fresh);
  EXPECT_EQ(version_of(fresh), kSchemaVersion);
  for (int version = 1; version < kSchemaVersion; ++version) {
    SCOPED_TRACE(version);
    auto db = new_database();
    apply_versions(db, 0, version);
    // The insert names no columns, so it relies on the table having these nine in every version
    // from 1 on.
    DictationRows(db).run(
        "INSERT INTO job_terminal_intent VALUES (@old, @account, #1, 'dictation', 'hold', NULL, "
        "#1, 'cancel', NULL)");
    migrate(db);
    EXPECT_EQ(schema_of(db), schema_of(fresh));
    EXPECT_EQ(DictationRows(db).count("job_terminal_intent WHERE operation_id = @old"), 1);
    migrate(db);  // changes nothing any more
  }
}

// Three jobs exist before the migration: "first" and "trial" are dictated to the end, "held" is
// only admitted. That gives three recovery versions but two capture clean-ups. The two files to
// collect are the original and the ready text of "trial", and the one worker left belongs to
// "first".
TEST(Migration, KeepsWhatOlderVersionsPublished) {
  auto db = new_database();
  apply_versions(db, 0, 11);
  DictationRows rows(db);
  rows.dictate("first", false);
  // Has no WHERE clause, so it must run before "trial" is dictated in order to reach "first"
  // alone.
  rows.run("UPDATE result_entry SET archived = 1");
  rows.dictate("trial", false, "@context");
  rows.admit("held");
  migrate(db);
  EXPECT_EQ(rows.count("history_entry WHERE operation_id = @first AND length(created_at) = 30"), 1);
  EXPECT_EQ(rows.count("capture_cleanup"), 2);
  EXPECT_EQ(rows.count("recovery_version"), 3);
  // Practice keeps no text.
  EXPECT_EQ(rows.count("result_entry WHERE operation_id = @trial"), 0);
  EXPECT_EQ(rows.count("result_file_gc"), 2);
  EXPECT_EQ(rows.count("segment_worker"), 1);
}

TEST(Migration, AFailingStepLeavesTheOldVersionWhole) {
  TemporaryFolder folder;
  const auto path = folder / ProfileDb::kFileName;
  std::map<std::string, std::string> before;
  {
    auto db = base::Sqlite::open(path, base::Sqlite::Mode::Create);
    apply_versions(db, 0, 7);
    // A version after 7 creates a table of this name, so the migration fails partway. user_version
    // is part of the database and rolls back with the tables, which is why both must read as
    // before.
    db.execute("CREATE TABLE completed_trial_marker (in_the_way)");
    before = schema_of(db);
  }
  auto store = AccessStore::open(folder.path(), user_key());
  ASSERT_FALSE(store);
  EXPECT_EQ(store.error(), "table completed_trial_marker already exists");
  // A new connection reads what the file holds, after the failed open has let go of it.
  auto db = base::Sqlite::open(path, base::Sqlite::Mode::ReadWrite);
  EXPECT_EQ(version_of(db), 7);
  EXPECT_EQ(schema_of(db), before);
}

TEST(Migration, RefusesFilesThatAreNotOurs) {
  struct Case {
    const char* content;
    const char* reason;
  };
  const char* const kUnknown = "unrecognized database at product profile path";
  // The first three files each carry one foreign mark, a table, another application id or a
  // version without an id, and get the general refusal. With the expected id the version decides,
  // and the message names it. The last case needs a higher number once the schema itself reaches
  // version 24.
  for (auto [content, reason] :
       {Case{"CREATE TABLE somebody (s)", kUnknown}, Case{"PRAGMA application_id = 7", kUnknown},
        Case{"PRAGMA user_version = 3", kUnknown},
        Case{"PRAGMA application_id = 0x51565046", "unsupported product profile schema version 0"},
        Case{"PRAGMA application_id = 0x51565046; PRAGMA user_version = 24",
             "unsupported product profile schema version 24"}}) {
    TemporaryFolder folder;
    // The connection is a temporary that closes at the end of this statement, before the store
    // opens the file.
    base::Sqlite::open(folder / ProfileDb::kFileName, base::Sqlite::Mode::Create).execute(content);
    auto store = AccessStore::open(folder.path(), user_key());
    ASSERT_FALSE(store) << content;
    EXPECT_EQ(store.error(), reason);
  }
}

// Members are initialised in the order of their declaration and before the constructor's body. So
// db has its foreign keys on when migrate runs, and rows, which is built from db, has to stay
// below it.
class SchemaTest : public testing::Test {
 protected:
  SchemaTest() { migrate(db); }
  base::Sqlite db = new_database();
  DictationRows rows{db};
};

// One row for each rule that protects a user's text or recording.
TEST_F(SchemaTest, RefusesForbiddenWrites) {
  // Each job stops in a state that some case below needs: "new" is admitted, "live" recognised,
  // "open" has a worker without a complete text, "staged" lacks a decision, "committed" has one
  // but isn't published, "gone" is cancelled, "edit" has a selection, and "done" is published with
  // an attempt. Moving a job on can make a case meet a different rule first.
  rows.admit("new");
  rows.admit("live");
  rows.recognise("live");
  rows.admit("open");
  rows.run(
      "INSERT INTO segment_worker (operation_id, generation, sequence, head) "
      "VALUES (@open, #1, 0, x'01'); INSERT INTO segment_snapshot VALUES (@open, x'01');");
  rows.admit("staged");
  rows.recognise("staged");
  rows.stage("staged");
  rows.admit("committed");
  rows.recognise("committed");
  rows.stage("committed");
  rows.decide("committed");
  rows.admit("gone");
  rows.recognise("gone");
  rows.decide("gone", "cancel");
  rows.admit("edit", "voice_edit");
  rows.run("INSERT INTO job_selection VALUES (@edit, @source, NULL, NULL, #1, #5, %source)");
  rows.dictate("done");
  rows.attempt("done");
  // The attempt is ended here so that the case that changes its reason meets the rule for a
  // terminal status.
  rows.run(
      "UPDATE ordinary_attempt SET phase = 'terminal', reason = 'ordinary_dispatch_uncertain';"
      "INSERT INTO editor_pending_candidate VALUES "
      "(@candidate, @new, #1, @nonce, 'ready', #1, #5, %candidate, 0);"
      "INSERT INTO job_stage (operation_id, bundle_id, selected) VALUES (@new, @b, 'original');"
      "INSERT INTO editor_fallback VALUES (@new, @b, 'deadline');"
      "INSERT INTO completed_trial_marker VALUES (@done, @context)");

  struct Case {
    // A refused write is rolled back whole, even when it holds several statements, so no case sees
    // the traces of an earlier one and their order is free.
    const char* sql;
    // Must equal the error in full: the text of a trigger's RAISE, or SQLite's own words for a
    // failed constraint.
    const char* message;
  };
  // SQLite's triggers run per row, so an UPDATE or DELETE that finds no row is let through and
  // gives an empty message; the jobs above must leave a row wherever a case looks for one. INSERT
  // OR REPLACE gets its own cases because SQLite fires delete triggers for a replaced row only
  // when recursive triggers are on, so a guard on DELETE alone wouldn't stop it. Of the two
  // incomplete bundles, @live has no stage at all, while @new has a stage without parts.
  const Case cases[] = {
      {"INSERT INTO product_profile_identity VALUES (2, '')", "immutable profile"},
      {"UPDATE product_profile_identity SET profile_id = ''", "immutable profile"},
      {"DELETE FROM product_profile_identity", "immutable profile"},

      {"INSERT OR REPLACE INTO job_ledger SELECT * FROM job_ledger WHERE operation_id = @live",
       "invalid operation admission"},
      {"UPDATE job_ledger SET generation = #2", "immutable operation identity"},
      {"DELETE FROM job_ledger", "durable operation metadata"},
      {"UPDATE job_ledger SET state = 'committed' WHERE operation_id = @live",
       "invalid operation transition"},
      {"UPDATE job_ledger SET state = 'released' WHERE operation_id = @live",
       "invalid operation transition"},
      {"UPDATE job_ledger SET disposition = 'live' WHERE operation_id = @gone",
       "invalid operation transition"},
      {"UPDATE job_ledger SET published = 0 WHERE operation_id = @done",
       "invalid operation transition"},

      {"INSERT OR REPLACE INTO job_terminal_intent SELECT * FROM job_terminal_intent",
       "terminal job intent is immutable"},
      {"UPDATE job_terminal_intent SET decision = 'cancel', stage_bundle_id = NULL",
       "terminal job intent is immutable"},
      {"DELETE FROM job_terminal_intent", "terminal job intent is immutable"},
      {"INSERT INTO job_terminal_intent VALUES (@staged, @other, #1, 'dictation', 'hold', NULL, "
       "#1, 'cancel', NULL)",
       "terminal owner or phase mismatch"},
      {"INSERT INTO job_terminal_intent VALUES (@live, @account, #1, 'dictation', 'hold', NULL, "
       "#1, 'commit', @b)",
       "incomplete durable bundle"},
      {"INSERT INTO job_terminal_intent VALUES (@new, @account, #1, 'dictation', 'hold', NULL, "
       "#1, 'commit', @b)",
       "incomplete durable bundle"},

      {"INSERT INTO job_selection VALUES (@live, @source, NULL, NULL, #1, #5, %source)",
       "invalid selection"},
      {"UPDATE job_selection SET sha256 = %other", "immutable selection"},
      {"DELETE FROM job_selection", "immutable selection metadata"},
      {"INSERT INTO job_stage (operation_id, bundle_id, selected) VALUES (@live, @staged_bundle, "
       "'original')",
       "immutable stage"},
      {"UPDATE job_stage SET selected = 'original'", "immutable stage"},
      {"DELETE FROM job_stage", "immutable stage metadata"},
      {"INSERT OR REPLACE INTO job_stage_part SELECT * FROM job_stage_part",
       "immutable stage part"},
      {"UPDATE job_stage_part SET sha256 = %other", "immutable stage part"},
      {"DELETE FROM job_stage_part", "immutable stage part metadata"},
      {"INSERT INTO job_stage_part VALUES (@new, 'ready', @candidate, #1, #5, %other)",
       "invalid pending editor part"},
      {"INSERT INTO editor_fallback VALUES (@staged, @staged_bundle, 'deadline')",
       "manual Original expected"},
      {"UPDATE editor_fallback SET reason = 'incomplete'", "immutable editor disposition"},

      {"INSERT INTO segment_worker VALUES (@committed, #1, 0, x'01', NULL)",
       "invalid segment admission"},
      {"INSERT INTO segment_worker VALUES (@new, #2, 0, x'01', NULL)", "invalid segment admission"},
      {"UPDATE segment_worker SET sequence = 1 WHERE operation_id = @open",
       "invalid segment advance"},
      {"UPDATE segment_worker SET head = x'03' WHERE operation_id = @committed",
       "invalid segment advance"},
      {"INSERT INTO segment_checkpoint VALUES (@open, 1, #1, x'01')", "stale segment"},
      {"UPDATE segment_checkpoint SET payload = x'02'", "immutable segment"},
      {"INSERT OR REPLACE INTO segment_snapshot VALUES (@open, x'02')", "invalid decode snapshot"},
      {"UPDATE segment_snapshot SET snapshot = x'02'", "immutable decode snapshot"},
      {"INSERT INTO segment_complete VALUES (@open, @text, #1, 'original', #1, #5, %text)",
       "invalid complete pin"},
      {"UPDATE segment_complete SET sha256 = %other", "immutable complete pin"},
      {"DELETE FROM segment_snapshot WHERE operation_id = @live", "retained decode snapshot"},
      {"DELETE FROM segment_worker WHERE operation_id = @live", "retained worker"},
      {"DELETE FROM segment_checkpoint WHERE operation_id = @live", "retained segment"},
      {"DELETE FROM segment_complete WHERE operation_id = @live", "retained complete pin"},
      {"UPDATE segment_gc_candidate SET artifact_id = @live_original",
       "immutable reclamation identity"},
      {"INSERT INTO segment_gc_candidate SELECT operation_id, @other, generation, role, revision, "
       "byte_length, sha256, account_id, install_id, recovery_id, profile_id, intent_id "
       "FROM segment_gc_candidate",
       "unverified reclamation identity"},

      {"INSERT INTO result_artifact VALUES (@committed_original, @committed, #1, 'original', #1, "
       "#5, %other)",
       "unauthorized result pin"},
      {"UPDATE result_artifact SET sha256 = %other", "immutable result pin"},
      {"INSERT OR REPLACE INTO result_entry SELECT * FROM result_entry",
       "invalid initial result revision"},
      {"UPDATE result_entry SET completeness = completeness", "immutable published identity"},
      {"INSERT OR REPLACE INTO result_receipt SELECT * FROM result_receipt",
       "invalid recovery receipt"},
      {"UPDATE result_receipt SET effective = 'original'", "immutable recovery receipt"},

      {"INSERT OR REPLACE INTO ordinary_attempt SELECT * FROM ordinary_attempt",
       "invalid ordinary attempt binding"},
      {"UPDATE ordinary_attempt SET scope_id = @other", "immutable ordinary attempt binding"},
      {"UPDATE ordinary_attempt SET reason = 'ordinary_target_changed'",
       "immutable ordinary attempt terminal status"},
      {"UPDATE ordinary_attempt SET native_input_report = 0",
       "immutable ordinary native input report"},
      {"INSERT OR REPLACE INTO completed_trial_marker VALUES (@done, @other)",
       "completed trial provenance is immutable"},
      {"UPDATE completed_trial_marker SET context_id = @other",
       "completed trial provenance is immutable"},
      {"DELETE FROM completed_trial_marker", "completed trial provenance is immutable"},

      {"INSERT INTO result_artifact VALUES "
       "(@committed_original, @committed, #1, 'original', #1, #5, %committed_original), "
       "(@committed_ready, @committed, #1, 'ready', #1, #6, %committed_ready);"
       "INSERT INTO result_entry (operation_id, bundle_id, revision, original, ready, effective, "
       "archived) VALUES (@committed, @committed_bundle, #1, @committed_original, "
       "@committed_ready, 'ready', 0)",
       "FOREIGN KEY constraint failed"},  // the job isn't published
  };
  // Collects the messages that were provoked, for the comparison with the triggers' own text
  // below.
  std::set<std::string> messages;
  for (auto [sql, message] : cases) {
    EXPECT_EQ(refusal(db, sql), message) << sql;
    messages.insert(message);
  }

  // No rule of the schema is missing above.
  messages.insert("ordinary attempt could not attach");  // below
  // A new RAISE in a trigger fails this test until a case provokes its message. Only messages are
  // compared, so two triggers that share one are both covered by a single case.
  auto triggers = db.prepare("SELECT sql FROM sqlite_schema WHERE type = 'trigger'");
  // Group 1 is the message. The pattern expects ABORT, a comma, one space and a quoted text; a
  // RAISE written in another way is passed over without a failure.
  const std::regex raise("RAISE\\(ABORT, '([^']*)'\\)");
  while (triggers.step()) {
    // The regex iterator keeps pointing into this string, so it has to be a local that outlives
    // the loop and not a temporary.
    const std::string sql = triggers.text(0);
    for (std::sregex_iterator it(sql.begin(), sql.end(), raise), end; it != end; ++it) {
      EXPECT_TRUE(messages.contains((*it)[1])) << (*it)[1];
    }
  }
}

TEST_F(SchemaTest, CommitsAVoiceEditOnlyWithTheTextThatItEdits) {
  rows.admit("edit", "voice_edit");
  rows.run(
      "INSERT INTO job_selection VALUES (@edit, @source, NULL, NULL, #3, #5, %source);"
      "INSERT INTO job_stage VALUES (@edit, @edit_bundle, 'replacement', @source, #3);"
      "INSERT INTO job_stage_part VALUES (@edit, 'instruction', @i, #1, #4, %i)");
  // The parts are judged when this intent is inserted; until then a stage may lack some of them.
  const std::string commit =
      "INSERT INTO job_terminal_intent VALUES (@edit, @account, #1, 'voice_edit', 'hold', NULL, "
      "#1, 'commit', @edit_bundle);";
  struct Case {
    const char* source;
    const char* replacement;
    const char* message;
  };
  // The selection was made with %source. In the first case the source part has another hash,
  // %other; in the second it matches, but the replacement is the same text as the source; in the
  // third it matches and the replacement is new, so the commit goes through. The refused cases
  // take their parts back with them, which lets the next one insert the same roles again.
  for (auto [source, replacement, message] :
       {Case{"#5, %other", "#5, %new", "incomplete durable bundle"},
        Case{"#5, %source", "#5, %source", "incomplete durable bundle"},
        Case{"#5, %source", "#9, %new", ""}}) {
    EXPECT_EQ(
        refusal(db, std::string("INSERT INTO job_stage_part VALUES (@edit, 'source', @s, #1, ") +
                        source + "), (@edit, 'replacement', @r, #1, " + replacement + ");" +
                        commit),
        message);
  }
  // Nothing here updates job_ledger directly: inserting the accepted intent moves the row, and
  // that commit is still there after refusal returns.
  EXPECT_EQ(rows.count("job_ledger WHERE state = 'committed' AND disposition = 'live'"), 1);
}

TEST_F(SchemaTest, HandsTheTextsOfADiscardedJobToTheCollector) {
  rows.admit("live");
  rows.recognise("live");
  // The decision is what lets these rows go. RefusesForbiddenWrites shows that deleting them
  // directly is refused for a job that was recognised and not decided.
  rows.decide("live", "cancel");
  EXPECT_EQ(rows.count("job_ledger WHERE state = 'released' AND disposition = 'discarded'"), 1);
  // Once the four tables below are empty, this row still names the text that has to be collected.
  EXPECT_EQ(rows.count("segment_gc_candidate WHERE artifact_id = @live_original"), 1);
  for (const char* table :
       {"segment_worker", "segment_snapshot", "segment_checkpoint", "segment_complete"}) {
    EXPECT_EQ(rows.count(table), 0) << table;
  }
  EXPECT_EQ(rows.count("capture_cleanup"), 1);
}

TEST_F(SchemaTest, ReleasesATextWithItsLastHolder) {
  rows.dictate("done", false);
  // The holders go one at a time: the session's last result, the entry, then the receipt. The
  // dictation made two texts, an original and a ready one, so the count jumps from 0 to 2 with the
  // last holder, and the worker goes at the same moment.
  rows.run("DELETE FROM result_session_last");
  // The receipt still names both texts.
  rows.run("DELETE FROM result_entry");
  EXPECT_EQ(rows.count("result_file_gc"), 0);
  EXPECT_EQ(rows.count("segment_worker"), 1);
  rows.run("DELETE FROM result_receipt");
  EXPECT_EQ(rows.count("result_file_gc"), 2);
  EXPECT_EQ(rows.count("segment_worker"), 0);
  // The stage parts stay behind as metadata; the schema refuses to delete them.
  EXPECT_EQ(rows.count("job_stage_part"), 2);
}

TEST_F(SchemaTest, ReleasesATextThatWasNeverKept) {
  rows.admit("done");
  rows.recognise("done");
  rows.stage("done");
  rows.decide("done");
  // All of this has to be one transaction. While published is 0 the entry breaks a foreign key
  // that is checked at COMMIT, and by then the entry is gone and the job published. The same
  // inserts committed by themselves are the last case of RefusesForbiddenWrites.
  rows.run(
      "BEGIN; INSERT INTO result_artifact VALUES "
      "(@done_original, @done, #1, 'original', #1, #5, %done_original), "
      "(@done_ready, @done, #1, 'ready', #1, #6, %done_ready);"
      "INSERT INTO result_entry (operation_id, bundle_id, revision, original, ready, effective, "
      "archived) VALUES (@done, @done_bundle, #1, @done_original, @done_ready, 'ready', 0);"
      "DELETE FROM result_entry;"
      "UPDATE job_ledger SET published = 1; COMMIT");
  // Both texts are collected although no committed state ever had an entry for them.
  EXPECT_EQ(rows.count("result_file_gc"), 2);
  EXPECT_EQ(rows.count("segment_worker"), 0);
}

TEST_F(SchemaTest, KeepsTheTextToUndoTo) {
  rows.dictate("done");
  // The receipt names the dictated texts and would go on holding them.
  rows.run("DELETE FROM result_receipt");
  for (const char* edit : {"one", "two", "three"}) {
    // SQL reads the old row on the right-hand side, so previous_ready gets the text that ready had
    // before. After "one" and "two" the pair is one and two; "three" makes it two and three, and
    // "one" is the text that nothing holds any more. The dictated text isn't collected either,
    // hence the total of 1.
    rows.run(
        "INSERT INTO result_artifact VALUES (@OP, @done, #1, 'ready', #1, #6, %OP);"
        "UPDATE result_entry SET previous_ready = ready, ready = @OP, undo_token = @OP",
        edit);
  }
  EXPECT_EQ(rows.count("result_file_gc WHERE artifact_id = @one"), 1);
  EXPECT_EQ(rows.count("result_file_gc"), 1);
}

TEST_F(SchemaTest, RevokesADeletedHistoryEntryEverywhere) {
  rows.dictate("done");
  // This single DELETE is all that a caller does; the schema takes back the session's last result
  // and the receipt by itself. The result entry survives, but no longer as archived.
  rows.run("DELETE FROM history_entry");
  EXPECT_EQ(rows.count("result_session_last"), 0);
  EXPECT_EQ(rows.count("result_receipt"), 0);
  EXPECT_EQ(rows.count("result_entry WHERE archived = 0"), 1);
  EXPECT_EQ(rows.count("history_epoch WHERE revision = 2"), 1);
}

TEST_F(SchemaTest, AttachesAnAttemptToAnUntouchedResultOnly) {
  rows.dictate("first");
  rows.dictate("second");
  // Makes the entry look changed since it was published at revision 1.
  rows.run("UPDATE result_entry SET revision = #2 WHERE operation_id = @second");
  EXPECT_THROW(rows.attempt("second"), base::SqliteError);
  // RAISE(ABORT) undoes the whole statement, so the refused attempt leaves no row of its own.
  EXPECT_EQ(rows.count("ordinary_attempt"), 0);

  rows.attempt("first");
  // Attaching alone already makes the delivery uncertain, before any outcome is recorded.
  EXPECT_EQ(rows.count("result_entry WHERE delivery = 'uncertain' AND ordinary_attempt_id = "
                       "@first_attempt"),
            1);
  // The same change with a report of 4 is refused and with 0 accepted, so the attempt is still
  // open for the update that follows.
  EXPECT_THROW(rows.run("UPDATE ordinary_attempt SET phase = 'terminal', native_input_report = 4, "
                        "reason = 'ordinary_dispatch_uncertain'"),
               base::SqliteError);
  rows.run(
      "UPDATE ordinary_attempt SET phase = 'terminal', native_input_report = 0, "
      "reason = 'ordinary_dispatch_uncertain'");
  // The update wrote 'ordinary_dispatch_uncertain', but with a report of 0
  // ordinary_attached_attempt answers that no input was sent, and the delivery becomes manual.
  EXPECT_EQ(rows.count("ordinary_attached_attempt WHERE reason = 'ordinary_input_not_sent' AND "
                       "delivery = 'manual'"),
            1);
}

TEST_F(SchemaTest, CountsRecoveryVersionsPast32Bits) {
  rows.admit("held");
  // 4294967295 is 2^32 - 1, the highest value of lo, so the next change has to carry: lo becomes 0
  // and hi goes from 7 to 8.
  rows.run("UPDATE recovery_version SET hi = 7, lo = 4294967295");
  rows.run("UPDATE job_ledger SET disposition = 'manual'");
  EXPECT_EQ(rows.count("recovery_version WHERE hi = 8 AND lo = 0"), 1);
  // Writes the value that is already there, which must not count as a change.
  rows.run("UPDATE job_ledger SET disposition = 'manual'");
  EXPECT_EQ(rows.count("recovery_version WHERE hi = 8 AND lo = 0"), 1);
}

}  // namespace
}  // namespace quillvox::profile
