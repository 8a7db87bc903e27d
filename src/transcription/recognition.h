// Turns a recording into text, window by window.
#pragma once

#include <cstdint>
#include <expected>
#include <functional>
#include <optional>
#include <string>

#include "audio/capture_control.h"
#include "profile/auth_error.h"
#include "spool/recording_spool.h"

namespace quillvox::transcription {

// Why there is no text. Diagnostic reports send these numbers.
struct RecognitionError {
  enum Kind : std::uint8_t {
    Integrity = 0,  // the recogniser's answer can't be a text
    Admission = 1,  // the dictation is another user's, or can't be recognised
    Stale = 2,      // nobody wants the text any more
    Journal = 3,    // the profile can't be written
    Engine = 4,
    Capture = 5,  // the recording can't be read
    Artifact = 6,
  };

  RecognitionError(Kind what, std::optional<std::string> why = {})
      : kind(what), reason(std::move(why)) {}
  RecognitionError(profile::AuthError error)
      : kind(error == profile::AuthError::SessionRequired || error == profile::AuthError::Superseded
                 ? Admission
                 : Journal) {}
  bool operator==(Kind other) const { return kind == other; }

  std::string text() const;  // for the log

  Kind kind;
  std::optional<std::string> reason = {};  // what the recogniser said: for the user
};

// What the model is told of its speaker. One that doesn't know the chosen language refuses: words
// that it makes up in another language would be worse than none.
engine::RunOptions run_options(const audio::AsrModel& model);

// Answers the window of at most `length` samples that begins at `start`.
using RecordingReader = std::function<std::expected<spool::CaptureWindow, spool::SpoolError>(
    std::uint64_t start, std::uint64_t length)>;

// A stretch of the recording, from one cut to the next, and what was said in it.
struct Segment {
  std::uint64_t index = 0;
  std::uint64_t start = 0, end = 0;  // samples
  std::string text;                  // empty: nothing

  bool operator==(const Segment&) const = default;
};

// How many samples of a full window to take, so that no word is cut: up to the middle of its
// longest pause, or to its quietest moment near the end.
std::size_t plan_segment_cut(const spool::CaptureWindow& window);

// Whether the speech gate heard nothing in all of the recording.
std::expected<bool, RecognitionError> is_silent(const RecordingReader& read);

// Recognises all of a recording that has ended. Each segment goes to `keep` before the next one
// begins, and none is recognised again after that: a failing recogniser or `keep` gets a second try
// with the same segment. `wanted` may stop it at any time (Stale). Blocks.
std::expected<void, RecognitionError> recognise(
    const RecordingReader& read, audio::AsrSession& recogniser, const audio::AsrModel& model,
    const std::function<bool()>& wanted,
    const std::function<std::expected<void, RecognitionError>(const Segment&)>& keep);

}  // namespace quillvox::transcription
