/*
 * Writes a sound to a WAV file chunk by chunk, and reads such a file again from any sample on.
 * write_sound() checks the room on the disk for the promised length and again before each chunk.
 * SoundCopy::open() accepts only the rate and the channel count that write_sound() writes, so that
 * a frame is one sample and positions count samples; fill() then reads on from there.
 */
#include "dictation/file_jobs/sound_copy.h"

#include <sndfile.h>

namespace quillvox::file_jobs {
namespace {

constexpr std::uint64_t kMegabyte = 1'000'000;
constexpr std::uint64_t kLeftFree = 500 * kMegabyte;

// An hour is 57,600,000 samples or 115,200,000 bytes, so 615.2 MB must be free; the message rounds
// up to 116 MB. If the free space can't be found out, the writing goes on.
std::expected<void, std::string> check_space(int file, std::uint64_t samples) {
  const std::uint64_t size = samples * sizeof(std::int16_t);
  // Leads to the disk of the open file without needing its name.
  const auto free = base::free_space("/proc/self/fd/" + std::to_string(file));
  if (!free || *free >= size + kLeftFree) return {};
  return std::unexpected("There isn't enough room on the disk: the file takes " +
                         std::to_string(size / kMegabyte + 1) + " MB, and " +
                         std::to_string(kLeftFree / kMegabyte) + " MB must stay free");
}

}  // namespace

void CloseSound::operator()(SNDFILE* file) const {
  sf_close(file);
}

std::expected<void, std::string> write_sound(files::SoundFile& sound, int file,
                                             const std::function<bool()>& wanted) {
  if (auto room = check_space(file, sound.promised()); !room) return room;
  SF_INFO info{.frames = 0,
               .samplerate = 16'000,
               .channels = 1,
               .format = SF_FORMAT_WAV | SF_FORMAT_PCM_16,
               .sections = 0,
               .seekable = 0};
  // SF_FALSE leaves the descriptor open when `copy` is closed: it belongs to the caller.
  const Sound copy(sf_open_fd(file, SFM_WRITE, &info, SF_FALSE));
  for (auto samples = sound.next(); !samples.empty(); samples = sound.next()) {
    if (!wanted()) return std::unexpected("The program ends");
    // Some files don't tell how long they are.
    if (auto room = check_space(file, samples.size()); !room) return room;
    const auto count = sf_count_t(samples.size());
    if (sf_write_short(copy.get(), samples.data(), count) != count) {
      return std::unexpected(std::string("Failed to write the sound: ") + sf_strerror(copy.get()));
    }
  }
  return {};
}

std::expected<SoundCopy, std::string> SoundCopy::open(const std::filesystem::path& path,
                                                      std::uint64_t position) {
  SF_INFO info{};
  Sound file(sf_open(path.c_str(), SFM_READ, &info));
  if (!file || info.samplerate != 16'000 || info.channels != 1 ||
      sf_seek(file.get(), sf_count_t(position), SEEK_SET) < 0) {
    return std::unexpected("The copy of the file's sound can't be read");
  }
  return SoundCopy(std::move(file), std::uint64_t(info.frames));
}

// The buffer must not hold more than `count` already. With 4,000 samples in it, a `count` of
// 16,000 and 5,000 left in the sound, it ends with 9,000: a short buffer without an error means
// the end.
std::expected<void, std::string> SoundCopy::fill(std::vector<float>& buffer, std::size_t count) {
  const std::size_t before = buffer.size();
  buffer.resize(count);
  const auto got = sf_read_float(file_.get(), &buffer[before], sf_count_t(count - before));
  // Before the error check, so that no zeros from the first resize() stay behind.
  buffer.resize(before + std::size_t(got));
  if (sf_error(file_.get()) == SF_ERR_NO_ERROR) return {};
  return std::unexpected("The copy of the file's sound can't be read");
}

}  // namespace quillvox::file_jobs
