// Why a capture failed, in a closed set of kinds with texts for the log.
#pragma once

#include <chrono>
#include <cstdint>
#include <optional>
#include <string>
#include <string_view>

#include "base/log.h"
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
