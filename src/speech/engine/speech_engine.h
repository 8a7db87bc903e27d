// What a speech recognition library must offer. The worker process talks to it through this
// interface alone; cpu_engine.h holds the one that the program ships with.
#pragma once

#include <cstddef>
#include <cstdint>
#include <filesystem>
#include <functional>
#include <memory>
#include <optional>
#include <span>
#include <stop_token>
#include <string>
#include <string_view>
#include <vector>

#include "base/log.h"
#include "speech/engine/engine_error.h"
#include "speech/engine/messages.h"

namespace quillvox::engine {

enum class ModelFeature : std::uint8_t { InitialPrompt, LongForm, Vocabulary };

// Words that come while somebody speaks. Its owner frees it before the model.
class SpeechStream {
 public:
  virtual ~SpeechStream() = default;
  // The next piece of audio. After an error the stream goes on.
  virtual EngineResult<StreamUpdate> feed(std::span<const float> samples,
                                          const std::stop_token& stop) = 0;
  // Nothing follows: now all of the text stands.
  virtual EngineResult<StreamUpdate> finalize(const std::stop_token& stop) = 0;
  virtual StreamText text() const = 0;
  virtual std::optional<std::string> language() const = 0;
};

// A loaded model. Its owner frees it before it loads the next one.
class SpeechModel {
 public:
  virtual ~SpeechModel() = default;

  // Equal after every load of the same file, for they are compared.
  virtual std::string arch() const = 0;
  virtual std::string variant() const = 0;
  virtual std::string backend() const = 0;
  virtual EngineResult<Capabilities> capabilities() const = 0;
  virtual bool supports(ModelFeature feature) const = 0;

  // Where the model is: a place in the engine's list of devices.
  virtual std::optional<std::size_t> device() const = 0;

  // Blocks until the text is there. Silence, or too little audio for a word, is an empty text and
  // no error: an error fails the whole dictation. A stop makes it an error as soon as the model can
  // end.
  virtual EngineResult<Transcript> run(const RunOptions& options, std::span<const float> samples,
                                       const std::stop_token& stop) = 0;

  // One at a time, and nothing else runs meanwhile.
  virtual EngineResult<std::unique_ptr<SpeechStream>> begin_stream(const RunOptions&,
                                                                   const StreamOptions&) {
    return std::unexpected(
        EngineError{EngineStatus::NotImplemented, "stream begin", "no live streams"});
  }
};

// One for each process; one thread makes all calls.
class SpeechEngine {
 public:
  virtual ~SpeechEngine() = default;

  using Log = std::function<void(base::LogLevel, std::string_view)>;
  virtual void set_log(Log log) = 0;  // may be called within any other call

  virtual std::string version() const = 0;
  virtual EngineResult<void> init_backends(bool cpu_only) = 0;

  // The places in this list, and the names in it, are the same in every process: settings remember
  // them. `index` and `key` are left to the caller.
  virtual std::vector<DeviceInfo> devices() = 0;

  // Without a device the engine chooses one.
  virtual EngineResult<std::unique_ptr<SpeechModel>> load_model(
      const std::filesystem::path& path, EngineBackend backend,
      std::optional<std::size_t> device) = 0;
};

}  // namespace quillvox::engine
