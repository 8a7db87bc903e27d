// Lets the user see how loud the chosen microphone hears them, before they dictate.
#pragma once

#include <atomic>
#include <expected>
#include <functional>
#include <memory>
#include <mutex>
#include <thread>

#include "dictation/recording/recording_session.h"
#include "dictation/state/microphone_test_view.h"
#include "system/microphone/recorder.h"

namespace quillvox::recording {

// Any thread may call it.
class MicrophoneTest {
 public:
  struct Parts {
    std::atomic<bool>& claimed;                                  // see MicrophoneClaim
    std::function<std::optional<RecordingConditions>()> status;  // a test ends when it changes
    microphone::Microphones& microphones;
    std::function<void(const state::MicrophoneTestView&)> changed;
    std::function<void(const state::MicrophoneLevel&)> heard;
  };
  explicit MicrophoneTest(Parts parts) : parts_(std::move(parts)) {}
  ~MicrophoneTest() { (void)cancel(); }

  std::expected<state::MicrophoneTestStart, state::MicrophoneError> start();
  std::expected<void, state::MicrophoneError> stop(const recordings::DictationId& token);
  // Ends the test, even one whose microphone is still being opened. None begins for as long as the
  // lock is held.
  [[nodiscard]] std::unique_lock<std::mutex> cancel();

  state::MicrophoneTestView view() const;

 private:
  struct Run;
  void listen(const std::stop_token& stop, Run& run);
  state::MicrophoneTestView show(state::MicrophoneTestPhase state,
                                 std::optional<recordings::DictationId> token = {},
                                 double level = 0);

  const Parts parts_;
  std::atomic<unsigned> cancels_ = 0;
  mutable std::mutex view_mutex_;
  state::MicrophoneTestView view_;
  std::mutex mutex_;  // held while a test is started or ended
  std::jthread listening_;
};

}  // namespace quillvox::recording
