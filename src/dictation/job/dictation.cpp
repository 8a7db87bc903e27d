// The steps of a dictation, from the opened microphone to the published text. The last ones
// stand in ending.cpp.
#include <cstdio>

#include "base/log.h"
#include "dictation/job/job.h"
#include "speech/recognition/segment_text.h"

namespace quillvox::job {

using base::LogLevel;
using base::Sqlite;
using recognition::RecognitionError;
using results::TextArtifactDescriptor;
using state::ResultVariant;
using std::chrono::steady_clock;

namespace {

// Samples of speech, in which a recogniser that finds no words has missed some.
constexpr std::uint64_t kWorthKeeping = 2 * recordings::kSampleRate;

// Picks the ending for a recording that never began. The step written is the trouble text when
// there is one, otherwise the refusal's name. Microphone and Preparing go to the indicator as
// feedback; Unavailable ends as Refuse, for which show_end shows the Opening phase; Stale leaves
// the switch and is discarded without feedback.
Ending refused(const Job& job, recording::RecordingRefusal refusal, std::string_view trouble = {}) {
  note(job, trouble.empty() ? records::name_of(refusal) : trouble);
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

// The fate decides how the silence is shown and counted. With the default Discard, show_end shows
// the Silent feedback and outcome_of gives Empty. With Refuse, which recognise passes for a muted
// microphone after raising its notice, show_end takes the Refuse branch first and outcome_of gives
// Silent.
Ending no_speech(const Job& job, Ending::Fate fate = Ending::Discard) {
  mark(job, "no_speech");
  note(job, "model_decode_no_speech");
  return {fate, IndicatorFeedback::Silent};
}

}  // namespace

// Dereferences job.stopped, so it may be called only once the recording has been stopped. The
// steps before listen therefore use note, which can do without a time.
void mark(const Job& job, std::string_view milestone) {
  const std::chrono::duration<double, std::milli> since = steady_clock::now() - *job.stopped;
  char time[32];
  std::snprintf(time, sizeof time, "%.2f", since.count());
  base::log_diagnostic(LogLevel::Info, "qa_dictation_timing sample=" + job.id.dictation.id.text() +
                                           " milestone=" + std::string(milestone) +
                                           " since_stop_ms=" + time);
}

void warn(const Job& job, std::string_view what) {
  base::log_diagnostic(LogLevel::Warn,
                       "Dictation " + job.id.dictation.id.text() + ": " + std::string(what));
}

// Works on a const job because the record is reached through a pointer. Without a start time, or
// with an empty one, the step stands in the record without a duration. The same list thus mixes
// spans: capture_started counts from job.started, capture_sealed from job.stopped.
void note(const Job& job, std::string_view step, std::optional<base::MonotonicTime> since) {
  job.record->steps.push_back({step});
  if (since) job.record->steps.back().time = steady_clock::now() - *since;
}

// Takes one job through its whole life. Whatever dictate does, end must run: it takes the job out
// of the queue, and a later dictation waits in wait_for_earlier until that has happened.
void DictationCoordinator::State::run(const std::shared_ptr<Job>& job, std::stop_token stop) {
  Ending ending;
  try {
    ending = dictate(job);
  } catch (const std::exception& error) {
    // The ending keeps its default value here, and end still gets called with it.
    warn(*job, error.what());
  }
  end(job, ending);

  // Comes after end, so a slow window doesn't hold up the next dictation's text. The steps noted
  // while waiting are in the record by the time settled is told.
  if (ending.landing) await_landing(job, *ending.landing, stop);
  if (!is_wanted(*job) || job->dropped) return;
  services.listeners.tell(&state::Listener::settled, *job->record);
}

void DictationCoordinator::State::tell_user(const Job& job, state::NoticeCode problem,
                                            std::optional<std::string> detail) const {
  services.notices.raise(problem, state::NoticeSource::Dictation, std::move(detail),
                         job.id.dictation);
}

// Runs the steps in order. A step that returns an Ending stops the dictation with it; an empty
// Step means go on. The session is borrowed from prepared, which therefore has to live until
// process returns.
Ending DictationCoordinator::State::dictate(const std::shared_ptr<Job>& job) {
  const JobId& id = job->id;
  services.notices.clear(state::NoticeSource::Dictation);  // of the last one
  const auto prepared = services.recording.prepare({id.dictation, job->conditions, job->cancelled});
  if (!prepared) return refused(*job, prepared.error());
  recording::RecordingSession& session = **prepared;
  {
    // Stored before any later step can fail, because end releases the recogniser through the job,
    // also when admit or open_microphone ends the dictation early.
    std::lock_guard lock(mutex);
    job->recogniser = session.recogniser();
  }
  // The store has to accept the dictation before the microphone opens, so one that is turned down
  // here leaves no recording behind.
  if (const auto ended = admit(*job)) return *ended;
  if (const auto ended = open_microphone(*job, session)) return *ended;

  const recognition::RecordingReader read = reader_of(id);
  recognition::SegmentJournal journal(services.store, id.who, id.dictation);
  // The callbacks hold references to job and journal. Locals are destroyed in reverse order, so
  // recognition goes before the journal it writes to; keep this order of declaration.
  recognition::Recognition recognition(
      {.read = read,
       .recogniser = *session.recogniser(),
       .wanted = [&] { return is_wanted(*job); },
       .keep = [&](const auto& model,
                   const auto& segment) { return keep_segment(*job, journal, model, segment); },
       .heard =
           [&](const std::string& text) {
             // Two parts: the text already kept, then what is being heard at the moment, which
             // isn't in the journal yet.
             tell_words(*job, {job->said, text});
           },
       .vocabulary =
           [&] {
             // Kept in the job because edit needs the same dictionary later; the recogniser gets
             // just the words chosen from it.
             job->words = words_for(job->watch.get());
             return job->words.expected.words;
           }});
  if (const auto ended = listen(*job, session, recognition)) return *ended;
  const auto recording = session.close();
  // A failed close doesn't end the dictation. What was recorded is still recognised, but
  // is_complete becomes false and publish marks the result as Partial.
  if (!recording) {
    warn(*job, "the recording wasn't closed: " +
                   std::string(recording_error_text(recording.error().error)));
  }
  // Asked again because listen returns early for a cancelled dictation but not for one that is
  // unwanted for another reason, and because the user may have cancelled while the session was
  // closing.
  if (!is_wanted(*job)) return given_up(*job);
  mark(*job, "capture_verified");
  note(*job, "capture_sealed", job->stopped);
  Take take{.job = job,
            .session = session,
            .read = read,
            .recognition = recognition,
            .journal = journal,
            .is_complete = recording && recording->is_complete()};
  return process(take);
}

// Each copy has a cache of its own: what recognises ahead still reads when the end is looked at.
recognition::RecordingReader DictationCoordinator::State::reader_of(const JobId& id) const {
  // The id is copied into the reader but this is a bare pointer, so no reader may outlive the
  // State. The lambda is mutable because the cache it owns is handed on to each read.
  return [this, id, owner = recording_owner(services.store),
          cache = recordings::RecordingWindowCache()](std::uint64_t start,
                                                      std::uint64_t length) mutable {
    return recordings::read_window(services.recording_files, owner,
                                   {id.who.account, id.who.install}, id.dictation, cache, start,
                                   length);
  };
}

// The journal comes first: said and cuts grow only by segments it has accepted, so the text shown
// as kept never runs ahead of what recognise later reads back from it.
recognition::Recognition::Done DictationCoordinator::State::keep_segment(
    Job& job, recognition::SegmentJournal& journal, const recognition::AsrModel& model,
    const recognition::Segment& segment) const {
  const auto kept = journal.append(model, segment);
  if (kept) {
    recognition::join_text(job.said, segment.text);
    job.record->cuts.push_back(segment.end);
  }
  // The empty second part takes the passing words off the display, also when the segment wasn't
  // kept.
  tell_words(job, {job.said, {}});
  return kept;
}

// The result has two layers: an error says the store couldn't do the work, a plain false that the
// dictation wasn't admitted. Storage errors raise the notice of a failed recording, other errors
// show the Network feedback, and false counts as given up.
Step DictationCoordinator::State::admit(const Job& job) {
  const auto policy = services.history_policy.snapshot();
  const auto admitted =
      services.store.as(job.id.who, [&](Sqlite& db) { return admit_job(db, job.id, policy); });
  if (!admitted && admitted.error() != Refused::Storage) {
    return Ending{Ending::Discard, IndicatorFeedback::Network};
  }
  if (!admitted) return no_recording(job, "the profile can't be written");
  if (!*admitted || !is_wanted(job)) return given_up(job);
  return {};
}

Step DictationCoordinator::State::open_microphone(const Job& job,
                                                  recording::RecordingSession& session) {
  const auto owner = recording_owner(services.store);
  const auto authority = owner(job.id.dictation, false);
  auto files = authority ? recordings::start_recording(services.recording_files, *authority, owner)
                         : std::unexpected(authority.error());
  if (!files) {
    // Asked before the failure is reported, so that nobody gets a notice about a recording they no
    // longer want.
    if (!is_wanted(job)) return given_up(job);
    return no_recording(job, recording_error_text(files.error()));
  }
  // The files are moved into the session, which has them from here on; nothing after this line may
  // use files.
  if (auto opened = session.open(std::move(*files)); !opened) {
    return refused(job, opened.error(), session.trouble());
  }
  note(job, "capture_started", job.started);
  return {};
}

// Until the user is done speaking.
Step DictationCoordinator::State::listen(Job& job, recording::RecordingSession& session,
                                         recognition::Recognition& recognition) {
  // Asked before the mutex is taken, so the editor's answer can't hold up those who wait for it.
  const bool edit_takes_long = services.editor.takes_long();
  std::unique_lock lock(mutex);
  job.edit_takes_long = edit_takes_long;
  if (!is_wanted(job)) return given_up(job);
  // The dictation was finished while the microphone was still opening. It is discarded without
  // feedback.
  if (!job.is_recording()) return Ending{Ending::Discard};  // before there was anything to hear
  recognition.follow(session.progress());
  // Others may use this pointer while they hold the mutex. It is set just for the wait below and
  // cleared before the mutex is given up, so nobody can find a session that is already closing.
  job.session = &session;
  // The wait lets go of the mutex, which is how finishing or cancelling gets in. The condition is
  // checked before sleeping too, so a change made just before isn't missed.
  changed.wait(lock, [&] { return !job.is_recording() || !is_wanted(job); });
  job.session = nullptr;
  // Only a cancellation leaves here. A dictation unwanted for another reason still closes its
  // microphone and is sorted out by dictate.
  if (is_cancelled(job)) return given_up(job);
  // Closing the microphone happens without the mutex, so keys and buttons aren't held up by it.
  // has_recorded is set afterwards: whoever sees it true may rely on the microphone being closed.
  lock.unlock();
  session.close_microphone();
  lock.lock();
  job.has_recorded = true;
  changed.notify_all();
  return {};
}

// Who has let go waits for the text itself.
void DictationCoordinator::State::tell_words(const Job& job,
                                             const state::StreamTextEvent& said) const {
  {
    // The lock covers the check but not the telling, so a listener may call back into the
    // coordinator. A text can therefore still arrive just after recording has ended.
    std::lock_guard lock(mutex);
    if (!job.is_recording() || !is_wanted(job)) return;
  }
  services.listeners.tell(&state::Listener::heard, job.id.dictation, said);
}

// What stands around the place tells which of them are to be expected; while the user works without
// saving, nobody reads it.
dictionary::JobDictionary DictationCoordinator::State::words_for(
    const delivery::TargetWatch* place) const {
  if (!services.dictionary) return {};
  std::vector<std::string> around;
  std::optional<std::uint64_t> where;
  const auto field = place ? place->field() : std::nullopt;
  // Otherwise around and where stay empty, and the vocabulary is chosen from the dictionary alone.
  if (field && services.history_policy.saving_revision()) {
    around = services.desk.words_near(*place);
    where = std::hash<std::string>()(field->program + field->path);
  }
  auto rules = services.dictionary->snapshot();
  // Must come before the return, which moves rules away. The snapshot travels along with the
  // chosen words.
  auto expected = rules->vocabulary.select_recognizer_vocabulary(around, where);
  return {std::move(rules), std::move(expected)};
}

// From the closed recording to the text in its window.
Ending DictationCoordinator::State::process(Take& take) {
  // From this phase on tell_outcome reports how the dictation ended; those that end earlier are
  // left out.
  enter(*take.job, DictationPhase::Processing);
  if (const auto ended = recognise(take)) return *ended;
  if (const auto ended = edit_selection(take)) return *ended;
  if (const auto ended = edit(take)) return *ended;
  // Stands after editing, so a later dictation can be recognised and edited while an earlier one
  // is still busy, and just the publishing is put in order.
  if (const auto ended = wait_for_earlier(take)) return *ended;
  if (const auto ended = publish(take)) return *ended;
  Ending ending{Ending::Published};
  if (take.may_be_pasted()) ending.landing = deliver(take);
  take.session.recogniser()->retain();
  return ending;
}

// Silence is looked for before the model is asked for, so a silent recording needn't wait for it
// to load. After that the order is: finish the segments, read the text from the journal, store it,
// and complete the journal with it. A failure on the way goes to no_text, which keeps the
// recording.
Step DictationCoordinator::State::recognise(Take& take) {
  const Job& job = *take.job;
  const auto silence = recognition::find_silence(take.read);
  if (!silence) return no_text(job, silence.error());
  if (*silence == recognition::Silence::Muted) {
    tell_user(job, state::NoticeCode::MicrophoneSilent);
    return no_speech(job, Ending::Refuse);
  }
  if (*silence == recognition::Silence::Quiet) return no_speech(job);

  mark(job, "asr_wait_started");
  const auto model = take.session.recogniser()->loaded_info();
  if (!model) return no_text(job, {RecognitionError::Engine, model.error()});
  take.language = model->speaker.language;
  job.record->language = take.language;
  mark(job, "asr_ready");
  if (auto done = take.recognition.finish(); !done) return no_text(job, done.error());
  const auto text = take.journal.read_text();
  if (!text) return no_text(job, text.error());
  if (text->empty()) {
    // Decides whether an empty text is worth a retry. With speech of 1.5 times kSampleRate
    // samples, below the limit of 2 times, the recording is discarded as silent. With 3 times, or
    // when the speech can't be counted, it is kept and the user is told that no words were found.
    const auto speech = recognition::count_speech(take.read);
    if (speech && *speech < kWorthKeeping) return no_speech(job);
    return no_text(job, RecognitionError::Engine, state::NoticeCode::NoWordsFound);
  }

  take.text = *text;
  const auto stored = store_text(job, ResultVariant::Original, take.text);
  if (!stored) return no_text(job, RecognitionError::Artifact);
  take.original = *stored;
  // What follows may take long where a language model edits.
  const auto pinned =
      services.store.as(job.id.who, [&](Sqlite& db) { take.journal.complete(db, take.original); });
  if (!pinned) return no_text(job, RecognitionError::Journal);
  mark(job, "original_accepted");
  job.record->heard = take.recognition.language();
  note(job, "model_decode_complete", job.stopped);
  return {};
}

// A failed edit never costs the user the text. If the edited version can't be stored, take.edit is
// replaced by a bare fallback without text, and publish and deliver use the original.
Step DictationCoordinator::State::edit(Take& take) {
  const Job& job = *take.job;
  take.edit = services.editor.edit(take.text, job.words, job.editing, take.recognition.language());
  if (take.edit.text) {
    take.ready = store_text(job, ResultVariant::Ready, *take.edit.text);
    if (!take.ready) take.edit = {.fallback = editor::Fallback::CandidateUnavailable};
  }
  if (!is_wanted(job)) return given_up(job);
  mark(job, "text_prepared");
  return {};
}

// Texts go out in the order in which they were spoken.
Step DictationCoordinator::State::wait_for_earlier(const Take& take) {
  std::unique_lock lock(mutex);
  // Jobs leave the queue in end. If A and B were spoken in that order and B is ready first, B
  // sleeps until A is erased and B stands in front. A's paste needn't be confirmed for that.
  changed.wait(lock, [&] { return jobs.front() == take.job || !is_wanted(*take.job); });
  return is_wanted(*take.job) ? Step() : given_up(*take.job);
}

Step DictationCoordinator::State::publish(Take& take) {
  Job& job = *take.job;
  const JobId& id = job.id;
  {
    // Reading the request and entering Publishing are one step under the mutex: a wish for the
    // original set under it is either seen here or finds the phase already at Publishing.
    std::lock_guard lock(mutex);
    take.wants_original = job.original_requested;
    job.phase = DictationPhase::Publishing;
    job.publication = state::PublicationState::CommitPending;
    changed_now();
  }
  // Has to come before the notes and the publication are built, since both take the edited text
  // from here.
  if (take.wants_original) {
    take.edit = {};
    take.ready.reset();
  }
  // Samples divided by samples per millisecond give the length. At a rate of 16000, for example,
  // 48000 samples would be 48000 / 16 = 3000 ms.
  const history::Notes notes = services.history.note(
      id.dictation.id, take.text, take.edit.text,
      std::uint32_t(take.session.progress().value().written / (recordings::kSampleRate / 1000)),
      take.language);
  results::Publication publication{.original = take.original,
                                   .ready = take.ready,
                                   .completeness = take.is_complete
                                                       ? results::Completeness::Complete
                                                       : results::Completeness::Partial};
  // A practice is recorded as such and doesn't go into the history.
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
        // Checked once more inside the store's work, right before writing. The error chosen
        // doesn't reach the user: no_text sees that the job isn't wanted and returns given_up.
        if (!is_wanted(job)) return std::unexpected(results::ResultError::NotFound);
        return publish_job(db, id, services.results, publication, take.edit.fallback);
      });
  if (!published) return no_text(job, RecognitionError::Journal);
  {
    std::lock_guard lock(mutex);
    job.publication = state::PublicationState::Committed;
    changed_now();
  }
  mark(job, "result_published");
  return {};
}

