// One file of a recording, little-endian:
//
//   "PCM1"
//   u64   position of the first sample
//   then for each sample: f32, u8 tag
//
// It holds 1 to 16,000 samples. The CRC-32 of the whole file stands in the database.
#pragma once

#include <bit>
#include <cstdint>
#include <cstring>
#include <optional>
#include <span>

#include "base/bytes.h"
#include "base/uuid.h"
#include "store/recordings/recording.h"

namespace quillvox::recordings {

static_assert(std::endian::native == std::endian::little, "files and bindings are little-endian");

inline constexpr std::size_t kCheckpointHeader = 12;
inline constexpr std::size_t kSampleRecord = 5;
inline constexpr std::uint64_t kLongestCheckpoint = 16'000;
inline constexpr std::size_t kLargestCheckpointFile =
    kCheckpointHeader + kLongestCheckpoint * kSampleRecord;

struct CheckpointRow {
  std::uint64_t start, stop;
  base::Uuid file_id;
  std::uint64_t size;
  std::uint32_t crc;
};

// The checkpoint that the writer is gathering.
class CheckpointBuffer {
 public:
  CheckpointBuffer() { bytes_.reserve(kLargestCheckpointFile); }

  void begin(std::uint64_t start);
  void append(std::span<const float> samples, SampleTag tag);
  void clear() { bytes_.clear(); }

  std::uint64_t start() const { return start_; }
  std::uint64_t size() const {
    return bytes_.empty() ? 0 : (bytes_.size() - kCheckpointHeader) / kSampleRecord;
  }
  base::ByteView file() const { return bytes_; }

 private:
  std::uint64_t start_ = 0;
  base::Bytes bytes_;
};

std::uint32_t checkpoint_crc32(base::ByteView file);

// Whether the bytes are a checkpoint at all: header, length and tags.
bool is_checkpoint(base::ByteView file);

// The records of the row's file, or nothing when the file is not exactly what the row says.
std::optional<base::Bytes> read_checkpoint_file(int folder, const CheckpointRow& row);

inline std::uint64_t start_of(base::ByteView checkpoint) {
  std::uint64_t start;
  std::memcpy(&start, checkpoint.data() + kCheckpointHeader - sizeof start, sizeof start);
  return start;
}

inline float sample_of(const std::uint8_t* record) {
  float sample;
  std::memcpy(&sample, record, sizeof sample);
  return sample;
}

}  // namespace quillvox::recordings
