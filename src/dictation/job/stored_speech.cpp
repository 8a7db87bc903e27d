/*
 * Turns a stored recording into text, one at a time, and gives way when a dictation is live, the
 * microphone is in use or the program ends. recognise() leaves a weak pointer to its session,
 * through which end() can release it from another thread.
 */
#include "dictation/job/stored_speech.h"

#include "base/log.h"
#include "speech/recognition/segment_text.h"

namespace quillvox::job {

std::expected<std::string, Refused> StoredSpeech::recognise(
    const recognition::RecordingReader& read, const std::optional<std::string>& language) {
  std::unique_lock one(one_, std::try_to_lock);
  const auto wanted = [&] {
    return !ending_ && !dictations_.latest_live() && recording_.try_is_idle();
  };
  if (!one || !wanted()) return std::unexpected(Refused::OwnedEffectBusy);
  const auto recogniser = recording_.open_recogniser(language);
  {
    std::lock_guard lock(mutex_);
    recogniser_ = recogniser;
  }
  recogniser->load();

  std::string text;
  recognition::Recognition recognition(
      {read, *recogniser, wanted, [&](const auto&, const recognition::Segment& segment) {
         recognition::join_text(text, segment.text);
         return recognition::Recognition::Done();
       }});
  const auto recognised = recognition.finish();
  if (!recognised) {
    // Asked again to tell a run that was given up from one that failed.
    if (!wanted()) return std::unexpected(Refused::OwnedEffectBusy);
    base::log_diagnostic(base::LogLevel::Warn,
                         "A recording wasn't recognised: " + recognised.error().text());
    return std::unexpected(Refused::Storage);
  }
  recogniser->retain();
  return text;
}

void StoredSpeech::end() {
  // Set before the pointer is read, so a session stored too late to be released here still meets
  // the flag in wanted().
  ending_ = true;
  std::shared_ptr<recognition::AsrSession> recogniser;
  {
    std::lock_guard lock(mutex_);
    recogniser = recogniser_.lock();
  }
  if (recogniser) recogniser->release();  // who waits for it goes on at once
}

}  // namespace quillvox::job
