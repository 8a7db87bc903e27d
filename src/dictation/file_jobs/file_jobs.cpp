/*
 * Turns sound files into texts, one at a time on a thread of its own, and gives way to dictations.
 * Jobs wait in two queues, of which retries go first, and the text is kept after each chunk, so an
 * interrupted job goes on from its last kept position. A map of open jobs, told_, is what the
 * pages hear of and what prevents a second retry of the same entry. One mutex guards the queues,
 * the map and the running job.
 */
#include "dictation/file_jobs/file_jobs.h"

#include <algorithm>

#include "base/log.h"
#include "base/thread.h"
#include "dictation/file_jobs/sound_copy.h"
#include "speech/files/file_transcriber.h"
#include "speech/recognition/segment_text.h"

namespace quillvox::file_jobs {

using namespace std::chrono_literals;

FileJobs::FileJobs(Parts parts) : parts_(std::move(parts)), recogniser_(parts_.recording) {
  // Jobs left over from the last run are queued before the thread starts. If they can't be read,
  // it starts with none.
  for (const auto id : parts_.texts->unfinished().value_or(std::vector<std::int64_t>())) {
    queue(files_, id);
  }
  thread_ = base::start_thread("file-jobs", [this](const std::stop_token& stop) { work(stop); });
}

std::expected<FileEntry, std::string> FileJobs::add(const std::filesystem::path& file) {
  auto sound = files::SoundFile::open(file);
  if (!sound) return std::unexpected(sound.error());
  const std::string name = file.filename().string();
  // The copying asks this function whether to go on, so that end() can break it off.
  auto entry = parts_.texts->add(
      name, [&](int copy) { return write_sound(*sound, copy, [this] { return !ending_; }); });
  if (!entry) return entry;
  // A file that breaks off in the middle still has its entry and is transcribed as far as it goes;
  // the user is only told.
  if (!sound->problem().empty()) {
    parts_.notices.raise(state::NoticeCode::FileTranscriptionFailed, state::NoticeSource::File,
                         name + ": " + sound->problem() + ". The text ends there");
  }
  queue(files_, entry->id);
  base::log_diagnostic(base::LogLevel::Info,
                       "Queued file transcription for history entry " + std::to_string(entry->id));
  return entry;
}

void FileJobs::retry(std::int64_t id) {
  {
    std::unique_lock lock(mutex_);
    // A cancelled job stays in told_ until its run is over. Without the wait, a retry right after
    // cancel() would be taken for a duplicate and lost.
    changed_.wait(lock, [&] { return running_ != id || !cancelled_; });  // it stops at once
    // The entry is reserved under this lock, so of two retries at the same time only one queues a
    // job.
    if (!told_.emplace(id, JobQueued{}).second) return;                  // it waits or runs already
  }
  parts_.notices.clear(state::NoticeSource::File);
  (void)parts_.texts->begin(id);
  queue(retries_, id);
}

void FileJobs::queue(std::deque<std::int64_t>& jobs, std::int64_t id) {
  // Told before the job can be taken, or this could overwrite the JobRunning of the worker.
  tell(id, JobQueued{});
  std::lock_guard lock(mutex_);
  jobs.push_back(id);
  changed_.notify_all();
}

void FileJobs::cancel(std::int64_t id) {
  std::unique_lock lock(mutex_);
  const auto waited = std::erase(retries_, id) + std::erase(files_, id);
  // A running job is in neither queue. It is only marked here, and the worker reports its end.
  if (running_ == id) {
    cancelled_ = true;
    recogniser_.stop_loading();
  }
  // tell() takes the mutex itself.
  lock.unlock();
  if (waited == 0) return;
  (void)parts_.texts->give_up(id);
  tell(id, JobFinished{});
}

std::expected<void, std::string> FileJobs::remove(std::int64_t id) {
  cancel(id);
  return parts_.texts->remove(id);
}

void FileJobs::tell(std::int64_t id, TranscriptionJobStatus status) {
  std::lock_guard lock(mutex_);
  const bool is_open =
      std::holds_alternative<JobQueued>(status) || std::holds_alternative<JobRunning>(status);
  if (is_open) {
    told_.insert_or_assign(id, status);
  } else {
    told_.erase(id);
  }
  // Called under the lock, so that reports go out in the order in which told_ changes. The
  // receiver mustn't call back into anything that takes this mutex.
  parts_.changed({id, std::move(status)});
}

void FileJobs::tell_all() {
  std::lock_guard lock(mutex_);
  for (const auto& [id, status] : told_) parts_.changed({id, status});
}

bool FileJobs::has_jobs() const {
  std::lock_guard lock(mutex_);
  return !told_.empty();
}

void FileJobs::end() {
  // Set before the thread is asked to stop, so that a job under way sees it. Assigning an empty
  // thread then waits for the old one.
  ending_ = true;
  recogniser_.stop_loading();
  thread_ = {};
}

void FileJobs::work(const std::stop_token& stop) {
  while (true) {
    std::unique_lock lock(mutex_);
    const auto has_work = [&] { return !retries_.empty() || !files_.empty(); };
    if (!has_work()) {
      // With nothing to do, the recogniser is given back, without the lock. Jobs that come
      // meanwhile are found by the wait below, which tests the queues first.
      lock.unlock();
      recogniser_.give_back();
      lock.lock();
    }
    // The wait also answers true on a stop while jobs are left, hence the look at ending_.
    if (!changed_.wait(lock, stop, has_work) || ending_) return;
    auto& jobs = retries_.empty() ? files_ : retries_;
    const auto id = jobs.front();
    jobs.pop_front();
    // Set under the lock that took the job from its queue, so cancel() finds it in one place or
    // the other.
    running_ = id;
    cancelled_ = false;
    lock.unlock();
    try {
      run(id);
    } catch (const std::exception& error) {  // the files behind it still get their texts
      (void)parts_.texts->give_up(id);
      tell(id, JobFailed{error.what()});
    }
    lock.lock();
    running_.reset();
    changed_.notify_all();
  }
}

void FileJobs::run(std::int64_t id) {
  const auto entry = parts_.texts->find(id);
  // An entry that has gone or can't be read is reported as finished, which takes it out of told_.
  if (!entry || !*entry) return tell(id, JobFinished{});
  const auto end = transcribe(**entry);
  if (ending_) return;  // the next start goes on
  if (end == End::Done) return tell(id, JobFinished{});
  (void)parts_.texts->give_up(id);
  // An end that is neither Done nor an error, such as Stopped after a cancel, raises no notice.
  if (end) return tell(id, JobFinished{});
  parts_.notices.raise(state::NoticeCode::FileTranscriptionFailed, state::NoticeSource::File,
                       (*entry)->source_name.value_or((*entry)->title) + ": " + end.error());
  tell(id, JobFailed{end.error()});
}

std::expected<FileJobs::End, std::string> FileJobs::transcribe(const FileEntry& entry) {
  auto progress = parts_.texts->progress(entry.id);
  if (!progress) return std::unexpected(progress.error());
  const auto path = parts_.texts->recording_path(entry.file_name);
  if (!path) return std::unexpected(path.error());
  auto sound = SoundCopy::open(*path, progress->position);
  if (!sound) return std::unexpected(sound.error());

  // Never in one piece: a dictation would begin it again and again.
  auto settings = std::make_shared<settings::AppSettings>(*parts_.settings.get_settings());
  settings->long_form_chunking = true;
  std::optional<std::string> language;
  std::atomic<bool> gave_way = false;  // the dictation may be over before the recogniser answers
  // At least 1, as the percentage divides by it.
  const std::uint64_t length = std::max<std::uint64_t>(1, sound->length());
  const auto is_quiet = [&] {
    if (!may_run()) gave_way = true;
    return !gave_way;
  };
  files::FileTranscriber transcriber(
      settings, [&](auto& buffer, std::size_t count) { return sound->fill(buffer, count); },
      [&](std::span<const float> chunk) {
        auto heard = recogniser_.hear(chunk, is_quiet);
        if (heard && heard->language) language = heard->language;
        return heard;
      });
  while (true) {
    if (!wait_for_quiet(entry.id)) return End::Stopped;
    gave_way = false;
    // At most 99, as the text is stored only after the last chunk: position 300 of 1200 gives 25,
    // and 1200 of 1200 gives 99.
    const auto percent = std::min<std::uint64_t>(99, 100 * progress->position / length);
    tell(entry.id, JobRunning{std::uint8_t(percent)});

    const auto chunk = transcriber.next();
    // A chunk broken off for a dictation is no failure. The position hasn't moved, and the next
    // round waits for quiet again or answers Stopped.
    if (!chunk && (gave_way || !is_wanted())) continue;
    if (!chunk) return std::unexpected(chunk.error());
    if (!*chunk) break;
    progress->position += (*chunk)->samples;
    recognition::join_paragraphs(progress->text, (*chunk)->text);
    // If keeping fails, the work goes on with the text in memory; only a restart would have to go
    // back to what was kept last.
    if (auto kept = parts_.texts->keep(entry.id, *progress); !kept) {
      base::log_diagnostic(base::LogLevel::Warn, "A file's text can't be kept: " + kept.error());
    }
  }
  if (progress->text.empty()) return std::unexpected("No speech was heard in the file");
  const auto finished =
      parts_.texts->finish(entry.id, progress->text, language, recogniser_.language_source());
  if (!finished) return std::unexpected(finished.error());
  return End::Done;
}

bool FileJobs::wait_for_quiet(std::int64_t id) {
  // Told once before the wait and not at each look, which comes every 100 ms.
  if (!may_run()) tell(id, JobQueued{});
  while (is_wanted() && !may_run()) std::this_thread::sleep_for(100ms);
  return is_wanted();
}

// A recogniser that is busy with a file would keep a dictation waiting.
bool FileJobs::may_run() const {
  return is_wanted() && !parts_.dictations.latest_live() && parts_.recording.try_is_idle();
}

}  // namespace quillvox::file_jobs
