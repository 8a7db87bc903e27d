// The recogniser of the dictations. Loading a speech model takes seconds, so it stays loaded for a
// while after a dictation: longer while the user dictates often, shorter while memory is scarce.
#pragma once

#include <chrono>
#include <condition_variable>
#include <cstdint>
#include <filesystem>
#include <functional>
#include <memory>
#include <mutex>
#include <optional>
#include <thread>

#include "base/time.h"
#include "speech/engine/supervisor.h"
#include "speech/pack/verified_pack.h"
#include "speech/recognition/asr_session.h"

namespace quillvox::recognition {

// What the system could give to programs now, in bytes; 0 when it doesn't say.
std::uint64_t available_memory();

// How long an unused model may stay. `warm`: the dictation before it came shortly before, too.
std::chrono::seconds retention_keep_alive(std::uint64_t available_memory, bool warm);

// Which model a dictation wants.
struct SpeechModelChoice {
  std::shared_ptr<const pack::VerifiedPack> pack;
  engine::ModelSpec spec;
  std::uint64_t sleeps = 0;  // a GPU may have forgotten the model while the machine slept
  // The pack's own, which stands in where another can't be loaded.
  bool is_of_pack() const { return spec.path == pack->asr_path(); }
  bool operator==(const SpeechModelChoice&) const = default;
};

// Finds it, once it is to be loaded. May wait for it as long as it is `wanted`. The error is for
// the user.
using ModelFound = std::expected<SpeechModelChoice, std::string>;
using FindModel = std::function<ModelFound(const std::function<bool()>& wanted)>;

// Owns what its sessions share, and outlives them. Any thread may call it.
class AsrRetention {
 public:
  struct Surroundings {
    std::function<std::uint64_t()> available_memory = recognition::available_memory;
    std::chrono::nanoseconds check_interval = std::chrono::seconds(10);
    // A model can't be loaded, so the pack's takes its place.
    std::function<void(const std::filesystem::path& model, const std::string& why)> replaced =
        [](auto&&...) {};
  };
  explicit AsrRetention(engine::EngineHandle engine) : AsrRetention(std::move(engine), {}) {}
  AsrRetention(engine::EngineHandle engine, Surroundings surroundings);

  // Returns at once; the session loads the model when it is told to.
  std::shared_ptr<AsrSession> open(FindModel find_model, Speaker speaker);

  std::optional<std::filesystem::path> loaded() const;
  // Now rather than in time. False: somebody uses the model.
  bool unload();

 private:
  class Session;
  std::expected<engine::LoadedInfo, engine::WorkerError> load(const SpeechModelChoice& choice,
                                                              std::uint64_t generation);
  std::expected<engine::LoadedInfo, engine::WorkerError> load_for(const SpeechModelChoice& choice,
                                                                  std::uint64_t generation);
  std::expected<engine::Recognised, engine::WorkerError> transcribe(
      const SpeechModelChoice& choice, const engine::TranscribeRequest& request);
  void end_use(bool retain, bool warm);
  void unload_in_time(std::stop_token stop);

  const engine::EngineHandle engine_;
  const Surroundings surroundings_;

  std::mutex engine_mutex_;  // one request at a time, with the model that it needs

  mutable std::mutex mutex_;
  std::condition_variable_any changed_;
  int users_ = 0;
  std::optional<SpeechModelChoice> loaded_;  // what the engine was last told to load
  bool unloading_ = false;

  struct Unused {  // since nobody uses the model any more
    base::MonotonicTime since;
    base::MonotonicTime until;
    bool warm;
  };
  std::optional<Unused> unused_;
  std::optional<base::MonotonicTime> last_retained_;
  std::optional<base::MonotonicTime> warm_until_;

  std::jthread thread_;  // last member: it ends before what it uses
};

}  // namespace quillvox::recognition
