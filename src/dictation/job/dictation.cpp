// The steps of a dictation, in their order.
#include <cstdio>

#include "base/log.h"
#include "dictation/job/live_job.h"
#include "dictation/results/delivery_ledger.h"
#include "speech/recognition/segment_journal.h"

namespace quillvox::job {

using base::LogLevel;
using base::Sqlite;
using delivery::PasteFailure;
using delivery::PasteLanding;
using recognition::RecognitionError;
using std::chrono::steady_clock;

namespace {

// Samples of speech, in which a recogniser that finds no words has missed some.
constexpr std::uint64_t kWorthKeeping = 2 * recordings::kSampleRate;

// How long each step took is what support asks for first.
void mark(const LiveJob& job, std::string_view milestone) {
  const std::chrono::duration<double, std::milli> since = steady_clock::now() - *job.stopped;
  char time[32];
  std::snprintf(time, sizeof time, "%.2f", since.count());
  base::log_diagnostic(LogLevel::Info, "qa_dictation_timing sample=" + job.id.token.id.text() +
                                           " milestone=" + std::string(milestone) +
                                           " since_stop_ms=" + time);
}

void warn(const LiveJob& job, std::string_view what) {
  base::log_diagnostic(LogLevel::Warn,
                       "Dictation " + job.id.token.id.text() + ": " + std::string(what));
}

// Keeps the delivery from overtaking a cancellation: both wait for the coordinator's mutex.
class PasteGate final : public delivery::PasteJournal {
 public:
  PasteGate(DictationCoordinator::State& state, std::shared_ptr<LiveJob> job)
      : state_(state),
        job_(std::move(job)),
        ledger_(state.services.store, state.services.results, job_->id.who, job_->id.token.id) {}

  std::expected<void, PasteFailure> reserve(const delivery::PasteAttempt& attempt) override {
    return ledger_.reserve(attempt);
  }
  std::expected<void, PasteFailure> dispatch(const delivery::PasteAttempt& attempt,
                                             const std::function<bool()>& send) override {
    std::lock_guard lock(state_.mutex);
    if (state_.is_cancelled(*job_)) return std::unexpected(PasteFailure::Revoked);
    return ledger_.dispatch(attempt, [&] { return job_->pasted = send(); });
  }
  void settle(const delivery::PasteAttempt& attempt,
              const delivery::PasteOutcome& outcome) override {
    ledger_.settle(attempt, outcome);
  }
  // May come when the coordinator is gone.
  bool restored(const delivery::PasteAttempt& attempt) override {
    return ledger_.restored(attempt);
  }

