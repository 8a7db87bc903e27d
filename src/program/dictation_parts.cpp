/*
 * Builds the parts of dictation around one coordinator and ties them to the pages, the keys and
 * the files. Results, programs, learning and replay hear of dictations through the shared
 * `listeners`, which the coordinator is given before they are added to it. Files and keys are set
 * up last, because both need the finished coordinator, and either may be absent while the rest
 * works. When the program ends, finish stops new work first and then waits for the live dictation.
 */
#include "program/dictation_parts.h"

#include "base/log.h"

namespace quillvox::program {
using namespace std::chrono_literals;

// The callbacks take single members out of `a`, so none refers to `a` itself. Those that reach
// `coordinator` or `replay` through `this` look them up only when called, and must not run before
// these are built.
DictationParts::DictationParts(const Around& a, engine::EngineHandle engine)
    : audio({.settings = a.settings,
             .speech_pack = a.speech_pack,
             .models = a.models,
             .notices = a.notices,
             .machine = a.session.state(),
             .engine = std::move(engine),
             .test_changed = a.test_changed,
             .test_heard = [&events = a.events](
                               const state::MicrophoneLevel& level) { events.emit(level); }}),
      editor(a.product_settings, [&pack = a.speech_pack] { return editor::servers_in(pack); }),
      results_for_pages(
          a.profile.results, a.profile.history, *a.desk.clipboard,
          [this] { return coordinator.status_now(); },
          [&settings = a.settings] {
            // Read anew at each call, so a changed overlay style counts without a restart.
            return settings.get_settings()->overlay_style == settings::OverlayStyle::Live;
          },
          a.events),
      programs(a.profile.history,
               [&events = a.events] { events.emit("history-icons-changed", "null"); }),
      learning({*a.desk.observer, a.profile.dictionary.get(), a.profile.policy, a.learned}),
      replay(a.profile.results, a.desk),
      coordinator({.store = *a.profile.store,
                   .results = a.profile.results,
                   .history = a.profile.history,
                   .history_policy = a.profile.policy,
                   .notices = a.notices,
                   .recording = audio,
                   .recording_files = a.data,
                   .desk = a.desk,
                   .backups = a.profile.backups,
                   .dictionary = a.profile.dictionary.get(),
                   .editor = editor,
                   .listeners = listeners,
                   .kept_recordings = &a.profile.recordings,
                   .practise = a.practise}),
      speech(audio, coordinator),
      recovery(*a.profile.store, a.profile.results, a.profile.history, a.data, speech, coordinator),
      drafts(a.main_in_front, [this](const auto& token) { coordinator.note_insertion(token); }),
      reporter(coordinator, a.notices,
               {.state = a.capture_changed,
                .signal = [&events = a.events](const state::DictationSignal& signal) {
                  events.emit(signal);
                }}) {
  for (state::Listener* one :
       std::initializer_list<state::Listener*>{&results_for_pages, &programs, &learning, &replay}) {
    listening.push_back(listeners.add(*one));
  }
  // Keys come last: once they are heard, a press can start a dictation, and by then the listeners
  // are in place.
  open_files(a);
  hear_keys(a);
}

void DictationParts::hear_keys(const Around& a) {
  // Both kinds of shortcuts get this same pair. `replayed` is called whatever the insertion came
  // to.
  const shortcut::LastText last_text{.copy = [this] { copy_last(); },
                                     .insert =
                                         [this, replayed = a.replayed] {
                                           (void)replay.insert();
                                           replayed();
                                         }};
  if (a.desk.typing) {
    desktop_keys =
        std::make_unique<shortcut::DesktopKeys>(a.desk, a.settings, coordinator, last_text, a.text);
  }
  // `shortcuts` stays null then, which is why its users check it first.
  if (!a.desk.listener) return;
  const shortcut::RecordingPage page{
      .is_in_front = a.main_in_front,
      .show = [&events = a.events](const shortcut::RecordedKey& key) { events.emit(key); }};
  shortcuts = std::make_unique<shortcut::Shortcuts>(*a.desk.listener, a.settings, coordinator,
                                                    coordinator.cancellable(), page, last_text);
  // A binding that fails is only logged; `shortcuts` stays and can still be used.
  auto registered = shortcuts->reapply_transcribe_binding();
  base::log_diagnostic(registered ? base::LogLevel::Info : base::LogLevel::Warn,
                       registered ? "Shortcuts initialized successfully"
                                  : "Shortcut initialization failed: " + registered.error());
}

void DictationParts::open_files(const Around& a) {
  auto texts = file_jobs::FileTexts::open(a.data, [&events = a.events](const auto& update) {
    events.emit(file_jobs::kHistoryUpdate, records::to_json(update));
  });
  if (!texts) {
    // `files` stays null, and dictation goes on without it.
    return base::log_diagnostic(base::LogLevel::Error, "Files can't be used: " + texts.error());
  }
  files = std::make_unique<file_jobs::FileJobs>(file_jobs::FileJobs::Parts{
      std::move(*texts), a.settings, a.notices, audio, coordinator,
      [&events = a.events](const file_jobs::TranscriptionJob& job) { events.emit(job); }});
}

bool DictationParts::answer_indicator(std::uint64_t revision, bool open_settings) {
  const auto shown = coordinator.status_now().indicator_feedback;
  // Only one of the notices offers the settings.
  if (!shown || (open_settings && *shown != state::IndicatorFeedback::Mic)) return false;
  // The notice just read goes along with the revision, so the coordinator can compare both with
  // what it shows now.
  return coordinator.take_indicator_action(revision, *shown);
}

void DictationParts::page_gone() {
  replay.disarm();
  (void)audio.test().cancel();
  if (shortcuts) (void)shortcuts->choice().stop();
  if (desktop_keys) desktop_keys->cancel_questions();
}

void DictationParts::page_left() {
  // A key that is being recorded looks for itself whether the window is in front.
  if (shortcuts) shortcuts->mouse().cancel_captures();
}

// The order matters: speech and waiting questions end first, then the coordinator begins its exit,
// and only then is the live dictation waited for.
bool DictationParts::finish() {
  speech.end();
  // The commands that wait for a click would hold up the end.
  if (shortcuts) shortcuts->mouse().cancel_captures();
  if (desktop_keys) desktop_keys->cancel_questions();
  coordinator.begin_exit();
  auto patience = base::OperationBudget::lasting(5s);
  while (coordinator.latest_live()) {
    // True while some of the five seconds is left, so the loop looks about 250 times at most
    // before it has to decide.
    if (patience.sleep_for(20ms)) continue;
    if (coordinator.is_safe()) return true;  // the next start can recognise it, too
    // Still unsafe: the coordinator and speech are told that the program stays. The files haven't
    // been ended at this point, so they can go on.
    coordinator.stay();
    speech.stay();
    return false;
  }
  if (files) files->end();
  return true;
}

void DictationParts::copy_last() {
  const auto last = results_for_pages.last();
  // There are two layers, and either can be empty; both are checked before `**last`. With nothing
  // to copy, the key does nothing.
  if (!last || !*last) return;
  const state::ResultView& result = **last;
  (void)results_for_pages.copy({result.id, result.revision.value}, result.effective_variant, false);
}

}  // namespace quillvox::program
