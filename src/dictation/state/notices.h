// What the pages are told about problems and about how a dictation ended.
#pragma once

#include "store/recordings/dictation_id.h"

namespace quillvox::state {

enum class NoticeLevel : std::uint8_t {
  Error,    // nothing came out, or the program can't do its job
  Warning,  // the user got a result, but not the one they set up
};
TEXTS(NoticeLevel, {Error, "error"}, {Warning, "warning"})

// Each source has one slot among the active notices. Only those of a dictation show on the
// indicator: a file job ends while the user is doing something else, and the model is switched in
// the settings or the tray.
enum class NoticeSource : std::uint8_t { Dictation, File, Model, Autostart, Update };
TEXTS(NoticeSource, {Dictation, "dictation"}, {File, "file"}, {Model, "model"},
      {Autostart, "autostart"}, {Update, "update"})

// The pages hold the wording of each.
enum class NoticeCode : std::uint8_t {
  AutostartFailed,
  TranscriptionFailed,
  NoWordsFound,  // although somebody spoke
  PasteFailed,
  PasteBlockedElevated,
  NoMicrophone,
  MicrophoneSilent,
  MicPermissionDenied,
  RecordingFailed,
  ModelLoadFailed,
  NoModelSelected,
  OwnModelFailed,       // the user's; the program's dictates
  SelectionEditFailed,  // what was selected stays as it is
  PostProcessFailed,
  FileTranscriptionFailed,
  FilePostProcessFailed,
  UpdateFailed,  // the version before it is back
};
TEXTS(NoticeCode, {AutostartFailed, "AutostartFailed"},
      {TranscriptionFailed, "TranscriptionFailed"}, {NoWordsFound, "NoWordsFound"},
      {PasteFailed, "PasteFailed"}, {PasteBlockedElevated, "PasteBlockedElevated"},
      {NoMicrophone, "NoMicrophone"}, {MicrophoneSilent, "MicrophoneSilent"},
      {MicPermissionDenied, "MicPermissionDenied"}, {RecordingFailed, "RecordingFailed"},
      {ModelLoadFailed, "ModelLoadFailed"}, {NoModelSelected, "NoModelSelected"},
      {OwnModelFailed, "OwnModelFailed"}, {SelectionEditFailed, "SelectionEditFailed"},
      {PostProcessFailed, "PostProcessFailed"},
      {FileTranscriptionFailed, "FileTranscriptionFailed"},
      {FilePostProcessFailed, "FilePostProcessFailed"}, {UpdateFailed, "UpdateFailed"})

// What is left of a recording that failed.
enum class SavedAudio : std::uint8_t { None, Recoverable };
TEXTS(SavedAudio, {None, "none"}, {Recoverable, "recoverable"})

struct Notice {
  NoticeCode code{};
  NoticeLevel level{};
  NoticeSource source{};
  std::optional<std::string> detail;  // what only the core knows: a model's name, a raw error
  std::optional<recordings::DictationId> token;  // the dictation it belongs to
  std::optional<SavedAudio> saved_audio;
};
RECORD(Notice, FIELD(code), FIELD(level), FIELD(source), FIELD(detail), FIELD(token, Omit),
       FIELD(saved_audio, "savedAudio", Omit))

struct NoticesChanged {
  static constexpr std::string_view event_name = "notices-changed";
  std::vector<Notice> notices;   // all active ones, newest first
  std::optional<Notice> raised;  // none when a notice was cleared
};
RECORD(NoticesChanged, FIELD(notices), FIELD(raised))

enum class TranscriptionOutcome : std::uint8_t {
  Typed,
  Empty,   // nothing was heard, so nothing was typed
  Silent,  // the microphone sent only digital silence
  Failed,
};
TEXTS(TranscriptionOutcome, {Typed, "typed"}, {Empty, "empty"}, {Silent, "silent"},
      {Failed, "failed"})

// Sent when a dictation finishes, not when it is cancelled.
struct TranscriptionCompleteEvent {
  static constexpr std::string_view event_name = "transcription-complete-event";
  TranscriptionOutcome outcome{};
  double audio_seconds = 0;
  double wait_seconds = 0;
};
RECORD(TranscriptionCompleteEvent, FIELD(outcome), FIELD(audio_seconds), FIELD(wait_seconds))

}  // namespace quillvox::state
