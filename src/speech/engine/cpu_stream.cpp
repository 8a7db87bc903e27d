/*
 * Turns repeated whole runs of a model into a live stream. Audio gathers until a second of it is
 * new; then hear() makes text before the last cut stand, drops its audio and runs the model again
 * on the rest. The text that stands only grows, while the last words are replaced at each hearing.
 * feed() and finalize() compare the text before and after to fill in the update.
 */
#include "speech/engine/cpu_stream.h"

#include "speech/engine/speech_pieces.h"

namespace quillvox::engine {
namespace {

std::string joined(const std::string& one, const std::string& other) {
  return one.empty() || other.empty() ? one + other : one + ' ' + other;
}

std::int64_t milliseconds(std::size_t samples) {
  return std::int64_t(samples * 1000 / kSampleRate);
}

}  // namespace

EngineResult<StreamUpdate> CpuStream::feed(std::span<const float> samples,
                                           const std::stop_token& stop) {
  const StreamText before = text();
  audio_.insert(audio_.end(), samples.begin(), samples.end());
  // heard_ counts from the start of audio_, so this is what came since the last hearing. Feeds of
  // 100 ms reach the model at the tenth.
  if (audio_.size() - heard_ >= kSampleRate) {
    if (const auto done = hear(false, stop); !done) return std::unexpected(done.error());
  }
  return update(before, false);
}

EngineResult<StreamUpdate> CpuStream::finalize(const std::stop_token& stop) {
  const StreamText before = text();
  if (const auto done = hear(true, stop); !done) return std::unexpected(done.error());
  // Set before update(), whose text() under OnFinalize commits nothing until then.
  ended_ = true;
  return update(before, true);
}

EngineResult<void> CpuStream::hear(bool is_end, const std::stop_token& stop) {
  const auto pieces = cut_into_few(audio_);
  // The last piece may still grow, so it stands only at the end. With cuts at 5, 9 and 12 seconds,
  // the first 9 seconds stand and the other 3 are heard again.
  const std::size_t whole = is_end || pieces.empty() ? pieces.size() : pieces.size() - 1;
  std::size_t standing = 0;
  EngineResult<void> done;
  for (std::size_t i = 0; i < whole && done; ++i) {
    const auto words = recognise(standing, pieces[i].end, stop);
    if (!words) {
      done = std::unexpected(words.error());
    } else {
      standing_ = joined(standing_, *words);
      standing = pieces[i].end;
    }
  }
  // Done after a failure, too: pieces already joined to the standing text would otherwise be heard
  // and written twice.
  audio_.erase(audio_.begin(), audio_.begin() + std::ptrdiff_t(standing));
  forgotten_ += standing;
  last_.clear();
  heard_ = 0;
  if (is_end || !done) return done;
  auto words = recognise(0, audio_.size(), stop);
  if (!words) return std::unexpected(words.error());
  last_ = std::move(*words);
  heard_ = audio_.size();
  return {};
}

EngineResult<std::string> CpuStream::recognise(std::size_t start, std::size_t end,
                                               const std::stop_token& stop) {
  auto heard = model_.run(options_, std::span(audio_).subspan(start, end - start), stop);
  if (!heard) return std::unexpected(heard.error());
  if (heard->language) language_ = std::move(heard->language);
  return std::move(heard->text);
}

StreamText CpuStream::text() const {
  StreamText text{joined(standing_, last_), standing_, last_};
  if (policy_ == CommitPolicy::OnFinalize && !ended_) {
    text.tentative = text.full;
    text.committed.clear();
  }
  return text;
}

StreamUpdate CpuStream::update(const StreamText& before, bool is_end) {
  const StreamText now = text();
  StreamUpdate update;
  update.committed_changed = now.committed != before.committed;
  update.tentative_changed = now.tentative != before.tentative;
  update.result_changed = update.committed_changed || update.tentative_changed;
  update.is_final = is_end;
  // Goes up by one only when the text changed.
  update.revision = revision_ += update.result_changed;
  update.input_received_ms = milliseconds(forgotten_ + audio_.size());
  update.audio_committed_ms = milliseconds(forgotten_);
  update.buffered_ms = milliseconds(audio_.size());
  return update;
}

}  // namespace quillvox::engine
