// The rows of a dictation at each stage of its life, for tests of what builds on them.
#pragma once

#include <regex>
#include <string>

#include "base/encoding.h"
#include "base/sqlite.h"

namespace quillvox::profile {

// SQL with short forms of stored values: @name is an identifier, %name a digest, #7 a counter.
inline std::string expand(const std::string& sql) {
  // Group 1 is the sign and group 2 the name, or group 3 holds the digits. Names consist of small
  // letters and underscores only; a digit or capital would end the name early and stay behind in
  // the SQL.
  static const std::regex form("([@%])([a-z_]+)|#([0-9]+)");
  std::string out;
  auto end = sql.begin();
  for (std::sregex_iterator it(sql.begin(), sql.end(), form), last; it != last; ++it) {
    const std::smatch& match = *it;
    // Copies the text between the last match and this one. What follows the final match is added
    // on return.
    out.append(end, match[0].first);
    end = match[0].second;
    if (match[3].matched) {
      out += "x'" + base::to_hex(base::counter_blob(std::stoull(match[3]))) + "'";
    } else {
      std::string name = match[2];
      // Pads with dots or cuts off: "@one_ready" becomes "one_ready" and seven dots. Identifiers
      // keep only 16 characters, so with a suffix such as "_original" an operation's name may have
      // seven at most; longer ones could end up with the same identifier.
      name.resize(match[1] == "@" ? 16 : 32, '.');
      out += "x'" + base::to_hex(base::as_bytes(name)) + "'";
    }
  }
  return out.append(end, sql.end());
}

// Writes the rows with plain SQL, one method for a stage. The stages find each other's rows by
// names made from the operation, so the order in dictate() has to be kept: admit, recognise,
// stage, decide, publish.
class DictationRows {
 public:
  explicit DictationRows(base::Sqlite& database) : db(database) {}

  // OP is replaced before the short forms are expanded: with operation "one", @OP_intent turns
  // into @one_intent and then into a blob. The name must not begin with a digit, which would be
  // read as part of "$1".
  void run(std::string sql, const std::string& operation = "") {
    // OP stands for the operation: @OP_original is the name of its original text.
    db.execute(expand(std::regex_replace(sql, std::regex("([@%])OP"), "$1" + operation)));
  }
  // Takes a table with or without a WHERE clause. Short forms work here, but OP does not, as no
  // operation is given.
  std::int64_t count(const std::string& from) {
    auto row = db.prepare(expand("SELECT count(*) FROM " + from));
    row.step();
    return row.integer(0);
  }

