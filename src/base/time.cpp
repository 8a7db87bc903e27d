/*
 * Turns nanosecond UTC times into RFC 3339 text and back, and reads the system's clocks. The
 * parser eats its input: each helper takes what it accepts off the front of the view, so the order
 * of the calls is the grammar and whatever is left at the end is an error. Formatting has one
 * fixed-width form, from which the shorter one is cut.
 */
#include "base/time.h"

#include <time.h>

#include <cstdio>

namespace quillvox::base {
namespace {

using std::chrono::days;
using std::chrono::hours;
using std::chrono::minutes;
using std::chrono::nanoseconds;
using std::chrono::seconds;

// Reads a fixed number of digits from the front of the text.
bool take_digits(std::string_view& text, int count, int& value) {
  if (text.size() < static_cast<std::size_t>(count)) return false;
  value = 0;
  for (int i = 0; i < count; ++i) {
    if (text[i] < '0' || text[i] > '9') return false;
    value = value * 10 + (text[i] - '0');
  }
  // Shortened only after every digit has passed, so a failed call leaves the text as it was. The
  // loop over the fraction ends that way, with the offset still unread.
  text.remove_prefix(count);
  return true;
}

bool take_one_of(std::string_view& text, std::string_view characters) {
  if (text.empty() || characters.find(text[0]) == characters.npos) return false;
  text.remove_prefix(1);
  return true;
}

}  // namespace

std::string format_utc(UtcTime time) {
  // Rounds down, not towards zero, so the time of day is never negative: one nanosecond before
  // 1970 is 23:59:59.999999999 on 1969-12-31.
  auto day = std::chrono::floor<days>(time);
  std::chrono::year_month_day date(day);
  std::chrono::hh_mm_ss clock(time - day);
  char text[48];
  std::snprintf(text, sizeof text, "%04d-%02u-%02uT%02d:%02d:%02d.%09dZ", int(date.year()),
                unsigned(date.month()), unsigned(date.day()), int(clock.hours().count()),
                int(clock.minutes().count()), int(clock.seconds().count()),
                int(clock.subseconds().count()));
  return text;
}

std::string format_milliseconds(UtcTime time) {
  // 23 characters end after the third decimal. The rest is cut off, not rounded: .9996 becomes
  // .999.
  return format_utc(time).substr(0, 23) + 'Z';
}

std::optional<UtcTime> parse_rfc3339(std::string_view text) {
  int year, month, day, hour, minute, second;
  bool form = take_digits(text, 4, year) && take_one_of(text, "-") && take_digits(text, 2, month) &&
              take_one_of(text, "-") && take_digits(text, 2, day) && take_one_of(text, "Tt ") &&
              take_digits(text, 2, hour) && take_one_of(text, ":") &&
              take_digits(text, 2, minute) && take_one_of(text, ":") &&
              take_digits(text, 2, second);
  if (!form) return {};
  std::chrono::year_month_day date{std::chrono::year(year), std::chrono::month(month),
                                   std::chrono::day(day)};
  if (!date.ok() || hour > 23 || minute > 59 || second > 60) return {};

  std::int64_t fraction = 0;
  if (take_one_of(text, ".")) {
    int digits = 0;
    for (int digit; take_digits(text, 1, digit); ++digits) {
      if (digits < 9) fraction = fraction * 10 + digit;
    }
    if (digits == 0) return {};
    // Scales short fractions to nanoseconds: ".5" is 5 after one digit, and eight more zeros make
    // it 500000000. Digits after the ninth were read but dropped.
    for (; digits < 9; ++digits) fraction *= 10;
  }

  minutes offset{0};
  if (!take_one_of(text, "Zz")) {
    int sign = text.starts_with('-') ? -1 : 1;
    int offset_hours, offset_minutes;
    if (!take_one_of(text, "+-") || !take_digits(text, 2, offset_hours) ||
        !take_one_of(text, ":") || !take_digits(text, 2, offset_minutes) || offset_hours > 23 ||
        offset_minutes > 59) {
      return {};
    }
    // Local time is ahead of UTC by this much, so it is subtracted below: 01:00+02:00 is 23:00 of
    // the day before.
    offset = sign * (hours(offset_hours) + minutes(offset_minutes));
  }
  if (!text.empty()) return {};
  // Nanoseconds in 64 bits reach from 1677 to 2262.
  if (year < 1678 || year > 2261) return {};
  // A leap second counts as the last second that the clock knows.
  return std::chrono::sys_days(date) + hours(hour) + minutes(minute) +
         seconds(std::min(second, 59)) + nanoseconds(fraction) - offset;
}

UtcTime Clock::utc() const {
  return std::chrono::time_point_cast<nanoseconds>(std::chrono::system_clock::now());
}

MonotonicTime Clock::monotonic() const {
  return std::chrono::steady_clock::now();
}

std::chrono::nanoseconds Clock::since_boot() const {
  timespec time{};
  clock_gettime(CLOCK_BOOTTIME, &time);
  return seconds(time.tv_sec) + nanoseconds(time.tv_nsec);
}

const Clock& Clock::system() {
  static const Clock clock;
  return clock;
}

}  // namespace quillvox::base
