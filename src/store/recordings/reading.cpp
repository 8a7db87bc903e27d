// Reading recordings back: nothing on disk is believed before it was checked.
#include <algorithm>
#include <cmath>

#include "store/recordings/authority.h"

namespace quillvox::recordings {
namespace {

RecordingWindowEnd end_state_of(const RecordingRow& row) {
  if (!row.end_reason) {
    // Gaps are handed over together with the end reason, so an open recording can't have them.
    base::require(row.gaps.empty(), RecordingError::Corrupt);
    return RecordingWindowEnd::Open;
  }
  // What the user cancelled is nobody's any more.
  base::require(row.end_reason != RecordingEnd::Cancelled, RecordingError::IdentityMismatch);
  // A device that stopped gives Incomplete even without gaps.
  bool complete = row.end_reason == RecordingEnd::Stopped && row.gaps.empty();
  return complete ? RecordingWindowEnd::Complete : RecordingWindowEnd::Incomplete;
}

}  // namespace

std::expected<RecordingWindow, RecordingError> read_window(
    const std::filesystem::path& root, const JobRecords& source,
    const std::array<base::Uuid, 2>& capture_key, const DictationId& dictation,
    RecordingWindowCache& cache, std::uint64_t start, std::uint64_t max_length) {
  // Taken out before anything can fail and put back at the very end, so a failure leaves no claim
  // of checked audio behind.
  RecordingWindowCache known = std::exchange(cache, {});
  return answer_for(root, [&] {
    base::require(max_length >= 1 && max_length <= kLongestWindow, RecordingError::Corrupt);
    AuthorityGuard authority(source, capture_key, dictation, true);
    auto files = RecordingFiles::open_read_only(root, dictation.id);
    RecordingRow row = files.read_row(encode_capture_binding(authority.record()));

    RecordingWindow window;
    window.start = start;
    window.committed = row.committed;
    window.end_state = end_state_of(row);
    window.readable_limit = limit_by_gaps(row.gaps, row.committed);
    base::require(start <= window.readable_limit, RecordingError::Corrupt);
    // Picks the smaller length before adding, so the sum can't overflow or pass the limit: from
    // 300,000 with a limit of 500,000, a length of 400,000 shrinks to 200,000.
    std::uint64_t end = start + std::min(max_length, window.readable_limit - start);
    // How the recording ended matters only to a window that reaches the limit.
    if (end < window.readable_limit) window.end_state = RecordingWindowEnd::Open;
    window.samples.reserve(end - start);
    window.tags.reserve(end - start);

    // Everything before the window is checked too, but only once.
    bool known_holds = known.root == root && known.authority == authority.record() &&
                       known.watermark <= row.committed;
    // Another root, a changed record, or fewer samples on disk than were checked makes the check
    // start at 0 again.
    std::uint64_t checked = known_holds ? known.watermark : 0;
    // Starts at the earlier of the two: with 80,000 checked, a window from 160,000 scans from
    // 80,000, and one from 48,000 scans from there.
    std::uint64_t reached = files.scan_checkpoints(
        std::min(checked, start), end, row.committed,
        [&](std::uint64_t position, base::ByteView records) {
          for (std::size_t place = 0; place < records.size(); place += kSampleRecord, ++position) {
            float sample = sample_of(&records[place]);
            base::require(std::isfinite(sample), RecordingError::Corrupt);
            if (position < start) continue;
            window.samples.push_back(sample);
            window.tags.push_back(static_cast<SampleTag>(records[place + sizeof sample]));
          }
        });
    // A scan that stops early would leave the window shorter than its computed end.
    base::require(reached >= end, RecordingError::Corrupt);

    // Comes after the last read, and before the samples or the cache get out.
    authority.recheck();
    // Reading an earlier window again doesn't lower the mark.
    cache = {root, authority.record(), std::max(checked, end)};
    return window;
  });
}

std::expected<RecordingOutcome, RecordingError> read_outcome(
    const std::filesystem::path& root, const JobRecords& source,
    const std::array<base::Uuid, 2>& capture_key, const DictationId& dictation,
    const texts::TextSealer* sealer) {
  return answer_for(root, [&] {
    AuthorityGuard authority(source, capture_key, dictation, true);
    const auto binding = encode_capture_binding(authority.record());
    restore_rows(root, dictation.id, binding);
    auto files = RecordingFiles::open_read_only(root, dictation.id);
    // Pairs the result with the record whose binding it was checked against.
    RecordingOutcome outcome{files.verify(binding), authority.record()};
    files.verify_selection(authority.record(), sealer);
    return outcome;
  });
}

}  // namespace quillvox::recordings
