// The end of a dictation: its text reaches the window, and everybody is told.
#include <cstdio>

#include "base/log.h"
#include "dictation/job/job.h"
#include "dictation/results/delivery_ledger.h"

namespace quillvox::job {

using base::LogLevel;
using base::Sqlite;
using delivery::PasteFailure;
using delivery::PasteLanding;
using std::chrono::steady_clock;

namespace {

// Keeps the delivery from overtaking a cancellation: both wait for the coordinator's mutex.
class PasteGate final : public delivery::PasteJournal {
 public:
  // The ledger is built from job_, not from the parameter, which has been moved away by then. This
  // works because job_ is declared before ledger_; keep the fields in that order.
  PasteGate(DictationCoordinator::State& state, std::shared_ptr<Job> job)
      : state_(state),
        job_(std::move(job)),
        ledger_(state.services.store, state.services.results, job_->id.who, job_->id.dictation.id,
                &note_dispatch) {}

  std::expected<void, PasteFailure> reserve(const delivery::PasteAttempt& attempt) override {
    return ledger_.reserve(attempt);
  }
  std::expected<void, PasteFailure> dispatch(const delivery::PasteAttempt& attempt,
                                             const std::function<bool()>& send) override {
    // Held while the keys are sent. A cancellation either comes first and the paste is revoked, or
    // comes later and finds pasted set. Nothing that send calls may take this mutex again, as
    // is_held_again does.
    std::lock_guard lock(state_.mutex);
    if (state_.is_cancelled(*job_)) return std::unexpected(PasteFailure::Revoked);
    // Takes the result of send, so a paste that didn't go out leaves pasted false.
    return ledger_.dispatch(attempt, [&] { return job_->pasted = send(); });
  }
  void settle(const delivery::PasteAttempt& attempt,
              const delivery::PasteOutcome& outcome) override {
    ledger_.settle(attempt, outcome);
  }
  // May come when the coordinator is gone.
  bool restored(const delivery::PasteAttempt& attempt) override {
    // For that reason just the ledger is used here: state_ is a plain reference and might point to
    // nothing by now.
    return ledger_.restored(attempt);
  }

