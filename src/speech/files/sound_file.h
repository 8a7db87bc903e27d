// Any sound or video file as samples: 16 kHz, one channel. The program `decode-sound`, which lies
// beside this one, decodes it, so that a damaged file can't do harm here.
#pragma once

#include <cstdint>
#include <cstdio>
#include <expected>
#include <filesystem>
#include <memory>
#include <string>
#include <vector>

#include "base/child_process.h"

namespace quillvox::files {

class SoundFile {
 public:
  // Blocks until the first samples are there. The error is for the user.
  static std::expected<SoundFile, std::string> open(const std::filesystem::path& path);

  // How many samples there may be. A guess; 0: the file doesn't say.
  std::uint64_t promised() const { return promised_; }

  // The next samples, a few thousand; none at the end.
  std::vector<std::int16_t> next();
  // At the end: why the rest of the file is missing, for the user. Empty: this was all of it.
  const std::string& problem() const { return problem_; }

 private:
  struct Close {
    void operator()(std::FILE* file) const { std::fclose(file); }
  };
  explicit SoundFile(base::ChildProcess decoder);
  std::vector<std::int16_t> read_block();

  base::ChildProcess decoder_;
  std::unique_ptr<std::FILE, Close> output_;
  std::uint64_t promised_ = 0;
  std::vector<std::int16_t> first_;
  std::string problem_;
};

}  // namespace quillvox::files
