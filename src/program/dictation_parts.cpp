#include "program/dictation_parts.h"

#include "base/log.h"
#include "dictation/delivery/caret_words.h"

namespace quillvox::program {
namespace {

using namespace std::chrono_literals;

// The user's words for a text that goes to this place. What stands there tells which of them are to
// be expected; while the user works without saving, nobody reads it.
dictionary::JobDictionary words_for(const ProfileParts& profile, Desk& desk,
                                    const delivery::TargetWatch* place) {
  if (!profile.dictionary) return {};
  std::vector<std::string> around;
  std::optional<std::uint64_t> where;
  const auto field = place ? place->field() : std::nullopt;
  auto* fields = field ? desk.observer->accessibility() : nullptr;
  if (fields && profile.policy.saving_revision()) {
    around = delivery::read_words_near_caret(*fields, *place);
    where = std::hash<std::string>()(field->program + field->path);
  }
  auto rules = profile.dictionary->snapshot();
  auto expected = rules->vocabulary.select_recognizer_vocabulary(around, where);
  return {std::move(rules), std::move(expected)};
}

// What runs the language model of the speech pack, if it has one.
std::vector<editor::ServerFiles> editing_servers(pack::SpeechPack& speech_pack) {
  const auto pack = speech_pack.ready();
  if (!pack || !(*pack)->roles().editor_model) return {};
  const pack::Roles& roles = (*pack)->roles();
  const auto server = [&](const std::string& runtime, bool on_gpu) {
    return editor::ServerFiles{.program = (*pack)->path_of(runtime),
                               .model = (*pack)->path_of(*roles.editor_model),
                               .on_gpu = on_gpu};
  };
  if (*roles.editor_backend == pack::EditorBackend::Cpu) {
    return {server(*roles.editor_runtime, false)};
  }
  return {server(*roles.editor_runtime, true), server(*roles.editor_cpu_runtime, false)};
}

}  // namespace

DictationParts::DictationParts(const Around& a, engine::EngineHandle engine)
    : audio({.settings = a.settings,
             .speech_pack = a.speech_pack,
             .notices = a.notices,
             .machine = a.session.state(),
             .engine = std::move(engine),
             .test_changed = a.test_changed,
             .test_heard = [&events = a.events](
                               const state::MicrophoneLevel& level) { events.emit(level); }}),
      editor(a.product_settings, [&pack = a.speech_pack] { return editing_servers(pack); }),
      results_for_pages(a.profile.results, *a.desk.clipboard,
                        [this] { return coordinator.status_now(); }),
      programs(a.profile.history,
               [&events = a.events] { events.emit("history-icons-changed", "null"); }),
      learning({*a.desk.observer, a.profile.dictionary.get(), a.profile.policy, a.learned}),
      replay(a.profile.results,
             {.capture = [&desk = a.desk] { return desk.observer->capture(); },
              .observe = [&desk = a.desk](const auto& to) { return desk.observer->observe(to); },
              .paste = [&desk = a.desk](const auto& request) { return desk.put_in(request); }}),
      coordinator({.store = *a.profile.store,
                   .results = a.profile.results,
                   .history = a.profile.history,
                   .history_policy = a.profile.policy,
                   .notices = a.notices,
                   .recording = audio,
                   .spool_root = a.data,
                   .observe =
                       [this, &desk = a.desk](const delivery::TargetWindow& target) {
                         learning.dictation_begins();
                         replay.disarm();
                         return desk.observe(target);
                       },
                   .paste =
                       [this, &desk = a.desk](const delivery::PasteRequest& request) {
                         auto result = desk.put_in(request);
                         if (auto job = coordinator.live()) {
                           results_for_pages.pasted(job->id, result);
                           if (result.sent) {
                             programs.note(job->id, request.observation->target);
                             learning.follow(job->id, request.observation->target, result.pasted);
                           }
                         }
                         return result;
                       },
                   .backups = a.profile.backups,
                   .words = [&profile = a.profile, &desk = a.desk](
                                const auto* place) { return words_for(profile, desk, place); },
                   .edit = [this](std::string_view text, const auto& words,
                                  const auto& budget) { return editor.edit(text, words, budget); },
                   .recordings = &a.profile.recordings,
                   .practise = a.practise,
                   .practised =
                       [&events = a.events](const base::Uuid& field, bool arrived) {
                         events.emit(commands::PracticeFinished{field, arrived});
                       },
                   .finished =
                       [&events = a.events](const state::TranscriptionCompleteEvent& event) {
                         events.emit(event);
                       }}),
      speech(audio, coordinator),
      recovery(*a.profile.store, a.profile.results, a.profile.history, a.data, speech, coordinator),
      drafts(a.main_in_front, [this](const auto& token) { coordinator.note_insertion(token); }),
      publisher(coordinator, a.notices,
                {.state = a.capture_changed,
                 .signal = [&events = a.events](const state::DictationSignal& signal) {
                   events.emit(signal);
                 }}) {
  if (!a.desk.listener) return;
  const shortcut::RecordingPage page{
      .is_in_front = a.main_in_front,
      .show = [&events = a.events](const shortcut::RecordedKey& key) { events.emit(key); }};
  const shortcut::LastText last_text{.copy = [this] { copy_last(); },
                                     .insert =
                                         [this, replayed = a.replayed] {
                                           (void)replay.insert();
                                           replayed();
                                         }};
  shortcuts = std::make_unique<shortcut::Shortcuts>(*a.desk.listener, a.settings, coordinator,
                                                    coordinator.cancellable(), page, last_text);
  auto registered = shortcuts->reapply_transcribe_binding();
  base::log_diagnostic(registered ? base::LogLevel::Info : base::LogLevel::Warn,
                       registered ? "Shortcuts initialized successfully"
                                  : "Shortcut initialization failed: " + registered.error());
}

bool DictationParts::answer_indicator(std::uint64_t revision, bool open_settings) {
  const auto shown = coordinator.status_now().indicator_feedback;
  // Only one of the notices offers the settings.
  if (!shown || (open_settings && *shown != state::IndicatorFeedback::Mic)) return false;
  return coordinator.take_indicator_action(revision, *shown);
}

void DictationParts::page_gone() {
  replay.disarm();
  (void)audio.test().cancel();
  if (shortcuts) (void)shortcuts->stop_recording();
}

void DictationParts::page_left() {
  // A key that is being recorded looks for itself whether the window is in front.
  if (shortcuts) shortcuts->cancel_dictation_mouse_captures();
}

bool DictationParts::finish() {
  speech.end();
  // The commands that wait for a click would hold up the end.
  if (shortcuts) shortcuts->cancel_dictation_mouse_captures();
  coordinator.begin_exit();
  auto patience = base::OperationBudget::lasting(5s);
  while (coordinator.live()) {
    if (patience.sleep_for(20ms)) continue;
    // What is sealed can be recognised at the next start, too.
    const auto phase = coordinator.status_now().phase;
    return phase == state::DictationPhase::Idle || phase > state::DictationPhase::Stopping;
  }
  return true;
}

void DictationParts::copy_last() {
  const auto last = results_for_pages.last();
  if (!last || !*last) return;
  const state::ResultView& result = **last;
  (void)results_for_pages.copy({result.id, result.revision.value}, result.effective_variant, false);
}

}  // namespace quillvox::program
