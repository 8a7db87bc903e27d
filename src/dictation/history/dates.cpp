/*
 * Keeps stored dates right when the system's clock leaps. ClockWatch::look() compares the clock
 * with the time since boot, moves the dates stored during this run by the leap, and stores what
 * KnownDates::look() then makes of the new date. removal_date() reads the same row and answers a
 * date that a leap ahead can't push forward at once.
 */
#include "dictation/history/dates.h"

#include <algorithm>
#include <cstdlib>

namespace quillvox::history {

using base::Sqlite;

namespace {

constexpr std::int64_t kHour = 3600;
constexpr std::int64_t kDay = 24 * kHour;  // nothing is kept for a shorter time

std::optional<KnownDates> read(Sqlite& db) {
  auto row = db.prepare(
      "SELECT trusted, doubted, behind_since, behind_known FROM history_clock WHERE slot = 1");
  if (!row.step()) return {};
  const auto date = [&](int column) {
    return row.is_null(column) ? std::nullopt : std::optional(row.integer(column));
  };
  return KnownDates{row.integer(0), date(1), date(2), date(3)};
}

void write(Sqlite& db, const KnownDates& dates) {
  db.run(
      "INSERT OR REPLACE INTO history_clock (slot, trusted, doubted, behind_since, behind_known) "
      "VALUES (1, ?, ?, ?, ?)",
      dates.trusted, dates.doubted, dates.behind_since, dates.behind_known);
}

// Gives what is dated between the two another date. Answers how much that was.
std::int64_t move(Sqlite& db, std::int64_t from, std::int64_t until, std::int64_t by) {
  // Dates are compared as text, which works because the format sorts by time. `until` + 1 takes in
  // fractions of the last second, and substr() keeps what follows the seconds.
  const auto in = [&](const std::string& table, const std::string& also) {
    return db.run("UPDATE " + table +
                      " SET created_at = strftime('%Y-%m-%dT%H:%M:%S', created_at, ?1 || ' "
                      "seconds') || substr(created_at, 20)" +
                      also +
                      " WHERE created_at >= strftime('%Y-%m-%dT%H:%M:%S', ?2, 'unixepoch') "
                      "AND created_at < strftime('%Y-%m-%dT%H:%M:%S', ?3 + 1, 'unixepoch')",
                  by, from, until);
  };
  return in("history_entry", "") + in("history_audio_pending", "") +
         in("history_audio", ", expires = expires + ?1");
}

}  // namespace

// Within a day of `trusted` the date is believed. Further back it is taken over at once, and the
// old one is kept in `behind_known`. Further ahead it must first go on for an hour: after a leap
// from day 10 to day 40, `trusted` stays at day 10 until an hour of day 40 has passed.
void KnownDates::look(std::int64_t now) {
  if (now < trusted - kDay) {
    behind_known = std::max(trusted, behind_known.value_or(trusted));
    behind_since = std::min(now, behind_since.value_or(now));
    trusted = now;
    doubted.reset();
  } else if (now <= trusted + kDay) {
    trusted = std::max(trusted, now);
    doubted.reset();
  } else if (!doubted || now < *doubted) {
    doubted = now;
  } else if (now >= *doubted + kHour) {
    trusted = *doubted;
    doubted.reset();
    // `trusted` is now at least an hour behind, so this call ends in one of the two middle cases
    // and goes no deeper.
    look(now);
  }
}

std::int64_t removal_date(Sqlite& db) {
  const std::int64_t now = base::unix_seconds(base::Clock::system().utc());
  auto dates = read(db).value_or(KnownDates{.trusted = now});
  dates.look(now);
  // The smaller one, so that a doubted date removes nothing yet.
  return std::min(now, dates.trusted);
}

bool ClockWatch::look() {
  const Moment now{base::unix_seconds(clock_.utc()),
                   std::chrono::floor<std::chrono::seconds>(clock_.since_boot())};
  // If the clock went on by 259,260 seconds while 60 passed, the leap is 259,200, three days. The
  // first look has nothing to compare and sees none.
  std::int64_t leap = last_ ? now.date - last_->date - (now.running - last_->running).count() : 0;
  if (std::abs(leap) <= kDay) leap = 0;
  const std::int64_t began = last_ ? began_ : now.date;

  const auto moved = store_.write([&](Sqlite& db) {
    std::int64_t count = 0;
    // Back from the future goes only what is dated there: the rest may be from after the leap.
    if (leap != 0)
      count = move(db, leap > 0 ? began : std::max(began, now.date + 1), now.date - leap, leap);

    const auto before = read(db);
    KnownDates dates = before.value_or(KnownDates{.trusted = now.date});
    // The clock has caught up with the date known before it fell behind. What was stored in
    // between is moved so that its latest date meets the present.
    if (dates.behind_known && now.date >= *dates.behind_known) {
      // Stored dates are up to an hour old.
      const std::int64_t until = dates.trusted + kHour;
      if (now.date > until + kDay) {
        count += move(db, *dates.behind_since, until, now.date - until);
      }
      dates.behind_since = dates.behind_known = std::nullopt;
    }
    dates.look(now.date);
    // The move may have put dates before `behind_since`; the later correction must reach them too.
    if (dates.behind_since) dates.behind_since = std::min(*dates.behind_since, began + leap);
    // Not each minute, for the disk's sake.
    KnownDates stored = dates;
    // Measured against the stored date, so small steps add up and are written once they make an
    // hour.
    if (before && std::abs(dates.trusted - before->trusted) < kHour)
      stored.trusted = before->trusted;
    if (before != stored) write(db, dates);
    return count;
  });
  if (!moved) return false;  // the next look sees the same leap
  began_ = began + leap;
  last_ = now;
  return *moved > 0;
}

}  // namespace quillvox::history
