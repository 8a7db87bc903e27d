// Whether a key works, for whoever shows it.
#pragma once

#include "base/records.h"

namespace quillvox::shortcut {

enum class RegistrationState : std::uint8_t { Available, Conflict, Unavailable };
TEXTS(RegistrationState, {Available, "available"}, {Conflict, "conflict"},
      {Unavailable, "unavailable"})

struct ShortcutStatus {
  RegistrationState state = RegistrationState::Unavailable;
  std::optional<std::string> binding_label;  // such as "ctrl_left"; only of an available one
};
RECORD(ShortcutStatus, FIELD(state), FIELD(binding_label, "bindingLabel"))

struct ShortcutStates {
  ShortcutStatus record;  // the dictation key
  RegistrationState copy_last = RegistrationState::Unavailable;
  RegistrationState repeat_last = RegistrationState::Unavailable;
  ShortcutStatus voice_edit;  // none: any dictation can be meant for what is selected
};
RECORD(ShortcutStates, FIELD(record), FIELD(copy_last, "copyLast"),
       FIELD(repeat_last, "repeatLast"), FIELD(voice_edit, "voiceEdit"))

}  // namespace quillvox::shortcut
