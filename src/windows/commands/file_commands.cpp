// Sound and video files that become texts, and the older history in which these stand.
#include <algorithm>

#include "dictation/file_jobs/file_jobs.h"
#include "store/settings/history_policy.h"
#include "windows/commands/all_commands.h"
#include "windows/commands/main_window_controls.h"

namespace quillvox::commands {

// has_more says that at least one entry lies beyond this page. It stays false if no limit was
// given, as the list is then asked for as a whole.
struct PaginatedHistory {
  std::vector<file_jobs::FileEntry> entries;
  bool has_more = false;
};
RECORD(PaginatedHistory, FIELD(entries), FIELD(has_more))

namespace {

using file_jobs::FileEntry;
using file_jobs::FileJobs;
using settings::RecordingRetentionPeriod;
using Done = std::expected<void, std::string>;

// The texts are finished JSON, hence the quotes within the quotes.
constexpr Refusals kFiles{.service = "\"legacy_history_unavailable\"",
                          .crash = "\"Failed to read the file\""};

// With the history switched off the file never reaches the jobs. The policy is read once, so
// switching it off just afterwards doesn't hold back this file.
std::expected<FileEntry, std::string> transcribe_file(FileJobs& jobs,
                                                      settings::HistoryPolicyOwner& policy,
                                                      std::string path) {
  if (policy.snapshot().enabled) return jobs.add(path);
  return std::unexpected("Enable history before importing a recording");
}

std::vector<std::filesystem::path> choose_media_files(MainWindowControls& window,
                                                      std::string kind) {
  return window.choose_media_files(kind);
}

// Asks for one entry more than wanted to learn whether others follow. With a limit of 20 it asks
// for 21: if 21 come, the last is dropped and has_more is set; if 20 or fewer come, the page is
// the last one. A limit of 0 gives an empty page that still tells whether there is anything.
std::expected<PaginatedHistory, std::string> get_history_entries(
    FileJobs& jobs, std::optional<std::int64_t> cursor, std::optional<std::uint64_t> limit) {
  PaginatedHistory page;
  // A larger limit is lowered, not refused: 500 becomes 100. As this comes before the addition
  // below, the sum can't overflow.
  if (limit) limit = std::min<std::uint64_t>(*limit, 100);
  // Without a limit the cursor is left out too, and the list starts from the beginning.
  auto entries = limit ? jobs.texts().list(cursor, *limit + 1) : jobs.texts().list({}, {});
  if (!entries) return std::unexpected(entries.error());
  page.entries = std::move(*entries);
  if (limit && page.entries.size() > *limit) {
    page.entries.pop_back();
    page.has_more = true;
  }
  // Comes after the list was read, so a failed read returns without it.
  jobs.tell_all();
  return page;
}

void retry_history_entry_transcription(FileJobs& jobs, std::int64_t id) {
  jobs.retry(id);
}
void cancel_history_entry_transcription(FileJobs& jobs, std::int64_t id) {
  jobs.cancel(id);
}

Done toggle_history_entry_saved(FileJobs& jobs, std::int64_t id) {
  return jobs.texts().toggle_saved(id);
}

// Whatever the reason for which a name yields no path, the page gets the same text.
std::expected<std::string, std::string> get_audio_file_path(FileJobs& jobs, std::string name) {
  const auto path = jobs.texts().recording_path(name);
  if (!path) return std::unexpected("Invalid file path");
  return path->string();
}

// ---- How long the older history is kept ----

Done remove_expired(FileJobs& jobs, const settings::SettingsStore& settings) {
  // The days are read from the settings at the time of the call, so a new value counts here only
  // if it is already stored.
  return jobs.texts().remove_expired(settings.get_settings()->history_retention_days);
}

Done update_history_limit(FileJobs& jobs, settings::SettingsStore& settings, std::uint64_t limit) {
  // The store logs it if this fails.
  (void)settings.update([&](settings::AppSettings& now) { now.history_limit = limit; });
  return remove_expired(jobs, settings);
}

// The name is checked first, then whether there is a policy to change. If either fails, or the
// policy can't be written, nothing is removed.
Done update_recording_retention_period(FileJobs& jobs, settings::SettingsStore& settings,
                                       settings::HistoryPolicyOwner* policy, std::string period) {
  struct Period {
    std::string_view name;
    RecordingRetentionPeriod stored;
    std::optional<std::uint32_t> days;
  };
  // The first two names store the same period and no days, so what is stored doesn't tell which of
  // them was chosen. The others pair a period with its length in days: "weeks2" stands for 14.
  static constexpr Period kPeriods[] = {{"never", RecordingRetentionPeriod::Never, {}},
                                        {"preserve_limit", RecordingRetentionPeriod::Never, {}},
                                        {"days3", RecordingRetentionPeriod::Days3, 3},
                                        {"weeks2", RecordingRetentionPeriod::Weeks2, 14},
                                        {"months3", RecordingRetentionPeriod::Months3, 90}};
  const auto* known = std::ranges::find(kPeriods, period, &Period::name);
  if (known == std::end(kPeriods)) return std::unexpected("Invalid retention period: " + period);
  if (!policy) return std::unexpected("history_unavailable");
  if (!policy->update({.retention_days = std::optional(known->days), .period = known->stored})) {
    return std::unexpected("history_policy_write");
  }
  return remove_expired(jobs, settings);
}

}  // namespace

// The names at the end of a row are those of the arguments that the page sends, in the order of
// the function's last parameters. The owners that come before them, such as the jobs and the
// settings, have no name here.
void add_file_commands(Commands& c) {
  c.add(kFiles, "transcribe_file", From::Main, On::Pool, &transcribe_file, "path");
  c.add(kFiles, "choose_media_files", From::Main, On::Pool, &choose_media_files, "kind");
  c.add(kFiles, "get_history_entries", From::Main, On::Pool, &get_history_entries, "cursor",
        "limit");
  c.add(kFiles, "retry_history_entry_transcription", From::Main, On::Pool,
        &retry_history_entry_transcription, "id");
  c.add(kFiles, "cancel_history_entry_transcription", From::Main, On::Pool,
        &cancel_history_entry_transcription, "id");

  c.add(kFiles, "toggle_history_entry_saved", From::Nobody, On::Pool, &toggle_history_entry_saved,
        "id");
  // The page says fileName where the function says name: the place in the row counts, not the C++
  // name.
  c.add(kFiles, "get_audio_file_path", From::Nobody, On::Pool, &get_audio_file_path, "fileName");
  c.add(kFiles, "update_history_limit", From::Nobody, On::Pool, &update_history_limit, "limit");
  c.add(kFiles, "update_recording_retention_period", From::Nobody, On::Pool,
        &update_recording_retention_period, "period");
}

}  // namespace quillvox::commands
