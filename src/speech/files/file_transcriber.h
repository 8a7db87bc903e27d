// Makes a text of a recording of any length, chunk by chunk. No more than 45 seconds of it are in
// memory at once.
#pragma once

#include <cstddef>
#include <expected>
#include <functional>
#include <memory>
#include <optional>
#include <span>
#include <string>
#include <vector>

#include "speech/engine/messages.h"
#include "speech/files/long_form_chunks.h"
#include "store/settings/app_settings.h"

namespace quillvox::files {

// Used by one thread at a time; its calls block. The errors are for the user.
class FileTranscriber {
 public:
  // Adds samples (16 kHz) to the buffer until it holds `count`, or the recording ends.
  using Fill = std::function<std::expected<void, std::string>(std::vector<float>& buffer,
                                                              std::size_t count)>;
  // Recognises a chunk, which may last 40 seconds.
  using Hear =
      std::function<std::expected<engine::Transcript, std::string>(std::span<const float>)>;

  FileTranscriber(std::shared_ptr<const settings::AppSettings> settings, Fill fill, Hear hear)
      : settings_(std::move(settings)), fill_(std::move(fill)), hear_(std::move(hear)) {}

  struct Chunk {
    std::size_t samples = 0;
    std::string text;
  };
  // None: the recording has ended. After an error the same chunk is tried again.
  std::expected<std::optional<Chunk>, std::string> next();

 private:
  std::size_t first_chunk();
  std::string tidy(const engine::Transcript& transcript) const;

  const std::shared_ptr<const settings::AppSettings> settings_;
  const Fill fill_;
  const Hear hear_;
  std::vector<float> buffer_;
  std::size_t chunk_ = 0;  // samples at its beginning that are to be heard now
  std::shared_ptr<const engine::VadModel> detector_;
};

}  // namespace quillvox::files
