// What the pages are told about the running dictation. The job coordinator fills these in, the
// reporter in dictation/recording sends them.
#pragma once

#include "base/records.h"
#include "dictation/state/result_view.h"
#include "store/recordings/recording.h"

namespace quillvox::state {

enum class DictationPhase : std::uint8_t {
  Idle,
  Opening,  // the microphone
  Quiet,    // it records, and nobody speaks
  Speech,
  Stopping,
  Processing,  // the recording becomes text
  Publishing,  // the text is stored and on its way into its window
  Proposal,
  Manual,    // over; the text can be had from the indicator
  Retained,  // over without a text; the recording is kept
};
TEXTS(DictationPhase, {Idle, "idle"}, {Opening, "opening"}, {Quiet, "quiet"}, {Speech, "speech"},
      {Stopping, "stopping"}, {Processing, "processing"}, {Publishing, "publishing"},
      {Proposal, "proposal"}, {Manual, "manual"}, {Retained, "retained"})

enum class DictationStyle : std::uint8_t { Hold, HandsFree };
TEXTS(DictationStyle, {Hold, "Hold"}, {HandsFree, "HandsFree"})

enum class DictationKind : std::uint8_t { Dictation, VoiceEdit };
TEXTS(DictationKind, {Dictation, "dictation"}, {VoiceEdit, "voice_edit"})

enum class DictationOrigin : std::uint8_t { Ordinary, OnboardingTrial };
TEXTS(DictationOrigin, {Ordinary, "ordinary"}, {OnboardingTrial, "onboarding_trial"})

enum class PublicationState : std::uint8_t {
  None,
  Staged,
  CommitPending,
  Committed,
  Released,
  Unknown,
};
TEXTS(PublicationState, {None, "none"}, {Staged, "staged"}, {CommitPending, "commit_pending"},
      {Committed, "committed"}, {Released, "released"}, {Unknown, "unknown"})

// Shown for some seconds after a dictation that ended, or couldn't begin.
enum class IndicatorFeedback : std::uint8_t { Silent, Cancelled, Done, Mic, Loading, Network };
TEXTS(IndicatorFeedback, {Silent, "silent"}, {Cancelled, "cancelled"}, {Done, "done"}, {Mic, "mic"},
      {Loading, "loading"}, {Network, "network"})

// Token, style, kind and origin are absent in the phase "idle", and only there; only there may be
// feedback.
struct DictationView {
  static constexpr std::string_view event_name = "capture-state";
  std::optional<recordings::DictationId> token;
  records::Counter revision;  // grows with every change
  DictationPhase phase = DictationPhase::Idle;
  std::optional<DictationStyle> style;
  std::optional<DictationKind> kind;
  std::optional<DictationOrigin> origin;
  std::optional<records::Counter> elapsed_ms;  // stands still once the recording is over
  bool can_finish = false;                     // by the button: the key isn't held
  bool can_request_original = false;
  bool original_ready = false;
  bool original_requested = false;
  PublicationState publication_state = PublicationState::None;
  std::optional<IndicatorFeedback> indicator_feedback;
};
RECORD(DictationView, FIELD(token), FIELD(revision), FIELD(phase), FIELD(style), FIELD(kind),
       FIELD(origin), FIELD(elapsed_ms, "elapsedMs"), FIELD(can_finish, "canFinish"),
       FIELD(can_request_original, "canRequestOriginal"), FIELD(original_ready, "originalReady"),
       FIELD(original_requested, "originalRequested"), FIELD(publication_state, "publicationState"),
       FIELD(indicator_feedback, "indicatorFeedback", Omit))

// The level meter of a dictation.
struct DictationSignal {
  static constexpr std::string_view event_name = "capture-signal";
  recordings::DictationId token;
  records::Counter revision;  // grows with every signal
  bool speech = false;
  double normalized_level = 0;  // 0 to 1
};
RECORD(DictationSignal, FIELD(token), FIELD(revision), FIELD(speech),
       FIELD(normalized_level, "normalizedLevel"))

// What was said so far, as it was recognised, while somebody still speaks.
struct StreamTextEvent {
  static constexpr std::string_view event_name = "stream-text-event";
  std::string committed;  // stays
  std::string tentative;  // follows it, and may still change
};
RECORD(StreamTextEvent, FIELD(committed), FIELD(tentative))

}  // namespace quillvox::state
