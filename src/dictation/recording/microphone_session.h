// The RecordingSession that the program uses: records one dictation, from the microphone to its
// closed files on the disk.
#pragma once

#include <atomic>
#include <functional>
#include <memory>

#include "dictation/recording/quiet_playback.h"
#include "dictation/recording/recording_cues.h"
#include "dictation/recording/recording_session.h"
#include "dictation/recording/recording_sink.h"
#include "dictation/state/notice_store.h"

namespace quillvox::recording {

// The right to open the microphone. One dictation or test holds it at a time.
class MicrophoneClaim {
 public:
  static std::optional<MicrophoneClaim> take(std::atomic<bool>& taken) {
    if (taken.exchange(true)) return {};
    return MicrophoneClaim(taken);
  }
  ~MicrophoneClaim() {
    if (taken_) *taken_ = false;
  }
  MicrophoneClaim(MicrophoneClaim&& other) noexcept
      : taken_(std::exchange(other.taken_, nullptr)) {}

 private:
  explicit MicrophoneClaim(std::atomic<bool>& taken) : taken_(&taken) {}
  std::atomic<bool>* taken_;
};

// A channel that the device lacks was chosen for another one, and doesn't count.
std::expected<std::unique_ptr<microphone::Recorder>, microphone::MicrophoneFailure> open_recorder(
    microphone::Microphones& microphones, microphone::RecorderOptions options,
    std::optional<std::uint16_t> channel, const microphone::Recorder::FailureHandler& on_failure);

class MicrophoneSession final : public RecordingSession {
 public:
  struct Parts {
    RecordingRequest request;
    std::optional<MicrophoneClaim> claim;  // until the microphone is closed
    SpeechGate gate;
    std::shared_ptr<recognition::AsrSession> recogniser;
    bool start_cue, stop_cue;
    CueSounds cues;
    bool quiet_playback;  // of other programs

    std::function<std::optional<RecordingConditions>()> status;  // as it is now
    microphone::Microphones& microphones;
    state::NoticeStore& notices;
  };
  explicit MicrophoneSession(Parts parts) : parts_(std::move(parts)) {}
  ~MicrophoneSession() override { signals_->recording = false; }

  std::expected<void, RecordingRefusal> open(recordings::Recording files) override;
  std::string_view trouble() const override { return trouble_; }
  bool still_current() const override;
  RecordingMoment now() override;
  const base::Watch<recordings::RecordingProgress>& progress() const override {
    return signals_->progress;
  }
  void request_interruption() override { signals_->failed = true; }
  void close_microphone() override;
  std::expected<recordings::RecordingCheck, recordings::CloseFailure> close() override;
  const std::shared_ptr<recognition::AsrSession>& recogniser() const override {
    return parts_.recogniser;
  }

 private:
  bool is_unchanged() const { return parts_.status() == parts_.request.status; }
  RecordingRefusal refuse(const microphone::MicrophoneFailure& failure);
  void notify(state::NoticeCode notice, std::optional<std::string> detail = {});

  // How the recording ended.
  struct Closing {
    std::expected<microphone::RecorderOutcome, microphone::MicrophoneFailure> outcome;
    std::uint32_t rate;
    bool closed;       // the microphone
    bool was_current;  // until the end
  };

  Parts parts_;
  // The recorder may still use these when the session is gone.
  const std::shared_ptr<RecordingSignals> signals_ = std::make_shared<RecordingSignals>();
  std::shared_ptr<RecordingSessionSink> sink_;
  std::unique_ptr<microphone::Recorder> recorder_;
  std::optional<QuietPlayback> quiet_playback_;
  std::optional<Closing> closing_;
  std::string_view trouble_;
};

}  // namespace quillvox::recording
