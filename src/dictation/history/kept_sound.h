// The file of a kept recording: pieces of five seconds, each behind its length (4 bytes) and sealed
// by itself, so that any of them can be read alone. All numbers are little-endian. Inside a piece:
//
//   "QPA1"         4 bytes
//   dictation      16 bytes, its identifier
//   first sample   8 bytes, counted from the recording's beginning
//   count          4 bytes, and then so many samples of 16 bits
#pragma once

#include <cstdint>
#include <functional>
#include <optional>
#include <vector>

#include "store/profile/access_store.h"
#include "store/recordings/recording.h"

namespace quillvox::history {

// Answers the window of at most `length` samples that begins at `start`.
using ReadSamples =
    std::function<std::expected<recordings::RecordingWindow, recordings::RecordingError>(
        std::uint64_t start, std::uint64_t length)>;

struct SoundSize {
  std::uint64_t samples = 0;  // at 16 kHz
  std::uint64_t bytes = 0;    // of the file
};

// Of one dictation, for the account that it belongs to.
class KeptSound {
 public:
  // The store must outlive it.
  KeptSound(const profile::AccessStore& store, const base::Uuid& operation_id,
            const base::Uuid& account_id)
      : store_(store), operation_id_(operation_id), account_(account_id.text()) {}

  // All of a recording into a new file, as far as that may grow. Nothing: it failed, or there was
  // no sound.
  std::optional<SoundSize> write(int file, const ReadSamples& read, std::uint64_t most_bytes) const;
  // From `start` until `end`, which lies within the recording. Nothing: the file is damaged.
  std::optional<std::vector<std::int16_t>> read(int file, const SoundSize& whole,
                                                std::uint64_t start, std::uint64_t end) const;

 private:
  base::SecretBytes head_of(std::uint64_t first, std::uint32_t count) const;

  const profile::AccessStore& store_;
  const base::Uuid operation_id_;
  const std::string account_;
};

// As its pieces tell their lengths, without opening them.
SoundSize size_of_sound(int file);

}  // namespace quillvox::history
