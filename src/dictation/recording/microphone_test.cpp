/*
 * Opens the chosen microphone for a trial and reports its loudness about every 40 ms until the
 * test is stopped, fails or the recording conditions change. start() takes the claim, opens the
 * recorder on the caller's thread and hands a shared Run to a listening thread, which closes the
 * recorder and gives the claim back. The recorder's callbacks only leave a level and a flag in the
 * Run for that thread to pick up. mutex_ keeps starting and ending apart, while view_mutex_ guards
 * the view alone.
 */
#include "dictation/recording/microphone_test.h"

#include <algorithm>
#include <chrono>
#include <cmath>

#include "base/budget.h"
#include "base/log.h"
#include "base/thread.h"
#include "dictation/recording/microphone_session.h"

namespace quillvox::recording {
namespace {

using namespace std::chrono_literals;
using microphone::MicrophoneFailureKind;

// Keeps the loudest moment since the last look.
class Loudest final : public microphone::SampleSink {
 public:
  // Reduces a chunk to its root mean square, at most 1: samples of 0.5 and -0.5 give 0.5.
  void deliver(const microphone::AudioChunk& chunk) override {
    const auto samples = chunk.samples.first(chunk.frames);
    double energy = 0;
    for (float sample : samples) energy += double(sample) * sample;
    // An empty chunk would divide by zero, and a single NaN would spoil the level.
    if (samples.empty() || !std::isfinite(energy)) return;
    const double level = std::min(1.0, std::sqrt(energy / double(samples.size())));
    std::lock_guard lock(mutex_);
    level_ = std::max(level_.value_or(0), level);
  }
  // Empties the level as it reads it. No answer means no usable chunk since the last call, which
  // isn't the same as a level of 0.
  std::optional<double> take() {
    std::lock_guard lock(mutex_);
    return std::exchange(level_, {});
  }

