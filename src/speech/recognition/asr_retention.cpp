/*
 * Lends one engine to the dictations and unloads its model once nobody has used it for long
 * enough. A session goes from load() through submit() to retain() or release(), and its requests
 * reach the engine one at a time under engine_mutex_. users_ counts the sessions that still need
 * the engine; the last end_use() sets unused_, from which the background thread works out when to
 * unload. mutex_ guards this shared state and is let go while the engine loads, unloads or
 * transcribes.
 */
#include "speech/recognition/asr_retention.h"

#include <algorithm>
#include <fstream>

#include "base/log.h"
#include "base/thread.h"

namespace quillvox::recognition {
namespace {

using namespace std::chrono_literals;
using engine::WorkerError;

// From the end of the last retained dictation to the opening of the next.
constexpr auto kQuickSuccession = 60s;

base::MonotonicTime now() {
  return std::chrono::steady_clock::now();
}

// It says nothing about the model.
bool is_end(const WorkerError& error) {
  return error.kind == WorkerError::Kind::Cancelled || error.kind == WorkerError::Kind::Stopped;
}

}  // namespace

std::uint64_t available_memory() {
  std::ifstream file("/proc/meminfo");
  std::string name;
  std::uint64_t kibibytes = 0;
  // Takes the name and the number of a line, then skips its unit: "MemAvailable: 2097152 kB" gives
  // 2147483648 bytes.
  while (file >> name >> kibibytes) {
    if (name == "MemAvailable:") return kibibytes * 1024;
    file.ignore(100, '\n');
  }
  return 0;
}

std::chrono::seconds retention_keep_alive(std::uint64_t available_memory, bool warm) {
  constexpr std::uint64_t kGibibyte = 1 << 30;
  // An unknown amount, 0, ends here too, so the model isn't kept. With 3 GiB it stays for 60
  // seconds if warm and otherwise not at all; exactly 8 GiB still gives 180 or 15.
  if (available_memory < 2 * kGibibyte) return 0s;
  if (available_memory < 4 * kGibibyte) return warm ? 60s : 0s;
  if (available_memory <= 8 * kGibibyte) return warm ? 180s : 15s;
  return warm ? 300s : 30s;
}

// ---- The session of one dictation ----

class AsrRetention::Session final : public AsrSession {
 public:
  Session(AsrRetention& owner, FindModel find_model, Speaker speaker, bool warm)
      : owner_(owner),
        find_model_(std::move(find_model)),
        speaker_(std::move(speaker)),
        warm_(warm) {}
  // Does nothing after retain(), since the first end of a session counts.
  ~Session() override { release(); }

  void load() override {
    {
      std::lock_guard lock(mutex_);
      if (state_ != State::New) return;
      state_ = State::Loading;
      // Counted like a submit(), so a session that ends during the load leaves the end of its use
      // to request_done().
      ++requests_;
    }
    const auto wanted = [this] { return !ended(); };
    // Called without mutex_, which `wanted` takes itself.
    auto choice = find_model_(wanted);
    std::expected<engine::LoadedInfo, WorkerError> loaded;
    const auto try_to_load = [&] {
      loaded = run<engine::LoadedInfo>(
          wanted, [&](std::uint64_t generation) { return owner_.load(*choice, generation); });
    };
    if (choice) try_to_load();
    // A cancelled request or a stopped engine is no reason to replace the model. After the switch
    // the choice counts as the pack's, so the recheck below and the identity in loaded_info()
    // follow the model that was really loaded.
    if (choice && !loaded && !choice->is_of_pack() && !is_end(loaded.error())) {
      owner_.surroundings_.replaced(choice->spec.path, loaded.error().text());
      choice->spec.path = choice->pack->asr_path();
      try_to_load();
    }
    std::string_view problem;
    std::string reason;
    if (!choice) {
      problem = "no_model";
      reason = choice.error();
    } else if (!loaded) {
      problem = loaded.error().kind == WorkerError::Kind::Cancelled ? "load_cancelled"
                                                                    : "worker_load_failed";
      reason = loaded.error().text();
    } else if (choice->is_of_pack() && !choice->pack->recheck()) {
      // The engine read the files some time after they were verified, so they are compared once
      // more now that it is through.
      problem = "incompatible_session";
      reason = "the speech model's files changed while they were read";
    }
    if (!problem.empty()) {
      base::log_diagnostic(base::LogLevel::Info,
                           "dictation_asr_preparation " + std::string(problem));
    }
    std::unique_lock lock(mutex_);
    // If the session ended meanwhile, it stays Ended and the result is dropped; end() has already
    // woken those who wait.
    if (state_ == State::Loading) {
      state_ = problem.empty() ? State::Loaded : State::Failed;
      if (problem.empty()) {
        // Written before the state says Loaded and not changed afterwards, which lets submit()
        // pass choice_ on without the lock.
        choice_ = *choice;
        info_ = std::move(*loaded);
      }
      failure_ = std::move(reason);
      changed_.notify_all();
    }
    request_done(std::move(lock));
  }

