/*
 * Holds the wording and log level for each kind of microphone failure, and builds the message for
 * a particular one. The kind is the index into a single table, from which the name, the level and
 * the sentence are taken. Errors of the back end enter through from_open_error(), which maps them
 * to a kind and keeps their message as the detail that text() appends.
 */
#include "system/microphone/failure.h"

#include "system/microphone/log.h"
#include "system/microphone/microphone_access.h"

namespace quillvox::microphone {
namespace {

struct KindTexts {
  std::string_view name;
  std::string_view text;
  std::string_view after_device;  // follows the device's name; empty: the device isn't to blame
  base::LogLevel level;
};

constexpr auto kWarn = base::LogLevel::Warn;
constexpr auto kError = base::LogLevel::Error;

// In the order of MicrophoneFailureKind.
constexpr KindTexts kKinds[] = {
    {"DeviceUnavailable", "no input device is available", "is not available", kError},
    {"DeviceBusy", "the input device is in use by another application",
     "is in use by another application", kError},
    {"PermissionDenied", "microphone access was denied", "access was denied", kWarn},
    {"UnsupportedFormat", "the requested format is not supported",
     "cannot deliver the requested format", kError},
    {"InvalidChannel", "the requested channel does not exist", "has no such channel", kError},
    {"OpenTimedOut", "the input device did not finish opening in time",
     "did not finish opening in time", kError},
    {"NoAudio", "the input device never delivered audio", "never delivered audio", kWarn},
    {"DeviceLost", "the input device disconnected", "disconnected", kWarn},
    {"StreamInvalidated", "the input stream was invalidated", "stream was invalidated", kWarn},
    {"Stalled", "the input device stopped delivering audio", "stopped delivering audio", kWarn},
    {"SinkStalled", "the sink stopped returning", "", kError},
    {"Backend", "the audio backend reported an error", "reported an error", kWarn},
    {"Processing", "audio processing failed (a bug in tamsel-recorder)", "", kError},
    {"AlreadyRecording", "a recording is already active", "", kError},
    {"NotRecording", "there is no recording to stop", "", kError},
    {"StopFromSink", "stop cannot be called from inside the sink", "", kError},
    {"CloseTimedOut", "the input device did not finish closing in time",
     "did not finish closing in time", kError},
};
// Catches a missing or surplus row as long as CloseTimedOut is the last kind. Two swapped rows
// would pass, so a new kind needs its row at the same position.
static_assert(std::size(kKinds) ==
              static_cast<std::size_t>(MicrophoneFailureKind::CloseTimedOut) + 1);

const KindTexts& texts_of(MicrophoneFailureKind kind) {
  return kKinds[static_cast<std::size_t>(kind)];
}

}  // namespace

std::string_view name_of(MicrophoneFailureKind kind) {
  return texts_of(kind).name;
}

base::LogLevel log_level_of(MicrophoneFailureKind kind) {
  return texts_of(kind).level;
}

// A device called Desk on the host ALSA that is busy, with the detail "x", gives "Desk (ALSA) is
// in use by another application: x". Without a device, or for a kind that has no wording for one,
// the general sentence is used.
std::string MicrophoneFailure::text() const {
  const auto& texts = texts_of(kind);
  std::string result;
  if (device && !texts.after_device.empty()) {
    result = device->name + " (" + device->host + ") ";
    result += texts.after_device;
  } else {
    result = texts.text;
  }
  if (stream_time) result += " " + in_seconds(*stream_time) + " s into the stream";
  if (!detail.empty()) result += ": " + detail;
  return result;
}

void MicrophoneFailure::add_permission_advice() {
  std::string advice(microphone::microphone_permission_advice());
  // The advice goes in front, and what the back end said follows after a colon.
  detail = detail.empty() ? advice : advice + ": " + detail;
}

MicrophoneFailure MicrophoneFailure::from_open_error(BackendError error,
                                                     std::optional<DeviceDescriptor> device) {
  // What isn't matched below stays Backend: UnsupportedConfig, DeviceInvalidated and Other.
  auto kind = MicrophoneFailureKind::Backend;
  if (error.kind == BackendErrorKind::DeviceUnavailable)
    kind = MicrophoneFailureKind::DeviceUnavailable;
  if (error.kind == BackendErrorKind::DeviceBusy) kind = MicrophoneFailureKind::DeviceBusy;
  if (error.kind == BackendErrorKind::PermissionDenied)
    kind = MicrophoneFailureKind::PermissionDenied;
  MicrophoneFailure failure{kind, std::move(error.message), std::move(device)};
  // Comes after the message has become the detail, because the advice is joined to it.
  if (kind == MicrophoneFailureKind::PermissionDenied) failure.add_permission_advice();
  return failure;
}

}  // namespace quillvox::microphone
