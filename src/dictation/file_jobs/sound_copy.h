// The sound of a file, as the program keeps it: a WAV file with one channel, 16 kHz and 16 bits. An
// hour takes 115 MB.
#pragma once

#include <cstdint>
#include <expected>
#include <functional>
#include <memory>
#include <string>
#include <vector>

#include "base/files.h"
#include "speech/files/sound_file.h"

using SNDFILE = struct sf_private_tag;

namespace quillvox::file_jobs {

struct CloseSound {
  void operator()(SNDFILE* file) const;
};
using Sound = std::unique_ptr<SNDFILE, CloseSound>;

// Writes all that is left of the sound, but never fills the disk: a dictation needs room, too.
// False from `wanted` gives up. The error is for the user.
std::expected<void, std::string> write_sound(files::SoundFile& sound, int file,
                                             const std::function<bool()>& wanted);

class SoundCopy {
 public:
  // From this sample on.
  static std::expected<SoundCopy, std::string> open(const std::filesystem::path& path,
                                                    std::uint64_t position);

  std::uint64_t length() const { return length_; }
  // Adds samples to the buffer until it holds `count`, or the sound ends.
  std::expected<void, std::string> fill(std::vector<float>& buffer, std::size_t count);

 private:
  SoundCopy(Sound file, std::uint64_t length) : file_(std::move(file)), length_(length) {}
  Sound file_;
  std::uint64_t length_;
};

}  // namespace quillvox::file_jobs