  std::expected<AsrModel, std::string> loaded_info() override {
    std::unique_lock lock(mutex_);
    // Also waits for a load() that hasn't begun; the end of the session wakes it as well.
    changed_.wait(lock, [&] { return state_ != State::New && state_ != State::Loading; });
    if (state_ == State::Failed) return std::unexpected(failure_);
    if (state_ == State::Ended) return std::unexpected("the speech model was given back");
    std::string identity = choice_.pack->index().digest;
    if (!choice_.is_of_pack()) identity = choice_.spec.path;
    return AsrModel{std::move(identity), info_, speaker_};
  }

  std::expected<engine::Transcript, std::string> submit(
      std::span<const float> samples, const engine::RunOptions& options,
      const std::function<bool()>& wanted) override {
    engine::TranscribeRequest request{.samples = samples, .options = options};
    {
      std::lock_guard lock(mutex_);
      if (state_ != State::Loaded) return std::unexpected("no speech model is loaded");
      request.prepared = {choice_.spec, info_};
      ++requests_;
    }
    request.wanted = [&] { return !ended() && wanted(); };
    auto recognised = run<engine::Recognised>(request.wanted, [&](std::uint64_t generation) {
      request.generation = generation;
      return owner_.transcribe(choice_, request);
    });
    request_done(std::unique_lock(mutex_));
    if (!recognised) return std::unexpected(recognised.error().text());
    return std::move(recognised->transcript);
  }

  void retain() override { end(true); }
  void release() override { end(false); }

 private:
  enum class State { New, Loading, Loaded, Failed, Ended };

  bool ended() const {
    std::lock_guard lock(mutex_);
    return state_ == State::Ended;
  }

  // The engine can only stop whatever it does at the moment. That may be the request of a session
  // that goes on, which then asks again. Without a cancel() in between, the refusal is for good:
  // the model is gone, or the engine has closed.
  template <class T, class Request>
  std::expected<T, WorkerError> run(const std::function<bool()>& wanted, Request request) {
    while (true) {
      // Read before `wanted` is asked. end() sets Ended first and cancels second: a cancel before
      // this line is seen by `wanted`, and a later one shows as a new generation. The other way
      // round, a cancel could slip in between.
      const auto generation = owner_.engine_->request_generation();
      if (!wanted()) return std::unexpected(WorkerError{WorkerError::Kind::Cancelled});
      std::expected<T, WorkerError> result = request(generation);
      if (result || result.error().kind != WorkerError::Kind::Cancelled ||
          owner_.engine_->request_generation() == generation) {
        return result;
      }
    }
  }

  void request_done(std::unique_lock<std::mutex> lock) {
    // Once Ended, no request is added, so either end() finds none under way or the last one gets
    // here. end_use() is thereby called once for each session.
    if (--requests_ > 0 || state_ != State::Ended) return;
    lock.unlock();
    owner_.end_use(retained_, warm_);
  }

  void end(bool retain) {
    std::unique_lock lock(mutex_);
    if (state_ == State::Ended) return;
    // A session that failed or was still loading has nothing to hand on and ends as if released.
    retained_ = retain && state_ == State::Loaded;
    state_ = State::Ended;
    changed_.notify_all();
    const bool busy = requests_ > 0;
    lock.unlock();
    if (busy) {
      // This may hit the request of another session, which run() then repeats.
      owner_.engine_->cancel();
    } else {
      owner_.end_use(retained_, warm_);
    }
  }

  AsrRetention& owner_;
  const FindModel find_model_;
  const Speaker speaker_;
  const bool warm_;

