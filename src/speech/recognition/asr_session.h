// The recogniser of one dictation.
#pragma once

#include <expected>
#include <functional>
#include <span>
#include <string>
#include <vector>

#include "base/languages.h"
#include "speech/engine/messages.h"

namespace quillvox::recognition {

// Whom it listens to, as the settings have it.
struct Speaker {
  std::string language = "auto";            // or the one that the user has chosen
  std::vector<std::string> spoken = {};     // "auto" chooses from these
  base::ChineseScript chinese_script = {};  // the one that the user reads
};

// The model that a dictation uses from its first word to its last.
struct AsrModel {
  std::string identity;  // of the model's files: a text that was begun with another is begun anew
  engine::LoadedInfo info;
  Speaker speaker;
};

class AsrSession {
 public:
  virtual ~AsrSession() = default;  // releases it, unless it was handed on

  // Loads the model into a worker, which takes seconds. Called while the user speaks, on a thread
  // of the coordinator's; a second call does nothing.
  virtual void load() = 0;
  // Blocks until load() is through. The error is for the user.
  virtual std::expected<AsrModel, std::string> loaded_info() = 0;

  // Blocks until the audio (16 kHz) is recognised; more than 25 seconds are cut into pieces there.
  // `wanted` is asked all the time; false gives up. The error is for the user.
  virtual std::expected<engine::Transcript, std::string> submit(
      std::span<const float> samples, const engine::RunOptions& options,
      const std::function<bool()>& wanted) = 0;

  // The end of its use, one or the other: the next dictation may take the loaded model over, or
  // nobody. `release` may be called at any time, also while others wait above.
  virtual void retain() = 0;
  virtual void release() = 0;
};

}  // namespace quillvox::recognition
