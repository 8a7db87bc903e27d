// Recording from a microphone: open one, record into a sink, stop, close.
//
// Every spoken sample reaches the sink, or the outcome says how many didn't. A failure (device
// lost, silence of the device, a sink that doesn't return, a system sleep) is reported once, by the
// failure handler and by the outcome. No call waits longer than its limit in RecorderConfig.
#pragma once

#include <chrono>
#include <cstddef>
#include <cstdint>
#include <expected>
#include <functional>
#include <memory>
#include <optional>
#include <span>
#include <string>

#include "system/microphone/backend.h"
#include "system/microphone/failure.h"

namespace quillvox::microphone {

struct RecorderConfig {
  std::chrono::nanoseconds open_timeout = std::chrono::seconds(10);
  std::chrono::nanoseconds close_timeout = std::chrono::seconds(5);
  std::chrono::nanoseconds delivery_exit_timeout = std::chrono::seconds(1);
  std::chrono::nanoseconds first_audio_timeout = std::chrono::seconds(10);
  // Also how long the process must have stood still to count as suspended.
  std::chrono::nanoseconds callback_stall_timeout = std::chrono::seconds(5);
  // Also how much audio waits for a slow sink before any is lost.
  std::chrono::nanoseconds delivery_stall_timeout = std::chrono::seconds(10);
  std::chrono::nanoseconds pause_ack_timeout = std::chrono::seconds(2);  // for the last samples
  std::chrono::nanoseconds stop_deadline = std::chrono::seconds(5);  // must exceed the one before
  std::chrono::nanoseconds device_poll_interval = std::chrono::milliseconds(50);
};

struct RecorderOptions {
  std::size_t frames_per_chunk = 480;
  std::optional<std::string> device = {};  // by its name or id; none: the default
  std::uint32_t sample_rate = 16000;
  std::optional<std::uint16_t> channel = {};  // from 0; none: the mean of all
  // Asked again and again while the device is being opened; false gives that up.
  std::function<bool()> wanted = {};
};

struct AudioChunk {
  // Always frames_per_chunk long: the last chunk is filled up with zeros.
  std::span<const float> samples;
  std::size_t frames;  // how many of them are real
};

class SampleSink {
 public:
  virtual ~SampleSink() = default;
  // Called on the recorder's delivery thread, in order. It may take its time, since audio is kept
  // for it meanwhile. An exception ends the recording, not the recorder.
  virtual void deliver(const AudioChunk& chunk) = 0;
};

// How a recording ended.
struct RecorderOutcome {
  std::optional<MicrophoneFailure> failure;  // the capture failed before the recording was complete
  std::optional<std::string> sink_error;     // the sink threw this
  std::uint64_t frames_delivered = 0;
  std::uint64_t dropped_frames = 0;  // lost because the sink was too slow, at the device's rate
  std::uint64_t overruns = 0;        // holes that the sound system reported

  bool clean_end() const { return !failure && !sink_error && dropped_frames == 0 && overruns == 0; }
};

// An open microphone, owned by its caller. Any thread may call it, the sink's included; only stop()
// is refused there.
class Recorder {
 public:
  // Called once, on a thread of its own, when an open capture fails; perhaps after the recorder is
  // gone. A recorder that has failed can only be stopped and closed.
  using FailureHandler = std::function<void(const MicrophoneFailure&)>;

  static std::expected<std::unique_ptr<Recorder>, MicrophoneFailure> open(
      Microphones& backend, RecorderOptions options, FailureHandler on_failure,
      RecorderConfig config = {});
  ~Recorder();  // closes

  // The first recording begins with what was heard since the recorder was opened, later ones with
  // this moment.
  std::expected<void, MicrophoneFailure> start(std::shared_ptr<SampleSink> sink);

  // Ends the recording at this moment and returns when the sink has all that was spoken before.
  // The recorder lets go of the sink then. Only after SinkStalled may it still be inside the sink.
  std::expected<RecorderOutcome, MicrophoneFailure> stop();

  // Discards a running recording. After CloseTimedOut the microphone may still be held.
  std::expected<void, MicrophoneFailure> close();

  std::uint32_t native_rate() const;  // of the device

 private:
  class Capture;
  explicit Recorder(std::shared_ptr<Capture> capture) : capture_(std::move(capture)) {}
  std::shared_ptr<Capture> capture_;
};

// Whether this process may still hold a microphone: false once every recorder's stream is released,
// those included whose opening or closing timed out.
bool microphone_held();

// The system is about to sleep: openings under way fail rather than return a stream that died with
// the sleep.
void invalidate_inputs();

}  // namespace quillvox::microphone
