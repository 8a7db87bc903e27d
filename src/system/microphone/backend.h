// What the recorder needs of a sound system: its input devices, and one stream of samples from each
// device that is opened.
#pragma once

#include <cstddef>
#include <cstdint>
#include <expected>
#include <memory>
#include <optional>
#include <span>
#include <string>
#include <vector>

namespace quillvox::microphone {

struct DeviceDescriptor {
  std::string id;    // stays the same while the device exists
  std::string name;  // for people, and what the settings keep
  std::string host;  // the sound system
  std::uint16_t default_channels = 0;
  bool is_default = false;

  bool operator==(const DeviceDescriptor&) const = default;
};

enum class BackendErrorKind : std::uint8_t {
  DeviceUnavailable,
  DeviceBusy,
  PermissionDenied,
  UnsupportedConfig,
  DeviceInvalidated,  // the stream ended, though the device may still be there
  Other,
};

struct BackendError {
  BackendErrorKind kind = BackendErrorKind::Other;
  std::string message;
};

// What an input tells about itself. All calls come from one thread of the back end, which must
// never wait for them; `released` is the last one.
class InputListener {
 public:
  virtual ~InputListener() = default;

  // The device is known but not open yet. False calls the opening off.
  virtual bool found(const DeviceDescriptor& device, std::uint32_t rate,
                     std::uint16_t channels) = 0;
  virtual void started() = 0;
  // Whole frames, with the device's channels interleaved.
  virtual void audio(std::span<const float> samples) = 0;
  virtual void overrun(std::size_t frames) = 0;  // so many were lost here
  virtual void finished() = 0;                   // the answer to InputStream::finish
  virtual void failed(BackendError error) = 0;   // no audio follows
  virtual void released() = 0;                   // nothing of the device is held any more
};

// An input that is open or being opened. The destructor ends it without waiting, at whatever stage
// it is; `released` confirms that.
class InputStream {
 public:
  virtual ~InputStream() = default;
  // Asks for everything that the device has heard up to now: `finished` is called once it was
  // handed over. The stream goes on.
  virtual void finish() = 0;
};

// Any thread may call it. It outlives its streams, and no call of it or of its streams waits for a
// listener.
class Microphones {
 public:
  virtual ~Microphones() = default;
  virtual std::expected<std::vector<DeviceDescriptor>, BackendError> list_input_devices() = 0;
  // Opens the device with this name or id, or the system's default one. Returns at once.
  virtual std::unique_ptr<InputStream> open_input(std::optional<std::string> wanted,
                                                  std::shared_ptr<InputListener> listener) = 0;
  // Whether the user lets programs use the microphone at all.
  virtual bool microphone_allowed() = 0;
};

// The system's sound server, for the whole process. The first call begins to connect to it, so that
// the first recording needn't wait for that.
Microphones& shared_microphones();

}  // namespace quillvox::microphone
