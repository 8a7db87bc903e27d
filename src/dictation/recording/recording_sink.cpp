#include "dictation/recording/recording_sink.h"

#include <algorithm>
#include <cmath>

#include "base/log.h"

namespace quillvox::recording {

RecordingSessionSink::RecordingSessionSink(SpeechGate gate, recordings::Recording files,
                                           std::shared_ptr<RecordingSignals> signals,
                                           Callbacks callbacks)
    : gate_(std::move(gate)),
      files_(std::move(files)),
      signals_(std::move(signals)),
      callbacks_(std::move(callbacks)) {
  files_.on_written([shared = signals_](std::uint64_t end) {
    shared->progress.change([&](recordings::RecordingProgress& progress) {
      progress.written = end;
      return true;
    });
  });
}

void RecordingSessionSink::deliver(const microphone::AudioChunk& chunk) {
  const auto samples = chunk.samples.first(chunk.frames);
  if (samples.empty()) return;
  double energy = 0;
  for (float sample : samples) energy += double(sample) * sample;
  if (!std::isfinite(energy) || !callbacks_.continuous()) {
    (void)files_.record(recordings::UnknownTail{});  // which ends the recording here in any case
    signals_->failed = true;
    return;
  }
  const float level = std::min(1.0f, float(std::sqrt(energy / samples.size())));

  // The last chunk is filled up with silence, so that the gate gets a whole frame of it.
  const auto tag = gate_.push(boost_.apply(chunk.samples, level));
  detector_failed_ |= tag == recordings::SampleTag::DetectorFailure;
  // The recording ends where the disk fails. Who speaks must know at once.
  if (files_.feed(samples, tag)) signals_->failed = true;
  note_pause();
  signals_->meter.set({tag == recordings::SampleTag::Speech, level});
  if (!started_) {
    base::log_diagnostic(base::LogLevel::Info, "The microphone is being recorded");
    callbacks_.started();
  }
  started_ = true;
}

void RecordingSessionSink::note_pause() {
  const std::uint64_t end = files_.position(), silence = gate_.silence();
  bool begins = false;
  signals_->progress.change([&](recordings::RecordingProgress& progress) {
    const auto before = progress;
    if (silence < recordings::RecordingProgress::kPause) {
      progress.pause.reset();
    } else if (!progress.pause) {
      progress.pause = end - std::min(end, silence);
      begins = true;
    }
    if (silence >= recordings::RecordingProgress::kBreath) progress.breath = progress.pause;
    if (silence >= recordings::RecordingProgress::kLongPause) progress.long_pause = progress.pause;
    return progress != before;
  });
  if (begins) files_.flush();  // what was said may be recognised now
}

}  // namespace quillvox::recording
