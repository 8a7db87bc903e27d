/*
 * Follows a paste through reserve, dispatch and settle, and reads back after the steps which
 * delivery state the result repository shows for the same operation. A reservation comes first and
 * already makes the state uncertain; dispatch then runs the callback that stands for pressing the
 * keys, and settle puts the final state in place of the pending one. Other cases take the right to
 * deliver away between two steps, lock the database, or kill a process in the middle of a
 * dispatch. Clipboard returns and deliveries into an own window are recorded by separate calls and
 * checked on their own.
 */
#include "dictation/results/delivery_ledger.h"

#include <sys/wait.h>
#include <unistd.h>

#include <algorithm>
#include <csignal>

#include "results_fixture.h"

namespace quillvox::results {
namespace {

using delivery::PasteAttempt;
using delivery::PasteFailure;
using Outcome = delivery::PasteOutcome;
using enum Outcome::Kind;

// Both ids are random, so a test that means the same attempt has to keep the value and pass it on.
PasteAttempt new_attempt() {
  return {Uuid::random(), Uuid::random()};
}

// As the indicator shows it: "uncertain ordinary_dispatch_pending".
std::string delivery_of(Program& program, const Uuid& operation) {
  auto view = program.results.view(operation);
  // A view that fails comes back as its error code, so a comparison in a test shows the reason
  // instead of reading a missing value.
  if (!view) return std::string(result_error_code(view.error()));
  struct Text {
    std::string operator()(const state::DeliveryVerified&) { return "verified"; }
    std::string operator()(const state::DeliveryManual& manual) {
      return "manual " + manual.reason;
    }
    std::string operator()(const state::DeliveryUncertain& uncertain) {
      return "uncertain " + uncertain.reason;
    }
  };
  return std::visit(Text{}, view->delivery);
}

class Ledger : public testing::Test {
 protected:
  // GoogleTest builds a new fixture for each test, so the folder starts empty; two Programs opened
  // on it within one test share one profile.
  profile::TemporaryFolder folder;
};

TEST_F(Ledger, RecordsWhatBecameOfAPaste) {
  // With InputReported the number decides: 0 ends like InputNotCalled, 4 like PasteSentUnverified,
  // and 3, in between, like DispatchUncertain.
  const struct {
    Outcome outcome;
    std::string_view delivery;
  } cases[] = {
      {{TargetChanged}, "manual ordinary_target_changed"},
      {{ClipboardUnavailable}, "manual ordinary_clipboard_unavailable"},
      {{PasteSentUnverified}, "uncertain ordinary_paste_sent_unverified"},
      {{DispatchUncertain}, "uncertain ordinary_dispatch_uncertain"},
      {{InputNotCalled}, "manual ordinary_input_not_sent"},
      {{InputReported, 0}, "manual ordinary_input_not_sent"},
      {{InputReported, 3}, "uncertain ordinary_dispatch_uncertain"},
      {{InputReported, 4}, "uncertain ordinary_paste_sent_unverified"},
  };
  Program program{folder.path()};
  for (const auto& [outcome, expected] : cases) {
    // Each round needs a dictation of its own, because an operation takes one reservation and
    // refuses a second even after it is settled.
    const Uuid operation = operation_of(program.dictate("text", "Text.").original);
    EXPECT_EQ(delivery_of(program, operation), "manual manual_delivery");
    DeliveryLedger ledger(*program.store, program.results, program.who(), operation);
    const PasteAttempt attempt = new_attempt();
    ASSERT_TRUE(ledger.reserve(attempt));
    EXPECT_EQ(delivery_of(program, operation), "uncertain ordinary_dispatch_pending");
    int tried = 0;
    const auto send_at_second_try = [&] { return ++tried == 2; };
    // EXPECT_TRUE asks whether dispatch succeeded, not what the callback answered. The first call
    // makes tried 1 and the callback says false, which leaves the attempt open; the second makes
    // it 2 and says true. The third is refused before the callback runs, so tried stays 2.
    EXPECT_TRUE(ledger.dispatch(attempt, send_at_second_try));
    EXPECT_TRUE(ledger.dispatch(attempt, send_at_second_try));
    EXPECT_FALSE(ledger.dispatch(attempt, send_at_second_try));
    EXPECT_EQ(tried, 2);
    ledger.settle(attempt, outcome);
    ledger.settle(attempt, outcome);
    // Picks a kind that differs from the settled one in every case. Settling again with the same
    // outcome changes nothing, and a contradicting one doesn't replace the first.
    ledger.settle(attempt, {outcome.kind == TargetChanged ? DispatchUncertain : TargetChanged});
    EXPECT_EQ(delivery_of(program, operation), expected);
    EXPECT_EQ(ledger.reserve(new_attempt()).error(), PasteFailure::AlreadyTaken);
  }
}

TEST_F(Ledger, DeliversOnlyWhatMayStillBeDelivered) {
  Program program{folder.path()};
  // The error alone isn't enough: a refusal must also leave no row in ordinary_attempt. That count
  // covers the whole table, so these checks have to come before the first reservation that
  // succeeds.
  const auto refused = [&](const Uuid& operation, const profile::Identity& who) {
    auto reserved =
        DeliveryLedger(*program.store, program.results, who, operation).reserve(new_attempt());
    return !reserved && reserved.error() == PasteFailure::Authority &&
           program.number("SELECT count(*) FROM ordinary_attempt") == 0;
  };
  auto dictation = program.recognise("waits");
  EXPECT_TRUE(refused(operation_of(dictation.original), program.who())) << "unpublished";
  dictation.receipt = true;
  ASSERT_TRUE(program.publish(dictation));
  EXPECT_TRUE(refused(operation_of(dictation.original), program.who())) << "for recovery";
  auto partial = program.recognise("part");
  partial.completeness = Completeness::Partial;
  ASSERT_TRUE(program.publish(partial));
  EXPECT_TRUE(refused(operation_of(partial.original), program.who())) << "incomplete";
  const Uuid last = operation_of(program.dictate("whole").original);
  auto somebody_else = program.who();
  // Same account, but a generation one higher than the job's, which is enough to lose the right to
  // it.
  ++somebody_else.generation;
  EXPECT_TRUE(refused(last, somebody_else));

  // Whatever ends the job's right between the reservation and the keys, ends the paste.
  DeliveryLedger ledger(*program.store, program.results, program.who(), last);
  const PasteAttempt attempt = new_attempt();
  ASSERT_TRUE(ledger.reserve(attempt));
  (void)program.store->write([](Sqlite& db) {
    // Written past the ledger, so dispatch must look at the job again and can't rely on the
    // reservation made a moment ago.
    db.run("UPDATE job_ledger SET disposition = 'manual' WHERE state = 'committed'");
  });
  EXPECT_EQ(ledger.dispatch(attempt, [] { return true; }).error(), PasteFailure::Authority);
}

// A text that comes seconds late surprises its user more than one that waits to be copied.
TEST_F(Ledger, GivesUpAPasteThatWouldHaveToWait) {
  Program program{folder.path()};
  const Uuid operation = operation_of(program.dictate("text").original);
  DeliveryLedger ledger(*program.store, program.results, program.who(), operation);
  {
    auto other = Sqlite::open(folder / profile::ProfileDb::kFileName, Sqlite::Mode::ReadWrite);
    // The other connection holds its transaction until the block ends. The reservation must answer
    // Busy meanwhile, and the check after the block shows that it left no mark.
    base::Transaction writing(other);
    EXPECT_EQ(ledger.reserve(new_attempt()).error(), PasteFailure::Busy);
  }
  EXPECT_EQ(delivery_of(program, operation), "manual manual_delivery");
}

// Nobody can know whether a paste that was cut off has arrived. So it is never repeated.
TEST_F(Ledger, KeepsAnInterruptedPasteUncertainForEver) {
  // The attempt is drawn before the fork, so both processes know the same ids. The operation is
  // made in the child and has to come back through the pipe.
  struct {
    Uuid operation;
    PasteAttempt attempt = new_attempt();
  } known;
  int to_parent[2];
  ASSERT_EQ(pipe(to_parent), 0);
  // No Program is open in this test yet, because an SQLite connection must not be carried across a
  // fork.
  const pid_t child = fork();
  if (child == 0) {
    Program program{folder.path()};
    auto dictation = program.recognise("Was this pasted?");
    // The history row keeps the result after the child's session; with the session alone holding
    // it, start() in the parent would leave nothing to view.
    dictation.archive = [](Sqlite& db, const Publication& publication) {
      db.run(
          "INSERT INTO history_entry (operation_id, created_at, original) "
          "VALUES (?, '2026-12-31T23:59:59.000000000Z', ?)",
          operation_of(publication.original), publication.original.artifact_id);
      return true;
    };
    (void)program.publish(dictation);
    known.operation = operation_of(dictation.original);
    DeliveryLedger ledger(*program.store, program.results, program.who(), known.operation);
    if (!ledger.reserve(known.attempt)) _exit(1);
    // Sent before the dispatch, since the child doesn't outlive it. Failures leave by _exit(1),
    // which skips the destructors that would remove the parent's folder and which the parent can
    // tell from a death by signal.
    if (write(to_parent[1], &known.operation, sizeof known.operation) < 0) _exit(1);
    (void)ledger.dispatch(known.attempt, [] { return kill(getpid(), SIGKILL) == 0; });
    _exit(1);
  }
  int status = 0;
  ASSERT_EQ(waitpid(child, &status, 0), child);
  // Has to hold before the read: this process has the write end open too, so reading an empty pipe
  // would wait for ever. A child that died by the signal has already written its id, and the bytes
  // stay in the pipe after its death.
  ASSERT_TRUE(WIFSIGNALED(status));
  ASSERT_EQ(read(to_parent[0], &known.operation, sizeof known.operation),
            ssize_t(sizeof known.operation));
  close(to_parent[0]);
  close(to_parent[1]);

  Program program{folder.path()};
  ASSERT_TRUE(program.results.start());
  // The child died inside the callback, so this phase was stored before the callback was run.
  EXPECT_EQ(program.text("SELECT phase FROM ordinary_attempt"), "possible_dispatch");
  EXPECT_EQ(delivery_of(program, known.operation), "uncertain ordinary_dispatch_pending");
  DeliveryLedger ledger(*program.store, program.results, program.who(), known.operation);
  EXPECT_EQ(ledger.reserve(new_attempt()).error(), PasteFailure::AlreadyTaken);
  // Even the attempt that holds the reservation can't be sent again.
  EXPECT_FALSE(ledger.dispatch(known.attempt, [] { return true; }));
}

TEST_F(Ledger, KnowsWhichClipboardsWereGivenBack) {
  Program program{folder.path()};
  const auto returned = [&] {
    return program.text("SELECT count(*) FROM ordinary_clipboard_resolved");
  };
  const PasteAttempt attempt = new_attempt();
  DeliveryLedger ledger(*program.store, program.results, program.who(),
                        operation_of(program.dictate("text").original));
  ASSERT_TRUE(ledger.reserve(attempt));
  // The right attempt_id with a wrong second id is not enough; both must match the reservation.
  EXPECT_FALSE(ledger.restored({attempt.attempt_id, Uuid::random()}));
  EXPECT_EQ(returned(), "0");
  EXPECT_TRUE(ledger.restored(attempt));
  // Reporting the same return twice succeeds, yet adds no second row.
  EXPECT_TRUE(ledger.restored(attempt));
  EXPECT_EQ(returned(), "1");
}

TEST_F(Ledger, AnOwnWindowConfirmsOnlyOnce) {
  Program program{folder.path()};
  const Uuid operation = operation_of(program.dictate("text").original);
  const auto record = [&](OwnedDeliveryOutcome outcome) {
    return program.store
        ->write([&](Sqlite& db) { return record_owned_delivery(db, operation, outcome); })
        .has_value();
  };
  EXPECT_TRUE(record(OwnedDeliveryOutcome::Verified));
  // The first outcome stands: the second write fails as a whole and the state stays verified.
  EXPECT_FALSE(record(OwnedDeliveryOutcome::TargetChanged));
  EXPECT_EQ(delivery_of(program, operation), "verified");
}

}  // namespace
}  // namespace quillvox::results
