// One dictation on its way, and the coordinator's state with the steps that it takes: those until
// the text is published stand in dictation.cpp, the rest in ending.cpp. Private to this folder.
#pragma once

#include <atomic>
#include <condition_variable>
#include <list>
#include <mutex>
#include <thread>

#include "dictation/job/audio_cleanup.h"
#include "dictation/job/coordinator.h"
#include "dictation/job/job_ledger.h"
#include "speech/recognition/recognition.h"
#include "speech/recognition/segment_journal.h"

namespace quillvox::job {

using state::DictationPhase;
using state::IndicatorFeedback;

// For how long the indicator tells how a dictation ended, where the user may want to act on it.
inline constexpr std::chrono::seconds kOutcomeShown{4};

struct Job {
  const JobId id;
  const StartRequest request;
  const recording::RecordingConditions conditions;
  const std::shared_ptr<delivery::TargetWatch> watch;  // none: nothing is pasted
  const base::MonotonicTime started;
  const std::shared_ptr<std::atomic<bool>> cancelled = std::make_shared<std::atomic<bool>>(false);
  const base::OperationBudget editing = {};  // stopped when nobody waits for an edited text
  dictionary::JobDictionary words = {};      // from when on there is something to recognise
  std::string said = {};                     // what was recognised for good while somebody speaks
  std::atomic<bool> is_left = false;         // the program ends: the next start goes on with it
  // For those who tell of it. Only the dictation's own thread writes to it.
  const std::shared_ptr<state::Finished> record = std::make_shared<state::Finished>();

  // The rest is guarded by the coordinator's mutex.
  DictationPhase phase = DictationPhase::Opening;  // only ever goes on
  state::PublicationState publication = state::PublicationState::None;
  std::optional<base::MonotonicTime> stopped;
  recording::RecordingSession* session = nullptr;  // while somebody speaks
  bool has_recorded = false;                       // the next dictation may have the microphone
  std::shared_ptr<recognition::AsrSession> recogniser;
  std::uint64_t signals = 0;
  bool heard = false;    // the user has begun to speak
  bool dropped = false;  // it wasn't meant
  bool pasted = false;
  bool original_requested = false;
  bool edit_takes_long = false;  // so the user may want the original

  bool is_recording() const { return phase < DictationPhase::Stopping; }
  bool may_request_original() const {
    return !is_recording() && phase < DictationPhase::Publishing && !id.practice;
  }
};

// How a dictation ended, and what the indicator says of it.
struct Ending {
  enum Fate : std::uint8_t {
    Discard,    // there is nothing to keep, or the user doesn't want it
    Refuse,     // it came to nothing, and a notice says why
    Keep,       // the user finds the recording among the unfinished dictations
    Published,  // the text is a result
    Edited,     // it was meant for what is selected, which another text has replaced
    Leave,      // the program ends: the next start sees to it
  };
  Fate fate = Keep;
  std::optional<IndicatorFeedback> feedback = {};                           // shown only of Discard
  std::shared_ptr<const base::Watch<delivery::PasteLanding>> landing = {};  // of a pasted text
};

// A closed recording on its way to a text in its window: each step adds what the next ones need.
struct Take {
  const std::shared_ptr<Job> job;
  const recording::RecordingSession& session;
  const recognition::RecordingReader& read;
  recognition::Recognition& recognition;
  recognition::SegmentJournal& journal;
  const bool is_complete;  // no sound is missing

  std::string text = {};  // as it was recognised
  std::string language = {};
  editor::Edit edit = {};
  results::TextArtifactDescriptor original = {};  // the stored texts
  std::optional<results::TextArtifactDescriptor> ready = {};
  bool wants_original = false;  // the user does, and copies it by hand

  delivery::Seams seams() const { return {edit.lacks_stop, edit.may_go_on}; }
  // A minute later the user is elsewhere in their mind, if not in another place.
  bool may_be_pasted() const {
    return is_complete && !wants_original && edit.fallback != editor::Fallback::Deadline;
  }
};

// What a step answers: how the dictation ended there. Nothing: it goes on.
using Step = std::optional<Ending>;

// What the indicator shows for a while after a dictation.
struct Afterglow {
  DictationPhase phase =
      DictationPhase::Idle;  // or Manual, Retained, or Opening: it couldn't begin
  std::optional<IndicatorFeedback> feedback = {};
  base::MonotonicTime until = {};
  std::shared_ptr<const Job> job = {};  // unless the phase is Idle
};

// What a dictation found when it began.
struct Beginning {
  std::uint64_t pauses;  // that there had been
  bool awaits_text;      // an earlier one's, which goes in first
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

// For the log: how long each step took is what support asks for first.
void mark(const Job& job, std::string_view milestone);
void warn(const Job& job, std::string_view what);
// For reports on the program, with the time since then.
void note(const Job& job, std::string_view step, std::optional<base::MonotonicTime> since = {});

struct DictationCoordinator::State {
  explicit State(Services given);
  ~State();

