// Listens to one registration of the dictation key.
#pragma once

#include <expected>
#include <memory>
#include <thread>

#include "dictation/shortcut/press_handoff.h"
#include "system/keys/physical_registration.h"

namespace quillvox::shortcut {

// Registered as long as it lives. A dictation that the key has started ends with it.
class DictationKey {
 public:
  // The listener and the hand-off must outlive the key.
  static std::expected<std::unique_ptr<DictationKey>, keys::KeysError> listen(
      keys::Listener& listener, const keys::Hotkey& chord, PressHandoff& handoff);
  ~DictationKey() { gestures_.request_stop(); }

  const std::shared_ptr<keys::PhysicalGate>& gate() const { return registration_.gate(); }
  bool is_lost() const { return gate()->is_closed(); }

 private:
  DictationKey(keys::PhysicalRegistration registration, PressHandoff& handoff);

  // Goes last: the end of the registration wakes it.
  std::jthread gestures_;
  keys::PhysicalRegistration registration_;
};

}  // namespace quillvox::shortcut
