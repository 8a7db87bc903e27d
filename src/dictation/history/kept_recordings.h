// The recordings of past dictations, for as long as the user wants them kept: to be heard, and to
// be recognised once more. Those of dictations on their way lie in store/recordings.
//
// Each is a file of its own in the folder "history-audio-v1" (see kept_sound.h), and a row in the
// profile. A file without a row counts for nothing. Where a link stands in the folder's place,
// nothing is kept, and nothing can be said to be deleted.
#pragma once

#include <filesystem>
#include <mutex>
#include <optional>
#include <set>
#include <span>
#include <vector>

#include "base/files.h"
#include "base/watch.h"
#include "dictation/history/kept_sound.h"
#include "dictation/results/result_error.h"
#include "store/settings/history_policy.h"

namespace quillvox::history {

using results::ResultError;

struct KeptRecording {
  base::Uuid operation_id;
  std::uint64_t samples = 0;  // at 16 kHz
};

struct RecordingsStatus {
  std::uint32_t days = 0;  // for which new ones are kept; 0: not at all
  std::uint64_t count = 0, bytes = 0;
  std::vector<KeptRecording> recordings;  // of those that were asked for
};

// What a sound file of so many samples begins with, as any program plays it.
std::string sound_file_head(std::uint64_t samples);
inline constexpr std::size_t kSoundFileHead = 44;  // its length
// What follows, into a container of bytes.
template <class File>
void append_samples(File& file, std::span<const std::int16_t> samples) {
  using Byte = typename File::value_type;
  for (const std::int16_t sample : samples) {
    file.push_back(Byte(sample & 0xff));
    file.push_back(Byte(std::uint16_t(sample) >> 8));
  }
}

// Any thread may call it but the GTK thread.
class KeptRecordings {
 public:
  static constexpr std::uint64_t kMostBytes = 512 << 20;  // of all together; the oldest ones go

  // All of it outlives this.
  KeptRecordings(profile::AccessStore& store, const settings::HistoryPolicyOwner& policy,
                 const std::filesystem::path& data_folder);

  // Tells of each recording that comes, and when some go.
  base::Watch<std::uint64_t>& changes() { return changes_; }

  // Inside the operation that admits a dictation: its recording will be kept.
  static void schedule(base::Sqlite& db, const settings::HistoryPolicy& policy,
                       const base::Uuid& operation_id);
  // Inside an operation, too: this recording isn't kept, whether it is there already or not; none
  // is, without an identifier. The next sweep removes the files. Answers whether there were any.
  static bool forget(base::Sqlite& db, const std::optional<base::Uuid>& operation_id = {});
  // Inside an operation: keeping it has failed. Answers whether that was the first time.
  static bool may_try_again(base::Sqlite& db, const base::Uuid& operation_id);
  using Read = ReadSamples;
  // Takes the recording of a published dictation over, if it is to be kept. False: it failed, and
  // should be tried again.
  bool archive(const base::Uuid& operation_id, const Read& read);

  // The profile had lost the row of this dictation's recording. False: it couldn't be written.
  bool take_back(const base::Uuid& operation_id);

  // 0, 1, 7 or 30. What is kept already may go sooner by that, but never later.
  std::expected<void, ResultError> set_days(std::uint32_t days);
  // Without an identifier: all.
  std::expected<void, ResultError> remove(const std::optional<base::Uuid>& operation_id);
  // On a full disk the profile can't even delete. This removes what will go anyway, the copy of the
  // profile and the files of these recordings, without a row being written.
  void make_room(const std::optional<base::Uuid>& operation_id);
  // Removes what is too old or too much, and the files that belong to no row.
  std::expected<void, ResultError> sweep();

  std::expected<RecordingsStatus, ResultError> status(std::span<const base::Uuid> ids);
  // As the recogniser reads it.
  std::expected<Read, ResultError> reader(const base::Uuid& operation_id);
  // 16-bit samples from `start` on, at most so many. InvalidSpan: it ends before.
  std::expected<std::vector<std::int16_t>, ResultError> read(const base::Uuid& operation_id,
                                                             std::uint64_t start,
                                                             std::uint64_t length);

 private:
  struct Wanted {
    base::Uuid account;
    std::int64_t expires = 0;
    std::string created_at;
  };
  static std::optional<Wanted> find_wanted(base::Sqlite& db, const base::Uuid& operation_id);
  void note_change();
  std::expected<base::FileDescriptor, base::FileError> open_folder() const;
  base::FileDescriptor open_file(const base::Uuid& operation_id) const;
  // All files but those of the recordings that are kept.
  std::expected<void, ResultError> remove_files(const std::set<base::Uuid>& kept) const;

  profile::AccessStore& store_;
  const settings::HistoryPolicyOwner& policy_;
  const base::FileDescriptor data_;
  base::Watch<std::uint64_t> changes_;
  std::mutex mutex_;  // of the files: taken before the store
};

// Deletes something, and if the disk is too full for that, once more when there is room.
template <class Delete>
std::expected<void, ResultError> with_room(KeptRecordings& recordings,
                                           const std::optional<base::Uuid>& operation_id,
                                           Delete run) {
  const std::expected<void, ResultError> done = run();
  if (done || done.error() != ResultError::ResultStorage) return done;
  recordings.make_room(operation_id);
  return run();
}

}  // namespace quillvox::history
