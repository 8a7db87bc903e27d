/*
 * Decides whether the microphone may be used and puts together what a dictation needs. A caller
 * gets the conditions from capture_status() and hands them back in its request, which
 * prepare_capture() refuses if they have changed since. Dictations, microphone tests and a change
 * of microphone shut one another out through claimed_. A dictation or a change of microphone first
 * ends a running test, then takes the claim. A thread loads the speech detector ahead of time and
 * shares it with later calls through detector().
 */
#include "dictation/recording/product_audio.h"

#include "base/log.h"
#include "base/thread.h"
#include "dictation/recording/microphone_session.h"
#include "speech/recognition/launch_options.h"
#include "system/microphone/recorder.h"

namespace quillvox::recording {
ProductAudio::ProductAudio(Services services)
    : services_(std::move(services)),
      recognisers_(services_.engine),
      test_({.claimed = claimed_,
             .status = [this] { return capture_status(); },
             .microphones = services_.microphones,
             .changed = services_.test_changed,
             .heard = services_.test_heard}) {
  // The closure keeps the last count of sleeps, since this subscription also reports other
  // changes, which must not invalidate the inputs.
  on_sleep_ =
      services_.machine.subscribe([sleeps = services_.machine.value().sleeps](
                                      const desktop::SessionState& state, std::uint64_t) mutable {
        if (std::exchange(sleeps, state.sleeps) != state.sleeps) microphone::invalidate_inputs();
      });
  preparing_ = base::start_thread("detector", [this](const std::stop_token& stop) {
    const auto& packs = services_.speech_pack.view();
    // Looks at the present state first, then waits for one newer than the last seen, so that no
    // change is missed in between. A stop request ends the wait.
    for (auto seen = std::optional(packs.get()); seen;
         seen = packs.wait_newer(seen->revision, stop)) {
      if (seen->value.phase != pack::PreparationPhase::Ready) continue;
      // The pack may have changed since that state was read. Then the loop goes on waiting.
      if (const auto pack = services_.speech_pack.ready()) {
        (void)detector(*services_.settings.get_settings(), *pack);
        return;
      }
    }
  });
}

std::optional<CaptureStatus> ProductAudio::capture_status() {
  // The revision is part of the answer, so that a request made before a sleep or a lock can be
  // told from one made after it.
  const auto [machine, revision] = services_.machine.get();
  // A microphone that an earlier dictation couldn't close isn't opened a second time.
  const bool stuck = !claimed_ && microphone::microphone_held();
  if (machine.asleep || machine.locked || stuck) return {};
  const auto settings = services_.settings.get_settings();
  return CaptureStatus{revision, settings->selected_microphone, settings->selected_channel};
}

bool ProductAudio::try_is_idle() const {
  return !claimed_ && !microphone::microphone_held();
}

std::expected<std::unique_ptr<ProductCaptureSession>, CaptureRefusal> ProductAudio::prepare_capture(
    const CaptureRequest& request) {
  // Checked before the test is cancelled, so that an outdated request doesn't end a test the user
  // is watching.
  if (*request.cancelled || capture_status() != request.status) {
    return std::unexpected(CaptureRefusal::Stale);
  }
  // Must come before the claim, which a running test holds. The lock stays until the return, so no
  // new test can slip in.
  const auto no_test = test_.cancel();
  auto claim = MicrophoneClaim::take(claimed_);
  if (!claim) return std::unexpected(CaptureRefusal::Unavailable);

  const auto settings = services_.settings.get_settings();
  const auto no_model = [&] {
    services_.notices.raise(state::NoticeCode::ModelLoadFailed, state::NoticeSource::Dictation, {},
                            state::operation_token(request.token));
    return std::unexpected(CaptureRefusal::Unavailable);
  };
  const auto pack = services_.speech_pack.ready();
  // This error is answered without a notice. With another one the user is told that the model
  // couldn't be loaded.
  if (!pack && pack.error() == pack::PreparationError::Stale) {
    return std::unexpected(CaptureRefusal::Preparing);
  }
  if (!pack) return no_model();
  auto gate = SpeechGate::open(*detector(*settings, *pack));
  if (!gate) {
    base::log_diagnostic(base::LogLevel::Error, gate.error().text());
    return no_model();
  }
  // The claim moves into the session here. On the earlier returns it is still a local and goes
  // back by itself. The stop cue follows the setting of the start cue unless it has one of its
  // own.
  return std::make_unique<MicrophoneSession>(MicrophoneSession::Parts{
      .request = request,
      .claim = std::move(*claim),
      .gate = std::move(*gate),
      .recogniser = open_recogniser(*settings, *pack),
      .start_cue = settings->audio_feedback,
      .stop_cue = settings->audio_feedback_end.value_or(settings->audio_feedback),
      .quiet_playback = settings->mute_while_recording,
      .status = [this] { return capture_status(); },
      .microphones = services_.microphones,
      .notices = services_.notices});
}

std::expected<void, state::MicrophoneError> ProductAudio::select_microphone(
    std::optional<std::string> name) {
  const auto no_test = test_.cancel();
  // Held until the setting is stored, so that no recording begins while the microphone is being
  // changed.
  const auto claim = MicrophoneClaim::take(claimed_);
  if (!claim) return std::unexpected(state::MicrophoneError::Busy);
  if (services_.settings.update([&](auto& all) { all.selected_microphone = std::move(name); }))
    return {};
  return std::unexpected(state::MicrophoneError::Storage);
}

std::expected<std::shared_ptr<recognition::AsrSession>, CaptureRefusal>
ProductAudio::open_recogniser(const std::optional<std::string>& language) {
  const auto pack = services_.speech_pack.ready();
  if (!pack) return std::unexpected(CaptureRefusal::Unavailable);
  return open_recogniser(*services_.settings.get_settings(), *pack, language);
}

std::shared_ptr<recognition::AsrSession> ProductAudio::open_recogniser(
    const settings::AppSettings& settings, const ReadyPack& pack,
    const std::optional<std::string>& language) {
  // A language given by the caller takes the place of the one in the settings.
  return recognisers_.open({pack, recognition::engine_launch_options(settings, pack->asr_path()),
                            services_.machine.value().sleeps},
                           {language.value_or(std::string(settings.dictation_language())),
                            settings.expected_languages(), settings.chinese_script});
}

std::shared_ptr<const engine::VadModel> ProductAudio::detector(
    const settings::AppSettings& settings, const ReadyPack& pack) {
  if (settings.vad_backend == settings::VadBackend::Earshot) return engine::spectral_vad();
  // Held while the model loads, so that a dictation that begins meanwhile waits for that model
  // instead of loading a second one.
  std::lock_guard lock(detector_mutex_);
  if (detector_pack_ == pack) return detector_;
  auto loaded = engine::load_vad(pack->vad_path());
  if (!loaded) {  // no reason not to record
    base::log_diagnostic(base::LogLevel::Error, loaded.error().text());
    return engine::spectral_vad();
  }
  // Set only after a successful load, so a failed one is tried again at the next call. A different
  // pack replaces both the model and this key.
  detector_pack_ = pack;
  return detector_ = std::move(*loaded);
}

}  // namespace quillvox::recording
