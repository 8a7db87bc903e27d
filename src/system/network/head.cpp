/*
 * Finds the fields of an answer's head by name and reads some of them as a number, a time or a
 * yes. all() does the comparing and the other methods build on it, so capitals in a name don't
 * matter to them either.
 */
#include "system/network/head.h"

#include <curl/curl.h>

#include <algorithm>
#include <charconv>
#include <sstream>

namespace quillvox::network {
namespace {

bool is_printable(const std::string& value) {
  return std::ranges::all_of(value, [](char c) { return c == '\t' || (c >= ' ' && c <= '~'); });
}

// Splits at the commas and trims blanks, so "private, No-Store" counts. The whole directive must
// match: "no-store=1" doesn't.
bool forbids_storing(const std::string& cache_control) {
  std::istringstream directives(cache_control);
  for (std::string one; std::getline(directives, one, ',');) {
    one.erase(0, one.find_first_not_of(" \t"));
    one.erase(one.find_last_not_of(" \t") + 1);
    if (curl_strequal(one.c_str(), "no-store")) return true;
  }
  return false;
}

}  // namespace

std::vector<std::string> Head::all(const char* name) const {
  std::vector<std::string> values;
  for (const auto& [known, value] : fields) {
    if (curl_strequal(known.c_str(), name)) values.push_back(value);
  }
  return values;
}

std::optional<std::string> Head::first(const char* name) const {
  const auto values = all(name);
  return values.empty() ? std::nullopt : std::optional(values.front());
}

std::optional<std::uint32_t> Head::retry_after_seconds() const {
  const auto values = all("Retry-After");
  if (values.size() != 1) return {};
  const char* const end = values[0].data() + values[0].size();
  std::uint32_t seconds = 0;
  // "120" gives 120. "120s", a date, or a number too large for 32 bits gives nothing.
  const auto [stop, error] = std::from_chars(values[0].data(), end, seconds);
  return error == std::errc() && stop == end ? std::optional(seconds) : std::nullopt;
}

// One Cache-Control field with no-store is enough, but every Age must be exactly "0". An answer
// without Age passes.
bool Head::is_uncached() const {
  return std::ranges::any_of(
             all("Cache-Control"),
             [](const auto& value) { return is_printable(value) && forbids_storing(value); }) &&
         std::ranges::all_of(all("Age"), [](const auto& value) { return value == "0"; });
}

std::optional<base::UtcTime> Head::date() const {
  const auto value = first("Date");
  // -1 stands for a missing date as well as for one that curl_getdate can't read.
  const std::time_t seconds = value ? curl_getdate(value->c_str(), nullptr) : -1;
  if (seconds == -1) return {};
  return base::UtcTime(std::chrono::seconds(seconds));
}

}  // namespace quillvox::network
