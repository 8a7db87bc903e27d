// Turns a recording into text, window by window.
#pragma once

#include <cstdint>
#include <expected>
#include <functional>
#include <map>
#include <optional>
#include <string>
#include <thread>
#include <vector>

#include "base/watch.h"
#include "speech/recognition/asr_session.h"
#include "store/profile/refused.h"
#include "store/recordings/recording.h"
#include "store/recordings/recording_progress.h"

namespace quillvox::recognition {

// Why there is no text.
struct RecognitionError {
  enum Kind : std::uint8_t {
    Integrity,  // the recogniser's answer can't be a text
    Admission,  // the dictation is another user's, or can't be recognised
    Stale,      // nobody wants the text any more
    Journal,    // the profile can't be written
    Engine,
    Capture,  // the recording can't be read
    Artifact,
  };

  RecognitionError(Kind what, std::optional<std::string> why = {})
      : kind(what), reason(std::move(why)) {}
  RecognitionError(profile::Refused error)
      : kind(error == profile::Refused::SessionRequired || error == profile::Refused::Superseded
                 ? Admission
                 : Journal) {}
  bool operator==(Kind other) const { return kind == other; }

  std::string text() const;  // for the log

  Kind kind;
  std::optional<std::string> reason = {};  // what the recogniser said: for the user
};

// As reports on the program name them.
TEXTS(RecognitionError::Kind, {Integrity, "model_decode_integrity"},
      {Admission, "model_decode_admission"}, {Stale, "model_decode_stale"},
      {Journal, "model_decode_journal"}, {Engine, "model_decode_task_failed"},
      {Capture, "model_decode_capture"}, {Artifact, "model_decode_artifact"})

// What the model is told of its speaker.
engine::RunOptions run_options(const AsrModel& model);

// Answers the window of at most `length` samples that begins at `start`.
using RecordingReader =
    std::function<std::expected<recordings::RecordingWindow, recordings::RecordingError>(
        std::uint64_t start, std::uint64_t length)>;

// A stretch of the recording, from one cut to the next, and what was said in it.
struct Segment {
  std::uint64_t index = 0;
  std::uint64_t start = 0, end = 0;  // samples
  std::string text;                  // empty: nothing
  std::string language = {};         // as the recogniser told it: "en"

  bool operator==(const Segment&) const = default;
};

// How many samples of a full window to take, so that no word is cut: up to the middle of its
// longest pause, or to its quietest moment near the end.
std::size_t plan_segment_cut(const recordings::RecordingWindow& window);

// What a recording is in which the speech gate heard nothing.
enum class Silence : std::uint8_t {
  None,   // it heard something
  Quiet,  // nobody spoke
  Muted,  // zeros alone, which no microphone delivers that is on
};
std::expected<Silence, RecognitionError> find_silence(const RecordingReader& read);
// How many samples of it may hold speech.
std::expected<std::uint64_t, RecognitionError> count_speech(const RecordingReader& read);

// Turns a recording into text, segment by segment, also while it goes on: so there is little left
// to do at its end. At each pause it recognises what was said since the last segment. If nobody
// speaks again, that is the text; after a long pause it is a segment, and after a short one it is
// thrown away. For one thread at a time.
class Recognition {
 public:
  using Done = std::expected<void, RecognitionError>;
  struct Parts {
    RecordingReader read;
    AsrSession& recogniser;
    std::function<bool()> wanted;  // false stops it at any time (Stale)
    // Gets each segment before the next one begins. None is recognised again after that.
    std::function<Done(const AsrModel& model, const Segment& segment)> keep;
    // What was heard of the next segment until a pause, while the recording goes on. It may change.
    std::function<void(const std::string& text)> heard = [](auto&) {};
    // The user's words that may be said. Asked once, when there is something to recognise.
    std::function<std::vector<std::string>()> vocabulary = [] {
      return std::vector<std::string>();
    };
  };
  explicit Recognition(Parts parts) : parts_(std::move(parts)) {}
  ~Recognition();  // releases the recogniser, unless it was handed on

  // Loads the recogniser and begins, on a thread of its own. `progress` outlives this object. What
  // fails is left for later.
  void follow(const base::Watch<recordings::RecordingProgress>& progress);
  // Recognises the rest of a recording that has ended. A failing recogniser or `keep` gets a second
  // try with the same segment. Blocks.
  Done finish();
  // The one in which most of the text is, once all is recognised. Empty: the recogniser didn't
  // tell.
  std::string language() const;

 private:
  Done prepare();
  Done go_on(const recordings::RecordingProgress& now, const std::stop_token& stop);
  Done settle(const recordings::RecordingProgress& now);
  Done look_ahead(std::uint64_t pause, const std::stop_token& stop);
  Done take(recordings::RecordingWindow window, const recordings::RecordingProgress& now);
  Done hear(recordings::RecordingWindow& window, Segment& segment,
            const std::function<bool()>& wanted);
  Done keep(const Segment& segment);
  bool ends_segment(std::uint64_t pause, const recordings::RecordingProgress& now) const;
  std::uint64_t longest_window() const;
  std::expected<recordings::RecordingWindow, RecognitionError> read(std::uint64_t length) const;

  const Parts parts_;
  const base::Watch<recordings::RecordingProgress>* progress_ = nullptr;
  std::optional<AsrModel> model_;
  std::optional<std::vector<std::string>> vocabulary_;
  bool is_slow_ = false;  // too slow to listen to anything twice
  Segment next_;
  // What was heard of the next segment until a pause, and where that began.
  Segment heard_;
  std::optional<std::uint64_t> pause_;
  std::map<std::string, std::size_t> languages_;  // how much text there is in each
  std::jthread thread_;                           // last member: it uses all the others
};

}  // namespace quillvox::recognition
