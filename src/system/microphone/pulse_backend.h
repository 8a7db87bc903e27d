// Microphones through PulseAudio's protocol, which PipeWire speaks too.
#pragma once

#include <memory>

#include "system/microphone/backend.h"

namespace quillvox::microphone {

class PulseConnection;

// One thread talks to the server. It only ever waits for events, so no request can hang it; a
// connection that was lost is made anew by the next request.
class PulseBackend final : public Microphones {
 public:
  PulseBackend();
  ~PulseBackend() override;

  std::expected<std::vector<DeviceDescriptor>, BackendError> list_input_devices() override;
  std::unique_ptr<InputStream> open_input(std::optional<std::string> wanted,
                                          std::shared_ptr<InputListener> listener) override;
  bool microphone_allowed() override;

 private:
  std::unique_ptr<PulseConnection> connection_;
};

}  // namespace quillvox::microphone
