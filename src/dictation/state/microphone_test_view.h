// What the pages see of a microphone test.
#pragma once

#include <optional>

#include "base/records.h"
#include "store/recordings/dictation_id.h"

namespace quillvox::state {

// Idle is the zero value and the one a new view starts with. The words in TEXTS are what the pages
// see, so they can't be changed on this side alone.
enum class MicrophoneTestPhase : std::uint8_t { Idle, Opening, Ready, Error };
TEXTS(MicrophoneTestPhase, {Idle, "idle"}, {Opening, "opening"}, {Ready, "ready"}, {Error, "error"})

struct MicrophoneTestView {
  static constexpr std::string_view event_name = "microphone-test-state";
  MicrophoneTestPhase state = MicrophoneTestPhase::Idle;
  std::optional<recordings::DictationId> token;  // absent while idle
  records::Counter revision;
  double level = 0;  // above 0 only when ready
};
RECORD(MicrophoneTestView, FIELD(state), FIELD(token), FIELD(revision), FIELD(level))

struct MicrophoneLevel {
  // Carries no phase. The token isn't optional here, unlike in the view above, so a level without
  // a test can't be expressed.
  static constexpr std::string_view event_name = "microphone-test-level";
  recordings::DictationId token;
  records::Counter revision;
  double level = 0;
};
RECORD(MicrophoneLevel, FIELD(token), FIELD(revision), FIELD(level))

struct MicrophoneTestStart {
  // Has no event_name, unlike the two structs above, but the same types of token and revision, so
  // its values can be compared with theirs.
  recordings::DictationId token;
  records::Counter revision;
};
RECORD(MicrophoneTestStart, FIELD(token), FIELD(revision))

enum class MicrophoneError : std::uint8_t {
  Busy,  // a dictation or another test has the microphone
  Stale,
  Device,
  PermissionDenied,
  CloseFailed,
  Storage,
};
// These texts keep the capitals of the enumerators, while those of the phases are in lower case.
TEXTS(MicrophoneError, {Busy, "Busy"}, {Stale, "Stale"}, {Device, "Device"},
      {PermissionDenied, "PermissionDenied"}, {CloseFailed, "CloseFailed"}, {Storage, "Storage"})

}  // namespace quillvox::state
