// Removes the recordings that nobody needs any more.
#pragma once

#include <condition_variable>
#include <filesystem>
#include <mutex>
#include <thread>

#include "base/budget.h"
#include "dictation/history/kept_recordings.h"
#include "dictation/results/result_repository.h"
#include "store/profile/access_store.h"

namespace quillvox::job {

// Removes the recordings of dictations that are published or thrown away, and the texts that nobody
// holds any more, on a thread of its own: when woken, and once a minute. What can't be removed is
// tried again, after longer and longer pauses.
class AudioCleanup {
 public:
  // All must outlive it. Without `kept`, no recording is kept.
  AudioCleanup(profile::AccessStore& store, results::ResultRepository& results,
               history::KeptRecordings* kept, std::filesystem::path recording_files);

  void wake();

 private:
  void run(std::stop_token stop);
  bool remove_recordings(const base::OperationBudget& budget);  // false: something is left
  bool keep(const recordings::RecordingIdentity& recording);    // false: try again

  profile::AccessStore& store_;
  results::ResultRepository& results_;
  history::KeptRecordings* const kept_;
  const std::filesystem::path recording_files_;
  std::mutex mutex_;
  std::condition_variable_any woken_;
  bool wake_ = false;
  std::jthread thread_;  // last member: it ends before what it uses
};

}  // namespace quillvox::job