 private:
  DictationCoordinator::State& state_;
  const std::shared_ptr<LiveJob> job_;
  results::DeliveryLedger ledger_;
};

Ending refused(recording::RecordingRefusal refusal) {
  switch (refusal) {
    case recording::RecordingRefusal::Microphone:
      return {Ending::Discard, IndicatorFeedback::Mic};
    case recording::RecordingRefusal::Preparing:
      return {Ending::Discard, IndicatorFeedback::Loading};
    case recording::RecordingRefusal::Unavailable:
      return {Ending::Refuse};
    case recording::RecordingRefusal::Stale:
      break;
  }
  return {Ending::Discard};
}

}  // namespace

void DictationCoordinator::State::run(const std::shared_ptr<LiveJob>& job, std::stop_token stop) {
  Ending ending;
  try {
    ending = dictate(job);
  } catch (const std::exception& error) {
    warn(*job, error.what());
  }
  end(job, ending);

  // The next dictation may begin while this one's text is on its way.
  if (!ending.landing) return;
  auto seen = ending.landing->get();
  while (seen.value == PasteLanding::Waiting) {
    auto next = ending.landing->wait_newer(seen.revision, stop);
    if (!next) return;
    seen = *next;
  }
  if (seen.value != PasteLanding::Landed) return;
  (void)services.results.record_delivery(job->id.token.id, 1, results::RecordedDelivery::Verified);
  std::lock_guard lock(mutex);
  if (shown && shown->job == job) show_feedback(IndicatorFeedback::Done);
}

void DictationCoordinator::State::tell_user(const LiveJob& job, state::NoticeCode problem,
                                            std::optional<std::string> detail) const {
  services.notices.raise(problem, state::NoticeSource::Dictation, std::move(detail), job.id.token);
}

Ending DictationCoordinator::State::given_up(const LiveJob& job) const {
  return is_cancelled(job) ? Ending{Ending::Discard, IndicatorFeedback::Cancelled}
                           : Ending{Ending::Leave};
}

Ending DictationCoordinator::State::dictate(const std::shared_ptr<LiveJob>& job) {
  const JobId& id = job->id;
  services.notices.clear(state::NoticeSource::Dictation);  // of the last one
  const auto cant_record = [&](std::string_view why) {
    warn(*job, "no recording: " + std::string(why));
    tell_user(*job, state::NoticeCode::RecordingFailed);
    return Ending{Ending::Refuse};
  };

  auto prepared = services.recording.prepare({id.token, job->recording_status, job->cancelled});
  if (!prepared) return refused(prepared.error());
  const std::unique_ptr<recording::RecordingSession> session = std::move(*prepared);
  const auto recogniser = session->recogniser();
  {
    std::lock_guard lock(mutex);
    job->recogniser = recogniser;
  }
  const auto policy = services.history_policy.snapshot();
  const auto admitted =
      services.store.as(id.who, [&](Sqlite& db) { return admit_job(db, id, policy); });
  if (admitted && (!*admitted || !is_wanted(*job))) return given_up(*job);
  if (!admitted) {
    if (admitted.error() != Refused::Storage) return {Ending::Discard, IndicatorFeedback::Network};
    return cant_record("the profile can't be written");
  }

  const auto owner = recording_owner(services.store);
  const auto authority = owner(id.token, false);
  auto spool = authority ? recordings::start_recording(services.spool_root, *authority, owner)
                         : std::unexpected(authority.error());
  if (!spool) {
    if (!is_wanted(*job)) return given_up(*job);
    return cant_record(recording_error_text(spool.error()));
  }
  if (auto opened = session->open(std::move(*spool)); !opened) return refused(opened.error());

  // Each copy has a cache of its own: what recognises ahead still reads when the end is looked at.
  const recognition::RecordingReader read = [&, cache = recordings::RecordingWindowCache()](
                                                std::uint64_t start, std::uint64_t length) mutable {
    return recordings::read_window(services.spool_root, owner, {id.who.account, id.who.install},
                                   id.token, cache, start, length);
  };
  recognition::SegmentJournal journal(services.store, id.who, id.token);
  recognition::Recognition recognition(
      {.read = read,
       .recogniser = *recogniser,
       .wanted = [&] { return is_wanted(*job); },
       .keep = [&](const auto& model, const auto& text) { return journal.append(model, text); },
       .vocabulary =
           [&] {
             job->words = services.words(job->observation.get());
             return job->words.expected.words;
           }});
  {
    std::unique_lock lock(mutex);
    if (!is_wanted(*job)) return given_up(*job);
    if (!job->is_recording()) return {Ending::Discard};  // let go before there was anything to hear
    job->session = session.get();
    recognition.follow(session->progress());
    changed.wait(lock, [&] { return !job->is_recording() || !is_wanted(*job); });
    job->session = nullptr;
  }
  if (is_cancelled(*job)) return given_up(*job);

  const auto recording = session->stop_and_seal();
  if (!recording) {
    warn(*job, "the recording wasn't closed: " +
                   std::string(recording_error_text(recording.error().error)));
  }
  if (!is_wanted(*job)) return given_up(*job);
  const bool is_complete = recording && recording->is_complete();
  mark(*job, "capture_verified");
  return process(job, *session, is_complete, read, recognition, journal);
}

Ending DictationCoordinator::State::process(const std::shared_ptr<LiveJob>& job,
                                            recording::RecordingSession& session, bool is_complete,
                                            const recognition::RecordingReader& read,
                                            recognition::Recognition& recognition,
                                            recognition::SegmentJournal& journal) {
  const JobId& id = job->id;
  {
    std::lock_guard lock(mutex);
    job->phase = DictationPhase::Processing;
    changed_now();
  }
  const auto wanted = [&] { return is_wanted(*job); };
  const auto fail = [&](const RecognitionError& error) -> Ending {
    if (!wanted()) return given_up(*job);
    mark(*job, "recognition_incomplete");
    warn(*job, "no text: " + error.text());
    tell_user(*job, state::NoticeCode::TranscriptionFailed, error.reason);
    return {Ending::Keep};
  };
  const auto no_speech = [&] {
    mark(*job, "no_speech");
    return Ending{Ending::Discard, IndicatorFeedback::Silent};
  };

  const auto silent = recognition::is_silent(read);
  if (!silent) return fail(silent.error());
  if (*silent) return no_speech();

  mark(*job, "asr_wait_started");
  recognition::AsrSession& recogniser = *session.recogniser();
  const auto model = recogniser.loaded_info();
  if (!model) return fail({RecognitionError::Engine, model.error()});
  mark(*job, "asr_ready");
  if (auto recognised = recognition.finish(); !recognised) return fail(recognised.error());
  const auto text = journal.read_text();
  if (!text) return fail(text.error());
  if (text->empty()) {
    const auto speech = recognition::count_speech(read);
    if (speech && *speech < kWorthKeeping) return no_speech();
    return fail({RecognitionError::Engine, "no words were found in the recording"});
  }

  const results::TextOwner text_owner{id.who.account, id.token.id, id.token.generation.value};
  const auto stored =
      services.results.texts().write(text_owner, state::ResultVariant::Original, *text, wanted);
  if (!stored) return fail(RecognitionError::Artifact);
  // What follows may take long where a language model edits.
  const auto pinned = services.store.as(id.who, [&](Sqlite& db) { journal.complete(db, *stored); });
  if (!pinned) return fail(RecognitionError::Journal);
  mark(*job, "original_accepted");
  editor::Edit edit = services.edit(*text, job->words, job->editing);
  std::optional<results::TextArtifactDescriptor> ready;
  if (edit.text) {
    const auto written =
        services.results.texts().write(text_owner, state::ResultVariant::Ready, *edit.text, wanted);
    if (written) {
      ready = *written;
    } else {
      edit = {.fallback = editor::Fallback::CandidateUnavailable};
    }
  }
  if (!wanted()) return given_up(*job);
  mark(*job, "text_prepared");
  bool wants_original = false;
  {
    std::lock_guard lock(mutex);
    wants_original = job->original_requested;
    job->phase = DictationPhase::Publishing;
    job->publication = state::PublicationState::CommitPending;
    changed_now();
  }
  const history::Notes notes = services.history.note(
      id.token.id, *text, wants_original ? std::nullopt : edit.text,
      std::uint32_t(session.progress().value().written / (recordings::kSampleRate / 1000)),
      model->speaker.language);
  results::Publication publication{.original = *stored,
                                   .ready = wants_original ? std::nullopt : ready,
                                   .completeness = is_complete ? results::Completeness::Complete
                                                               : results::Completeness::Partial};
  if (id.practice) {
    publication.practise = [&](Sqlite& db, auto&) -> std::expected<void, results::ResultError> {
      record_practice(db, id);
      return {};
    };
  } else {
    publication.archive = [&](Sqlite& db, const results::Publication& result) {
      return services.history.keep(db, result, notes);
    };
  }
  const auto published =
      services.store.as(id.who, [&](Sqlite& db) -> std::expected<void, results::ResultError> {
        if (!wanted()) return std::unexpected(results::ResultError::NotFound);
        return publish_job(db, id, services.results, publication,
                           wants_original ? std::nullopt : edit.fallback);
      });
  if (!published) return fail(RecognitionError::Journal);
  {
    std::lock_guard lock(mutex);
    job->publication = state::PublicationState::Committed;
    changed_now();
  }
  mark(*job, "result_published");

  Ending ending{Ending::Published};
  // A minute later the user is elsewhere in their mind, if not in another place.
  const bool is_late = edit.fallback == editor::Fallback::Deadline;
  if (is_complete && !is_late && !wants_original)
    ending.landing = deliver(job, session, edit.text.value_or(*text));
  recogniser.retain();
  return ending;
}

// The text may go only where the user began to dictate, and if nothing has happened there since.
std::shared_ptr<const base::Watch<PasteLanding>> DictationCoordinator::State::deliver(
    const std::shared_ptr<LiveJob>& job, const recording::RecordingSession& session,
    std::string_view text) {
  if (job->id.practice) {
    practise(*job, text);
    return nullptr;
  }
  const auto& observation = job->observation;
  if (observation && !session.still_current()) observation->retire(PasteFailure::Revoked);
  const auto refused = observation ? observation->claim_delivery() : PasteFailure::Unknown;
  if (refused) {
    const auto code = observation ? observation->diagnostic() : std::nullopt;
    base::log_diagnostic(LogLevel::Info,
                         "A text waits for copying by hand (paste code " +
                             std::to_string(int(code.value_or(usual_diagnostic(*refused)))) + ")");
    mark(*job, "manual_only_settlement");
    return nullptr;
  }
  const auto result = services.paste({.observation = observation,
                                      .text = text,
                                      .journal = std::make_shared<PasteGate>(*this, job),
                                      .backups = services.backups});
  mark(*job, result.sent ? "pasted" : "manual_only_settlement");
  return result.sent ? result.landing : nullptr;
}

void DictationCoordinator::State::practise(LiveJob& job, std::string_view text) {
  {
    std::lock_guard lock(mutex);
    if (is_cancelled(job)) return;
    job.pasted = true;  // nothing can be cancelled from now on
  }
  const base::Uuid& field = *job.id.practice;
  const auto outcome = services.practise(field, text);
  const bool arrived = outcome == results::OwnedDeliveryOutcome::Verified;
  const auto recorded = services.store.as(job.id.who, [&](Sqlite& db) {
    return results::record_owned_delivery(db, job.id.token.id, outcome);
  });
  if (!recorded) warn(job, "how its text arrived isn't on record");
  mark(job, arrived ? "practised" : "practice_lost");
  services.practised(field, arrived);
}

void DictationCoordinator::State::end(const std::shared_ptr<LiveJob>& job, const Ending& ending) {
  const JobId& id = job->id;
  std::expected<void, Refused> recorded;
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
    if (!job->stopped) job->stopped = steady_clock::now();
    live.reset();
    if (id.practice) {
      changed_now();  // its page tells how it went
    } else if (ending.fate == Ending::Published) {
      show({DictationPhase::Manual, {}, steady_clock::now() + kOutcomeShown, job});
    } else if (ending.fate == Ending::Keep) {
      show({DictationPhase::Retained, {}, steady_clock::now() + kOutcomeShown, job});
    } else if (ending.fate == Ending::Refuse && !leaving) {
      show_refused(job);
    } else if (ending.feedback && !job->dropped && !leaving) {
      show_feedback(*ending.feedback);
    } else {
      changed_now();
    }
  }
  cleanup.wake();
  tell_outcome(*job, ending);
}

void DictationCoordinator::State::tell_outcome(const LiveJob& job, const Ending& ending) {
  const bool was_processed = job.phase >= DictationPhase::Processing;
  const bool was_cancelled = ending.feedback == IndicatorFeedback::Cancelled;
  if (!was_processed || was_cancelled || ending.fate == Ending::Leave) return;

  using Seconds = std::chrono::duration<double>;
  state::TranscriptionCompleteEvent event{
      .outcome = ending.fate == Ending::Published ? state::TranscriptionOutcome::Typed
                 : ending.fate == Ending::Discard ? state::TranscriptionOutcome::Empty
                                                  : state::TranscriptionOutcome::Failed,
      .audio_seconds = Seconds(*job.stopped - job.started).count(),
      .wait_seconds = Seconds(steady_clock::now() - *job.stopped).count()};
  char line[100];
  std::snprintf(line, sizeof line, "dictation outcome=%s audio_seconds=%.2f wait_seconds=%.2f",
                records::name_of(event.outcome).data(), event.audio_seconds, event.wait_seconds);
  base::log_diagnostic(LogLevel::Info, line);
  if (services.finished) services.finished(event);
}

}  // namespace quillvox::job
