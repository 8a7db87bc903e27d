/*
 * Tests the small building blocks that have exact rules: text forms of identifiers, bytes and
 * times, and the tools for waiting and running work on threads. The parsers are tested from both
 * sides, with what they must write back unchanged and with near misses they must refuse. Budgets
 * run on a manual clock, so their deadlines are exact and need no real waiting. The thread tests
 * join their threads or wait for a signal before they look at shared results.
 */
#include <gtest/gtest.h>
#include <pthread.h>

#include <algorithm>
#include <atomic>
#include <future>

#include "base/budget.h"
#include "base/digest.h"
#include "base/encoding.h"
#include "base/thread.h"
#include "base/time.h"
#include "base/uuid.h"
#include "base/watch.h"
#include "support/manual_clock.h"

namespace quillvox::base {
namespace {

using namespace std::chrono_literals;

TEST(Uuid, HasOneTextualForm) {
  Uuid id = Uuid::random();
  EXPECT_EQ(Uuid::parse(id.text()), id);
  // Position 14 follows 8 digits, a dash, 4 digits and another dash. It holds the version, which
  // is 4 for random UUIDs.
  EXPECT_EQ(id.text()[14], '4');
  // Braces, capitals, missing dashes, a digit too few, empty text and a dash one place too late.
  // Reading a Uuid in a record is more lenient and takes the first three.
  for (const char* text :
       {"{0f8fad5b-d9cb-469f-a165-70867728950e}", "0F8FAD5B-D9CB-469F-A165-70867728950E",
        "0f8fad5bd9cb469fa16570867728950e", "0f8fad5b-d9cb-469f-a165-70867728950", "",
        "0f8fad5b-d9cb-469fa-165-70867728950e"}) {
    EXPECT_FALSE(Uuid::parse(text)) << text;
  }
}

TEST(Encoding, RefusesWhatItWouldNotWrite) {
  // The sizes 0 to 9 cover each remainder of a division by 3, and so each way in which base64 text
  // can end.
  for (std::size_t size = 0; size < 10; ++size) {
    Bytes bytes(size, 0xf7);
    EXPECT_EQ(from_base64url(to_base64url(bytes)), bytes);
    EXPECT_EQ(from_hex(to_hex(bytes)), bytes);
  }
  // The bits 111110 111111 1111 are 62, 63 and, filled up with two zeros, 60: "-", "_" and "8". No
  // padding follows.
  EXPECT_EQ(to_base64url(as_bytes("\xfb\xff")), "-_8");
  // Refused are padding, a single character that holds no full byte, "AB" whose four spare bits
  // are not zero, the characters of the ordinary base64 alphabet, and a space.
  for (const char* text : {"AAA=", "A", "AB", "+/8", "A A"})
    EXPECT_FALSE(from_base64url(text)) << text;
  EXPECT_FALSE(from_hex("0F"));
}

TEST(Digest, WorksPieceByPiece) {
  Sha256 hash;
  hash.update(as_bytes("ab"));
  hash.update(as_bytes("c"));
  EXPECT_EQ(to_hex(hash.finish()),
            "ba7816bf8f01cfea414140de5dae2223b00361a396177a9cb410ff61f20015ad");
  // finish also starts the hash anew, so a second call gives the digest of empty input.
  EXPECT_EQ(hash.finish(), sha256({}));
}

TEST(Time, ReadsAnyOffsetAndWritesOneForm) {
  struct Case {
    const char* text;
    const char* utc;
  };
  // Second 60 is read as 59 and keeps its fraction, and the offset of two hours is subtracted:
  // 23:59:60.5 becomes 21:59:59.5. Digits beyond nanoseconds are cut off; rounding the ten nines
  // would move the last case into 1970.
  for (auto [text, utc] :
       {Case{"2024-02-29T23:59:60.5+02:00", "2024-02-29T21:59:59.500000000Z"},
        Case{"2026-12-31 00:00:00z", "2026-12-31T00:00:00.000000000Z"},
        Case{"1969-12-31T23:59:59.9999999999Z", "1969-12-31T23:59:59.999999999Z"}}) {
    auto time = parse_rfc3339(text);
    ASSERT_TRUE(time) << text;
    EXPECT_EQ(format_utc(*time), utc);
  }
  // No leap day in 2023, no offset, hour 24, a point without digits, a space at the end, and a
  // year that is well formed but out of range.
  for (const char* text :
       {"2023-02-29T00:00:00Z", "2026-12-31T00:00:00", "2026-12-31T24:00:00Z",
        "2026-12-31T00:00:00.Z", "2026-12-31T00:00:00Z ", "9999-01-01T00:00:00Z"}) {
    EXPECT_FALSE(parse_rfc3339(text)) << text;
  }
}

TEST(OperationBudget, WaitsInSlicesUntilItsDeadline) {
  test::ManualClock clock;
  auto budget = OperationBudget::lasting(250ms, clock);
  // One wait is at most 100 ms even with 250 ms left. After 210 ms only the remaining 40 ms are
  // given.
  EXPECT_EQ(budget.next_wait(), 100ms);
  clock.advance(210ms);
  EXPECT_EQ(budget.next_wait(), 40ms);
  clock.advance(40ms);
  // Exactly 250 ms have passed, so reaching the deadline already counts as expired.
  EXPECT_EQ(budget.status(), BudgetStatus::Expired);
  EXPECT_EQ(budget.next_wait(), std::unexpected(BudgetStatus::Expired));
  budget.stop();
  // A stop takes precedence over a deadline that has passed.
  EXPECT_EQ(budget.status(), BudgetStatus::Stop);
}

TEST(OperationBudget, ChildEndsWithItsParentButNotTheOtherWayRound) {
  test::ManualClock clock;
  auto parent = OperationBudget::lasting(1s, clock);
  // The child asks for 5 s but is cut to its parent's deadline at 1 s.
  auto child = parent.child(clock.monotonic() + 5s);
  auto other = parent.child();
  EXPECT_EQ(child.deadline(), parent.deadline());
  child.stop();
  EXPECT_TRUE(parent.may_continue());
  parent.stop();
  EXPECT_EQ(other.status(), BudgetStatus::Stop);
}

TEST(OperationBudget, StopEndsASleepAtOnce) {
  OperationBudget budget;
  auto thread =
      start_thread("sleeper", [&](std::stop_token) { EXPECT_FALSE(budget.sleep_for(60s)); });
  budget.stop();
  thread.join();
}

TEST(Watch, WakesWaitersAndTellsSubscribersInOrder) {
  Watch<int> watch(0);
  std::vector<int> seen;
  // The callback fills seen while the writer thread is running, so seen may be read here only
  // after the join.
  auto subscription = watch.subscribe([&](int value, std::uint64_t) { seen.push_back(value); });
  std::jthread writer([&] {
    for (int i = 1; i <= 100; ++i) watch.set(i);
  });
  // Each set raises the revision by one, so 100 sets lead to revision 100. The waiter may skip
  // revisions that come quickly one after another.
  std::uint64_t revision = 0;
  while (revision < 100) revision = watch.wait_newer(revision, {})->revision;
  writer.join();
  EXPECT_EQ(watch.value(), 100);
  EXPECT_FALSE(watch.change([](int&) { return false; }));
  // Dropping the subscription ends the calls: the 7 set next is not recorded and seen stays at 100
  // values.
  subscription = {};
  watch.set(7);
  ASSERT_EQ(seen.size(), 100u);
  EXPECT_TRUE(std::ranges::is_sorted(seen));
  std::stop_source stopped;
  stopped.request_stop();
  // Revision 1000 is not reached, so only the stopped token can end this wait, and it gives an
  // empty result.
  EXPECT_FALSE(watch.wait_newer(1000, stopped.get_token()));
}

TEST(TaskPool, OutlivesATaskThatThrows) {
  // Declared before the pool, so that it outlives the tasks that refer to it.
  std::atomic<int> done = 0;
  {
    TaskPool pool(2);
    pool.post([] { throw std::runtime_error("this error is part of the test"); });
    // The count is awaited while the pool is alive, so it does not depend on what the destructor
    // does with tasks still queued.
    for (int i = 0; i < 10; ++i) pool.post([&] { ++done; });
    while (done < 10) std::this_thread::yield();
  }
  EXPECT_EQ(done, 10);
}

// The task may refer to what its sender has on the stack.
TEST(TaskPool, ForgetsATaskThatItHasNoThreadFor) {
  std::vector<int> done;
  {
    TaskPool pool(1);
    pthread_attr_t usual, impossible;
    pthread_getattr_default_np(&usual);
    pthread_attr_init(&impossible);
    // A stack of 2^46 bytes, 64 TiB, cannot be had, so starting a thread with these defaults
    // fails.
    pthread_attr_setstacksize(&impossible, std::size_t{1} << 46);
    ASSERT_EQ(pthread_setattr_default_np(&impossible), 0);
    // The caller learns of the failure, so the pool must not keep the task: what it refers to may
    // be gone once post has thrown.
    EXPECT_THROW(pool.post([&] { done.push_back(1); }), std::system_error);
    // The default holds for the whole process and must be restored before the next post, which
    // needs a real thread.
    pthread_setattr_default_np(&usual);
    pthread_attr_destroy(&usual);
    pthread_attr_destroy(&impossible);

    std::promise<void> end;
    pool.post([&] {
      done.push_back(2);
      end.set_value();
    });
    end.get_future().wait();
  }
  // The pool did get a thread later, yet the 1 is absent: the failed task was not left in the
  // queue.
  EXPECT_EQ(done, std::vector{2});
}

}  // namespace
}  // namespace quillvox::base
