// Makes texts of sound and video files, one after the other, on a thread of its own. It takes the
// recogniser that dictations use, and gives way whenever somebody dictates: what it heard at that
// moment is heard again afterwards. What stands is stored after each chunk, so the next start goes
// on where this one ended.
#pragma once

#include <atomic>
#include <condition_variable>
#include <cstdint>
#include <deque>
#include <expected>
#include <filesystem>
#include <functional>
#include <map>
#include <mutex>
#include <optional>
#include <string>
#include <thread>

#include "dictation/file_jobs/file_recogniser.h"
#include "dictation/file_jobs/file_texts.h"
#include "dictation/job/dictation_control.h"
#include "dictation/state/notice_store.h"
#include "store/settings/settings_store.h"

namespace quillvox::file_jobs {

// Any thread may call it. The errors are for the user.
class FileJobs {
 public:
  // All that it refers to outlives this object.
  struct Parts {
    std::unique_ptr<FileTexts> texts;
    settings::SettingsStore& settings;
    state::NoticeStore& notices;
    recording::DictationAudio& recording;
    job::DictationControl& dictations;
    std::function<void(const TranscriptionJob&)> changed;
  };
  explicit FileJobs(Parts parts);
  ~FileJobs() { end(); }

  // Copies the file's sound, which takes seconds for an hour, and leaves the rest to the thread.
  std::expected<FileEntry, std::string> add(const std::filesystem::path& file);
  // The entry has its old text until the new one stands, and keeps it when the job is cancelled.
  void retry(std::int64_t id);
  void cancel(std::int64_t id);
  std::expected<void, std::string> remove(std::int64_t id);

  bool has_jobs() const;  // that wait or run

  FileTexts& texts() { return *parts_.texts; }

  // Tells the state of every job again, for a page that is new.
  void tell_all();
  // The program's end: what runs stops at once, and nothing else begins.
  void end();

 private:
  enum class End : std::uint8_t { Done, Stopped };

  void queue(std::deque<std::int64_t>& jobs, std::int64_t id);
  void work(const std::stop_token& stop);
  void run(std::int64_t id);
  std::expected<End, std::string> transcribe(const FileEntry& entry);
  bool is_wanted() const { return !ending_ && !cancelled_; }
  bool may_run() const;
  bool wait_for_quiet(std::int64_t id);  // false: the job isn't wanted any more
  void tell(std::int64_t id, TranscriptionJobStatus status);

  const Parts parts_;
  std::atomic<bool> ending_ = false;
  std::atomic<bool> cancelled_ = false;  // the job that runs

  mutable std::mutex mutex_;
  std::condition_variable_any changed_;
  std::deque<std::int64_t> retries_, files_;
  std::optional<std::int64_t> running_;
  std::map<std::int64_t, TranscriptionJobStatus> told_;  // of all that wait or run

  FileRecogniser recogniser_;
  std::jthread thread_;  // last member: it uses all the others
};

}  // namespace quillvox::file_jobs
