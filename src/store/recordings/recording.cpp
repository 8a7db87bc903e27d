// Writing a recording: the microphone's thread fills a queue, and a thread of the recording turns
// it into files.
#include <algorithm>
#include <atomic>
#include <chrono>
#include <limits>
#include <thread>

#include "base/thread.h"
#include "store/recordings/authority.h"
#include "store/recordings/block_queue.h"

namespace quillvox::recordings {
namespace {

constexpr std::uint64_t kNoLimit = std::numeric_limits<std::uint64_t>::max();
constexpr auto kCheckpointTime = std::chrono::seconds(1);
// A writer that is behind takes this many further blocks into a file before it writes it.
constexpr int kLateBlocks = 64;

void add_once(std::vector<Gap>& gaps, const Gap& gap) {
  if (std::find(gaps.begin(), gaps.end(), gap) == gaps.end()) gaps.push_back(gap);
}

}  // namespace

// Shared by the owner's thread and the writer's. Samples cross through the queue, and a failure
// comes back through durable_limit; the other fields belong to one side at a time and need no
// lock.
struct Recording::State {
  State(std::filesystem::path root_folder, base::Bytes record_binding, RecordingFiles opened)
      : root(std::move(root_folder)),
        binding(std::move(record_binding)),
        files(std::move(opened)),
        writer(base::start_thread("capture-spool", [this](std::stop_token) { write(); })) {}

  // The jthread's own stop request wouldn't wake a writer that waits in pop().
  ~State() { queue.close(); }  // the writer then ends, and is waited for

  void write() {
    CheckpointBuffer buffer;
    auto written = answer_for(root, [&] { write_checkpoints(buffer); });
    if (written) return;
    writer_error = written.error();
    // flush moves the buffer's start on after a successful write, so the start is the end of what
    // is on disk. If the file from 32,000 onwards fails, the limit is 32,000.
    durable_limit = buffer.start();
    base::log_diagnostic(
        base::LogLevel::Error,
        "Recording stopped: " + std::string(recording_error_text(written.error())));
  }

  // Gathers blocks until a second has passed, the file is full, or an empty block or the closed
  // queue asks for the rest, then writes them as one file.
  void write_checkpoints(CheckpointBuffer& buffer) {
    auto flush = [&] {
      files.write_checkpoint(buffer);
      buffer.begin(buffer.start() + buffer.size());
      if (on_written) on_written(buffer.start());
    };
    buffer.begin(0);
    while (auto first = queue.pop({})) {
      if (first->count == 0) continue;  // a flush() with nothing to write
      // Counted from the arrival, so time spent in the queue is part of the second.
      auto deadline = first->arrived() + kCheckpointTime;
      int late_blocks = kLateBlocks;
      buffer.append(first->view(), first->tag);
      while (buffer.size() < kLongestCheckpoint && late_blocks > 0) {
        // Past the deadline pop() no longer waits but still gives what is queued. Larger files
        // mean fewer writes, which helps a late writer catch up; the count bounds how long a file
        // is put off.
        if (std::chrono::steady_clock::now() >= deadline) --late_blocks;
        auto next = queue.pop(deadline);
        if (!next || next->count == 0) break;
        // A block isn't split: with 15,900 samples gathered, 320 more would make 16,220, so the
        // file is written with 15,900 and the block opens the next one.
        if (buffer.size() + next->count > kLongestCheckpoint) {
          flush();
          deadline = next->arrived() + kCheckpointTime;
          late_blocks = kLateBlocks;
        }
        buffer.append(next->view(), next->tag);
      }
      flush();
    }
  }

  // The position at which the recording has ended, or kNoLimit.
  std::uint64_t limit() const {
    return std::min(closing_mark.value_or(kNoLimit), durable_limit.load());
  }

  std::filesystem::path root;
  base::Bytes binding;

  // The owner's side.
  std::uint64_t position = 0;
  std::vector<Gap> gaps;
  std::optional<std::uint64_t> closing_mark;  // nothing is taken from here on
  std::optional<std::uint64_t> rejected_at;   // because the queue was full

  BlockQueue queue;
  // What is on disk once the writer has failed.
  std::atomic<std::uint64_t> durable_limit = kNoLimit;
  std::function<void(std::uint64_t)> on_written;

  // The writer's side, and the owner's once the writer has ended.
  RecordingFiles files;
  std::optional<RecordingError> writer_error;

