#include "dictation/file_jobs/file_recogniser.h"

#include <thread>
#include <utility>

#include "speech/recognition/recognition.h"

namespace quillvox::file_jobs {

using namespace std::chrono_literals;

std::expected<engine::Transcript, std::string> FileRecogniser::hear(
    std::span<const float> samples, const std::function<bool()>& wanted) {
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
  auto session = recording_.open_recogniser({});
  while (!session && session.error() == recording::RecordingRefusal::Preparing && wanted()) {
    std::this_thread::sleep_for(100ms);
    session = recording_.open_recogniser({});
  }
  if (!session) return std::unexpected("The speech model can't be used");
  {
    std::lock_guard lock(mutex_);
    session_ = *session;
  }
  if (wanted()) (*session)->load();
  auto model = wanted() ? (*session)->loaded_info() : std::unexpected("cancelled");
  if (!model) {
    give_back();
    return std::unexpected(model.error());
  }
  std::lock_guard lock(mutex_);
  model_ = std::move(*model);
  return {};
}

LanguageSource FileRecogniser::language_source() const {
  if (model_ && model_->speaker.language != "auto") return LanguageSource::Selected;
  const bool knows_one = model_ && model_->info.capabilities.languages.size() == 1;
  return knows_one ? LanguageSource::Model : LanguageSource::Detected;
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
