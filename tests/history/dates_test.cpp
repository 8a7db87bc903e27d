/*
 * Checks how the history copes with a clock that jumps. KnownDates is tried on bare seconds,
 * ClockWatch on a real store whose entries carry the time of a clock that the test sets. A long
 * leap forward is not trusted for removal until the clock has gone on from it for an hour, and
 * dictations dated by a wrong clock get new dates once it is put right.
 */
#include "dictation/history/dates.h"

#include "history_fixture.h"
#include "support/manual_clock.h"

namespace quillvox::history {
namespace {

using std::chrono::days;
using std::chrono::hours;
using std::chrono::minutes;

constexpr std::int64_t kHour = 3600, kDay = 24 * kHour;

struct Look {
  std::int64_t now, trusted;  // what the clock shows, and what may be removed by then
};
struct Case {
  const char* name;
  std::vector<Look> looks;
};

TEST(KnownDates, ALeapHasToProveTrue) {
  // In "a holiday", day 120 is too far ahead of day 100 to be believed at once; a second short of
  // an hour later it is still in doubt, and at the full hour it is taken. With two leaps, day 110
  // has proved true by the time day 170 shows up, and day 170 is the next one in doubt.
  for (const Case& one :
       {Case{"ordinary days", {{100 * kDay + 60, 100 * kDay + 60}, {101 * kDay, 101 * kDay}}},
        Case{"a holiday",
             {{120 * kDay, 100 * kDay},
              {120 * kDay + kHour - 1, 100 * kDay},
              {120 * kDay + kHour, 120 * kDay + kHour}}},
        Case{"ahead for one start", {{160 * kDay, 100 * kDay}, {100 * kDay + 60, 100 * kDay + 60}}},
        Case{"ahead, and then another leap", {{110 * kDay, 100 * kDay}, {170 * kDay, 110 * kDay}}},
        Case{"behind for one start",
             {{kDay, kDay}, {100 * kDay, kDay}, {100 * kDay + kHour, 100 * kDay + kHour}}}}) {
    // One object takes the looks of a case in turn, since each depends on what the earlier ones
    // left behind.
    KnownDates dates{.trusted = 100 * kDay};
    for (const auto& [now, trusted] : one.looks) {
      dates.look(now);
      EXPECT_EQ(dates.trusted, trusted) << one.name << ", at " << now;
    }
  }
}

// What the list shows, by a clock that a test sets.
class ClockWatchTest : public testing::Test {
 protected:
  // A dictation when this clock shows that.
  Uuid dictate(const test::ManualClock& clock) {
    const Uuid id = session.dictate("words");
    (void)session.program.store->write([&](base::Sqlite& db) {
      // The session does not know the test's clock, so the date is overwritten with what that
      // clock shows.
      db.run("UPDATE history_entry SET created_at = ? WHERE operation_id = ?",
             base::format_utc(clock.utc()), id);
    });
    return id;
  }
  std::string date(const Uuid& id) {
    return *session.program.store->write([&](base::Sqlite& db) {
      auto row = db.prepare("SELECT created_at FROM history_entry WHERE operation_id = ?").bind(id);
      row.step();
      return row.text(0);
    });
  }
  // A new ClockWatch knows of earlier runs only what the store holds, as after a start of the
  // program.
  bool restart(test::ManualClock& clock) {
    return ClockWatch(*session.program.store, clock).look();
  }

  profile::TemporaryFolder folder;
  Session session{folder.path()};
  const base::UtcTime today{std::chrono::seconds(1'800'000'000)};
};

TEST_F(ClockWatchTest, DictationsOfThisRunGoWithTheClock) {
  test::ManualClock clock(today);
  // Dictated before the watch exists, so it counts as part of an earlier run and keeps its date
  // through both leaps below.
  const Uuid earlier = dictate(clock);
  clock.advance(hours(1));
  ClockWatch watch(*session.program.store, clock);
  EXPECT_FALSE(watch.look());
  clock.advance(minutes(1));
  const Uuid first = dictate(clock);

  clock.set(clock.utc() + days(20));  // a time server's answer
  const Uuid second = dictate(clock);
  EXPECT_TRUE(watch.look());
  EXPECT_EQ(date(earlier), base::format_utc(today));
  EXPECT_EQ(date(first), base::format_utc(today + days(20) + hours(1) + minutes(1)));
  EXPECT_EQ(date(second), date(first));

  clock.set(clock.utc() - days(20));
  EXPECT_TRUE(watch.look());
  EXPECT_EQ(date(first), base::format_utc(today + hours(1) + minutes(1)));
  // A leap by set() is a correction of the clock and moves the dates of this run; three days by
  // advance() are time that passed and move nothing.
  clock.advance(days(3));  // the machine slept
  EXPECT_FALSE(watch.look());
}

TEST_F(ClockWatchTest, WhatWasSpokenWithAFlatBatteryGetsItsDateLater) {
  test::ManualClock clock(today);
  const Uuid before = dictate(clock);
  EXPECT_FALSE(restart(clock));

  clock.set(base::UtcTime(days(1)));  // 1970
  EXPECT_FALSE(restart(clock));
  const Uuid meanwhile = dictate(clock);

  clock.set(today + days(2));
  EXPECT_TRUE(restart(clock));
  EXPECT_EQ(date(before), base::format_utc(today));
  // How long ago this was spoken cannot be worked out from a clock in 1970, so it is placed an
  // hour before the corrected time, which is still after the older entry.
  EXPECT_EQ(date(meanwhile), base::format_utc(today + days(2) - hours(1)));
  EXPECT_FALSE(restart(clock)) << "once";
}

TEST_F(ClockWatchTest, NothingIsRemovedByALeapingClock) {
  const test::ManualClock clock(base::Clock::system().utc() - days(30));
  const Uuid old = dictate(clock);
  // Leaves a trusted time 30 days back in the store, so that the system's clock, by which the
  // history goes, looks like a leap.
  ClockWatch(*session.program.store, clock).look();  // the program ran last
  // The list hides the expired entry at once, but removal cannot be undone and waits until the
  // leap has lasted an hour. The update below moves the start of the doubt back by that hour.
  EXPECT_EQ(session.found(""), "") << "hidden";
  EXPECT_FALSE(session.history.purge_expired().value());
  (void)session.program.store->write(
      [](base::Sqlite& db) { db.run("UPDATE history_clock SET doubted = unixepoch() - 3600"); });
  EXPECT_TRUE(session.history.purge_expired().value());
  EXPECT_EQ(date(old), "");
}

}  // namespace
}  // namespace quillvox::history
