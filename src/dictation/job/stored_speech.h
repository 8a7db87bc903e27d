// Recognises speech that was recorded earlier: a dictation that was cut off, or one that the
// history has kept. It takes the recogniser that dictations use, so a dictation always goes first.
#pragma once

#include <atomic>
#include <expected>
#include <functional>
#include <memory>
#include <mutex>
#include <optional>
#include <string>

#include "dictation/job/dictation_control.h"
#include "dictation/recording/recording_session.h"
#include "speech/recognition/recognition.h"

namespace quillvox::job {

// Any thread may call it but the GTK thread: it takes as long as a recogniser does.
class StoredSpeech {
 public:
  // Both must outlive it.
  StoredSpeech(recording::DictationAudio& recording, DictationControl& dictations)
      : recording_(recording), dictations_(dictations) {}

  // Without a language: the one of the settings. OwnedEffectBusy: a dictation, a microphone test or
  // another recording needs the recogniser. Storage: it failed.
  std::expected<std::string, Refused> recognise(const recognition::RecordingReader& read,
                                                const std::optional<std::string>& language = {});

  // At the program's end: what runs, which may take minutes, is given up, and nothing else begins.
  void end();
  void stay() { ending_ = false; }  // the program doesn't end after all

 private:
  recording::DictationAudio& recording_;
  DictationControl& dictations_;
  std::mutex one_;  // recording at a time
  std::atomic<bool> ending_ = false;
  std::mutex mutex_;
  std::weak_ptr<recognition::AsrSession> recogniser_;  // the one at work
};

}  // namespace quillvox::job
