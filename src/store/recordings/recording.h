// The recordings of dictations on their way, written to disk while they are spoken: a crash costs
// about the last second. The history keeps its own (dictation/history/kept_recordings.h).
// Everything that reads a recording checks its files again.
//
// Every function here may be called by any thread and blocks on the disk, except
// `Recording::feed`. The root folder is the same in all calls; it is made when needed.
#pragma once

#include <array>
#include <compare>
#include <cstdint>
#include <expected>
#include <filesystem>
#include <functional>
#include <memory>
#include <optional>
#include <span>
#include <string_view>
#include <variant>
#include <vector>

#include "base/digest.h"
#include "base/records.h"
#include "base/uuid.h"
#include "store/recordings/dictation_id.h"
#include "store/texts/text_sealer.h"

namespace quillvox::recordings {

enum class RecordingError : std::uint8_t {
  Sqlite,             // the database failed or refused; the log says how
  IdentityMismatch,   // the job doesn't own this recording (any more)
  SelectionMismatch,  // the selected text beside the recording isn't the job's
  Corrupt,            // something on disk is not what a recording writes
  Foreign,            // the database belongs to another program or version
  CloseConflict,      // the recording was closed before, or is gone
  SpaceQueryFailed,
  InsufficientSpace,
  Busy,  // the recording is being written, read or removed elsewhere
  Io,
  WriterLost,    // the recorder failed to stop or to close
  WriterFailed,  // closed, but the end of the recording could not be written
};
std::string_view recording_error_text(RecordingError error);

// Audio is mono at this rate, and positions count its samples from the start of the recording.
inline constexpr std::uint32_t kSampleRate = 16000;

// What the speech gate heard; every sample carries it.
enum class SampleTag : std::uint8_t {
  DetectorFailure = 0,
  Noise = 1,
  Speech = 2,
  PossibleSpeech = 3,  // noise while the gate counts toward speech
};

// ---- Whose recording it is ----

// What a job keeps of its recording, enough to read and to remove it later.
struct RecordingIdentity {
  std::array<base::Uuid, 2> capture_key;  // account and installation
  base::Uuid holder_id;                   // this one start of a recording
  DictationId dictation;
  bool operator==(const RecordingIdentity&) const = default;
};

// A text that the job is to change, as the user had selected it before the recording. It is kept,
// sealed, beside it. Dictations look for one only once they know what was said, and bring none.
struct SelectionContext {
  base::Uuid source_id;
  std::optional<base::Uuid> source_operation, result_id;  // where it is a dictated text
  std::uint64_t revision = 0;
  std::uint64_t length = 0;  // bytes
  base::Sha256Digest sha256{};
  bool operator==(const SelectionContext&) const = default;
};
struct SelectedText {
  std::string_view text;
  const texts::TextSealer& sealer;
};

// The job's record as it stands now. A recording is bound to the record that it was started with.
struct JobRecord {
  RecordingIdentity identity;
  std::optional<base::Uuid> extra_id;  // the practice that the dictation belongs to
  std::optional<SelectionContext> selection = {};
  bool operator==(const JobRecord&) const = default;
};

// Answers the job's current record, or IdentityMismatch once the job is gone. It is asked before
// the files are touched and again afterwards, and both answers must be equal. `reading` is false
// while a recording is being started.
using JobRecords =
    std::function<std::expected<JobRecord, RecordingError>(const DictationId&, bool reading)>;

// ---- How a recording ended ----

enum class RecordingEnd : std::uint8_t { Stopped, Cancelled, DeviceStopped };

// Audio that is missing from a recording.
struct MissingInterval {
  std::uint64_t start = 0, end = 0;
  bool operator==(const MissingInterval&) const = default;
};
struct RejectedAt {  // nothing was taken from here on
  std::uint64_t position = 0;
  bool operator==(const RejectedAt&) const = default;
};
struct Unlocated {  // lost by the device, at no known place
  std::uint64_t dropped_frames = 0;
  std::uint32_t device_rate = 0;
  bool operator==(const Unlocated&) const = default;
};
struct UnknownTail {  // nobody knows how much was still to come
  bool operator==(const UnknownTail&) const = default;
};
using Gap = std::variant<MissingInterval, RejectedAt, Unlocated, UnknownTail>;

RECORD(MissingInterval, FIELD(start), FIELD(end))
inline const records::Type& describe(records::Tag<RejectedAt>) {
  return records::type_of<std::uint64_t>();  // the position alone
}
RECORD(Unlocated, FIELD(dropped_frames), FIELD(device_rate))
UNION(Gap, External, "MissingInterval", "RejectedAt", "Unlocated", "UnknownTail")

struct RecordingCheck {
  std::vector<Gap> gaps;
  std::uint64_t usable_end = 0;            // the audio is sound and complete up to here
  std::optional<RecordingEnd> end_reason;  // none: never closed
  bool verified = false;                   // every file is sound

