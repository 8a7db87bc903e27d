#include "dictation/job/coordinator.h"

#include <algorithm>

#include "base/log.h"
#include "base/thread.h"
#include "dictation/job/job.h"

namespace quillvox::job {

using namespace std::chrono_literals;
using base::MonotonicTime;
using state::DictationView;
using std::chrono::steady_clock;

namespace {

// How long a press waits for a microphone that is being closed, or for a pause to end: both take
// milliseconds as a rule.
constexpr std::chrono::seconds kPatience = 2s;

std::chrono::milliseconds time_shown(IndicatorFeedback feedback) {
  switch (feedback) {
    case IndicatorFeedback::Cancelled:
      return 450ms;
    case IndicatorFeedback::Done:
      return 750ms;
    case IndicatorFeedback::Silent:
      return 1200ms;
    default:
      return kOutcomeShown;
  }
}

std::uint64_t milliseconds(steady_clock::duration time) {
  return std::max<std::int64_t>(
      0, std::chrono::duration_cast<std::chrono::milliseconds>(time).count());
}

void name_job(DictationView& view, const Job& job) {
  view.token = job.id.dictation;
  view.style = job.id.style;
  view.kind = state::DictationKind::Dictation;
  view.origin =
      job.id.practice ? state::DictationOrigin::OnboardingTrial : state::DictationOrigin::Ordinary;
  const auto end = job.stopped.value_or(steady_clock::now());
  view.elapsed_ms = records::Counter{milliseconds(end - job.started)};
}

}  // namespace

void Crew::start(std::string_view name, std::function<void(std::stop_token)> body) {
  std::erase_if(members_, [](const Member& member) { return member.done.load(); });
  Member& member = members_.emplace_back();
  try {
    member.thread =
        base::start_thread(name, [&member, body = std::move(body)](std::stop_token stop) {
          body(stop);
          member.done = true;
        });
  } catch (...) {
    members_.pop_back();
    throw;
  }
}

DictationCoordinator::State::State(Services given)
    : services(std::move(given)),
      cleanup(services.store, services.results, services.kept_recordings,
              services.recording_files) {
  const auto kept = services.store.write([](base::Sqlite& db) { keep_interrupted_jobs(db); });
  if (!kept) {
    base::log_diagnostic(base::LogLevel::Error, "Interrupted dictations can't be listed now");
  }
}

DictationCoordinator::State::~State() {
  std::vector<std::shared_ptr<recognition::AsrSession>> recognisers;
  {
    std::lock_guard lock(mutex);
    closed = true;
    for (const auto& job : jobs) {
      job->is_left = true;
      job->editing.stop();
      recognisers.push_back(job->recogniser);
    }
  }
  changed.notify_all();
  for (const auto& recogniser : recognisers) {
    if (recogniser) recogniser->release();
  }
}

std::optional<Beginning> DictationCoordinator::State::wait_for_room() {
  std::unique_lock lock(mutex);
  if (is_recording() && !is_cancelled(*last())) return {};
  changed.wait_for(lock, kPatience, [&] { return closed || has_room(); });
  if (!has_room()) return {};
  return Beginning{pauses, !jobs.empty() || landing > 0};
}

std::shared_ptr<Job> DictationCoordinator::State::new_job(
    const StartRequest& request, const profile::Identity& who,
    const recording::RecordingConditions& status, std::shared_ptr<delivery::TargetWatch> watch) {
  // Later dictations have higher generations, also after a restart.
  const auto now = base::unix_milliseconds(base::Clock::system().utc());
  last_generation = std::max<std::uint64_t>(last_generation + 1, now);
  auto job = std::make_shared<Job>(JobId{.who = who,
                                         .dictation = {base::Uuid::random(), last_generation},
                                         .style = request.style,
                                         .practice = request.practice},
                                   request, status, std::move(watch), steady_clock::now());
  *job->record = {
      .id = job->id.dictation, .is_practice = request.practice.has_value(), .began = job->started};
  return job;
}

bool DictationCoordinator::State::is_cancelled(const Job& job) {
  return *job.cancelled || (job.request.press && job.request.press->is_escaped());
}

Job* DictationCoordinator::State::live_as(const DictationId& dictation) const {
  const auto job =
      std::ranges::find(jobs, dictation, [](const auto& one) { return one->id.dictation; });
  return job == jobs.end() ? nullptr : job->get();
}

void DictationCoordinator::State::changed_now() {
  ++revision;
  const Job* live = last();
  const bool escapable = live && !*live->cancelled && (live->phase < DictationPhase::Publishing) &&
                         (!live->is_recording() || live->id.style == DictationStyle::HandsFree);
  const bool asks = shown && shown->feedback == IndicatorFeedback::Mic;
  if (cancellable.value() != (escapable || asks)) cancellable.set(escapable || asks);
  changed.notify_all();
}

void DictationCoordinator::State::enter(Job& job, DictationPhase phase) {
  std::lock_guard lock(mutex);
  job.phase = phase;
  changed_now();
}

bool DictationCoordinator::State::stop_recording(Job& job) {
  if (!job.is_recording()) return false;
  if (job.request.press) job.request.press->mark_stopping();
  job.phase = DictationPhase::Stopping;
  job.stopped = steady_clock::now();
  changed_now();
  return true;
}

void DictationCoordinator::State::cancel(Job& job) {
  if (job.request.press) job.request.press->mark_terminal();
  if (job.watch) job.watch->retire(delivery::PasteFailure::Revoked);
  *job.cancelled = true;
  job.editing.stop();
  changed_now();
}

void DictationCoordinator::State::show(Afterglow afterglow) {
  shown = std::move(afterglow);
  changed_now();
}

void DictationCoordinator::State::show_feedback(IndicatorFeedback feedback) {
  show({.feedback = feedback, .until = steady_clock::now() + time_shown(feedback)});
}

void DictationCoordinator::State::drop_expired() {
  if (!shown || steady_clock::now() < shown->until) return;
  shown.reset();
  changed_now();
}

DictationView DictationCoordinator::State::view() const {
  DictationView view{.revision = {revision}};
  if (shown) {
    view.phase = shown->phase;
    view.indicator_feedback = shown->feedback;
    if (shown->job) {
      name_job(view, *shown->job);
      view.publication_state = shown->job->publication;
    }
  } else if (const Job* live = last()) {
    name_job(view, *live);
    view.phase = live->phase;
    view.publication_state = live->publication;
    view.can_request_original =
        live->edit_takes_long && live->may_request_original() && !live->original_requested;
    view.original_requested = live->original_requested;
    view.can_finish =
        live->id.style == DictationStyle::HandsFree &&
        (live->phase == DictationPhase::Quiet || live->phase == DictationPhase::Speech);
  }
  return view;
}

// ---- What others call ----

DictationCoordinator::DictationCoordinator(Services services)
    : state_(std::make_unique<State>(std::move(services))) {}
DictationCoordinator::~DictationCoordinator() = default;

std::expected<DictationId, Refused> DictationCoordinator::start(const StartRequest& request) {
  State& state = *state_;
  const auto refuse = [&](Refused error, std::optional<IndicatorFeedback> feedback = {}) {
    if (feedback && !request.practice) {
      std::lock_guard lock(state.mutex);
      if (state.has_room()) state.show_feedback(*feedback);
    }
    return std::unexpected(error);
  };
  if (request.press && !request.press->is_live()) return refuse(Refused::Superseded);
  auto target = request.target;
  if (request.is_for_front) {
    if (const auto front = state.services.desk.window_in_front()) target = *front;
  }
  const auto beginning = state.wait_for_room();
  if (!beginning) return refuse(Refused::CoordinationRequired);

  const auto session = state.services.store.current_session();
  if (!session && session.error() == Refused::SessionRequired) {
    return refuse(session.error(), IndicatorFeedback::Network);
  }
  if (!session) {
    std::unique_lock lock(state.mutex);
    if (!state.has_room()) return std::unexpected(session.error());
    const auto job = state.new_job(request, {}, {}, nullptr);
    job->stopped = job->started;
    state.show({DictationPhase::Opening, {}, steady_clock::now() + kOutcomeShown, job});
    lock.unlock();
    state.tell_user(*job, state::NoticeCode::RecordingFailed);
    return std::unexpected(session.error());
  }
  const auto status = state.services.recording.conditions();
  if (!status) return refuse(Refused::Unavailable, IndicatorFeedback::Mic);
  auto watch = target ? state.services.desk.observe(*target, beginning->awaits_text) : nullptr;

  std::unique_lock lock(state.mutex);
  if (state.pauses != beginning->pauses) {  // somebody else may be signed in now
    lock.unlock();
    return start(request);
  }
  if (!state.has_room()) return std::unexpected(Refused::CoordinationRequired);
  if (request.press && !request.press->admit()) return std::unexpected(Refused::Superseded);
  const auto job = state.new_job(request, session->identity, *status, std::move(watch));
  state.crew.start("dictation", [&state, job](std::stop_token stop) { state.run(job, stop); });
  state.jobs.push_back(job);
  state.shown.reset();
  state.changed_now();
  lock.unlock();
  state.services.listeners.tell(&state::Listener::begun, job->id.dictation);
  return job->id.dictation;
}

bool DictationCoordinator::finish(const DictationId& dictation) {
  std::lock_guard lock(state_->mutex);
  Job* job = state_->live_as(dictation);
  if (job) state_->stop_recording(*job);
  return job != nullptr;
}

bool DictationCoordinator::request_original(const DictationId& dictation) {
  std::lock_guard lock(state_->mutex);
  Job* job = state_->live_as(dictation);
  if (!job || !job->may_request_original()) return false;
  job->original_requested = true;
  job->editing.stop();
  state_->changed_now();
  return true;
}

std::optional<DictationId> DictationCoordinator::cancel_latest() {
  std::shared_ptr<Job> job;
  std::shared_ptr<recognition::AsrSession> recogniser;
  {
    std::lock_guard lock(state_->mutex);
    if (state_->jobs.empty()) return {};
    job = state_->jobs.back();
    state_->cancel(*job);
    recogniser = job->recogniser;
  }
  if (recogniser) recogniser->release();  // who waits for it goes on at once
  return job->id.dictation;
}

std::expected<state::DictationOutcome, Refused> DictationCoordinator::retire_job(
    const DictationId& dictation) {
  std::optional<JobId> id;
  bool pasted = false;
  std::shared_ptr<recognition::AsrSession> recogniser;
  {
    std::lock_guard lock(state_->mutex);
    if (Job* job = state_->live_as(dictation)) {
      state_->cancel(*job);
      id = job->id;
      pasted = job->pasted;
      recogniser = job->recogniser;
    }
  }
  if (recogniser) recogniser->release();

  const bool was_live = id.has_value();
  if (!id) {
    const auto session = state_->services.store.current_session();
    if (!session) return std::unexpected(session.error());
    auto found = state_->services.store.as(session->identity, [&](base::Sqlite& db) {
      return find_job(db, session->identity, dictation);
    });
    if (!found) return std::unexpected(found.error());
    if (!*found) return std::unexpected(Refused::Superseded);
    id = **found;
  }
  const auto decision =
      state_->services.store.as(id->who, [&](base::Sqlite& db) { return cancel_job(db, *id); });
  if (!decision) return std::unexpected(decision.error());
  state_->cleanup.wake();  // of a text that was fetched, too, the recording may go

  state::DictationOutcome outcome{.token = dictation,
                                  .operation_id = dictation.id,
                                  .outcome = state::OutcomeText::AlreadyTerminal};
  // The dictation's own thread may have been quicker.
  if (*decision == Decision::Cancelled || (*decision == Decision::CancelledBefore && was_live)) {
    outcome.outcome = state::OutcomeText::AcceptedBeforeCommit;
  } else if (*decision == Decision::Committed && was_live && !pasted) {
    outcome.outcome = state::OutcomeText::DeliveryRevokedAfterCommit;
    outcome.recovery_id = id->recovery_id;
  }
  return outcome;
}

bool DictationCoordinator::drop_if_silent(const DictationId& dictation) {
  std::lock_guard lock(state_->mutex);
  Job* job = state_->live_as(dictation);
  if (!job || !job->is_recording() || job->heard) return false;
  job->dropped = true;
  return true;
}

std::optional<DictationId> DictationCoordinator::latest_live() const {
  std::lock_guard lock(state_->mutex);
  return state_->jobs.empty() ? std::nullopt : std::optional(state_->jobs.back()->id.dictation);
}

bool DictationCoordinator::absorb_cancel_press() {
  std::lock_guard lock(state_->mutex);
  state_->drop_expired();
  if (!state_->shown || state_->shown->feedback != IndicatorFeedback::Mic) return false;
  state_->shown.reset();
  state_->changed_now();
  return true;
}

bool DictationCoordinator::take_indicator_action(std::uint64_t revision,
                                                 IndicatorFeedback feedback) {
  std::lock_guard lock(state_->mutex);
  state_->drop_expired();
  if (!state_->shown || state_->shown->feedback != feedback || state_->revision != revision)
    return false;
  state_->shown.reset();
  state_->changed_now();
  return true;
}

void DictationCoordinator::prolong_result(std::uint64_t revision) {
  std::lock_guard lock(state_->mutex);
  state_->drop_expired();
  if (state_->shown && state_->shown->phase == DictationPhase::Manual &&
      state_->revision == revision) {
    state_->shown->until = steady_clock::now() + kOutcomeShown;
  }
}

void DictationCoordinator::note_insertion(const DictationId& dictation) {
  std::lock_guard lock(state_->mutex);
  state_->drop_expired();
  const auto& shown = state_->shown;
  if (shown && shown->job && shown->job->id.dictation == dictation) {
    state_->show_feedback(IndicatorFeedback::Done);
  }
}

void DictationCoordinator::begin_exit() {
  std::lock_guard lock(state_->mutex);
  state_->closed = true;
  // The recording is closed, and that is all there is time for.
  if (Job* job = state_->last(); job && job->is_recording()) {
    job->is_left = true;
    state_->stop_recording(*job);
  }
  state_->changed.notify_all();  // a key press may wait for its turn
}

bool DictationCoordinator::is_safe() const {
  std::lock_guard lock(state_->mutex);
  return std::ranges::all_of(state_->jobs,
                             [](const auto& job) { return job->phase > DictationPhase::Stopping; });
}

void DictationCoordinator::stay() {
  std::lock_guard lock(state_->mutex);
  state_->closed = false;
  for (const auto& job : state_->jobs) job->is_left = false;  // what was said becomes a text
}

std::expected<DictationCoordinator::Pause, std::optional<DictationId>>
DictationCoordinator::pause() {
  std::lock_guard lock(state_->mutex);
  if (const Job* job = state_->last()) return std::unexpected(job->id.dictation);
  if (!state_->has_room()) return std::unexpected(std::nullopt);
  state_->is_paused = true;
  ++state_->pauses;
  return Pause(*state_);
}

DictationCoordinator::Pause::~Pause() {
  if (!state_) return;
  std::lock_guard lock(state_->mutex);
  state_->is_paused = false;
  state_->changed.notify_all();
}

DictationView DictationCoordinator::status_now() const {
  std::lock_guard lock(state_->mutex);
  state_->drop_expired();
  return state_->view();
}

const base::Watch<bool>& DictationCoordinator::cancellable() const {
  return state_->cancellable;
}

recording::DictationReport DictationCoordinator::drive_status() {
  std::lock_guard lock(state_->mutex);
  state_->drop_expired();
  recording::DictationReport report;
  Job* job = state_->last();
  std::optional<recording::RecordingMoment> reading;
  if (job && job->is_recording() && job->session) reading = job->session->now();
  if (reading && reading->abandoned) {
    state_->stop_recording(*job);  // what was said becomes text, but nobody is there for a paste
  } else if (reading) {
    if (!reading->active) report.failed = job->id.dictation;
    auto phase = job->phase;
    if (reading->started && phase == DictationPhase::Opening) phase = DictationPhase::Quiet;
    if (reading->level) {
      phase = reading->level->speech ? DictationPhase::Speech : DictationPhase::Quiet;
      job->heard |= reading->level->speech;
      report.signal = {.token = job->id.dictation,
                       .revision = {++job->signals},
                       .speech = reading->level->speech,
                       .normalized_level = reading->level->level};
    }
    if (phase != job->phase) {
      job->phase = phase;
      state_->changed_now();
    }
  }
  report.view = state_->view();
  return report;
}

void DictationCoordinator::await_change(std::uint64_t seen, const std::stop_token& stop) {
  std::unique_lock lock(state_->mutex);
  const auto is_new = [&] { return state_->revision != seen; };
  while (!is_new() && !stop.stop_requested()) {
    const auto until = state_->shown ? state_->shown->until : steady_clock::now() + 1h;
    state_->changed.wait_until(lock, stop, until, is_new);
    state_->drop_expired();
  }
}

bool DictationCoordinator::interrupt(const DictationId& dictation) {
  std::lock_guard lock(state_->mutex);
  Job* job = state_->live_as(dictation);
  if (!job || !job->is_recording() || !job->session) return false;
  if (job->watch) job->watch->retire(delivery::PasteFailure::Revoked);
  job->session->request_interruption();
  return true;
}

}  // namespace quillvox::job
