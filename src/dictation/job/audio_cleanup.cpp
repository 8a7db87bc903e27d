#include "dictation/job/audio_cleanup.h"

#include "base/log.h"
#include "base/thread.h"
#include "store/recordings/recording.h"

namespace quillvox::job {

using namespace std::chrono_literals;
using base::Sqlite;
using base::Uuid;

constexpr std::chrono::seconds kFirstPause = 2s;
constexpr std::chrono::seconds kLongestPause = 1h;

AudioCleanup::AudioCleanup(profile::AccessStore& store, results::ResultRepository& results,
                           history::KeptRecordings* kept, std::filesystem::path recording_files)
    : store_(store), results_(results), kept_(kept), recording_files_(std::move(recording_files)) {
  thread_ = base::start_thread("audio-cleanup", [this](std::stop_token stop) { run(stop); });
}

void AudioCleanup::wake() {
  {
    std::lock_guard lock(mutex_);
    wake_ = true;
  }
  woken_.notify_all();
}

void AudioCleanup::run(std::stop_token stop) {
  base::OperationBudget budget;
  std::stop_callback with_thread(stop, [&] { budget.stop(); });
  recordings::sweep_recordings(recording_files_);
  results_.remove_unnamed_texts();
  std::chrono::seconds pause = kFirstPause;
  while (budget.may_continue()) {
    const bool done = remove_recordings(budget);
    if (!done) {
      base::log_diagnostic(base::LogLevel::Debug, "Terminal capture cleanup pending");
    }
    results_.retire_texts(budget);
    std::unique_lock lock(mutex_);
    woken_.wait_for(lock, stop, done ? 60s : pause, [&] { return wake_; });
    wake_ = false;
    // Each failure is logged, and what lasts would leave no room for anything else.
    pause = done ? kFirstPause : std::min(2 * pause, kLongestPause);
  }
}

bool AudioCleanup::remove_recordings(const base::OperationBudget& budget) {
  bool done = true;
  for (Uuid last;;) {
    const auto page = store_.write([&](Sqlite& db) {
      auto row = db.prepare(
                       "SELECT operation_id, generation, account_id, install_id, intent_id "
                       "FROM capture_cleanup JOIN job_ledger USING (operation_id) "
                       "WHERE operation_id > ? "
                       "AND (published = 1 OR disposition = 'discarded') "
                       "ORDER BY operation_id LIMIT 16")
                     .bind(last);
      std::vector<recordings::RecordingIdentity> recordings;
      while (row.step()) {
        recordings.push_back({.capture_key = {row.uuid(2), row.uuid(3)},
                              .holder_id = row.uuid(4),
                              .dictation = {row.uuid(0), row.counter(1)}});
      }
      return recordings;
    });
    if (!page) return false;
    if (page->empty()) return done;
    for (const auto& recording : *page) {
      if (!budget.may_continue()) return false;
      last = recording.dictation.id;
      if (!keep(recording)) {
        done = false;
        continue;
      }
      const auto removed = recordings::remove_recording(recording_files_, recording) &&
                           store_.write([&](Sqlite& db) {
                             db.run("DELETE FROM capture_cleanup WHERE operation_id = ?", last);
                           });
      done &= removed;
    }
  }
}

// The history gets a second try. After that the recording goes all the same: the text is there.
bool AudioCleanup::keep(const recordings::RecordingIdentity& recording) {
  if (!kept_) return true;
  const Uuid& operation = recording.dictation.id;
  const recordings::JobRecords owner = [&](const recordings::DictationId&, bool) {
    return std::expected<recordings::JobRecord, recordings::RecordingError>(
        recordings::JobRecord{.identity = recording});
  };
  recordings::RecordingWindowCache cache;
  const auto read = [&](std::uint64_t start, std::uint64_t length) {
    return recordings::read_window(recording_files_, owner, recording.capture_key,
                                   recording.dictation, cache, start, length);
  };
  if (kept_->archive(operation, read)) return true;
  const auto is_first = store_.write(
      [&](Sqlite& db) { return history::KeptRecordings::may_try_again(db, operation); });
  if (!is_first || *is_first) return false;
  base::log_diagnostic(base::LogLevel::Warn, "Audio archive failed; dictation text preserved");
  return true;
}

}  // namespace quillvox::job
