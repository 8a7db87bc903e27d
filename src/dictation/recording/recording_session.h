// The border between the job coordinator and the recording of dictations: interfaces alone, which
// microphone_session.h, dictation_recorder.h and the coordinator implement. Recording owns the
// microphone, the speech gate and the recogniser; the coordinator decides which dictation uses
// them, and when:
//
//   auto conditions = audio.conditions();                   // the key goes down
//   auto session = audio.prepare({dictation, *conditions, cancelled});
//   session->open(std::move(files));                        // the user speaks
//   session->close_microphone();                            // the key goes up
//   auto recording = session->close();
//   session->recogniser()->submit(...);                     // window by window
//   session->recogniser()->retain();                        // the next dictation may reuse it
//
// Any thread may call any member, unless it says otherwise. What blocks says so.
#pragma once

#include <atomic>
#include <cstdint>
#include <expected>
#include <functional>
#include <memory>
#include <optional>
#include <stop_token>
#include <string>

#include "base/watch.h"
#include "dictation/state/dictation_view.h"
#include "speech/recognition/asr_session.h"
#include "store/recordings/recording.h"
#include "store/recordings/recording_progress.h"

namespace quillvox::recording {

using recordings::DictationId;

// Why a dictation can't be recorded. The notice that goes with it has been raised already.
enum class RecordingRefusal : std::uint8_t {
  Microphone,   // it can't be opened
  Stale,        // cancelled, or the status it was prepared for holds no longer
  Preparing,    // the speech pack is on its way
  Unavailable,  // the microphone is taken, or the speech pack can't be used
};
// As reports on the program name them.
TEXTS(RecordingRefusal, {Microphone, "capture_open_failed"}, {Stale, "capture_start_cancelled"},
      {Preparing, "audio_pack_unavailable"}, {Unavailable, "capture_busy"})

// What a dictation relies on from the key press on. Once it differs, the capture is void.
struct RecordingConditions {
  std::uint64_t session = 0;  // changes when the machine sleeps, and when the session is locked
  std::optional<std::string> microphone;  // as the settings name it
  std::optional<std::uint16_t> channel;   // of the microphone
  bool operator==(const RecordingConditions&) const = default;
};

// ---- What the coordinator asks of recording ----

// A moment of a running recording.
struct RecordingMoment {
  bool active = false;  // false: it can't go on and must be ended, since the microphone failed, the
                        // disk took no more or another microphone was chosen
  bool abandoned = false;  // it must be ended, since the screen was locked or the machine slept
  bool started = false;    // the first audio has arrived
  struct Level {
    bool speech = false;
    float level = 0;  // 0 to 1
  };
  std::optional<Level> level;  // what came since the last snapshot
};

// One dictation's recording. Dropped at any point, it closes the microphone and frees it for the
// next one. The members that don't block are called with the coordinator's lock held, so they never
// call the coordinator.
class RecordingSession {
 public:
  virtual ~RecordingSession() = default;

  // Opens the microphone and records into the files until close_microphone(). Blocks until audio
  // can come, seconds at worst; raising the request's cancel flag ends that wait soon. After a
  // refusal nothing is left open.
  virtual std::expected<void, RecordingRefusal> open(recordings::Recording files) = 0;

  // What kept the microphone from opening, as reports on the program name it. Empty: nothing did.
  virtual std::string_view trouble() const { return {}; }

  // Whether all that it was prepared for still holds, so that its text may be delivered.
  virtual bool still_current() const = 0;
  virtual RecordingMoment now() = 0;
  virtual const base::Watch<recordings::RecordingProgress>& progress()
      const = 0;  // of this session

  // What is recorded from here on isn't trusted; the recording ends as "device stopped".
  virtual void request_interruption() = 0;
  // Once each, after a successful open(). Both block, the second one for the disk. The next
  // dictation may have the microphone as soon as it is closed.
  virtual void close_microphone() = 0;
  virtual std::expected<recordings::RecordingCheck, recordings::CloseFailure> close() = 0;

  virtual const std::shared_ptr<recognition::AsrSession>& recogniser() const = 0;
};

struct RecordingRequest {
  DictationId dictation;
  RecordingConditions status;                          // as it was when the key went down
  std::shared_ptr<const std::atomic<bool>> cancelled;  // raised by the coordinator, never lowered
};

// The part of `DictationRecorder` that the coordinator uses.
class DictationAudio {
 public:
  virtual ~DictationAudio() = default;

  // Nothing when no dictation can be recorded now, as behind a locked screen.
  virtual std::optional<RecordingConditions> conditions() = 0;

  // Claims the microphone for this dictation and makes ready all that it needs, without opening it
  // yet. Blocks for some milliseconds; a second at worst, when a speech pack is used first.
  virtual std::expected<std::unique_ptr<RecordingSession>, RecordingRefusal> prepare(
      const RecordingRequest& request) = 0;

  // For recordings of earlier dictations: a recogniser without a microphone. Without a language it
  // gets the one of the settings.
  virtual std::shared_ptr<recognition::AsrSession> open_recogniser(
      const std::optional<std::string>& language) = 0;
  // No dictation uses the microphone.
  virtual bool try_is_idle() const = 0;
};

// ---- What recording asks of the coordinator ----

struct DictationReport {
  state::DictationView view;
  std::optional<state::DictationSignal> signal;  // while the microphone is open
  std::optional<DictationId> failed;             // its reading says that it can't go on
};

// Implemented by the job coordinator, which outlives the reporter.
class RecordingOwner {
 public:
  virtual ~RecordingOwner() = default;

  // For the reporter alone, every 40 ms while somebody records: this look also moves the dictation
  // from "opening" on to "quiet" and "speech". Takes microseconds.
  virtual DictationReport drive_status() = 0;
  // Blocks until the view has another revision than `seen`.
  virtual void await_change(std::uint64_t seen, const std::stop_token& stop) = 0;

  // The microphone gave out: the dictation's text won't be pasted by itself. False when it doesn't
  // record (any more); then there is nothing to tell the user either.
  virtual bool interrupt(const DictationId& dictation) = 0;
  // Ends the recording; what was spoken until now is processed. Returns at once, and closes the
  // microphone on the dictation's own thread. False when there is no such dictation.
  virtual bool finish(const DictationId& dictation) = 0;
};

}  // namespace quillvox::recording
