/*
 * Turns samples into text with a model that the engine holds. `load` resolves an id to a path and
 * has the engine load it; `transcribe` feeds the recording to a file transcriber, which hands
 * chunks to `hear`, and joins their texts. As the engine owns the loaded model, `load` comes first
 * and is needed again once `is_loaded` says no.
 */
#include "program/tool_model.h"

#include <algorithm>

#include "speech/files/file_transcriber.h"
#include "speech/recognition/launch_options.h"
#include "speech/recognition/recognition.h"
#include "speech/recognition/segment_text.h"

namespace quillvox::program {

std::expected<engine::LoadedInfo, std::string> ToolModel::load(
    const std::string& id, std::optional<std::uint64_t> device) {
  const auto path = models_.get_model_path(id);
  if (!path) return std::unexpected(path.error());
  engine::ModelSpec spec{.path = *path};
  if (device) {
    // A device named by the caller takes the place of the settings' launch options altogether: the
    // spec then holds just the path and the device.
    spec.device = engine::DeviceAtIndex{*device};
  } else {
    spec = recognition::engine_launch_options(*settings_, *path);
  }
  auto loaded = engine_->load(spec);
  if (!loaded) return std::unexpected(loaded.error().text());
  return std::move(*loaded);
}

std::expected<std::string, std::string> ToolModel::transcribe(std::span<const float> samples,
                                                              const Progress& progress) {
  std::size_t filled = 0;
  // Tops the buffer up to `count`, which mustn't be below its size. With 4000 samples in it and a
  // count of 16000 it adds 12000; at the recording's end it adds fewer, down to none.
  const auto fill = [&](std::vector<float>& buffer, std::size_t count) {
    const auto more =
        samples.subspan(filled, std::min(count - buffer.size(), samples.size() - filled));
    buffer.insert(buffer.end(), more.begin(), more.end());
    filled += more.size();
    return std::expected<void, std::string>();
  };
  files::FileTranscriber transcriber(settings_, fill, [this](auto chunk) { return hear(chunk); });
  std::string text;
  for (std::size_t done = 0;;) {
    const auto chunk = transcriber.next();
    if (!chunk) return std::unexpected(chunk.error());
    // An empty chunk without an error marks the end of the recording.
    if (!*chunk) return text;
    recognition::join_text(text, (*chunk)->text);
    progress(done += (*chunk)->samples);
  }
}

std::expected<engine::Transcript, std::string> ToolModel::hear(std::span<const float> samples) {
  const recognition::AsrModel model{
      .identity = {},
      .info = engine_->loaded_info().value_or(engine::LoadedInfo()),
      .speaker = {settings_->selected_language, settings_->expected_languages()}};
  auto heard =
      engine_->transcribe({.samples = samples, .options = recognition::run_options(model)});
  if (heard) return std::move(heard->transcript);
  return std::unexpected(heard.error().kind == engine::WorkerError::Kind::Cancelled
                             ? "transcription was cancelled"
                             : heard.error().text());
}

}  // namespace quillvox::program