  mutable std::mutex mutex_;
  std::condition_variable changed_;
  State state_ = State::New;
  int requests_ = 0;  // under way in the engine; the last one ends the use of it
  bool retained_ = false;
  SpeechModelChoice choice_;  // these two once it is loaded
  engine::LoadedInfo info_;
  std::string failure_;  // why it can't be
};

// ---- What the sessions share ----

AsrRetention::AsrRetention(engine::EngineHandle engine, Surroundings surroundings)
    : engine_(std::move(engine)),
      surroundings_(std::move(surroundings)),
      thread_(base::start_thread("asr-retention",
                                 [this](std::stop_token stop) { unload_in_time(stop); })) {}

std::shared_ptr<AsrSession> AsrRetention::open(FindModel find_model, Speaker speaker) {
  std::lock_guard lock(mutex_);
  // Warm within 60 seconds of the last retained end, or for as long as a warm model was to be
  // kept: after one kept for 300 seconds, an opening 200 seconds later still counts.
  const bool warm = (last_retained_ && now() - *last_retained_ <= kQuickSuccession) ||
                    (warm_until_ && now() < *warm_until_);
  ++users_;
  // Ends the countdown, so the thread goes back to waiting and an unload() that waits answers
  // false.
  unused_.reset();
  changed_.notify_all();
  return std::make_shared<Session>(*this, std::move(find_model), std::move(speaker), warm);
}

std::expected<engine::LoadedInfo, WorkerError> AsrRetention::load(const SpeechModelChoice& choice,
                                                                  std::uint64_t generation) {
  std::lock_guard one(engine_mutex_);
  return load_for(choice, generation);
}

// The caller holds engine_mutex_.
std::expected<engine::LoadedInfo, WorkerError> AsrRetention::load_for(
    const SpeechModelChoice& choice, std::uint64_t generation) {
  std::unique_lock lock(mutex_);
  // Otherwise an unload that is still running could take away the model loaded here.
  changed_.wait(lock, [&] { return !unloading_; });
  // `sleeps` is compared too, so the same file is loaded afresh after the machine slept.
  const bool outdated = loaded_ && *loaded_ != choice;
  loaded_ = choice;
  lock.unlock();
  if (outdated) engine_->unload();
  return engine_->load(choice.spec, generation);  // keeps the same model if it is there
}

// The dictation before may still be on its way when the next one brings another model.
std::expected<engine::Recognised, WorkerError> AsrRetention::transcribe(
    const SpeechModelChoice& choice, const engine::TranscribeRequest& request) {
  std::lock_guard one(engine_mutex_);
  const bool is_another = [&] {
    std::lock_guard lock(mutex_);
    return loaded_ != choice;
  }();
  if (is_another) {
    // The same generation as for the transcription, so one cancel covers both.
    const auto loaded = load_for(choice, *request.generation);
    if (!loaded) return std::unexpected(loaded.error());
  }
  return engine_->transcribe(request);
}

std::optional<std::filesystem::path> AsrRetention::loaded() const {
  std::lock_guard lock(mutex_);
  if (!loaded_ || !engine_->loaded_info()) return {};
  return loaded_->spec.path;
}

bool AsrRetention::unload() {
  std::unique_lock lock(mutex_);
  // Lets the time run out at once; the thread does the unloading, and the wait below lasts until
  // it is through or a session opens.
  if (unused_) unused_->until = now();
  changed_.notify_all();
  changed_.wait(lock, [&] { return users_ > 0 || (!unused_ && !unloading_); });
  return users_ == 0;
}

void AsrRetention::end_use(bool retain, bool warm) {
  std::lock_guard lock(mutex_);
  const auto time = now();
  auto until = time;
  if (retain) {
    until += retention_keep_alive(surroundings_.available_memory(), warm);
    last_retained_ = time;
    // A retained dictation that wasn't warm clears this. A released one leaves it and
    // last_retained_ as they are.
    warm_until_ = warm ? std::optional(until) : std::nullopt;
  }
  if (--users_ > 0) return;
  // Without `retain`, `until` is the present, and the thread unloads at its next turn.
  unused_ = {time, until, retain && warm};
  changed_.notify_all();
}

void AsrRetention::unload_in_time(std::stop_token stop) {
  std::unique_lock lock(mutex_);
  while (true) {
    changed_.wait(lock, stop, [&] { return unused_.has_value(); });
    if (stop.stop_requested()) return;
    // Less memory shortens the time, more doesn't lengthen it.
    const auto keep_alive = retention_keep_alive(surroundings_.available_memory(), unused_->warm);
    // Counted from `since`: 180 seconds given at 5 GiB become 60 once 3 GiB are left, and stay 60
    // if memory is freed again.
    unused_->until = std::min(unused_->until, unused_->since + keep_alive);
    if (unused_->warm) warm_until_ = unused_->until;

    const auto remaining = unused_->until - now();
    if (remaining > 0ns) {
      // Wakes at least once per interval to look at the memory again, and sooner if a session
      // opens or unload() is called.
      changed_.wait_for(lock, stop,
                        std::min<std::chrono::nanoseconds>(remaining, surroundings_.check_interval),
                        [&] { return !unused_ || unused_->until <= now(); });
      continue;
    }
    // All three change before the lock is let go: a session that opens now finds no model on
    // record, and load_for() waits for unloading_ to clear.
    unused_.reset();
    loaded_.reset();
    unloading_ = true;
    lock.unlock();
    engine_->unload();
    lock.lock();
    unloading_ = false;
    changed_.notify_all();
  }
}

}  // namespace quillvox::recognition
