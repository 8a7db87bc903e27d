/*
 * Turns a recording into text one chunk per call of next. The buffer is filled, its first chunk is
 * measured off and amplified, hear_ recognises it, and the text is tidied by the user's settings.
 * Samples after the chunk stay in the buffer for the next call.
 */
#include "speech/files/file_transcriber.h"

#include <limits>

#include "speech/recognition/chinese_script.h"
#include "speech/recognition/quiet_speech_gain.h"
#include "speech/recognition/segment_text.h"
#include "speech/recognition/text_tidying.h"

namespace quillvox::files {
namespace {

// As much as decides where the first chunk ends.
constexpr std::size_t kBuffer = 45 * engine::kSampleRate;

}  // namespace

std::expected<std::optional<FileTranscriber::Chunk>, std::string> FileTranscriber::next() {
  // Not zero after a failed hear_: the chunk is still at the front and already amplified, so
  // preparing it again would apply the gain twice.
  if (chunk_ == 0) {
    const bool in_chunks = settings_->long_form_chunking;
    const auto filled =
        fill_(buffer_, in_chunks ? kBuffer : std::numeric_limits<std::size_t>::max());
    if (!filled) return std::unexpected(filled.error());
    if (buffer_.empty()) return std::nullopt;
    chunk_ = in_chunks ? first_chunk() : buffer_.size();
    const auto samples = std::span(buffer_).first(chunk_);
    const float gain = recognition::quiet_speech_gain(samples);
    for (float& sample : samples) sample *= gain;
  }
  const auto transcript = hear_(std::span(buffer_).first(chunk_));
  if (!transcript) return std::unexpected(transcript.error());
  // Only a recognised chunk is dropped. After a cut at 30 seconds, 15 of the 45 remain, and the
  // next fill tops them up.
  buffer_.erase(buffer_.begin(), buffer_.begin() + chunk_);
  return Chunk{std::exchange(chunk_, 0), tidy(*transcript)};
}

std::size_t FileTranscriber::first_chunk() {
  const auto detector = [&]() -> engine::EngineResult<std::shared_ptr<const engine::VadModel>> {
    if (detector_) return detector_;
    auto made = settings_->vad_backend == settings::VadBackend::Earshot
                    ? engine::spectral_vad()
                    : engine::load_vad(engine::default_vad_weights());
    // Only a detector that loaded is kept, so a failure is tried again with the next long buffer.
    if (made) detector_ = *made;
    return made;
  };
  // front needs a chunk to exist, which next ensures by returning early on an empty buffer.
  return cut_long_recording(buffer_, detector).front().end;
}

std::string FileTranscriber::tidy(const engine::Transcript& transcript) const {
  std::string text;
  // The engine has cut a chunk that was too long for the model, too.
  for (const auto& segment : transcript.segments) recognition::join_text(text, segment.text);
  if (transcript.segments.empty()) recognition::join_text(text, transcript.raw_text);
  const std::string language = transcript.language.value_or("");
  if (settings_->filler_word_removal_enabled) {
    text = recognition::remove_filler_words(text, language, settings_->custom_filler_words);
  }
  return recognition::convert_chinese_script(recognition::tidy_transcript_text(text), language,
                                             settings_->chinese_script);
}

}  // namespace quillvox::files
