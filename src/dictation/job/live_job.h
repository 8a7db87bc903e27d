// The coordinator's inside, private to this folder.
#pragma once

#include <atomic>
#include <condition_variable>
#include <list>
#include <mutex>
#include <thread>

#include "dictation/job/audio_cleanup.h"
#include "dictation/job/coordinator.h"
#include "dictation/job/job_ledger.h"
#include "speech/recognition/segment_journal.h"

namespace quillvox::job {

using state::DictationPhase;
using state::IndicatorFeedback;

// For how long the indicator tells how a dictation ended, where the user may want to act on it.
inline constexpr std::chrono::seconds kOutcomeShown{4};

struct LiveJob {
  const JobId id;
  const StartRequest request;
  const recording::RecordingStatus recording_status;
  const std::shared_ptr<delivery::TargetWatch> observation;  // none: nothing is pasted
  const base::MonotonicTime started;
  const std::shared_ptr<std::atomic<bool>> cancelled = std::make_shared<std::atomic<bool>>(false);
  const base::OperationBudget editing = {};  // stopped when nobody waits for an edited text
  dictionary::JobDictionary words = {};      // from when on there is something to recognise

  // The rest is guarded by the coordinator's mutex.
  DictationPhase phase = DictationPhase::Opening;  // only ever goes on
  state::PublicationState publication = state::PublicationState::None;
  std::optional<base::MonotonicTime> stopped;
  recording::RecordingSession* session = nullptr;  // while the microphone is open
  std::shared_ptr<recognition::AsrSession> recogniser;
  std::uint64_t signals = 0;
  bool heard = false;    // the user has begun to speak
  bool dropped = false;  // it wasn't meant
  bool pasted = false;
  bool original_requested = false;

  bool is_recording() const { return phase < DictationPhase::Stopping; }
};

// How a dictation ended, and what the indicator says of it.
struct Ending {
  enum Fate : std::uint8_t {
    Discard,    // there is nothing to keep, or the user doesn't want it
    Refuse,     // it couldn't begin, and a notice says why
    Keep,       // the user finds the recording among the unfinished dictations
    Published,  // the text is a result
    Leave,      // the program ends: the next start sees to it
  };
  Fate fate = Keep;
  std::optional<IndicatorFeedback> feedback = {};                           // of Discard
  std::shared_ptr<const base::Watch<delivery::PasteLanding>> landing = {};  // of a pasted text
};

// What the indicator shows for a while after a dictation.
struct Afterglow {
  DictationPhase phase =
      DictationPhase::Idle;  // or Manual, Retained, or Opening: it couldn't begin
  std::optional<IndicatorFeedback> feedback = {};
  base::MonotonicTime until = {};
  std::shared_ptr<const LiveJob> job = {};  // unless the phase is Idle
};

// Threads that are joined once they are through, or at the end. Not for several threads at once.
class Crew {
 public:
  void start(std::string_view name, std::function<void(std::stop_token)> body);

 private:
  struct Member {
    std::atomic<bool> done = false;
    std::jthread thread;
  };
  std::list<Member> members_;
};

struct DictationCoordinator::State {
  explicit State(Services given);
  ~State();

  // ---- The steps of a dictation, on its own thread (dictation.cpp) ----
  void run(const std::shared_ptr<LiveJob>& job, std::stop_token stop);
  Ending dictate(const std::shared_ptr<LiveJob>& job);
  Ending process(const std::shared_ptr<LiveJob>& job, recording::RecordingSession& session,
                 bool is_complete, const recognition::RecordingReader& read,
                 recognition::Recognition& recognition, recognition::SegmentJournal& journal);
  std::shared_ptr<const base::Watch<delivery::PasteLanding>> deliver(
      const std::shared_ptr<LiveJob>& job, const recording::RecordingSession& session,
      std::string_view text);
  void practise(LiveJob& job, std::string_view text);
  void end(const std::shared_ptr<LiveJob>& job, const Ending& ending);

  void tell_user(const LiveJob& job, state::NoticeCode problem,
                 std::optional<std::string> detail = {}) const;
  void tell_outcome(const LiveJob& job, const Ending& ending);

  static bool is_cancelled(const LiveJob& job);
  // Nobody has cancelled the job, and the program goes on.
  bool is_wanted(const LiveJob& job) const { return !is_cancelled(job) && !leaving; }
  Ending given_up(const LiveJob& job) const;  // of a job that isn't wanted

  // ---- With the mutex locked ----
  std::shared_ptr<LiveJob> new_job(const StartRequest& request, const profile::Identity& who,
                                   const recording::RecordingStatus& status,
                                   std::shared_ptr<delivery::TargetWatch> observation);
  LiveJob* live_as(const DictationId& token) const;
  bool stop_recording(LiveJob& job);
  void cancel(LiveJob& job);
  void show(Afterglow afterglow);
  void show_feedback(IndicatorFeedback feedback);
  void show_refused(const std::shared_ptr<LiveJob>& job);
  void drop_expired();
  void changed_now();
  state::DictationView view() const;

  const Services services;
  mutable std::mutex mutex;
  std::condition_variable_any changed;  // a stop, a cancellation, or the end of the program
  std::shared_ptr<LiveJob> live;
  std::optional<Afterglow> shown;
  std::uint64_t revision = 1;
  std::uint64_t last_generation = 0;
  bool closed = false;
  std::atomic<bool> leaving = false;
  base::Watch<bool> cancellable{false};
  AudioCleanup cleanup;
  Crew crew;  // last member: its threads use all the others
};

}  // namespace quillvox::job