  // Declared last: the thread starts when the rest is built, and is joined before the rest is
  // destroyed.
  std::jthread writer;
};

Recording::Recording(std::unique_ptr<State> state) : state_(std::move(state)) {}
Recording::Recording(Recording&&) noexcept = default;
Recording& Recording::operator=(Recording&&) noexcept = default;
Recording::~Recording() = default;

std::uint64_t Recording::position() const {
  return state_->position;
}

// Cuts the samples into blocks, 1,000 into 320, 320, 320 and 40. Empty input queues nothing, so it
// isn't taken for a flush().
std::optional<std::uint64_t> Recording::feed(std::span<const float> samples, SampleTag tag) {
  State& state = *state_;
  while (state.limit() == kNoLimit && !samples.empty()) {
    auto block = samples.first(std::min(samples.size(), SampleBlock::kLongest));
    if (!state.queue.push(block, tag)) {
      // Blocks queued earlier in this call stay and count. The mark keeps later calls from adding
      // audio behind a hole.
      state.closing_mark = state.rejected_at = state.position;
      break;
    }
    state.position += block.size();
    samples = samples.subspan(block.size());
  }
  if (state.limit() == kNoLimit) return {};
  return state.limit();
}

void Recording::flush() {
  // A full queue refuses it without harm, as it carries no audio.
  state_->queue.push({}, SampleTag::Noise);  // an empty block
}

void Recording::on_written(std::function<void(std::uint64_t end)> tell) {
  // The writer reads it without a lock; the queue's mutex, taken by the first push, makes it
  // visible there.
  state_->on_written = std::move(tell);
}

std::expected<void, RecordingError> Recording::record(const Gap& gap) {
  State& state = *state_;
  // Set before the checks, so that a wrong gap ends the recording too.
  state.closing_mark = state.position;
  bool valid = true;
  if (auto* missing = std::get_if<MissingInterval>(&gap)) {
    valid = missing->start == state.position && missing->end > missing->start;
  } else if (auto* rejected = std::get_if<RejectedAt>(&gap)) {
    valid = rejected->position == state.position;
  } else if (auto* lost = std::get_if<Unlocated>(&gap)) {
    valid = lost->dropped_frames != 0 && lost->device_rate != 0;
  }
  if (!valid) {
    // The report can't be used, but the recording must not pass as complete.
    add_once(state.gaps, UnknownTail{});
    return std::unexpected(RecordingError::Corrupt);
  }

  // One gap of each kind.
  auto same_kind = std::find_if(state.gaps.begin(), state.gaps.end(),
                                [&](const Gap& known) { return known.index() == gap.index(); });
  if (same_kind == state.gaps.end()) {
    state.gaps.push_back(gap);
    return {};
  }
  if (auto* known = std::get_if<Unlocated>(&*same_kind)) {
    auto& lost = std::get<Unlocated>(gap);
    if (known->device_rate != lost.device_rate) return std::unexpected(RecordingError::Corrupt);
    // The larger count wins and they aren't added: 300 and then 500 make 500.
    known->dropped_frames = std::max(known->dropped_frames, lost.dropped_frames);
  } else if (*same_kind != gap) {
    return std::unexpected(RecordingError::Corrupt);
  }
  return {};
}

std::expected<Recording, RecordingError> start_recording(const std::filesystem::path& root,
                                                         const JobRecord& expected,
                                                         const JobRecords& source,
                                                         const SelectedText* selected) {
  return answer_for(root, [&] {
    const RecordingIdentity& job = expected.identity;
    AuthorityGuard authority(source, job.capture_key, job.dictation, false);
    // The guard compares the key and the dictation; this covers the holder, the extra id and the
    // selection too.
    base::require(authority.record() == expected, RecordingError::IdentityMismatch);
    auto pin = pin_capture(root, job.dictation.id, base::FileLock::Kind::Shared);
    authority.recheck();
    auto files = RecordingFiles::create(root, expected, std::move(pin), selected);
    files.verify_selection(expected, selected ? &selected->sealer : nullptr);
    // The last look before State starts the writer's thread.
    authority.recheck();
    return Recording(std::make_unique<Recording::State>(root, encode_capture_binding(expected),
                                                        std::move(files)));
  });
}

std::expected<RecordingCheck, CloseFailure> close_recording(Recording capture,
                                                            RecordingEnd reason) {
  Recording::State& state = *capture.state_;
  if (reason == RecordingEnd::DeviceStopped && state.gaps.empty()) {
    state.gaps.push_back(UnknownTail{});
  }
  state.queue.close();
  // From here on the files and writer_error are the owner's. Without the close() before it, the
  // join wouldn't return.
  state.writer.join();

  if (state.rejected_at) add_once(state.gaps, RejectedAt{*state.rejected_at});
  // May stand beside the one above: the queue can refuse at 992,000, and a later failure leave
  // 32,000 on disk.
  if (state.writer_error) add_once(state.gaps, RejectedAt{state.durable_limit});
  auto verification = answer_for(state.root, [&] {
    // Done after a writer's failure as well, so that what reached the disk can be used.
    state.files.close(reason, state.gaps);
    return state.files.verify(state.binding);
  });
  if (!verification) return std::unexpected(CloseFailure{verification.error()});
  if (state.writer_error) {
    return std::unexpected(
        CloseFailure{RecordingError::WriterFailed, std::move(*verification), state.writer_error});
  }
  return std::move(*verification);
}

}  // namespace quillvox::recordings
