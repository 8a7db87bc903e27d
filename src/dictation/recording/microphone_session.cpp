/*
 * Records one dictation in three steps that must come in this order: open() starts the recorder
 * into a sink, close_microphone() stops it and keeps how it ended in closing_, and close() uses
 * that to finish the files. The shared signals_ carry the failure and recording flags between the
 * recorder's callbacks and the session. The microphone claim is given back once the device is
 * closed, before the files are, so the next dictation needn't wait for them.
 */
#include "dictation/recording/microphone_session.h"

#include "base/log.h"

namespace quillvox::recording {
namespace {

using microphone::MicrophoneFailureKind;
using recordings::RecordingError;
using state::NoticeCode;

NoticeCode notice_for(MicrophoneFailureKind kind) {
  if (kind == MicrophoneFailureKind::DeviceUnavailable) return NoticeCode::NoMicrophone;
  if (kind == MicrophoneFailureKind::PermissionDenied) return NoticeCode::MicPermissionDenied;
  return NoticeCode::RecordingFailed;
}

void log_interruption(const microphone::RecorderOutcome& outcome, std::uint32_t rate, bool failed,
                      bool closed) {
  std::string end = "stop";
  if (outcome.failure) end = "recorder_failed (" + outcome.failure->text() + ")";
  // A sink error replaces a recorder failure in the log line when both are set.
  if (outcome.sink_error) end = "sink_failed (" + *outcome.sink_error + ")";
  base::log_diagnostic(
      base::LogLevel::Warn,
      "Interrupted capture: end=" + end + " xruns=" + std::to_string(outcome.overruns) +
          " dropped=" + std::to_string(outcome.dropped_frames) + " rate=" + std::to_string(rate) +
          " fault=" + (failed ? "true" : "false") + " released=" + (closed ? "true" : "false"));
}

}  // namespace

std::expected<std::unique_ptr<microphone::Recorder>, microphone::MicrophoneFailure> open_recorder(
    microphone::Microphones& microphones, microphone::RecorderOptions options,
    std::optional<std::uint16_t> channel, const microphone::Recorder::FailureHandler& on_failure) {
  options.channel = channel;
  auto recorder = microphone::Recorder::open(microphones, options, on_failure);
  // Only an invalid channel leads to a second try, with the channel unset; other failures go
  // straight back to the caller.
  if (recorder || recorder.error().kind != MicrophoneFailureKind::InvalidChannel) return recorder;
  options.channel = {};
  return microphone::Recorder::open(microphones, options, on_failure);
}

std::expected<void, RecordingRefusal> MicrophoneSession::open(recordings::Recording files) {
  const RecordingRequest& request = parts_.request;
  if (!still_current()) return std::unexpected(RecordingRefusal::Stale);

  const microphone::RecorderOptions options{
      .frames_per_chunk = parts_.gate.frame_size(),
      .device = request.status.microphone,
      .sample_rate = recordings::kSampleRate,
      .wanted = [cancelled = request.cancelled] { return !*cancelled; }};
  auto recorder = open_recorder(
      parts_.microphones, options, request.status.channel,
      [signals = signals_](const microphone::MicrophoneFailure&) { signals->failed = true; });
  if (!recorder) return std::unexpected(refuse(recorder.error()));
  // Opening the device may take a while, so the cancellation and the conditions are checked again
  // before anything is recorded. Returning here destroys the recorder unstarted.
  if (!still_current()) return std::unexpected(RecordingRefusal::Stale);

  RecordingSessionSink::Callbacks callbacks{
      .started = [] {},
      .continuous = [status = parts_.status,
                     before = request.status] { return status() == before; }};
  if (parts_.start_cue) {
    callbacks.started = [signals = signals_, cues = parts_.cues] {
      play(RecordingCue::Start, cues, [signals] { return signals->recording.load(); });
    };
  }
  // The gate is moved out of parts_ here, so open() may get this far only once per session.
  sink_ = std::make_shared<RecordingSessionSink>(std::move(parts_.gate), std::move(files), signals_,
                                                 std::move(callbacks));
  // Set before start(), because the start cue depends on this flag being true and the sink may be
  // called before start() returns.
  signals_->recording = true;
  if (auto started = (*recorder)->start(sink_); !started) {
    signals_->recording = false;
    return std::unexpected(refuse(started.error()));
  }
  recorder_ = std::move(*recorder);
  if (parts_.quiet_playback) quiet_playback_.emplace();
  return {};
}

bool MicrophoneSession::still_current() const {
  return !*parts_.request.cancelled && !signals_->failed && is_unchanged();
}

RecordingMoment MicrophoneSession::now() {
  const auto& before = parts_.request.status;
  const auto now = parts_.status();
  // Any change of the conditions makes the dictation inactive, but only missing conditions or
  // another session abandon it. If just the microphone setting changed, active is false and
  // abandoned is false too.
  RecordingMoment reading{.active = !signals_->failed && now == before,
                          .abandoned = !now || now->session != before.session};
  signals_->meter.take(reading);
  return reading;
}

void MicrophoneSession::close_microphone() {
  // Read before stop(), so that a change which comes while the recorder stops doesn't mark the
  // recording as incomplete.
  const bool was_current = is_unchanged();
  auto outcome = recorder_->stop();
  const auto rate = recorder_->native_rate();
  const bool closed = recorder_->close().has_value();
  recorder_.reset();
  if (quiet_playback_) quiet_playback_->release();
  signals_->recording = false;
  closing_ = Closing{std::move(outcome), rate, closed, was_current};
  // The claim stays with the session, so no other dictation or test can take it while the device
  // may still be in use.
  if (!closed) {
    return notify(NoticeCode::RecordingFailed, "Microphone closure could not be confirmed.");
  }
  parts_.claim.reset();
  // Not into the recording of the next dictation.
  if (parts_.stop_cue)
    play(RecordingCue::Stop, parts_.cues, [] { return !microphone::microphone_held(); });
}

std::expected<recordings::RecordingCheck, recordings::CloseFailure> MicrophoneSession::close() {
  const auto& [outcome, rate, closed, was_current] = *closing_;
  const auto sink = std::move(sink_);
  if (!outcome) {  // the sink may still be in use
    base::log_diagnostic(base::LogLevel::Error,
                         "The recording could not be stopped: " + outcome.error().text());
    return std::unexpected(recordings::CloseFailure{RecordingError::WriterLost});
  }

  const bool fault = signals_->failed || sink->detector_failed();
  // A recorder that ended cleanly isn't enough: the recording still counts as cut off if the
  // conditions had changed or a fault was flagged.
  const bool complete = closed && was_current && outcome->clean_end() && !fault;
  if (!complete) {
    log_interruption(*outcome, rate, fault, closed);
    std::expected<void, RecordingError> noted;
    if (outcome->dropped_frames > 0) {
      // The lost frames are noted with the device's own rate: 480 frames at 48000 Hz are 10 ms. If
      // this fails, the unknown tail isn't written either.
      noted = sink->files().record(recordings::Unlocated{outcome->dropped_frames, rate});
    }
    if (noted) noted = sink->files().record(recordings::UnknownTail{});
    if (!noted) return std::unexpected(recordings::CloseFailure{noted.error()});
  }
  if (!closed) return std::unexpected(recordings::CloseFailure{RecordingError::WriterLost});
  return recordings::close_recording(
      std::move(sink->files()),
      complete ? recordings::RecordingEnd::Stopped : recordings::RecordingEnd::DeviceStopped);
}

RecordingRefusal MicrophoneSession::refuse(const microphone::MicrophoneFailure& failure) {
  // A cancelled request ends quietly: its failure is neither logged here nor raised as a notice.
  if (*parts_.request.cancelled) return RecordingRefusal::Stale;
  trouble_ = records::name_of(failure.kind);
  const auto notice = notice_for(failure.kind);
  base::log_diagnostic(base::LogLevel::Warn, "Capture interruption requested: notice=" +
                                                 std::string(records::name_of(notice)) + " (" +
                                                 failure.text() + ")");
  notify(notice);
  return RecordingRefusal::Microphone;
}

void MicrophoneSession::notify(NoticeCode notice, std::optional<std::string> detail) {
  parts_.notices.raise(notice, state::NoticeSource::Dictation, std::move(detail),
                       parts_.request.dictation);
}

}  // namespace quillvox::recording
