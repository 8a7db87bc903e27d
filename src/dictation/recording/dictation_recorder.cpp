/*
 * Checks whether a dictation may start, takes the microphone claim and puts together a session
 * from the detector, cues and recogniser it needs. Dictations, input changes and the microphone
 * test share claimed_, so the first two cancel the test before they take it. Recognisers find
 * their model through a callback that can wait for the speech pack. A model that couldn't be
 * loaded is remembered in replaced_, and chosen_model() then falls back to the pack's.
 */
#include "dictation/recording/dictation_recorder.h"

#include "base/log.h"
#include "base/thread.h"
#include "dictation/recording/microphone_session.h"
#include "speech/recognition/launch_options.h"
#include "system/microphone/recorder.h"

namespace quillvox::recording {

using namespace std::chrono_literals;

DictationRecorder::DictationRecorder(Services services)
    : services_(std::move(services)),
      recognisers_(services_.engine, {.replaced =
                                          [this](const auto& model, const std::string& why) {
                                            model_replaced(
                                                services_.models.id_of(model).value_or(""), why);
                                            std::lock_guard lock(replaced_mutex_);
                                            replaced_ = model;
                                            why_replaced_ = why;
                                          }}),
      test_({.claimed = claimed_,
             .status = [this] { return conditions(); },
             .microphones = services_.microphones,
             .changed = services_.test_changed,
             .heard = services_.test_heard}) {
  // sleeps keeps the last count seen, so a change of the lock state alone leaves the inputs valid.
  // If the count goes from 3 to 4, exchange returns 3, the values differ and the inputs are
  // invalidated once.
  on_sleep_ =
      services_.machine.subscribe([sleeps = services_.machine.value().sleeps](
                                      const desktop::SessionState& state, std::uint64_t) mutable {
        if (std::exchange(sleeps, state.sleeps) != state.sleeps) microphone::invalidate_inputs();
      });
  // Looks at the present phase first and then waits for newer ones, so a pack that was ready
  // before the thread began isn't missed. It ends after one call of detector(), or when
  // wait_newer() yields nothing.
  preparing_ = base::start_thread("detector", [this](const std::stop_token& stop) {
    const auto& packs = services_.speech_pack.view();
    for (auto seen = std::optional(packs.get()); seen;
         seen = packs.wait_newer(seen->revision, stop)) {
      if (seen->value.phase != pack::PreparationPhase::Ready) continue;
      if (const auto pack = services_.speech_pack.ready()) {
        (void)detector(*services_.settings.get_settings(), *pack);
        return;
      }
    }
  });
}

std::optional<RecordingConditions> DictationRecorder::conditions() {
  const auto [machine, revision] = services_.machine.get();
  // A microphone that an earlier dictation couldn't close isn't opened a second time.
  const bool stuck = !claimed_ && microphone::microphone_held();
  // A held microphone counts as stuck only while nobody has the claim; during a dictation or test
  // it is expected. The empty result never equals the conditions in a request, so prepare() and
  // the session's own checks fail on it.
  if (machine.asleep || machine.locked || stuck) return {};
  const auto settings = services_.settings.get_settings();
  return RecordingConditions{revision, settings->selected_microphone, settings->selected_channel};
}

bool DictationRecorder::try_is_idle() const {
  return !claimed_ && !microphone::microphone_held();
}

std::expected<std::unique_ptr<RecordingSession>, RecordingRefusal> DictationRecorder::prepare(
    const RecordingRequest& request) {
  if (*request.cancelled || conditions() != request.status) {
    return std::unexpected(RecordingRefusal::Stale);
  }
  const auto no_test = test_.cancel();
  // The test shares claimed_, so it has to be cancelled before this or the claim could be refused.
  // Each early return below destroys the claim, which frees the flag again.
  auto claim = MicrophoneClaim::take(claimed_);
  if (!claim) return std::unexpected(RecordingRefusal::Unavailable);

  const auto settings = services_.settings.get_settings();
  const auto no_model = [&](state::NoticeCode why) {
    services_.notices.raise(why, state::NoticeSource::Dictation, {}, request.dictation);
    return std::unexpected(RecordingRefusal::Unavailable);
  };
  // While the pack is still being checked the user can speak: it is needed for the text.
  const auto pack = services_.speech_pack.ready();
  // Only a running download counts as preparing, and it raises no notice. In any other phase the
  // user is told that there is no model.
  if (!pack && pack.error() == pack::PreparationError::Network) {
    const auto phase = services_.speech_pack.view().value().phase;
    if (phase != pack::PreparationPhase::Downloading) {
      return no_model(state::NoticeCode::NoModelSelected);
    }
    return std::unexpected(RecordingRefusal::Preparing);
  }
  // Stale lets the recording begin without the pack: the gate then uses the spectral detector, and
  // find_model does the waiting.
  if (!pack && pack.error() != pack::PreparationError::Stale) {
    return no_model(state::NoticeCode::ModelLoadFailed);
  }
  auto gate = SpeechGate::open(pack ? *detector(*settings, *pack) : *engine::spectral_vad());
  if (!gate) {
    base::log_diagnostic(base::LogLevel::Error, gate.error().text());
    return no_model(state::NoticeCode::ModelLoadFailed);
  }
  return std::make_unique<MicrophoneSession>(MicrophoneSession::Parts{
      .request = request,
      .claim = std::move(*claim),
      .gate = std::move(*gate),
      .recogniser = open_recogniser({}),
      .start_cue = settings->audio_feedback,
      .stop_cue = settings->audio_feedback_end.value_or(settings->audio_feedback),
      .cues = CueSounds(*settings),
      .quiet_playback = settings->mute_while_recording,
      .status = [this] { return conditions(); },
      .microphones = services_.microphones,
      .notices = services_.notices});
}

std::expected<void, state::MicrophoneError> DictationRecorder::select_microphone(
    std::optional<std::string> name) {
  return change_input([&](auto& all) { all.selected_microphone = name; });
}

std::expected<void, state::MicrophoneError> DictationRecorder::select_channel(
    std::optional<std::uint16_t> channel) {
  return change_input([&](auto& all) { all.selected_channel = channel; });
}

std::expected<void, state::MicrophoneError> DictationRecorder::change_input(
    const std::function<void(settings::AppSettings&)>& change) {
  // The claim is held for the length of the update, so the input can't change under a running
  // dictation, and none can be prepared meanwhile.
  const auto no_test = test_.cancel();
  const auto claim = MicrophoneClaim::take(claimed_);
  if (!claim) return std::unexpected(state::MicrophoneError::Busy);
  if (services_.settings.update(change)) return {};
  return std::unexpected(state::MicrophoneError::Storage);
}

// ---- The model ----

std::shared_ptr<recognition::AsrSession> DictationRecorder::open_recogniser(
    const std::optional<std::string>& language) {
  const auto settings = services_.settings.get_settings();
  return open_recogniser(*settings, language.value_or(settings->selected_language));
}

std::shared_ptr<recognition::AsrSession> DictationRecorder::open_recogniser(
    const settings::AppSettings& settings, const std::string& language) {
  // settings is captured by value because the caller's object, such as the local copy in
  // try_model(), may be gone when the callback runs. sleeps is the count at opening, not at
  // loading.
  const auto find_model = [this, settings, sleeps = services_.machine.value().sleeps](
                              const auto& wanted) -> recognition::ModelFound {
    auto pack = services_.speech_pack.ready();
    // Only Stale is worth waiting for. This polls every 20 ms until the pack is ready, another
    // error appears or the session is no longer wanted.
    while (!pack && pack.error() == pack::PreparationError::Stale && wanted()) {
      std::this_thread::sleep_for(20ms);
      pack = services_.speech_pack.ready();
    }
    if (!pack) return std::unexpected("there is no speech model");
    const auto model = chosen_model(settings.selected_model).value_or((*pack)->asr_path());
    return recognition::SpeechModelChoice{
        *pack, recognition::engine_launch_options(settings, model), sleeps};
  };
  return recognisers_.open(find_model,
                           {language, settings.expected_languages(), settings.chinese_script});
}

// None: the pack's.
std::optional<std::filesystem::path> DictationRecorder::chosen_model(const std::string& id) {
  if (id.empty()) return {};
  const auto path = services_.models.get_model_path(id);
  if (!path) {
    model_replaced(id, path.error());
    (void)services_.settings.update([&](settings::AppSettings& now) {
      // Cleared only if it still names this model, since another may have been chosen after the
      // settings were read.
      if (now.selected_model == id) now.selected_model.clear();
    });
    return {};
  }
  std::lock_guard lock(replaced_mutex_);
  // Trying it anew each time would cost seconds, and tell the user each time.
  return replaced_ == *path ? std::nullopt : std::optional(*path);
}

void DictationRecorder::model_replaced(const std::string& id, const std::string& why) {
  const auto model = services_.models.get_model_info(id);
  services_.notices.raise(state::NoticeCode::ModelLoadFailed, state::NoticeSource::Model,
                          model ? model->name + ": " + why : why);
}

std::expected<void, std::string> DictationRecorder::try_model(const std::string& id) {
  const auto path = services_.models.get_model_path(id);
  if (!path) return std::unexpected(path.error());
  {
    std::lock_guard lock(replaced_mutex_);
    // Forgets the earlier failure; otherwise chosen_model() would skip this file and the pack's
    // model would be loaded in its place.
    replaced_.reset();
  }
  // The id goes into a copy, so trying a model doesn't save it as the chosen one.
  settings::AppSettings settings = *services_.settings.get_settings();
  settings.selected_model = id;
  const auto session = open_recogniser(settings, settings.selected_language);
  session->load();
  const auto model = session->loaded_info();
  if (!model) return std::unexpected(model.error());
  session->retain();
  std::lock_guard lock(replaced_mutex_);
  // loaded_info() can succeed with another model standing in. The replaced callback has then
  // stored this path, which is how the failure shows.
  if (replaced_ == *path) return std::unexpected(why_replaced_);
  for (const auto source : {state::NoticeSource::Dictation, state::NoticeSource::Model}) {
    for (const auto code : {state::NoticeCode::ModelLoadFailed, state::NoticeCode::NoModelSelected})
      services_.notices.clear(source, code);
  }
  return {};
}

std::shared_ptr<const engine::VadModel> DictationRecorder::detector(
    const settings::AppSettings& settings, const ReadyPack& pack) {
  if (settings.vad_backend == settings::VadBackend::Earshot) return engine::spectral_vad();
  // Held across the load, so a dictation that begins while preparing_ is loading waits and then
  // gets the cached detector instead of loading a second one.
  std::lock_guard lock(detector_mutex_);
  if (detector_pack_ == pack) return detector_;
  auto loaded = engine::load_vad(pack->vad_path());
  if (!loaded) {  // no reason not to record
    base::log_diagnostic(base::LogLevel::Error, loaded.error().text());
    // The fallback isn't cached: detector_pack_ stays as it was, so the next call tries the file
    // again.
    return engine::spectral_vad();
  }
  detector_pack_ = pack;
  return detector_ = std::move(*loaded);
}

}  // namespace quillvox::recording