 private:
  DictationCoordinator::State& state_;
  const std::shared_ptr<Job> job_;
  results::DeliveryLedger ledger_;
};

// Typed means that the text was published, even if it waits for copying by hand. Cancelled and
// left dictations don't get here, because tell_outcome returns before.
state::TranscriptionOutcome outcome_of(const Ending& ending) {
  using enum state::TranscriptionOutcome;
  if (ending.fate == Ending::Published || ending.fate == Ending::Edited) return Typed;
  if (ending.fate == Ending::Discard) return Empty;
  return ending.feedback == IndicatorFeedback::Silent ? Silent : Failed;
}

}  // namespace

// The text may go only where the user began to dictate, and if nothing has happened there since.
std::shared_ptr<const base::Watch<PasteLanding>> DictationCoordinator::State::deliver(
    const Take& take) {
  const auto& job = take.job;
  // A view into the take, which has to stay alive until the paste call returns.
  const std::string_view text = take.edit.text ? *take.edit.text : take.text;
  if (job->id.practice) {
    practise(take, text);
    return nullptr;
  }
  const auto& watch = job->watch;
  // Done before the claim below, so that the watch already knows its reason when it is asked.
  if (watch && !take.session.still_current()) watch->retire(PasteFailure::Revoked);
  // Holds a reason when the text may not be pasted, and is empty when it may. A dictation without
  // a target has no watch and counts as Unknown. The text is published by now, so a refusal loses
  // nothing.
  const auto refused = watch ? watch->claim_delivery() : PasteFailure::Unknown;
  if (refused) {
    const auto seen = watch ? watch->diagnostic() : std::nullopt;
    const auto name = records::name_of(seen.value_or(usual_diagnostic(*refused)));
    base::log_diagnostic(LogLevel::Info,
                         "A text waits for copying by hand (" + std::string(name) + ")");
    mark(*job, "manual_only_settlement");
    note(*job, name);
    note_lost_paste(*job, "prepare", records::name_of(*refused), false);
    return nullptr;
  }
  // The journal is shared because the paste may still need it after this call, when the clipboard
  // is restored.
  const auto result =
      services.desk.paste({.watch = watch,
                           .text = text,
                           .journal = std::make_shared<PasteGate>(*this, job),
                           .backups = services.backups,
                           .seams = take.seams(),
                           .key_is_ours = [this, job] { return is_held_again(*job); },
                           .rule_breaks = take.edit.rule_breaks});
  services.listeners.tell(&state::Listener::pasted, job->id.dictation, watch->target, result);
  mark(*job, result.sent ? "pasted" : "manual_only_settlement");
  note(*job, records::name_of(result.diagnostic), job->stopped);
  if (!result.sent) {
    const auto why = watch->retirement_reason().value_or(PasteFailure::Unknown);
    note_lost_paste(*job, "dispatch", records::name_of(why), false);
  }
  // Without a landing, run doesn't wait and end doesn't count one.
  return result.sent ? result.landing : nullptr;
}

// Adds three steps in a fixed order: where, why, and whether it was sent. A paste that nobody
// confirmed reads "verify", "unconfirmed", "sent".
void DictationCoordinator::State::note_lost_paste(const Job& job, std::string_view where,
                                                  std::string_view why, bool was_sent) {
  for (const std::string_view step : {where, why, std::string_view(was_sent ? "sent" : "not_sent")})
    note(job, step);
}

// The user holds the dictation key for the next one.
bool DictationCoordinator::State::is_held_again(const Job& job) const {
  // All three must hold: a newer job than this one is the last, it is recording, and it is of the
  // Hold style. Takes the mutex, so it mustn't be called with it held.
  std::lock_guard lock(mutex);
  return last() != &job && is_recording() && last()->id.style == DictationStyle::Hold;
}

void DictationCoordinator::State::practise(const Take& take, std::string_view text) {
  Job& job = *take.job;
  {
    // Check and mark are one step, so a cancellation either stops the text here or comes too late.
    // The text itself is handed over without the mutex.
    std::lock_guard lock(mutex);
    if (is_cancelled(job)) return;
    job.pasted = true;  // nothing can be cancelled from now on
  }
  const base::Uuid& field = *job.id.practice;
  const auto outcome = services.practise(field, text, take.seams());
  const bool arrived = outcome == results::OwnedDeliveryOutcome::Verified;
  const auto recorded = services.store.as(job.id.who, [&](Sqlite& db) {
    return results::record_owned_delivery(db, job.id.dictation.id, outcome);
  });
  // Just a warning, since the text has been handed over already; the listeners still learn whether
  // it arrived.
  if (!recorded) warn(job, "how its text arrived isn't on record");
  mark(job, arrived ? "practised" : "practice_lost");
  services.listeners.tell(&state::Listener::practised, field, arrived);
}

// Order matters: first the store, then the key press and the recogniser, then the queue and the
// indicator under the mutex, and last the listeners without it.
void DictationCoordinator::State::end(const std::shared_ptr<Job>& job, const Ending& ending) {
  const JobId& id = job->id;
  std::expected<void, Refused> recorded;
  // Published, Edited and Leave write nothing here. For them recorded keeps its default, which
  // counts as success, so no warning follows.
  if (ending.fate == Ending::Discard || ending.fate == Ending::Refuse) {
    recorded = services.store.as(id.who, [&](Sqlite& db) { cancel_job(db, id); });
  } else if (ending.fate == Ending::Keep) {
    recorded = services.store.as(id.who, [&](Sqlite& db) { keep_job(db, id); });
  }
  // The next start of the program then takes it for interrupted.
  if (!recorded) warn(*job, "its end isn't on record");

  if (job->request.press) job->request.press->mark_terminal();
  if (job->recogniser) job->recogniser->release();  // unless it was handed on
  {
    std::lock_guard lock(mutex);
    // A dictation that failed before it was stopped gets its end now.
    if (!job->stopped) job->stopped = steady_clock::now();
    // Has to be asked before the job is erased. With A and B in the queue, A's end isn't the last,
    // so the indicator stays with B.
    const bool is_last = jobs.back() == job;
    std::erase(jobs, job);
    // Paired with the decrement in await_landing, which run calls under the same condition.
    if (ending.landing) ++landing;
    if (is_last && !id.practice && !job->is_left) {
      show_end(job, ending);
    } else {
      changed_now();  // the indicator has the next one; a practice's page tells how that went
    }
  }
  cleanup.wake();
  tell_outcome(*job, ending);
}

// Called with the mutex held. The fate is looked at before the feedback, so a refused dictation
// shows its phase even if it carries feedback. A dropped one shows no feedback.
void DictationCoordinator::State::show_end(const std::shared_ptr<Job>& job, const Ending& ending) {
  const auto until = steady_clock::now() + kOutcomeShown;
  if (ending.fate == Ending::Published) {
    // Shown for a pasted text too; await_landing turns it into Done once the window has confirmed
    // it.
    show({DictationPhase::Manual, {}, until, job});
  } else if (ending.fate == Ending::Keep) {
    show({DictationPhase::Retained, {}, until, job});
  } else if (ending.fate == Ending::Refuse) {
    show({DictationPhase::Opening, {}, until, job});  // beside which the notice says why
  } else if (ending.feedback && !job->dropped) {
    show_feedback(*ending.feedback);
  } else {
    changed_now();
  }
}

// The next dictation may begin while this one's text is on its way.
void DictationCoordinator::State::await_landing(const std::shared_ptr<Job>& job,
                                                const base::Watch<PasteLanding>& on_its_way,
                                                const std::stop_token& stop) {
  std::optional seen = on_its_way.get();
  while (seen && seen->value == PasteLanding::Waiting) {
    // Passing the revision seen last means that a change between the two calls isn't missed. An
    // empty answer ends the loop and counts as not landed.
    seen = on_its_way.wait_newer(seen->revision, stop);
  }
  const bool has_landed = seen && seen->value == PasteLanding::Landed;
  note(*job, has_landed ? "paste_confirmed" : "paste_copied_unconfirmed", job->stopped);
  if (!has_landed) note_lost_paste(*job, "verify", "unconfirmed", true);
  if (has_landed) {
    (void)services.history.record_delivery(job->id.dictation.id, 1,
                                           history::RecordedDelivery::Verified);
  }
  std::lock_guard lock(mutex);
  --landing;
  if (!has_landed) return;
  // Only if the indicator still shows this job, so a late confirmation doesn't cover the next
  // dictation.
  if (shown && shown->job == job) show_feedback(IndicatorFeedback::Done);
}

void DictationCoordinator::State::tell_outcome(const Job& job, const Ending& ending) {
  const bool was_processed = job.phase >= DictationPhase::Processing;
  const bool was_cancelled = ending.feedback == IndicatorFeedback::Cancelled;
  if (!was_processed || was_cancelled || ending.fate == Ending::Leave) return;

  using Seconds = std::chrono::duration<double>;
  // With a start at 0 s, a stop at 4 s and the present at 5.5 s, audio_seconds is 4.00 and
  // wait_seconds 1.50. The first counts from job.started, not from the opened microphone.
  state::TranscriptionCompleteEvent event{
      .outcome = outcome_of(ending),
      .audio_seconds = Seconds(*job.stopped - job.started).count(),
      .wait_seconds = Seconds(steady_clock::now() - *job.stopped).count()};
  char line[100];
  // The name is printed with %s, so name_of must give text that ends in a zero byte.
  std::snprintf(line, sizeof line, "dictation outcome=%s audio_seconds=%.2f wait_seconds=%.2f",
                records::name_of(event.outcome).data(), event.audio_seconds, event.wait_seconds);
  base::log_diagnostic(LogLevel::Info, line);
  job.record->outcome = event;
  services.listeners.tell(&state::Listener::finished, *job.record);
}

}  // namespace quillvox::job
