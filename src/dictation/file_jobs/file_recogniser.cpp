/*
 * Hears samples with a session that is opened at the first need and kept until give_back(). hear()
 * goes through open(), which returns at once while there is a model. One thread does this work;
 * the lock is there for stop_loading(), which may come from another thread while the model loads.
 */
#include "dictation/file_jobs/file_recogniser.h"

#include <utility>

#include "speech/recognition/recognition.h"
#include "speech/recognition/spoken_language.h"

namespace quillvox::file_jobs {

std::expected<engine::Transcript, std::string> FileRecogniser::hear(
    std::span<const float> samples, const std::function<bool()>& wanted) {
  // Two tries at most. give_back() comes between them, so that open() takes a new session and
  // doesn't stop at the old model.
  for (bool is_second_try = false;; is_second_try = true) {
    if (auto opened = open(wanted); !opened) return std::unexpected(opened.error());
    auto heard = session_->submit(samples, recognition::run_options(*model_), wanted);
    if (heard || is_second_try || !wanted()) return heard;
    // Since it was opened, a dictation took another model, or the machine slept.
    give_back();
  }
}

std::expected<void, std::string> FileRecogniser::open(const std::function<bool()>& wanted) {
  if (model_) return {};
  const auto session = recording_.open_recogniser({});
  {
    // Set before load(), so that stop_loading() finds it. load() itself runs without the lock, or
    // stop_loading() would have to wait for it.
    std::lock_guard lock(mutex_);
    session_ = session;
  }
  // Asked once the session is set: a stop_loading() that came earlier found nothing to release.
  if (!wanted()) return std::unexpected("cancelled");
  session->load();
  auto model = session->loaded_info();
  if (!model) {
    give_back();
    return std::unexpected(model.error());
  }
  std::lock_guard lock(mutex_);
  model_ = std::move(*model);
  return {};
}

LanguageSource FileRecogniser::language_source() const {
  if (!model_) return LanguageSource::Detected;
  const auto status = recognition::derive_language_status(
      model_->speaker.language, model_->speaker.spoken, model_->info.capabilities);
  if (std::holds_alternative<recognition::SelectedLanguage>(status))
    return LanguageSource::Selected;
  return std::holds_alternative<recognition::AutoLanguage>(status) ? LanguageSource::Detected
                                                                   : LanguageSource::Model;
}

void FileRecogniser::give_back() {
  std::lock_guard lock(mutex_);
  if (session_) session_->retain();
  session_.reset();
  model_.reset();
}

void FileRecogniser::stop_loading() {
  std::lock_guard lock(mutex_);
  if (session_ && !model_) session_->release();
}

}  // namespace quillvox::file_jobs