// Empty both when writing failed and when the user gave up meanwhile. Callers tell the two apart
// by asking is_wanted afterwards.
std::optional<TextArtifactDescriptor> DictationCoordinator::State::store_text(
    const Job& job, ResultVariant variant, std::string_view text) const {
  const JobId& id = job.id;
  const auto stored = services.results.texts().write(
      {id.who.account, id.dictation.id, id.dictation.generation.value}, variant, text,
      [&] { return is_wanted(job); });
  return stored ? std::optional(*stored) : std::nullopt;
}

Ending DictationCoordinator::State::no_recording(const Job& job, std::string_view why) const {
  warn(job, "no recording: " + std::string(why));
  note(job, "capture_storage_failed");
  tell_user(job, state::NoticeCode::RecordingFailed);
  return {Ending::Refuse};
}

// Keep leaves the recording in place, which the indicator shows as Retained. An unwanted job is
// turned away first, so it gets neither a notice nor a kept recording.
Ending DictationCoordinator::State::no_text(const Job& job, const RecognitionError& error,
                                            state::NoticeCode problem) const {
  if (!is_wanted(job)) return given_up(job);
  mark(job, "recognition_incomplete");
  note(job, records::name_of(error.kind));
  warn(job, "no text: " + error.text());
  tell_user(job, problem, error.reason);
  return {Ending::Keep};
}

// Leave is for a job that is unwanted but not cancelled: end writes nothing about it to the store,
// and tell_outcome stays quiet.
Ending DictationCoordinator::State::given_up(const Job& job) {
  return is_cancelled(job) ? Ending{Ending::Discard, IndicatorFeedback::Cancelled}
                           : Ending{Ending::Leave};
}

}  // namespace quillvox::job