 private:
  std::mutex mutex_;
  std::optional<double> level_;
};

state::MicrophoneError error_for(MicrophoneFailureKind kind) {
  return kind == MicrophoneFailureKind::PermissionDenied ? state::MicrophoneError::PermissionDenied
                                                         : state::MicrophoneError::Device;
}

}  // namespace

struct MicrophoneTest::Run {
  recordings::DictationId token;
  RecordingConditions status;
  std::optional<MicrophoneClaim> claim;
  std::unique_ptr<microphone::Recorder> recorder;
  std::shared_ptr<Loudest> loudest;
  std::shared_ptr<std::atomic<bool>> failed;
};

std::expected<state::MicrophoneTestStart, state::MicrophoneError> MicrophoneTest::start() {
  // Read before the lock is tried, so that a cancel() from here on changes the count and `wanted`
  // below answers false.
  const unsigned cancels = cancels_;
  const std::unique_lock lock(mutex_, std::try_to_lock);
  if (!lock) return std::unexpected(state::MicrophoneError::Busy);
  const auto status = parts_.status();
  if (!status) return std::unexpected(state::MicrophoneError::Device);
  auto claim = MicrophoneClaim::take(parts_.claimed);
  if (!claim) return std::unexpected(state::MicrophoneError::Busy);
  // The old thread has given its claim back but may still be about to show Idle. Joining it here
  // keeps that from landing on top of this test's Opening.
  listening_ = std::jthread();  // the last one says that it has ended

  const auto run = std::make_shared<Run>(Run{.token = {base::Uuid::random(), {}},
                                             .status = *status,
                                             .claim = std::move(claim),
                                             .recorder = {},
                                             .loudest = std::make_shared<Loudest>(),
                                             .failed = std::make_shared<std::atomic<bool>>(false)});
  // The revision that show() is about to give: at revision 7, both become 8. Nobody else can show
  // anything in between, as mutex_ is held and the old thread is gone.
  run->token.generation = {view().revision.value + 1};
  const auto opening = show(state::MicrophoneTestPhase::Opening, run->token);
  auto recorder = open_recorder(
      parts_.microphones,
      {.frames_per_chunk = 320,
       .device = status->microphone,
       .wanted = [this, cancels] { return cancels_ == cancels; }},
      status->channel,
      [failed = run->failed](const microphone::MicrophoneFailure&) { *failed = true; });
  // A recorder that opens but doesn't start becomes the same kind of failure, so that one path
  // below handles both.
  if (recorder) {
    if (auto started = (*recorder)->start(run->loudest); !started) {
      recorder = std::unexpected(started.error());
    }
  }
  if (!recorder) {
    // A cancelled test is no error to the user: it skips the log and the Error phase, and answers
    // Stale.
    const bool cancelled = cancels_ != cancels;
    if (!cancelled) {
      base::log_diagnostic(base::LogLevel::Warn,
                           "The microphone test failed: " + recorder.error().text());
      show(state::MicrophoneTestPhase::Error, run->token);
    }
    show(state::MicrophoneTestPhase::Idle);
    return std::unexpected(cancelled ? state::MicrophoneError::Stale
                                     : error_for(recorder.error().kind));
  }
  run->recorder = std::move(*recorder);
  listening_ = base::start_thread("microphone-test",
                                  [this, run](const std::stop_token& stop) { listen(stop, *run); });
  return state::MicrophoneTestStart{run->token, opening.revision};
}

void MicrophoneTest::listen(const std::stop_token& stop, Run& run) {
  base::OperationBudget budget;
  // stop() and cancel() join this thread, so their stop request must end the sleep that the loop
  // waits in.
  const std::stop_callback with_thread(stop, [&] { budget.stop(); });
  for (unsigned looks = 1; budget.sleep_for(40ms); ++looks) {
    // Asked on each 25th look, which is about once a second.
    const bool forbidden = looks % 25 == 0 && !parts_.microphones.microphone_allowed();
    if (forbidden) *run.failed = true;
    if (*run.failed || parts_.status() != run.status) break;
    const auto level = run.loudest->take();
    if (!level) continue;
    // Each level gets a new revision, but show() calls `changed` only when the phase changes.
    // Later levels go out through `heard`.
    const auto now = show(state::MicrophoneTestPhase::Ready, run.token, *level);
    parts_.heard({run.token, now.revision, *level});
  }
  // Closed before the claim is given back, so that the next owner doesn't meet an open recorder.
  // If closing fails, the view stays at Error with its token, which stop() reports as CloseFailed.
  const bool closed = run.recorder->close().has_value();
  if (!closed || *run.failed) show(state::MicrophoneTestPhase::Error, run.token);
  // Before Idle is shown, so that whoever starts a test on seeing Idle doesn't find the microphone
  // claimed.
  run.claim.reset();
  if (closed) show(state::MicrophoneTestPhase::Idle);
}

std::expected<void, state::MicrophoneError> MicrophoneTest::stop(
    const recordings::DictationId& token) {
  const std::lock_guard lock(mutex_);
  // A late call for an earlier test leaves the present one alone.
  if (view().token != token) return std::unexpected(state::MicrophoneError::Stale);
  listening_ = std::jthread();
  if (view().token) return std::unexpected(state::MicrophoneError::CloseFailed);
  return {};
}

std::unique_lock<std::mutex> MicrophoneTest::cancel() {
  // Raised before waiting for the lock, because start() holds it while the microphone opens. If
  // that start gets through all the same, the thread it began is ended below.
  ++cancels_;
  std::unique_lock lock(mutex_);
  listening_ = std::jthread();
  return lock;
}

state::MicrophoneTestView MicrophoneTest::view() const {
  const std::lock_guard lock(view_mutex_);
  return view_;
}

state::MicrophoneTestView MicrophoneTest::show(state::MicrophoneTestPhase state,
                                               std::optional<recordings::DictationId> token,
                                               double level) {
  std::unique_lock lock(view_mutex_);
  const bool changed = view_.state != state;
  view_ = {state, token, {view_.revision.value + 1}, level};
  const auto now = view_;
  // Unlocked first, so that `changed` may call view() without a deadlock.
  lock.unlock();
  if (changed) parts_.changed(now);
  return now;
}

}  // namespace quillvox::recording
