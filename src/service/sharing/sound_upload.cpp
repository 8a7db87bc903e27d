/*
 * Cuts a recording into pieces of a sound file that is never on the disk as a whole. upload_sound
 * walks over the byte positions of that file, and read_piece makes the bytes for each stretch from
 * the head and the samples. The digest grows along the way, in the same order.
 */
#include "service/sharing/sound_upload.h"

namespace quillvox::sharing {

using history::kSoundFileHead;

namespace {

constexpr std::uint64_t kPiece = 1 << 20, kLongest = 512 << 20;  // bytes

Or<base::SecretBytes> read_piece(history::KeptRecordings& recordings,
                                 const history::KeptRecording& recording, std::uint64_t start,
                                 std::uint64_t end) {
  base::SecretBytes piece;
  piece.reserve(end - start);
  if (start == 0) {
    const std::string head = history::sound_file_head(recording.samples);
    piece.assign(head.begin(), head.end());
    // The head takes up the first bytes of piece 0, so samples are counted from behind it, two
    // bytes each. Without samples, start now equals end.
    start = kSoundFileHead;
  }
  if (start == end) return piece;
  const auto samples =
      recordings.read(recording.operation_id, (start - kSoundFileHead) / 2, (end - start) / 2);
  if (!samples) return refused(samples.error());
  // The head has already promised the full number of samples.
  if (samples->size() != (end - start) / 2) return std::unexpected(Refusal::Storage);
  history::append_samples(piece, *samples);
  return piece;
}

}  // namespace

Or<SoundUpload> upload_sound(history::KeptRecordings& recordings,
                             const history::KeptRecording& recording, const SendPiece& send) {
  const std::uint64_t size = kSoundFileHead + 2 * recording.samples;
  if (size > kLongest) return std::unexpected(Refusal::TooLarge);
  SoundUpload upload;
  base::Sha256 digest;
  for (std::uint64_t start = 0; start < size; start += kPiece) {
    auto piece = read_piece(recordings, recording, start, std::min(start + kPiece, size));
    if (!piece) return std::unexpected(piece.error());
    digest.update(*piece);
    // Exactly 1 MiB still goes whole, with pieces left at 0; two bytes more make two pieces, the
    // second of 2 bytes.
    if (size <= kPiece) {
      upload.whole = std::move(*piece);
      break;
    }
    // The index counts from 0, and pieces ends up as their number.
    const auto taken = send(upload.pieces++, std::move(*piece));
    if (!taken) return std::unexpected(taken.error());
    if (!taken->received) return std::unexpected(Refusal::ReportIncomplete);
  }
  upload.digest = digest.finish();
  return upload;
}

}  // namespace quillvox::sharing
