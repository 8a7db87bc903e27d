// Reading recordings back: nothing on disk is believed before it was checked.
#include <algorithm>
#include <cmath>

#include "store/recordings/authority.h"

namespace quillvox::recordings {
namespace {

CaptureWindowEnd end_state_of(const CaptureRow& row) {
  if (!row.end_reason) {
    base::require(row.gaps.empty(), SpoolError::Corrupt);
    return CaptureWindowEnd::Open;
  }
  // What the user cancelled is nobody's any more.
  base::require(row.end_reason != CaptureEndReason::Cancelled, SpoolError::IdentityMismatch);
  bool complete = row.end_reason == CaptureEndReason::Stopped && row.gaps.empty();
  return complete ? CaptureWindowEnd::Complete : CaptureWindowEnd::Incomplete;
}

}  // namespace

std::expected<CaptureWindow, SpoolError> read_capture_window(
    const std::filesystem::path& root, const CaptureAuthoritySource& source,
    const std::array<base::Uuid, 2>& capture_key, const CaptureToken& token,
    CaptureWindowCache& cache, std::uint64_t start, std::uint64_t max_length) {
  CaptureWindowCache known = std::exchange(cache, {});
  return answer_for(root, [&] {
    base::require(max_length >= 1 && max_length <= kLongestWindow, SpoolError::Corrupt);
    AuthorityGuard authority(source, capture_key, token, true);
    auto spool = CaptureSpool::open_read_only(root, token.operation_id);
    CaptureRow row = spool.read_row(encode_capture_binding(authority.record()));

    CaptureWindow window;
    window.start = start;
    window.committed = row.committed;
    window.end_state = end_state_of(row);
    window.readable_limit = limit_by_gaps(row.gaps, row.committed);
    base::require(start <= window.readable_limit, SpoolError::Corrupt);
    std::uint64_t end = start + std::min(max_length, window.readable_limit - start);
    if (end < window.readable_limit) window.end_state = CaptureWindowEnd::Open;
    window.samples.reserve(end - start);
    window.tags.reserve(end - start);

    // Everything before the window is checked too, but only once.
    bool known_holds = known.root == root && known.authority == authority.record() &&
                       known.watermark <= row.committed;
    std::uint64_t checked = known_holds ? known.watermark : 0;
    std::uint64_t reached = spool.scan_checkpoints(
        std::min(checked, start), end, row.committed,
        [&](std::uint64_t position, base::ByteView records) {
          for (std::size_t place = 0; place < records.size(); place += kSampleRecord, ++position) {
            float sample = sample_of(&records[place]);
            base::require(std::isfinite(sample), SpoolError::Corrupt);
            if (position < start) continue;
            window.samples.push_back(sample);
            window.tags.push_back(static_cast<SampleTag>(records[place + sizeof sample]));
          }
        });
    base::require(reached >= end, SpoolError::Corrupt);

    authority.recheck();
    cache = {root, authority.record(), std::max(checked, end)};
    return window;
  });
}

std::expected<CaptureOutcome, SpoolError> read_capture_outcome(
    const std::filesystem::path& root, const CaptureAuthoritySource& source,
    const std::array<base::Uuid, 2>& capture_key, const CaptureToken& token,
    const texts::ProductTextSealer* sealer) {
  return answer_for(root, [&] {
    AuthorityGuard authority(source, capture_key, token, true);
    const auto binding = encode_capture_binding(authority.record());
    restore_rows(root, token.operation_id, binding);
    auto spool = CaptureSpool::open_read_only(root, token.operation_id);
    CaptureOutcome outcome{spool.verify(binding), authority.record()};
    spool.verify_selection(authority.record(), sealer);
    return outcome;
  });
}

}  // namespace quillvox::recordings
