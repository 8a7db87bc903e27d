/*
 * Reads a sound file through a child process, so that a damaged file can crash only that. Its
 * output is promised_, then blocks of a count and that many 16-bit samples; a count of zero ends
 * them, and any text after it is the problem.
 */
#include "speech/files/sound_file.h"

#include <utility>

#include "base/data_folders.h"

namespace quillvox::files {

std::expected<SoundFile, std::string> SoundFile::open(const std::filesystem::path& path) {
  auto decoder =
      base::ChildProcess::start({.program = base::executable_path().parent_path() / "decode-sound",
                                 .arguments = {path.string()}});
  if (!decoder) {
    return std::unexpected("The program that reads sound files can't be started: " +
                           std::string(base::file_error_text(decoder.error())));
  }
  SoundFile file(std::move(*decoder));
  if (file.first_.empty()) return std::unexpected(file.problem_);
  return file;
}

SoundFile::SoundFile(base::ChildProcess decoder)
    : decoder_(std::move(decoder)), output_(fdopen(decoder_.take_output().release(), "rb")) {
  if (std::fread(&promised_, sizeof promised_, 1, output_.get()) != 1) promised_ = 0;
  // Read ahead so that open can report a failure at once; next hands this block out first.
  first_ = read_block();
}

std::vector<std::int16_t> SoundFile::next() {
  return first_.empty() ? read_block() : std::exchange(first_, {});
}

// An output that breaks off without a zero count sets problem_, which tells a crash from a proper
// end.
std::vector<std::int16_t> SoundFile::read_block() {
  // Checked before the resize, so a nonsense count can't claim more than 32 MiB.
  constexpr std::uint32_t kMost = 1 << 24;  // whatever a damaged file has made of the decoder
  std::uint32_t count = 0;
  std::vector<std::int16_t> samples;
  if (std::fread(&count, sizeof count, 1, output_.get()) == 1 && count <= kMost) {
    samples.resize(count);
    if (std::fread(samples.data(), sizeof samples[0], count, output_.get()) == count) {
      for (int letter; count == 0 && (letter = std::fgetc(output_.get())) != EOF;) {
        problem_ += char(letter);
      }
      return samples;
    }
  }
  problem_ = "Failed to decode the file";  // the decoder crashed
  return {};
}

}  // namespace quillvox::files
