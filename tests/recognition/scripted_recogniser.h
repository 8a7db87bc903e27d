// A recogniser for tests: "hears" what its script says.
#pragma once

#include <atomic>
#include <condition_variable>
#include <mutex>

#include "speech/recognition/asr_session.h"

namespace quillvox::recognition {

class ScriptedRecogniser final : public AsrSession {
 public:
  using Script =
      std::function<std::expected<std::string, std::string>(std::span<const float> samples)>;

  explicit ScriptedRecogniser(Script script) : script_(std::move(script)) {}

  void load() override { set(State::Loaded); }
  // Blocks until load, retain or release has been called, so a test that forgets load hangs here.
  std::expected<AsrModel, std::string> loaded_info() override {
    std::unique_lock lock(mutex_);
    changed_.wait(lock, [&] { return state_ != State::New; });
    if (state_ == State::Gone) return std::unexpected("it was given back");
    return AsrModel{.identity = "scripted", .info = info, .speaker = speaker};
  }
  std::expected<engine::Transcript, std::string> submit(
      std::span<const float> samples, const engine::RunOptions& run_options,
      const std::function<bool()>& wanted) override {
    // Counted before the script runs, so a test can wait for submitted and act while the
    // recogniser still listens.
    ++submitted;
    options = run_options;
    auto text = script_(samples);
    if (!text) return std::unexpected(text.error());
    // Asked only after the script, which can thus change what is wanted and have its own text
    // cancelled. A script that fails isn't counted as cancelled.
    if (!wanted()) {
      ++cancelled;
      return std::unexpected("cancelled");
    }
    return engine::Transcript{.raw_text = *text, .language = language};
  }
  // Like release, gives the recogniser back: loaded_info fails from then on.
  void retain() override { set(State::Gone); }
  void release() override { set(State::Gone); }
  bool is_gone() {
    std::lock_guard lock(mutex_);
    return state_ == State::Gone;
  }

  std::atomic<int> submitted = 0, cancelled = 0;
  Speaker speaker;
  engine::LoadedInfo info;
  std::optional<std::string> language;  // that it hears
  engine::RunOptions options;           // it was last given

 private:
  enum class State { New, Loaded, Gone };
  void set(State state) {
    {
      std::lock_guard lock(mutex_);
      // Gone is final: a load that comes later doesn't bring it back.
      if (state_ != State::Gone) state_ = state;
    }
    // Outside the lock, so that a woken loaded_info needn't wait for it.
    changed_.notify_all();
  }

  const Script script_;
  std::mutex mutex_;
  std::condition_variable changed_;
  State state_ = State::New;
};

}  // namespace quillvox::recognition
