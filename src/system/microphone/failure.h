// Why a capture failed, in a closed set of kinds with texts for the log.
#pragma once

#include <chrono>
#include <cstdint>
#include <optional>
#include <string>
#include <string_view>

#include "base/log.h"
#include "base/records.h"
#include "system/microphone/backend.h"

namespace quillvox::microphone {

enum class MicrophoneFailureKind : std::uint8_t {
  DeviceUnavailable,
  DeviceBusy,
  PermissionDenied,
  UnsupportedFormat,
  InvalidChannel,
  OpenTimedOut,
  NoAudio,
  DeviceLost,
  StreamInvalidated,
  Stalled,
  SinkStalled,
  Backend,
  Processing,
  AlreadyRecording,
  NotRecording,
  StopFromSink,
  CloseTimedOut,
};
// As reports on the program name them.
TEXTS(MicrophoneFailureKind, {DeviceUnavailable, "audio_device_unavailable"},
      {DeviceBusy, "audio_device_busy"}, {PermissionDenied, "audio_permission_denied"},
      {UnsupportedFormat, "audio_unsupported_format"}, {InvalidChannel, "audio_invalid_channel"},
      {OpenTimedOut, "audio_open_timeout"}, {NoAudio, "audio_no_data"},
      {DeviceLost, "audio_device_lost"}, {StreamInvalidated, "audio_stream_invalidated"},
      {Stalled, "audio_stalled"}, {SinkStalled, "audio_sink_stalled"}, {Backend, "audio_backend"},
      {Processing, "audio_processing"}, {AlreadyRecording, "audio_recorder_state"},
      {NotRecording, "audio_recorder_state"}, {StopFromSink, "audio_recorder_state"},
      {CloseTimedOut, "audio_close_timeout"})
std::string_view name_of(MicrophoneFailureKind kind);
base::LogLevel log_level_of(MicrophoneFailureKind kind);

struct MicrophoneFailure {
  MicrophoneFailureKind kind;
  std::string detail = {};                                   // may be empty
  std::optional<DeviceDescriptor> device = {};               // when one was found
  std::optional<std::chrono::nanoseconds> stream_time = {};  // since the stream started

  std::string text() const;
  void add_permission_advice();

  // For an error while the input is being opened.
  static MicrophoneFailure from_open_error(BackendError error,
                                           std::optional<DeviceDescriptor> device);
};

}  // namespace quillvox::microphone