  bool is_complete() const {
    return verified && gaps.empty() && end_reason == RecordingEnd::Stopped;
  }
};

// ---- Recording ----

struct CloseFailure {
  RecordingError error = RecordingError::Io;
  // With WriterFailed: the recording is closed, and this much of it can be used.
  std::optional<RecordingCheck> verification = {};
  std::optional<RecordingError> writer_error = {};
};

// A running recording. Its owner feeds it from one thread at a time and ends it with
// `close_recording`. Dropped without that, what was fed stays on disk as after a crash.
class Recording {
 public:
  Recording(Recording&&) noexcept;
  Recording& operator=(Recording&&) noexcept;
  ~Recording();

  // Hands over the next samples and never waits for the disk. An answer is the position at which
  // the recording has ended, because the disk failed, fell a minute behind, or a gap was recorded:
  // tell the user, and stop.
  std::optional<std::uint64_t> feed(std::span<const float> samples, SampleTag tag);

  // Has all that was handed over written now instead of within a second. Doesn't wait for it.
  void flush();
  // Before the first feed(): `tell` is called after each write with the samples that can be read
  // since, on the writer's thread.
  void on_written(std::function<void(std::uint64_t end)> tell);

  // Ends the recording at the current position and says what is missing. Corrupt when the gap
  // contradicts the position or an earlier gap.
  std::expected<void, RecordingError> record(const Gap& gap);

  std::uint64_t position() const;  // samples handed over

 private:
  friend std::expected<Recording, RecordingError> start_recording(const std::filesystem::path&,
                                                                  const JobRecord&,
                                                                  const JobRecords&,
                                                                  const SelectedText*);
  friend std::expected<RecordingCheck, CloseFailure> close_recording(Recording, RecordingEnd);
  struct State;
  explicit Recording(std::unique_ptr<State> state);
  std::unique_ptr<State> state_;
};

// Starts the recording of a job whose record is `expected`, before and after the files are touched.
// With the selected text where the record has one.
std::expected<Recording, RecordingError> start_recording(const std::filesystem::path& root,
                                                         const JobRecord& expected,
                                                         const JobRecords& source,
                                                         const SelectedText* selected = nullptr);

// Writes what is still waiting, closes the recording for good and checks it.
std::expected<RecordingCheck, CloseFailure> close_recording(Recording capture, RecordingEnd reason);

// ---- Reading ----

inline constexpr std::uint64_t kLongestWindow = 400'000;  // samples; 25 seconds

enum class RecordingWindowEnd : std::uint8_t {
  Open,        // more audio follows, or may still come
  Complete,    // the window reaches the end of a whole recording
  Incomplete,  // it reaches the end of what there is of a damaged or interrupted one
};

struct RecordingWindow {
  std::uint64_t start = 0;
  std::vector<float> samples;
  std::vector<SampleTag> tags;       // one for each sample
  std::uint64_t committed = 0;       // samples on disk
  std::uint64_t readable_limit = 0;  // where the trustworthy ones end
  RecordingWindowEnd end_state = RecordingWindowEnd::Open;

  std::uint64_t end() const { return start + samples.size(); }
};

// How far a reader has checked a recording. It belongs to the reader of one job and starts empty; a
// failed read empties it.
struct RecordingWindowCache {
  std::filesystem::path root;
  std::optional<JobRecord> authority;
  std::uint64_t watermark = 0;
};

// Reads at most `max_length` samples, also while the recording goes on.
std::expected<RecordingWindow, RecordingError> read_window(
    const std::filesystem::path& root, const JobRecords& source,
    const std::array<base::Uuid, 2>& capture_key, const DictationId& dictation,
    RecordingWindowCache& cache, std::uint64_t start, std::uint64_t max_length = kLongestWindow);

struct RecordingOutcome {
  RecordingCheck verification;
  JobRecord authority;
};

// How a recording ended, after checking all of it. A selected text needs its sealer.
std::expected<RecordingOutcome, RecordingError> read_outcome(
    const std::filesystem::path& root, const JobRecords& source,
    const std::array<base::Uuid, 2>& capture_key, const DictationId& dictation,
    const texts::TextSealer* sealer = nullptr);

// Whose recordings lie here, of ordinary dictations. For a profile that may have lost their jobs.
std::expected<std::vector<RecordingIdentity>, RecordingError> list_recordings(
    const std::filesystem::path& root);

// ---- Removing ----

// Removes a job's recording. Only files that are certainly part of it are deleted; anything else in
// its folder is Corrupt, and the rest then stays until a later call. Succeeds when there is
// nothing.
std::expected<void, RecordingError> remove_recording(const std::filesystem::path& root,
                                                     const RecordingIdentity& job);

// At start-up: removes the lock files that recordings leave behind.
void sweep_recordings(const std::filesystem::path& root);

}  // namespace quillvox::recordings
