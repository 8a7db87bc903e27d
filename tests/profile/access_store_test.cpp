/*
 * Tests how operations on the profile database share one store: an operation is undone whole when
 * it fails, as() binds it to a session, and an effect keeps other writers out over several writes.
 * The fixture opens a store in a temporary folder and starts a guest session, whose Identity later
 * calls present. Words in the dictionary show which operations took hold. The tests with threads
 * use latches, sleeps and an atomic counter to make writers and effects meet in a known order.
 */
#include "store/profile/access_store.h"

#include <atomic>
#include <latch>
#include <thread>

#include "profile_fixture.h"
#include "store/profile/guest_session.h"

namespace quillvox::profile {
namespace {

using namespace std::chrono_literals;
using std::chrono::steady_clock;

class AccessStoreTest : public testing::Test {
 protected:
  // Words of the dictionary stand for whatever an operation writes.
  static void add(base::Sqlite& db, const std::string& word) {
    db.run(
        "INSERT INTO dictionary_rule (id, kind, source, source_nfc, enabled, revision) "
        "VALUES (?, 'hint', ?, ?, 1, ?)",
        base::Uuid::random(), word, word, base::counter_blob(1));
  }
  // Joins the words in sorted order with a space, as in "intent outcome", and gives "" for an
  // empty table, where group_concat alone would yield NULL. It reads through write(), so it waits
  // its turn like any other writer.
  std::string words() {
    return *store->write([](base::Sqlite& db) {
      auto row = db.prepare(
          "SELECT coalesce(group_concat(source, ' '), '') FROM "
          "(SELECT source FROM dictionary_rule ORDER BY source)");
      row.step();
      return row.text(0);
    });
  }
  // Raises the generation along with the session. That tells a new sign-in to the same account
  // from the old one; a mere change of tokens leaves the generation alone.
  std::expected<void, Refused> sign_in_as(const base::Uuid& account) {
    return store->change([&](base::Sqlite&, AuthRecord& record) {
      record.session = Session{account, SecretText("a"), SecretText("r"), ""};
      ++record.generation;
    });
  }

