// Removing by date, although the clock may be wrong. A flat battery, a virtual machine that was
// resumed or a mistyped year mustn't cost the user what they dictated.
//
// What is too old is hidden at once, by the clock. Removing it can wait: after a leap of more than
// a day the new date has to prove true first, by holding for an hour. And what was dictated while
// the clock was wrong gets its right date once that is known.
#pragma once

#include <chrono>
#include <cstdint>
#include <optional>

#include "base/time.h"
#include "store/profile/access_store.h"

namespace quillvox::history {

// In Unix seconds. Stored, so that each start knows the dates of the last one.
struct KnownDates {
  std::int64_t trusted = 0;             // what was too old by then may be removed
  std::optional<std::int64_t> doubted;  // since the clock shows this date, it may be wrong

  // The clock had fallen back, so that what was dictated since then has dates that are too early.
  // It was right, or even ahead, at `behind_known`.
  std::optional<std::int64_t> behind_since, behind_known;

  void look(std::int64_t now);
  bool operator==(const KnownDates&) const = default;
};

// Inside an operation of the store: the date by which entries and recordings may be removed now.
std::int64_t removal_date(base::Sqlite& db);

// Watches the clock while the program runs. Used by one thread.
class ClockWatch {
 public:
  // Both must outlive it.
  explicit ClockWatch(profile::AccessStore& store, const base::Clock& clock = base::Clock::system())
      : store_(store), clock_(clock) {}

  // To be called each minute, before anything is removed. Answers whether dictations got other
  // dates.
  bool look();

 private:
  struct Moment {
    std::int64_t date = 0;
    std::chrono::seconds running{};  // since the machine was started
  };

  profile::AccessStore& store_;
  const base::Clock& clock_;
  std::optional<Moment> last_;
  std::int64_t began_ = 0;  // the program, by the clock as it is now
};

}  // namespace quillvox::history
