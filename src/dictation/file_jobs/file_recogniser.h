// The recogniser of the dictations, on loan for files.
#pragma once

#include <expected>
#include <functional>
#include <memory>
#include <mutex>
#include <optional>
#include <span>
#include <string>

#include "dictation/file_jobs/file_entry.h"
#include "dictation/recording/recording_session.h"

namespace quillvox::file_jobs {

// One thread uses it, apart from stop_loading(). Its calls block; the errors are for the user.
class FileRecogniser {
 public:
  explicit FileRecogniser(recording::DictationAudio& recording) : recording_(recording) {}
  ~FileRecogniser() { give_back(); }

  // False from `wanted`, which is asked all the time, gives up.
  std::expected<engine::Transcript, std::string> hear(std::span<const float> samples,
                                                      const std::function<bool()>& wanted);
  LanguageSource language_source() const;  // of what it heard last
  // There are no more files for now. The model stays loaded for a while.
  void give_back();
  void stop_loading();  // whoever waits in hear() for the model goes on at once

 private:
  std::expected<void, std::string> open(const std::function<bool()>& wanted);

  recording::DictationAudio& recording_;
  std::mutex mutex_;
  std::shared_ptr<recognition::AsrSession> session_;
  std::optional<recognition::AsrModel> model_;  // none: it isn't loaded yet
};

}  // namespace quillvox::file_jobs
