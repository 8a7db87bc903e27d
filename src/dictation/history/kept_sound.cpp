/*
 * Turns a recording into a chain of separately sealed pieces, and gets a stretch of it back by
 * opening only the pieces that it touches. write() asks for one window after another, rounds it to
 * 16 bits behind a head, seals both and appends them behind their length. read() follows the same
 * lengths and compares the head of a piece it opens with one built anew by head_of(), so both must
 * agree on label, account and layout.
 */
#include "dictation/history/kept_sound.h"

#include <unistd.h>

#include <algorithm>
#include <cmath>

#include "base/files.h"

namespace quillvox::history {
namespace {

constexpr std::string_view kLabel = "quillvox/product-text/v1";
constexpr std::string_view kMagic = "QPA1";
constexpr std::uint64_t kPiece = 80'000;          // samples
constexpr std::size_t kHead = 32;                 // before them
constexpr std::uint32_t kLongestPiece = 168'192;  // sealed
constexpr std::size_t kSealing = 41;              // bytes that this adds

template <class T, class Bytes>
void put(Bytes& bytes, std::size_t place, T value) {
  for (std::size_t i = 0; i < sizeof(T); ++i) bytes[place + i] = std::uint8_t(value >> (8 * i));
}

// The length of the sealed piece at this place. Nothing: there is none.
std::optional<std::uint32_t> length_at(int file, off_t place) {
  std::uint8_t bytes[4];
  if (pread(file, bytes, 4, place) != 4) return {};
  const std::uint32_t length =
      bytes[0] | bytes[1] << 8 | bytes[2] << 16 | std::uint32_t(bytes[3]) << 24;
  // A length of 41 + 32 = 73 would leave no sound and is refused. The upper limit keeps a damaged
  // length from making read() reserve gigabytes.
  return length > kSealing + kHead && length <= kLongestPiece ? std::optional(length)
                                                              : std::nullopt;
}

}  // namespace

base::SecretBytes KeptSound::head_of(std::uint64_t first, std::uint32_t count) const {
  base::SecretBytes piece(kHead + 2 * std::size_t(count));
  std::ranges::copy(kMagic, piece.begin());
  std::ranges::copy(operation_id_.bytes, piece.begin() + 4);
  put(piece, 20, first);
  put(piece, 28, count);
  return piece;
}

std::optional<SoundSize> KeptSound::write(int file, const ReadSamples& read,
                                          std::uint64_t most_bytes) const {
  SoundSize size;
  for (bool more = true; more;) {
    const auto window = read(size.samples, kPiece);
    if (!window) return {};
    const auto count = std::uint32_t(std::min<std::uint64_t>(window->samples.size(), kPiece));
    // A short window is the last: 200,000 samples make pieces of 80,000, 80,000 and 40,000. After
    // exactly 160,000, a third, empty window ends the loop.
    more = count == kPiece;
    if (count == 0) break;
    base::SecretBytes piece = head_of(size.samples, count);
    for (std::uint32_t i = 0; i < count; ++i) {
      const float value = std::clamp(window->samples[i], -1.0f, 1.0f);
      // Infinities have become 1 or -1 by now; only NaN gets through the clamp.
      if (!std::isfinite(value)) return {};
      // 1.0 gives 32,768, one more than 16 bits hold, hence the second clamp.
      put(piece, kHead + 2 * i,
          std::uint16_t(std::int16_t(std::clamp(std::round(value * 32768), -32768.0f, 32767.0f))));
    }
    const base::Bytes sealed = store_.scoped_protect(kLabel, base::as_bytes(account_), piece);
    std::array<std::uint8_t, 4> length{};
    put(length, 0, std::uint32_t(sealed.size()));
    size.samples += count;
    size.bytes += length.size() + sealed.size();
    // Checked before this piece is written, so the file never outgrows `most_bytes`. After a
    // failure the earlier pieces are still in it.
    if (sealed.size() > kLongestPiece || size.bytes > most_bytes) return {};
    if (!base::write_all(file, length) || !base::write_all(file, sealed)) return {};
  }
  return size.samples > 0 && base::flush(file) ? std::optional(size) : std::nullopt;
}

std::optional<std::vector<std::int16_t>> KeptSound::read(int file, const SoundSize& whole,
                                                         std::uint64_t start,
                                                         std::uint64_t end) const {
  if (lseek(file, 0, SEEK_END) != off_t(whole.bytes)) return {};
  std::vector<std::int16_t> samples;
  samples.reserve(end - start);
  off_t place = 0;
  for (std::uint64_t first = 0; first < end; first += kPiece) {
    const auto length = length_at(file, place);
    if (!length) return {};
    const auto count = std::uint32_t(std::min(kPiece, whole.samples - first));
    // For 100,000 to 170,000 the first piece is passed over by its length alone, and the second
    // and third are opened.
    if (first + count > start) {
      base::Bytes sealed(*length);
      if (pread(file, sealed.data(), *length, place + 4) != ssize_t(*length)) return {};
      const auto piece = store_.scoped_unprotect(kLabel, base::as_bytes(account_), sealed);
      const auto head = head_of(first, count);
      // A piece from another dictation or another place has a different head. The equal size also
      // keeps the loop below within the piece.
      if (!piece || piece->size() != head.size() ||
          !std::equal(head.begin(), head.begin() + kHead, piece->begin())) {
        return {};
      }
      for (std::uint64_t i = std::max(start, first); i < std::min(end, first + count); ++i) {
        const std::uint8_t* sample = piece->data() + kHead + 2 * (i - first);
        samples.push_back(std::int16_t(sample[0] | sample[1] << 8));
      }
    }
    place += 4 + off_t(*length);
  }
  return samples;
}

SoundSize size_of_sound(int file) {
  SoundSize size;
  while (const auto length = length_at(file, off_t(size.bytes))) {
    // A sealed length of 160,073 gives (160,073 - 73) / 2 = 80,000 samples.
    size.samples += (*length - kSealing - kHead) / 2;
    size.bytes += 4 + *length;
  }
  return size;
}

}  // namespace quillvox::history