  // The kind is put in quotes, the trial is not: it has to be an SQL expression, such as NULL or a
  // short form with @.
  void admit(const std::string& operation, const std::string& kind = "dictation",
             const std::string& trial = "NULL") {
    run("INSERT INTO job_ledger (operation_id, account_id, install_id, intent_id, recovery_id, "
        "generation, capture_kind, capture_style, trial_context_id, state) VALUES (@OP, @account, "
        "@install, @OP_intent, @OP_recovery, #1, '" +
            kind + "', 'hold', " + trial +
            ", 'held');"
            "UPDATE job_ledger SET granted = 1 WHERE operation_id = @OP",
        operation);
  }
  // The checkpoint keeps sequence 0 and head x'01', then the worker moves on to 1 and x'02'. The
  // completed original is inserted before the worker refers to it.
  void recognise(const std::string& operation) {
    run("INSERT INTO segment_worker (operation_id, generation, sequence, head) "
        "VALUES (@OP, #1, 0, x'01');"
        "INSERT INTO segment_snapshot VALUES (@OP, x'01');"
        "INSERT INTO segment_checkpoint VALUES (@OP, 0, #1, x'01');"
        "UPDATE segment_worker SET sequence = 1, head = x'02' WHERE operation_id = @OP;"
        "INSERT INTO segment_complete VALUES (@OP, @OP_original, #1, 'original', #1, #5, "
        "%OP_original);"
        "UPDATE segment_worker SET complete_id = @OP_original WHERE operation_id = @OP",
        operation);
  }
  // The original's id, counters and digest are those of recognise(), and publish() repeats both
  // parts. Change them in all places together.
  void stage(const std::string& operation) {
    run("INSERT INTO job_stage (operation_id, bundle_id, selected) VALUES (@OP, @OP_bundle, "
        "'ready');"
        "INSERT INTO job_stage_part VALUES "
        "(@OP, 'original', @OP_original, #1, #5, %OP_original), "
        "(@OP, 'ready', @OP_ready, #1, #6, %OP_ready)",
        operation);
  }
  // Copies from the ledger, so without a row from admit() it inserts nothing and reports nothing.
  // Only "commit" names a bundle; any other decision stores NULL.
  void decide(const std::string& operation, const std::string& decision = "commit") {
    run("INSERT INTO job_terminal_intent SELECT operation_id, account_id, generation, "
        "capture_kind, capture_style, trial_context_id, #1, '" +
            decision + "', " + (decision == "commit" ? "@OP_bundle" : "NULL") +
            " FROM job_ledger WHERE operation_id = @OP",
        operation);
  }
  // With a receipt, as the session's last result, and in the history unless told otherwise.
  void publish(const std::string& operation, bool archive = true) {
    // The transaction opened here spans several calls of run() and ends in the last one. The
    // caller must not have one open already, since SQLite does not nest BEGIN. All operations
    // share one session, so the latest to be published becomes its last result.
    run("BEGIN;"
        "INSERT INTO result_artifact VALUES "
        "(@OP_original, @OP, #1, 'original', #1, #5, %OP_original), "
        "(@OP_ready, @OP, #1, 'ready', #1, #6, %OP_ready);"
        "INSERT INTO result_entry (operation_id, bundle_id, revision, original, ready, effective, "
        "archived, completeness) VALUES (@OP, @OP_bundle, #1, @OP_original, @OP_ready, 'ready', 0, "
        "'complete');"
        "INSERT INTO result_receipt (receipt_id, operation_id, bundle_id, revision, original, "
        "ready, effective) VALUES (@OP_recovery, @OP, @OP_bundle, #1, @OP_original, @OP_ready, "
        "'ready');"
        "INSERT INTO result_session_last VALUES (@session, @OP) "
        "ON CONFLICT (session_id) DO UPDATE SET operation_id = excluded.operation_id;"
        "UPDATE job_ledger SET published = 1 WHERE operation_id = @OP",
        operation);
    // The entry starts with archived = 0 and is marked only once its history row exists, within
    // the same transaction.
    if (archive) {
      run("INSERT INTO history_entry (operation_id, created_at, original, ready) VALUES (@OP, "
          "'2026-12-31T23:59:59.000000000Z', @OP_original, @OP_ready);"
          "UPDATE result_entry SET archived = 1 WHERE operation_id = @OP",
          operation);
    }
    run("COMMIT");
  }
  void dictate(const std::string& operation, bool archive = true,
               const std::string& trial = "NULL") {
    admit(operation, "dictation", trial);
    recognise(operation);
    stage(operation);
    decide(operation);
    publish(operation, archive);
  }
  // Not part of dictate(). It takes account, generation, intent and recovery id from the ledger
  // row, so admit() must have run, or nothing is inserted.
  void attempt(const std::string& operation) {
    run("INSERT INTO ordinary_attempt SELECT @OP_attempt, 'automatic', operation_id, @profile, "
        "account_id, install_id, generation, @scope, #1, @OP_bundle, #1, intent_id, recovery_id, "
        "'ready', @OP_original, @OP_ready, @OP_ready, #1, #6, %OP_ready, zeroblob(16), "
        "zeroblob(16), 'possible_dispatch', 'ordinary_dispatch_pending', NULL "
        "FROM job_ledger WHERE operation_id = @OP",
        operation);
  }

  // Only a reference: the database has to outlive this object.
  base::Sqlite& db;
};

}  // namespace quillvox::profile
