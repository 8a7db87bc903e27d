#include "speech/files/file_transcriber.h"

#include "speech/engine/voice_activity.h"
#include "speech/files/long_form_chunks.h"
#include "speech/recognition/chinese_script.h"
#include "speech/recognition/launch_options.h"
#include "speech/recognition/quiet_speech_gain.h"
#include "speech/recognition/recognition.h"
#include "speech/recognition/segment_text.h"
#include "speech/recognition/text_tidying.h"

namespace quillvox::files {
namespace {

engine::EngineResult<std::shared_ptr<const engine::VadModel>> make_detector(
    settings::VadBackend backend) {
  if (backend == settings::VadBackend::Earshot) return engine::spectral_vad();
  return engine::load_vad(engine::default_vad_weights());
}

}  // namespace

FileTranscriber::FileTranscriber(const models::ModelManager& models,
                                 std::shared_ptr<const settings::AppSettings> settings,
                                 engine::EngineHandle engine)
    : models_(models), settings_(std::move(settings)), engine_(std::move(engine)) {}

std::expected<engine::LoadedInfo, std::string> FileTranscriber::load_model(
    const std::string& id, std::optional<std::uint64_t> device) {
  const auto path = models_.get_model_path(id);
  if (!path) return std::unexpected(path.error());
  engine::ModelSpec spec{.path = *path};
  if (device) {
    spec.device = engine::DeviceAtIndex{*device};
  } else {
    spec = recognition::engine_launch_options(*settings_, *path);
  }
  auto loaded = engine_->load(spec);
  if (!loaded) return std::unexpected(loaded.error().text());
  return std::move(*loaded);
}

std::expected<std::string, std::string> FileTranscriber::transcribe(std::span<const float> samples,
                                                                    const Progress& progress) {
  if (samples.empty()) return "";
  std::vector<float> louder;
  if (const float gain = recognition::quiet_speech_gain(samples); gain > 1) {
    louder.assign(samples.begin(), samples.end());
    for (float& sample : louder) sample *= gain;
    samples = louder;
  }

  std::vector<Stretch> chunks{{0, samples.size()}};
  if (settings_->long_form_chunking) {
    chunks = cut_long_recording(samples, [&] { return make_detector(settings_->vad_backend); });
  }
  const recognition::AsrModel model{
      .identity = {},
      .info = engine_->loaded_info().value_or(engine::LoadedInfo()),
      .speaker = {settings_->selected_language, settings_->expected_languages()}};
  std::string text, language;
  for (const auto [start, end] : chunks) {
    const auto recognised = engine_->transcribe({.samples = samples.subspan(start, end - start),
                                                 .options = recognition::run_options(model)});
    if (!recognised) {
      if (recognised.error().kind == engine::WorkerError::Kind::Cancelled) {
        return std::unexpected("transcription was cancelled");
      }
      return std::unexpected(recognised.error().text());
    }
    const engine::Transcript& transcript = recognised->transcript;
    // The engine has cut a chunk that was too long for the model, too.
    for (const auto& segment : transcript.segments) recognition::join_text(text, segment.text);
    if (transcript.segments.empty()) recognition::join_text(text, transcript.text);
    language = transcript.language.value_or(language);
    if (progress) progress(end);
  }

  if (settings_->filler_word_removal_enabled) {
    text = recognition::remove_filler_words(text, language, settings_->custom_filler_words);
  }
  return recognition::convert_chinese_script(recognition::tidy_transcript_text(text), language,
                                             settings_->chinese_script);
}

}  // namespace quillvox::files
