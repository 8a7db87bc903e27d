// A live stream out of the ordinary runs of a model on the CPU. It hears the last words anew with
// each second of speech. What lies before a pause, as far as the model takes it in one go, is heard
// once more, stands from then on, and its audio is forgotten.
#pragma once

#include <vector>

#include "speech/engine/speech_engine.h"

namespace quillvox::engine {

class CpuStream final : public SpeechStream {
 public:
  CpuStream(SpeechModel& model, RunOptions options, CommitPolicy policy)
      : model_(model), options_(std::move(options)), policy_(policy) {}

  EngineResult<StreamUpdate> feed(std::span<const float> samples,
                                  const std::stop_token& stop) override;
  EngineResult<StreamUpdate> finalize(const std::stop_token& stop) override;
  StreamText text() const override;
  std::optional<std::string> language() const override { return language_; }

 private:
  EngineResult<void> hear(bool is_end, const std::stop_token& stop);
  EngineResult<std::string> recognise(std::size_t start, std::size_t end,
                                      const std::stop_token& stop);
  StreamUpdate update(const StreamText& before, bool is_end);

  SpeechModel& model_;
  const RunOptions options_;
  const CommitPolicy policy_;
  std::vector<float> audio_;  // since the last words that stand
  std::size_t heard_ = 0;     // so much of it
  std::size_t forgotten_ = 0;
  std::string standing_, last_;
  std::optional<std::string> language_;
  std::int32_t revision_ = 0;
  bool ended_ = false;
};

}  // namespace quillvox::engine