  // The order matters: the store needs the folder and the guest needs the store. Destruction runs
  // the other way, so the store closes before its folder goes.
  TemporaryFolder folder;
  std::unique_ptr<AccessStore> store = open_store(folder.path());
  Identity guest = *ensure_local_guest_session(*store);
};

TEST_F(AccessStoreTest, WritesForASessionWhoseTokensWereRefreshed) {
  ASSERT_TRUE(store->change([](base::Sqlite&, AuthRecord& record) {
    record.session->access_token = SecretText("new");
    record.session->refresh_token = SecretText("new too");
  }));
  // Counts the calls, because an operation that was run twice could go unnoticed in its result.
  int runs = 0;
  EXPECT_TRUE(store->as(guest, [&](base::Sqlite& db) {
    ++runs;
    add(db, "word");
  }));
  EXPECT_EQ(runs, 1);
  EXPECT_EQ(words(), "word");
}

TEST_F(AccessStoreTest, WritesNothingForAnotherSession) {
  // Presents the identity from the fixture each time while the record moves on. Another session
  // gives Superseded, no session at all SessionRequired.
  auto write = [&] { return store->as(guest, [](base::Sqlite& db) { add(db, "word"); }); };
  ASSERT_TRUE(sign_in_as(base::Uuid::random()));
  EXPECT_EQ(write().error(), Refused::Superseded);
  // Signing in as the same account again is a new session too.
  ASSERT_TRUE(sign_in_as(guest.account));
  EXPECT_EQ(write().error(), Refused::Superseded);
  ASSERT_TRUE(store->change([](base::Sqlite&, AuthRecord& record) { record.session.reset(); }));
  EXPECT_EQ(write().error(), Refused::SessionRequired);
  EXPECT_EQ(words(), "");
}

TEST_F(AccessStoreTest, RefusesAnOperationInsideAnother) {
  auto outcome = store->write([&](base::Sqlite&) {
    EXPECT_EQ(store->effect().error(), Refused::OwnedEffectBusy);
    // The inner refusal is returned from the outer operation and comes out as its result, so one
    // check covers both.
    return store->write([](base::Sqlite& db) { add(db, "word"); });
  });
  EXPECT_EQ(outcome.error(), Refused::OwnedEffectBusy);
  EXPECT_EQ(words(), "");
}

TEST_F(AccessStoreTest, UndoesWhatFailedAndGoesOn) {
  enum class OwnerError { Refused, Store };
  // An operation may have its own error type if that can be made from Refused. The store uses this
  // conversion to report its own failures, such as the exception below.
  struct Error {
    Error(OwnerError reason) : code(reason) {}
    Error(Refused) : code(OwnerError::Store) {}
    OwnerError code;
  };
  auto refused = store->write([](base::Sqlite& db) -> std::expected<int, Error> {
    add(db, "refused");
    return std::unexpected(OwnerError::Refused);
  });
  EXPECT_EQ(refused.error().code, OwnerError::Refused);
  auto thrown = store->write([](base::Sqlite& db) -> std::expected<int, Error> {
    add(db, "thrown");
    throw std::runtime_error("this error is part of the test");
  });
  EXPECT_EQ(thrown.error().code, OwnerError::Store);
  // A deferred reference fails only when the transaction commits.
  EXPECT_EQ(store
                ->write([](base::Sqlite& db) {
                  // The random id refers to no rule. With the check deferred the insert succeeds,
                  // the commit fails, and the word added before it has to go as well.
                  add(db, "uncommitted");
                  db.execute("PRAGMA defer_foreign_keys = 1");
                  db.run("INSERT INTO dictionary_learned_word VALUES (?)", base::Uuid::random());
                })
                .error(),
            Refused::Storage);
  EXPECT_TRUE(store->write([](base::Sqlite& db) { add(db, "kept"); }));
  EXPECT_EQ(words(), "kept");
}

TEST_F(AccessStoreTest, KeepsWritersOutOfAnEffect) {
  std::latch begun(1);
  // Declared outside the block on purpose. Inside it, the thread would be joined before the effect
  // ended, while words() was still waiting for that end.
  std::jthread writer;
  {
    auto effect = store->effect();
    ASSERT_TRUE(effect);
    EXPECT_TRUE(effect->as(guest, [](base::Sqlite& db) { add(db, "intent"); }));
    // The thread that holds the effect must write through it. Going to the store directly is
    // refused, since waiting would mean waiting for itself.
    EXPECT_EQ(store->write([](base::Sqlite&) {}).error(), Refused::OwnedEffectBusy);
    writer = std::jthread([&] {
      begun.count_down();
      // Sees the effect whole or not at all.
      EXPECT_EQ(words(), "intent outcome");
    });
    begun.wait();
    // The latch shows only that the thread runs. The pause gives words() time to reach the store
    // while the effect is half done.
    std::this_thread::sleep_for(50ms);
    EXPECT_TRUE(effect->write([](base::Sqlite& db) { add(db, "outcome"); }));
  }
  writer.join();
  EXPECT_TRUE(store->write([](base::Sqlite&) {}));
}

TEST_F(AccessStoreTest, GivesUpAnEffectThatWouldHaveToWait) {
  // The writer holds the store from held until tried, so the attempt at an effect falls wholly
  // within its operation.
  std::latch held(1), tried(1);
  std::jthread writer([&] {
    EXPECT_TRUE(store->write([&](base::Sqlite&) {
      held.count_down();
      tried.wait();
    }));
  });
  held.wait();
  const auto start = steady_clock::now();
  EXPECT_EQ(store->effect().error(), Refused::OwnedEffectBusy);
  const auto waited = steady_clock::now() - start;
  // Must come before the test ends, as the writer waits for it and is joined on leaving.
  tried.count_down();
  EXPECT_GE(waited, 100ms);
  EXPECT_LT(waited, 3s);
}

// A long clean-up is many short operations in a row. No paste may fail because of it.
TEST_F(AccessStoreTest, LetsAnEffectInBetweenOtherOperations) {
  std::atomic<int> operations = 0;
  std::jthread cleanup([&](std::stop_token stop) {
    while (!stop.stop_requested()) {
      EXPECT_TRUE(store->write([&](base::Sqlite&) {
        ++operations;
        operations.notify_one();
        std::this_thread::sleep_for(5ms);
      }));
    }
  });
  for (int i = 0; i < 10; ++i) {
    // Loads the present count and sleeps until it changes, so the effect is asked for just as an
    // operation has begun and holds the store for 5 ms.
    operations.wait(operations);
    EXPECT_TRUE(store->effect(1s));
  }
}

TEST_F(AccessStoreTest, WaitsForAnotherProgramExceptInAnEffect) {
  auto other = base::Sqlite::open(folder / ProfileDb::kFileName, base::Sqlite::Mode::ReadWrite);
  // A second connection with an open transaction plays the other program; reset() ends it.
  auto transaction = std::make_optional<base::Transaction>(other);
  {
    auto effect = store->effect();
    ASSERT_TRUE(effect);
    const auto start = steady_clock::now();
    EXPECT_EQ(effect->write([](base::Sqlite&) {}).error(), Refused::OwnedEffectBusy);
    EXPECT_LT(steady_clock::now() - start, 3s);
  }
  std::jthread release([&] {
    std::this_thread::sleep_for(300ms);
    transaction.reset();
  });
  // The lock lasts about 300 ms more. An ordinary write outlasts it, while the write in the effect
  // above had to give up within 3 s.
  EXPECT_TRUE(store->write([](base::Sqlite& db) { add(db, "word"); }));
}

}  // namespace
}  // namespace quillvox::profile
