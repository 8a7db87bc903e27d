// Records dictations: owns the microphone while one is spoken, and the recogniser that turns it
// into text.
#pragma once

#include <atomic>
#include <filesystem>
#include <memory>
#include <mutex>
#include <thread>

#include "base/watch.h"
#include "dictation/recording/microphone_test.h"
#include "dictation/recording/recording_session.h"
#include "dictation/state/notice_store.h"
#include "speech/engine/voice_activity.h"
#include "speech/models/model_manager.h"
#include "speech/pack/speech_pack.h"
#include "speech/recognition/asr_retention.h"
#include "store/settings/settings_store.h"
#include "system/desktop/session_watch.h"
#include "system/microphone/backend.h"

namespace quillvox::recording {

// Start-up makes one; it outlives the job coordinator. Any thread may call it.
class DictationRecorder final : public DictationAudio {
 public:
  // All of it outlives this object.
  struct Services {
    settings::SettingsStore& settings;
    pack::SpeechPack& speech_pack;
    models::ModelManager& models;
    state::NoticeStore& notices;
    base::Watch<desktop::SessionState>& machine;
    engine::EngineHandle engine;  // for dictations alone
    microphone::Microphones& microphones = microphone::shared_microphones();
    std::function<void(const state::MicrophoneTestView&)> test_changed = [](const auto&) {};
    std::function<void(const state::MicrophoneLevel&)> test_heard = [](const auto&) {};
  };
  explicit DictationRecorder(Services services);

  std::optional<RecordingConditions> conditions() override;
  std::expected<std::unique_ptr<RecordingSession>, RecordingRefusal> prepare(
      const RecordingRequest& request) override;
  std::shared_ptr<recognition::AsrSession> open_recogniser(
      const std::optional<std::string>& language) override;
  bool try_is_idle() const override;

  // By its name; none stands for the system's choice. Not during a dictation, which would end.
  std::expected<void, state::MicrophoneError> select_microphone(std::optional<std::string> name);
  // One channel of it; none stands for the average of all.
  std::expected<void, state::MicrophoneError> select_channel(std::optional<std::uint16_t> channel);
  MicrophoneTest& test() { return test_; }  // which gives way to dictations

  // Loads a model, which takes seconds, so that the next dictation finds it ready. The error is for
  // the user.
  std::expected<void, std::string> try_model(const std::string& id);
  recognition::AsrRetention& recognisers() { return recognisers_; }
  engine::EngineSupervisor& engine() { return *services_.engine; }

 private:
  using ReadyPack = std::shared_ptr<const pack::VerifiedPack>;
  std::shared_ptr<const engine::VadModel> detector(const settings::AppSettings& settings,
                                                   const ReadyPack& pack);
  std::shared_ptr<recognition::AsrSession> open_recogniser(const settings::AppSettings& settings,
                                                           const std::string& language);
  std::expected<void, state::MicrophoneError> change_input(
      const std::function<void(settings::AppSettings&)>& change);
  std::optional<std::filesystem::path> chosen_model(const std::string& id);
  void model_replaced(const std::string& id, const std::string& why);

  const Services services_;
  std::atomic<bool> claimed_ = false;  // by whoever may open the microphone

  std::mutex detector_mutex_;  // held while a detector is loaded
  ReadyPack detector_pack_;
  std::shared_ptr<const engine::VadModel> detector_;

  std::mutex replaced_mutex_;
  std::optional<std::filesystem::path> replaced_;  // a model that couldn't be loaded
  std::string why_replaced_;

  recognition::AsrRetention recognisers_;
  MicrophoneTest test_;
  base::Subscription on_sleep_;
  std::jthread preparing_;  // loads the detector before the first dictation wants it; last member
};

}  // namespace quillvox::recording