  // ---- The steps of a dictation, on its own thread (dictation.cpp, ending.cpp) ----
  void run(const std::shared_ptr<Job>& job, std::stop_token stop);
  Ending dictate(const std::shared_ptr<Job>& job);
  Step admit(const Job& job);
  Step open_microphone(const Job& job, recording::RecordingSession& session);
  recognition::RecordingReader reader_of(const JobId& id) const;
  Step listen(Job& job, recording::RecordingSession& session,
              recognition::Recognition& recognition);
  recognition::Recognition::Done keep_segment(Job& job, recognition::SegmentJournal& journal,
                                              const recognition::AsrModel& model,
                                              const recognition::Segment& segment) const;
  Ending process(Take& take);
  Step recognise(Take& take);
  Step edit_selection(Take& take);
  bool replace_selection(const Take& take, std::string_view selected, std::string_view edited);
  Step edit(Take& take);
  Step wait_for_earlier(const Take& take);
  Step publish(Take& take);
  std::shared_ptr<const base::Watch<delivery::PasteLanding>> deliver(const Take& take);
  bool is_held_again(const Job& job) const;
  void practise(const Take& take, std::string_view text);
  void end(const std::shared_ptr<Job>& job, const Ending& ending);
  void await_landing(const std::shared_ptr<Job>& job,
                     const base::Watch<delivery::PasteLanding>& landing,
                     const std::stop_token& stop);

  // The user's words, for a text that is meant for this place, if any. May wait for its program.
  dictionary::JobDictionary words_for(const delivery::TargetWatch* place) const;
  std::optional<results::TextArtifactDescriptor> store_text(const Job& job,
                                                            state::ResultVariant variant,
                                                            std::string_view text) const;
  Ending no_recording(const Job& job, std::string_view why) const;
  Ending no_text(const Job& job, const recognition::RecognitionError& error,
                 state::NoticeCode problem = state::NoticeCode::TranscriptionFailed) const;
  static void note_lost_paste(const Job& job, std::string_view where, std::string_view why,
                              bool was_sent);
  void tell_words(const Job& job, const state::StreamTextEvent& said) const;
  void tell_user(const Job& job, state::NoticeCode problem,
                 std::optional<std::string> detail = {}) const;
  void tell_outcome(const Job& job, const Ending& ending);

  static bool is_cancelled(const Job& job);
  // Nobody has cancelled the job, and the program goes on.
  static bool is_wanted(const Job& job) { return !is_cancelled(job) && !job.is_left; }
  static Ending given_up(const Job& job);  // of a job that isn't wanted

  void enter(Job& job, DictationPhase phase);
  // Waits a moment if there is a reason that lasts no longer.
  std::optional<Beginning> wait_for_room();

  // ---- With the mutex locked ----
  Job* last() const { return jobs.empty() ? nullptr : jobs.back().get(); }
  bool is_recording() const { return last() && last()->is_recording(); }
  bool has_room() const {
    return !closed && !is_paused && (jobs.empty() || jobs.back()->has_recorded);
  }
  std::shared_ptr<Job> new_job(const StartRequest& request, const profile::Identity& who,
                               const recording::RecordingConditions& status,
                               std::shared_ptr<delivery::TargetWatch> watch);
  Job* live_as(const DictationId& dictation) const;
  bool stop_recording(Job& job);
  void cancel(Job& job);
  void show(Afterglow afterglow);
  void show_feedback(IndicatorFeedback feedback);
  void show_end(const std::shared_ptr<Job>& job, const Ending& ending);
  void drop_expired();
  void changed_now();
  state::DictationView view() const;

  const Services services;
  mutable std::mutex mutex;
  std::condition_variable_any changed;  // a stop, a cancellation, or the end of the program
  // All that are on their way, in the order in which they were spoken. Only the last one may
  // record.
  std::vector<std::shared_ptr<Job>> jobs;
  int landing = 0;  // pasted texts that weren't seen to arrive yet
  std::optional<Afterglow> shown;
  std::uint64_t revision = 1;
  std::uint64_t last_generation = 0;
  bool closed = false;
  bool is_paused = false;
  std::uint64_t pauses = 0;
  base::Watch<bool> cancellable{false};
  AudioCleanup cleanup;
  Crew crew;  // last member: its threads use all the others
};

}  // namespace quillvox::job
