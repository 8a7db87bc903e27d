/*
 * Builds a checkpoint file in memory and decides whether one read back can be used. begin lays
 * down the header and append adds records behind it, so begin has to come first. On the way back,
 * read_checkpoint_file compares the bytes with their database row and gives nothing at the first
 * difference.
 */
#include "store/recordings/checkpoint.h"

#include <zlib.h>

#include <algorithm>

#include "base/files.h"

namespace quillvox::recordings {
namespace {

constexpr char kMagic[] = {'P', 'C', 'M', '1'};

}  // namespace

void CheckpointBuffer::begin(std::uint64_t start) {
  start_ = start;
  bytes_.resize(kCheckpointHeader);
  std::memcpy(bytes_.data(), kMagic, sizeof kMagic);
  std::memcpy(bytes_.data() + sizeof kMagic, &start, sizeof start);
}

void CheckpointBuffer::append(std::span<const float> samples, SampleTag tag) {
  std::size_t place = bytes_.size();
  bytes_.resize(place + samples.size() * kSampleRecord);
  for (float sample : samples) {
    std::memcpy(&bytes_[place], &sample, sizeof sample);
    bytes_[place + sizeof sample] = static_cast<std::uint8_t>(tag);
    place += kSampleRecord;
  }
}

std::uint32_t checkpoint_crc32(base::ByteView file) {
  return static_cast<std::uint32_t>(crc32(0, file.data(), static_cast<uInt>(file.size())));
}

bool is_checkpoint(base::ByteView file) {
  // One sample makes 17 bytes and 16,000 make 80,012; a bare header of 12 is refused.
  if (file.size() <= kCheckpointHeader || file.size() > kLargestCheckpointFile ||
      (file.size() - kCheckpointHeader) % kSampleRecord != 0 ||
      std::memcmp(file.data(), kMagic, sizeof kMagic) != 0) {
    return false;
  }
  // The tag is the last of a record's five bytes, so the first one is at 16.
  for (std::size_t tag = kCheckpointHeader + kSampleRecord - 1; tag < file.size();
       tag += kSampleRecord) {
    if (file[tag] > static_cast<std::uint8_t>(SampleTag::PossibleSpeech)) return false;
  }
  return true;
}

std::optional<base::Bytes> read_checkpoint_file(int folder, const CheckpointRow& row) {
  auto file = base::open_file_at(folder, row.file_id.text());
  if (!file) return {};
  auto bytes = base::read_all(file->get(), kLargestCheckpointFile);
  // start_of reads the header without looking at the length, so is_checkpoint has to come before
  // it.
  if (!bytes || bytes->size() != row.size || !is_checkpoint(*bytes) ||
      start_of(*bytes) != row.start || checkpoint_crc32(*bytes) != row.crc) {
    return {};
  }
  return std::move(*bytes);
}

}  // namespace quillvox::recordings
