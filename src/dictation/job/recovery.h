// The unfinished dictations: what was spoken and never reached the user as a text, because the
// program was killed or the recogniser failed. Their recordings are kept until the user has thrown
// them away, or has fetched the text where there was one already.
#pragma once

#include <expected>
#include <filesystem>
#include <map>
#include <memory>
#include <mutex>
#include <string>
#include <vector>

#include "base/records.h"
#include "dictation/history/history.h"
#include "dictation/job/stored_speech.h"
#include "dictation/state/result_view.h"
#include "store/profile/access_store.h"

namespace quillvox::job {

// ---- As the pages get them ----

// Positions count samples at 16 kHz.
struct MissingIntervalView {
  records::Counter start, end;
};
struct RejectedAtView {
  records::Counter at;
};
struct UnlocatedView {
  records::Counter dropped_frames;
  std::uint32_t device_rate = 0;
};
struct UnknownTailView {};
RECORD(MissingIntervalView, FIELD(start), FIELD(end))
RECORD(RejectedAtView, FIELD(at))
RECORD(UnlocatedView, FIELD(dropped_frames, "droppedFrames"), FIELD(device_rate, "deviceRate"))
using GapView = std::variant<MissingIntervalView, RejectedAtView, UnlocatedView, UnknownTailView>;
UNION(GapView, "kind", "missing_interval", "rejected_at", "unlocated", "unknown_tail")

struct AudioCoverage {
  records::Counter committed_end;  // how much can be recognised
  std::vector<GapView> gaps;
};
RECORD(AudioCoverage, FIELD(committed_end, "committedEnd"), FIELD(gaps))

enum class RecoveryKind : std::uint8_t { Audio, Sealed };  // Sealed: a text came of it
TEXTS(RecoveryKind, {Audio, "audio"}, {Sealed, "sealed"})

enum class RecoveryOperation : std::uint8_t { Dictation, VoiceEdit, Trial };
TEXTS(RecoveryOperation, {Dictation, "dictation"}, {VoiceEdit, "voice_edit"}, {Trial, "trial"})

enum class RecoveryState : std::uint8_t {
  AudioAvailable,
  Reconciling,
  Committed,
  Received,
  Discarded,
};
TEXTS(RecoveryState, {AudioAvailable, "audio_available"}, {Reconciling, "reconciling"},
      {Committed, "committed"}, {Received, "received"}, {Discarded, "discarded"})

enum class RecoveryAction : std::uint8_t { Resume, Receive, Discard, Preview };
TEXTS(RecoveryAction, {Resume, "resume"}, {Receive, "receive"}, {Discard, "discard"},
      {Preview, "preview"})

struct RecoveryEntry {
  base::Uuid id;
  records::Counter revision;  // of what the user sees; an action must name it
  base::Uuid operation_id;
  RecoveryOperation operation_kind{};
  RecoveryKind kind{};
  std::vector<state::ResultVariant> parts;  // the texts of a sealed one
  std::optional<AudioCoverage> coverage;    // of the others
  RecoveryState state{};
  std::vector<RecoveryAction> actions;
  bool no_words = false;  // the recogniser found none; in another language it may
};
RECORD(RecoveryEntry, FIELD(id), FIELD(revision), FIELD(operation_id, "operationId"),
       FIELD(operation_kind, "operationKind"), FIELD(kind), FIELD(parts, Omit),
       FIELD(coverage, Omit), FIELD(state), FIELD(actions), FIELD(no_words, "noWords", Omit))

struct RecoveryList {
  records::Counter pending_revision;  // rises with every change of any entry
  std::vector<RecoveryEntry> entries;
};
RECORD(RecoveryList, FIELD(pending_revision, "pendingRevision"), FIELD(entries))

// What the user holds of a text that they fetched: no edit changes it, and it stays until they
// delete it, even if the history keeps nothing.
struct RecoveryReceipt {
  base::Uuid recovery_id;
  base::Uuid publication_id;
  recordings::DictationId token;
  records::Counter revision;
  RecoveryOperation kind{};
  std::vector<state::ResultVariant> parts;
  std::map<std::string, std::string> preview;  // the beginning of each part
};
RECORD(RecoveryReceipt, FIELD(recovery_id, "recoveryId"), FIELD(publication_id, "publicationId"),
       FIELD(token), FIELD(revision), FIELD(kind), FIELD(parts), FIELD(preview))

struct RecoveredText {
  std::optional<state::ResultView> handle;  // where the history has it, too
  RecoveryReceipt receipt;
};
RECORD_AS(RecoveredText, "RecoveryOutcome::Dictation", {}, FIELD(handle), FIELD(receipt))
using RecoveryOutcome = std::variant<RecoveredText>;
UNION(RecoveryOutcome, "kind", "dictation")

struct RecoveryPreview {
  std::string text;  // stored nowhere
};
RECORD(RecoveryPreview, FIELD(text))

// ---- What can be done with them ----

// Start-up makes one; everything it is given outlives it. Any thread may call it but the GTK
// thread: it reads recordings. Superseded: the entry isn't what the user saw.
class Recovery {
 public:
  Recovery(profile::AccessStore& store, results::ResultRepository& results,
           const history::History& history, std::filesystem::path recording_files,
           StoredSpeech& speech, DictationControl& dictations)
      : store_(store),
        results_(results),
        history_(history),
        recording_files_(std::move(recording_files)),
        speech_(speech),
        dictations_(dictations) {}

  // Those of the signed-in account, without the live one.
  std::expected<RecoveryList, Refused> list();

  // What was spoken, recognised anew: in this language, or in that of the settings. Nothing of it
  // is stored. Unavailable: there are no words in it. OwnedEffectBusy: a dictation, a microphone
  // test or another preview needs the recogniser.
  std::expected<std::string, Refused> preview(const base::Uuid& id, std::uint64_t expected_revision,
                                              const std::optional<std::string>& language = {});

  // The text, which is a result from then on; asked again, it answers the same. Unavailable: there
  // is only a recording.
  std::expected<RecoveredText, Refused> receive(const base::Uuid& id,
                                                std::uint64_t expected_revision);

  // Throws away the recording, the text that waited, or the receipt of the one that was fetched.
  std::expected<void, Refused> discard(const base::Uuid& id, std::uint64_t expected_revision);

 private:
  struct Row;
  std::expected<std::vector<Row>, Refused> read_rows(const std::optional<base::Uuid>& id);
  std::expected<Row, Refused> find(const base::Uuid& id, std::uint64_t expected_revision);
  // Nothing: its recording holds no sound, or can't be read now.
  std::optional<RecoveryEntry> entry_of(const Row& row);
  std::expected<void, Refused> publish(const Row& row);

  profile::AccessStore& store_;
  results::ResultRepository& results_;
  const history::History& history_;
  const std::filesystem::path recording_files_;
  StoredSpeech& speech_;
  DictationControl& dictations_;

  struct Kept {
    AudioCoverage coverage;
    bool no_words = false;
  };
  std::mutex mutex_;
  // What was read of the recordings, by operation: they don't change any more.
  std::map<base::Uuid, Kept> kept_;
};

}  // namespace quillvox::job
