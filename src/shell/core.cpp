#include "shell/core.h"

#include <mutex>
#include <thread>

#include "audio/capture_publisher.h"
#include "audio/product_audio.h"
#include "base/data_folders.h"
#include "base/log.h"
#include "base/notice_store.h"
#include "base/product.h"
#include "base/thread.h"
#include "commands/draft_fields.h"
#include "commands/practice.h"
#include "commands/snapshot_owner.h"
#include "delivery/caret_words.h"
#include "delivery/clipboard_keeper.h"
#include "delivery/guarded_paste.h"
#include "dictation_job/coordinator.h"
#include "dictation_job/job_ledger.h"
#include "dictation_job/recovery.h"
#include "dictation_job/stored_speech.h"
#include "dictionary/dictionary.h"
#include "dictionary/old_words.h"
#include "engine/supervisor.h"
#include "history/history.h"
#include "history/programs.h"
#include "history/recordings.h"
#include "history/word_corrections.h"
#include "keys/listener.h"
#include "local_editor/editor.h"
#include "platform/autostart.h"
#include "platform/session_watch.h"
#include "preparation/speech_pack.h"
#include "profile/guest_session.h"
#include "results/delivery_ledger.h"
#include "results/text_replay.h"
#include "settings/history_policy.h"
#include "settings/product_settings.h"
#include "shell/page_services.h"
#include "shell/word_learning.h"
#include "shortcut/active_dictation.h"
#include "shortcut/shortcuts.h"

namespace quillvox::shell {
namespace {

using namespace std::chrono_literals;
using Reason = std::string;  // why a part can't start, for the log

constexpr char kForeignProfile[] =
    "it belongs to another user or folder, or the user's key was lost";

// The user's data: all of it opens, or none is used.
struct Profile {
  static std::expected<std::unique_ptr<Profile>, Reason> open(const std::filesystem::path& data,
                                                              settings::SettingsStore& settings) {
    auto sealer = base::Sealer::for_user(base::user_key_path());
    if (!sealer) {
      return std::unexpected("the user's key: " +
                             std::string(base::file_error_text(sealer.error())));
    }
    auto store = profile::AccessStore::open(data, *sealer);
    if (!store) return std::unexpected(store.error());
    if (!(*store)->unseal_scope()) return std::unexpected(kForeignProfile);
    // Dictations belong to an account, and there is no service to sign in with.
    if (!profile::ensure_local_guest_session(**store)) {
      return std::unexpected("nobody can be signed in");
    }
    // Without it there are only fewer words, so it may fail.
    auto words = dictionary::Dictionary::open(**store, data);
    if (!settings::open_with_profile(settings, **store)) {
      return std::unexpected("the settings can't be read");
    }
    auto texts = results::ResultTexts::open(data, (*store)->profile_id(), *sealer);
    if (!texts) return std::unexpected("the folder of the texts can't be used");
    auto backups = delivery::ClipboardBackups::open(data, (*store)->profile_id(), *sealer);
    if (!backups) return std::unexpected("the folder of the clipboard's backups can't be used");
    std::unique_ptr<Profile> opened(
        new Profile(std::move(*store), settings, std::move(*texts), std::move(*backups)));
    opened->dictionary = std::move(words);
    opened->word_corrections.emplace(*opened->store, opened->results, opened->history,
                                     opened->dictionary.get());
    if (!opened->results.start()) return std::unexpected("the results can't be read");
    return opened;
  }

  std::unique_ptr<profile::AccessStore> store;
  settings::HistoryPolicyOwner policy;
  results::ResultRepository results;
  history::History history;
  std::unique_ptr<dictionary::Dictionary> dictionary;  // null: it must stay closed
  std::optional<history::WordCorrections> word_corrections;
  std::shared_ptr<const delivery::ClipboardBackups> backups;

 private:
  Profile(std::unique_ptr<profile::AccessStore> opened, settings::SettingsStore& settings,
          results::ResultTexts texts, delivery::ClipboardBackups clipboards)
      : store(std::move(opened)),
        policy(settings, *store),
        results(*store, std::move(texts)),
        history(*store, results, policy),
        backups(std::make_shared<const delivery::ClipboardBackups>(std::move(clipboards))) {}
};

// The desktop that texts are pasted into.
struct Desk {
  static std::expected<std::unique_ptr<Desk>, Reason> open(
      platform::SessionWatch& session, const settings::SettingsStore& settings) {
    auto clipboard = platform::Clipboard::open();
    if (!clipboard) return std::unexpected("the clipboard can't be used");
    auto observer = delivery::TargetObserver::start(session.state());
    if (!observer) return std::unexpected("windows can't be observed");
    // Without keys a dictation can still be started from the window or by a second start.
    auto listener = keys::Listener::start(session.state());
    if (listener) {
      return std::unique_ptr<Desk>(new Desk(settings, std::move(*clipboard), std::move(*observer),
                                            std::move(*listener), nullptr));
    }
    base::log_diagnostic(base::LogLevel::Error, "no keys can be heard: " + listener.error().text());
    auto sender = platform::plain_key_sender();
    if (!sender) return std::unexpected("no keys can be sent");
    return std::unique_ptr<Desk>(new Desk(settings, std::move(*clipboard), std::move(*observer),
                                          nullptr, std::move(*sender)));
  }

  std::shared_ptr<delivery::OrdinaryObservation> observe(const delivery::TargetWindow& target) {
    auto observation = observer->observe(target);
    paste.expect(observation);
    return observation;
  }
  delivery::PasteResult put_in(delivery::PasteRequest request) {
    request.options = delivery::PasteOptions::from(*settings.get_settings());
    return paste.paste(request);
  }

  const settings::SettingsStore& settings;

  std::unique_ptr<platform::Clipboard> clipboard;
  std::unique_ptr<delivery::TargetObserver> observer;
  std::unique_ptr<keys::Listener> listener;     // also sends keys; or, where none can be heard,
  std::unique_ptr<platform::KeySender> sender;  // this one does
  std::optional<delivery::CaretWatch> caret;
  delivery::GuardedPaste paste;

 private:
  Desk(const settings::SettingsStore& the_settings, std::unique_ptr<platform::Clipboard> board,
       std::unique_ptr<delivery::TargetObserver> watch, std::unique_ptr<keys::Listener> hearing,
       std::unique_ptr<platform::KeySender> sending)
      : settings(the_settings),
        clipboard(std::move(board)),
        observer(std::move(watch)),
        listener(std::move(hearing)),
        sender(std::move(sending)),
        paste(*clipboard, listener ? static_cast<platform::KeySender&>(*listener) : *sender,
              *observer, listener ? &caret.emplace(*listener) : nullptr) {}
};

// The user's words for a text that goes to this place. What stands there tells which of them are to
// be expected; while the user works without saving, nobody reads it.
dictionary::JobDictionary words_for(const Profile& profile, Desk& desk,
                                    const delivery::OrdinaryObservation* place) {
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
std::vector<local_editor::ServerFiles> editing_servers(preparation::SpeechPack& speech_pack) {
  const auto pack = speech_pack.ready();
  if (!pack || !(*pack)->roles().editor_model) return {};
  const preparation::Roles& roles = (*pack)->roles();
  const auto server = [&](const std::string& runtime, bool on_gpu) {
    return local_editor::ServerFiles{.program = (*pack)->path_of(runtime),
                                     .model = (*pack)->path_of(*roles.editor_model),
                                     .on_gpu = on_gpu};
  };
  if (*roles.editor_backend == preparation::EditorBackend::Cpu) {
    return {server(*roles.editor_runtime, false)};
  }
  return {server(*roles.editor_runtime, true), server(*roles.editor_cpu_runtime, false)};
}

// Dictation, on top of the others.
struct Dictation {
  struct Around {
    const std::filesystem::path& data;
    settings::SettingsStore& settings;
    settings::ProductSettingsOwner& product_settings;
    preparation::SpeechPack& speech_pack;
    base::NoticeStore& notices;
    platform::SessionWatch& session;
    Profile& profile;
    history::Recordings& recordings;
    Desk& desk;
    const commands::Events& events;
    std::function<void(const audio::CaptureView&)> capture_changed;
    std::function<void()> replayed;  // the text that the user had chosen may have gone in
    std::function<void(const dictionary::LearnedAlias&)> learned;
    std::function<void(const audio::MicrophoneTestView&)> test_changed;
    std::function<bool()> main_in_front;
    decltype(Core::Windows::practise) practise;
  };

  static std::expected<std::unique_ptr<Dictation>, Reason> start(const Around& around) {
    auto engine = engine::EngineSupervisor::start({});
    if (!engine) return std::unexpected(engine.error());
    return std::unique_ptr<Dictation>(new Dictation(around, std::move(*engine)));
  }

  audio::ProductAudio audio;
  local_editor::Editor editor;
  DictatedTexts texts;
  history::TargetPrograms programs;
  WordLearning learning;
  results::TextReplay replay;
  dictation_job::DictationCoordinator coordinator;
  dictation_job::StoredSpeech speech;
  dictation_job::Recovery recovery;
  commands::DraftFields drafts;
  audio::CapturePublisher publisher;
  std::unique_ptr<shortcut::Shortcuts> shortcuts;  // null: no keys can be heard

 private:
  Dictation(const Around& a, engine::EngineHandle engine)
      : audio({.settings = a.settings,
               .speech_pack = a.speech_pack,
               .notices = a.notices,
               .machine = a.session.state(),
               .engine = std::move(engine),
               .test_changed = a.test_changed,
               .test_heard = [&events = a.events](
                                 const audio::MicrophoneLevel& level) { events.emit(level); }}),
        editor(a.product_settings, [&pack = a.speech_pack] { return editing_servers(pack); }),
        texts(a.profile.results, *a.desk.clipboard, [this] { return coordinator.status_now(); }),
        programs(a.profile.history,
                 [&events = a.events] { events.emit("history-icons-changed", "null"); }),
        learning({*a.desk.observer, a.profile.dictionary.get(), a.profile.policy, a.learned}),
        replay(*a.profile.store, a.profile.results,
               {.capture = [&desk = a.desk] { return desk.observer->capture(); },
                .observe = [&desk = a.desk](const auto& to) { return desk.observer->observe(to); },
                .paste = [&desk = a.desk](const auto& request) { return desk.put_in(request); }}),
        coordinator(
            {.store = *a.profile.store,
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
                   if (auto job = coordinator.active_capture()) {
                     texts.pasted(job->operation_id, result);
                     if (result.sent) {
                       programs.note(job->operation_id, request.observation->target);
                       learning.follow(job->operation_id, request.observation->target,
                                       result.pasted);
                     }
                   }
                   return result;
                 },
             .backups = a.profile.backups,
             .words = [&profile = a.profile, &desk = a.desk](
                          const auto* place) { return words_for(profile, desk, place); },
             .edit = [this](std::string_view text, const auto& words,
                            const auto& budget) { return editor.edit(text, words, budget); },
             .recordings = &a.recordings,
             .practise = a.practise,
             .practised =
                 [&events = a.events](const base::Uuid& field, bool arrived) {
                   events.emit(commands::PracticeFinished{field, arrived});
                 },
             .finished =
                 [&events = a.events](const base::TranscriptionCompleteEvent& event) {
                   events.emit(event);
                 }}),
        speech(audio, coordinator),
        recovery(*a.profile.store, a.profile.results, a.profile.history, a.data, speech,
                 coordinator),
        drafts(
            a.main_in_front,
            [this](const auto& token) { coordinator.note_insertion(audio::capture_token(token)); }),
        publisher(coordinator, a.notices,
                  {.state = a.capture_changed,
                   .signal = [&events = a.events](const audio::CaptureSignal& signal) {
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

  void copy_last() {
    const auto last = texts.last();
    if (!last || !*last) return;
    const base::ResultView& result = **last;
    (void)texts.copy({result.id, result.revision.value}, result.effective_variant, false);
  }
};

// Tells the snapshot's owner that something changed, for as long as there is one.
class SnapshotBell {
 public:
  void connect(commands::SnapshotOwner* owner) {
    std::lock_guard lock(mutex_);
    owner_ = owner;
  }
  void ring() {
    std::lock_guard lock(mutex_);
    if (owner_) owner_->wake();
  }

 private:
  std::mutex mutex_;
  commands::SnapshotOwner* owner_ = nullptr;
};

}  // namespace

// In the order in which they start; each uses only what stands above it.
struct Core::Parts {
  Parts(const std::filesystem::path& data, Windows to);
  ~Parts() { bell.connect(nullptr); }

  std::expected<commands::ProductSnapshot, profile::AuthError> collect();
  void capture_changed(const audio::CaptureView& view);
  void learned(const dictionary::LearnedAlias& alias);
  void remove_expired(const std::stop_token& stop);
  template <class T>
  std::unique_ptr<T> keep(std::string_view part, std::expected<std::unique_ptr<T>, Reason> opened);

  const Windows windows;
  const commands::Events events;
  std::string trouble;
  SnapshotBell bell;
  std::mutex learned_mutex;
  std::optional<dictionary::LearnedAlias> last_learned;
  base::NoticeStore notices;
  platform::SessionWatch session;
  settings::SettingsStore settings;
  settings::ProductSettingsOwner product_settings;
  preparation::SpeechPack speech_pack;
  std::unique_ptr<Profile> profile;  // these are null when they can't start
  std::unique_ptr<history::Recordings> recordings;
  std::unique_ptr<Desk> desk;
  std::unique_ptr<Dictation> dictation;
  std::unique_ptr<commands::SnapshotOwner> snapshot;
  std::vector<base::Subscription> subscriptions;
  std::jthread upkeep;
  App app;
};

Core::Parts::Parts(const std::filesystem::path& data, Windows to)
    : windows(std::move(to)),
      events(windows.send),
      notices([this](const base::NoticesChanged& change) { events.emit(change); }),
      settings(data, {.installed = platform::is_installed()}),
      product_settings(settings),
      speech_pack({.app_version = std::string(base::kVersion)}) {
  if (auto folder = base::open_folder(data)) base::sweep_temporary_files(folder->get());
  profile = keep("The profile", Profile::open(data, settings));
  if (profile) {
    recordings = std::make_unique<history::Recordings>(
        *profile->store, profile->policy, data,
        [this] { events.emit("history-audio-changed", "null"); });
    dictation_job::finish_setup_after_practice(*profile->store, settings);
  } else {
    (void)settings.open();  // the language and the colours, if nothing else
  }
  const bool is_raw = settings.get_settings()->dictation_mode == settings::DictationMode::Raw;
  base::log_diagnostic(base::LogLevel::Info, "startup version=" + std::string(base::kVersion) +
                                                 " mode=" + (is_raw ? "Raw" : "Prepared"));
  // Where the settings can't be read, nobody knows what the user wants.
  if (profile && platform::is_installed() &&
      !platform::repair_autostart(settings.get_settings()->autostart_enabled)) {
    notices.raise(base::NoticeCode::AutostartFailed, base::NoticeSource::Autostart);
  }
  desk = keep("Pasting", Desk::open(session, settings));
  if (profile && desk) {
    results::return_clipboard(*profile->store, *profile->backups, *desk->clipboard);
    dictation = keep(
        "Dictation",
        Dictation::start({.data = data,
                          .settings = settings,
                          .product_settings = product_settings,
                          .speech_pack = speech_pack,
                          .notices = notices,
                          .session = session,
                          .profile = *profile,
                          .recordings = *recordings,
                          .desk = *desk,
                          .events = events,
                          .capture_changed = [this](const auto& view) { capture_changed(view); },
                          .replayed = [this] { bell.ring(); },
                          .learned = [this](const auto& alias) { learned(alias); },
                          .test_changed =
                              [this](const auto& view) {
                                events.emit(view);
                                bell.ring();
                              },
                          .main_in_front = windows.main_in_front,
                          .practise = windows.practise}));
  }
  snapshot = std::make_unique<commands::SnapshotOwner>(
      [this] { return collect(); },
      [this](const commands::ProductSnapshot& now) { events.emit(now); });
  bell.connect(snapshot.get());
  subscriptions.push_back(speech_pack.view().subscribe([this](const auto& view, std::uint64_t) {
    events.emit("preparation-state", records::to_json(view));
    bell.ring();
  }));
  subscriptions.push_back(
      settings.watch().subscribe([this](const settings::SettingsUpdate& update, std::uint64_t) {
        events.emit(update);
        bell.ring();
      }));
  subscriptions.push_back(
      product_settings.watch().subscribe([this](const auto&, std::uint64_t) { bell.ring(); }));
  if (profile) {
    subscriptions.push_back(
        profile->policy.watch().subscribe([this](const auto&, std::uint64_t) { bell.ring(); }));
    upkeep = base::start_thread("history-upkeep",
                                [this](const std::stop_token& stop) { remove_expired(stop); });
  }
  if (dictation && dictation->shortcuts) {
    subscriptions.push_back(dictation->shortcuts->status().subscribe(
        [this](const auto&, std::uint64_t) { bell.ring(); }));
  }

  app.settings = &settings;
  app.product_settings = &product_settings;
  app.notices = &notices;
  app.microphones = &capture::shared_capture_backend();
  app.snapshot = snapshot.get();
  if (profile) {
    app.history_policy = &profile->policy;
    app.history = &profile->history;
    app.stored_results = &profile->results;
    app.word_corrections = &*profile->word_corrections;
    app.dictionary = profile->dictionary.get();
    app.recordings = recordings.get();
  }
  if (dictation) {
    app.audio = &dictation->audio;
    app.dictation = &dictation->coordinator;
    app.stored_speech = &dictation->speech;
    app.results = &dictation->texts;
    app.recovery = &dictation->recovery;
    app.replay = &dictation->replay;
    app.drafts = &dictation->drafts;
    app.shortcuts = dictation->shortcuts.get();
  }
}

template <class T>
std::unique_ptr<T> Core::Parts::keep(std::string_view part,
                                     std::expected<std::unique_ptr<T>, Reason> opened) {
  if (opened) return std::move(*opened);
  const std::string why = std::string(part) + " can't start: " + opened.error();
  base::log_diagnostic(base::LogLevel::Error, why);
  trouble += (trouble.empty() ? "" : "\n") + why;
  return nullptr;
}

void Core::Parts::capture_changed(const audio::CaptureView& view) {
  events.emit(view);
  windows.indicator(view);
  bell.ring();
}

void Core::Parts::learned(const dictionary::LearnedAlias& alias) {
  {
    std::lock_guard lock(learned_mutex);
    last_learned = alias;
  }
  events.emit("dictionary-learned", "null");
  windows.learned({base::Uuid::random(), alias.source, alias.word});
}

void Core::Parts::remove_expired(const std::stop_token& stop) {
  base::OperationBudget budget;
  std::stop_callback with_thread(stop, [&] { budget.stop(); });
  history::HistorySearch& search = profile->history.search();
  bool completed = false;
  do {
    if (profile->history.purge_expired().value_or(false)) bell.ring();
    (void)recordings->sweep();
    if (!std::exchange(completed, true)) search.complete(budget);
    search.release(5min);
  } while (budget.sleep_for(1min));
}

std::expected<commands::ProductSnapshot, profile::AuthError> Core::Parts::collect() {
  commands::ProductSnapshot now;
  if (profile) {
    auto view = profile->store->current_session();
    if (!view) return std::unexpected(view.error());
    now.account_scope_id = view->identity.account;
    now.access = commands::AccountView{
        .revision = {view->identity.generation}, .is_guest = true, .mode = "signed_in"};
    now.history_policy = profile->policy.snapshot();
    if (auto last = profile->results.last_result_view()) now.last_result = *last;
  }
  now.preparation = speech_pack.view().value();
  now.onboarding_complete = settings.get_settings()->onboarding_completed;
  if (auto product = product_settings.current()) now.settings = *product;
  if (dictation) {
    now.capture = dictation->coordinator.status_now();
    now.microphone_test = dictation->audio.test().view();
    if (const auto armed = dictation->replay.armed()) {
      now.pending_replay = commands::intent_of(*armed);
    }
    if (auto unfinished = dictation->recovery.list()) {
      now.recoveries = std::move(unfinished->entries);
      now.pending_revision = unfinished->pending_revision;
    }
    if (dictation->shortcuts) now.shortcuts = dictation->shortcuts->status().value();
  }
  return now;
}

// Settings of older versions hold words that the user taught the program, until the profile takes
// them over. Where neither can be read, bringing the settings up to date would lose the words.
std::expected<void, std::string> Core::check_data(const std::filesystem::path& data) {
  const auto file = base::read_file(data / "settings_store.json", 1 << 24);
  if (!file && file.error() == base::FileError::NotFound) return {};
  if (file && dictionary::read_old_words(*file)) return {};
  const auto sealer = base::Sealer::for_user(base::user_key_path());
  const auto store = sealer ? profile::AccessStore::open(data, *sealer) : std::unexpected("");
  if (store && (*store)->unseal_scope()) return {};
  return std::unexpected("cannot protect vocabulary without a readable product profile");
}

Core::Core(const std::filesystem::path& data, Windows windows)
    : parts_(std::make_unique<Parts>(data, std::move(windows))) {}

Core::~Core() = default;

App& Core::app() const {
  return parts_->app;
}

const std::string& Core::trouble() const {
  return parts_->trouble;
}
bool Core::has_foreign_profile() const {
  return parts_->trouble.contains(kForeignProfile);
}

void Core::started_again(const std::vector<std::string>& arguments,
                         const std::function<void()>& show_main_window) {
  shortcut::handle_second_instance(arguments, parts_->dictation->coordinator, show_main_window);
}

keys::Listener* Core::listener() const {
  return parts_->desk ? parts_->desk->listener.get() : nullptr;
}

settings::IndicatorPosition Core::indicator_position() const {
  return parts_->product_settings.current()
      .value_or(settings::ProductSettings{})
      .indicator_position;
}

bool Core::answer_indicator(std::uint64_t revision, bool open_settings) {
  using audio::IndicatorFeedback;
  if (!parts_->dictation) return false;
  auto& coordinator = parts_->dictation->coordinator;
  const auto shown = coordinator.status_now().indicator_feedback;
  // Only one of the notices offers the settings.
  if (!shown || (open_settings && *shown != IndicatorFeedback::Mic)) return false;
  return coordinator.take_indicator_action(revision, *shown);
}

void Core::prolong_result(std::uint64_t revision) {
  if (parts_->dictation) parts_->dictation->coordinator.prolong_result(revision);
}

void Core::undo_learned() {
  std::unique_lock lock(parts_->learned_mutex);
  const auto alias = std::exchange(parts_->last_learned, {});
  lock.unlock();
  if (!alias || !parts_->profile->dictionary) return;
  const auto undone = parts_->profile->dictionary->undo(*alias);
  if (!undone) base::log_diagnostic(base::LogLevel::Warn, "Could not undo the learned word");
  if (undone.value_or(false)) parts_->events.emit("dictionary-learned", "null");
}

void Core::page_gone() {
  if (auto& dictation = parts_->dictation) {
    dictation->replay.disarm();
    (void)dictation->audio.test().cancel();
    if (dictation->shortcuts) (void)dictation->shortcuts->stop_recording();
  }
  if (parts_->profile) parts_->profile->word_corrections->close_any();
  page_left();
  parts_->bell.ring();
}

void Core::page_left() {
  // A key that is being recorded looks for itself whether the window is in front.
  auto& dictation = parts_->dictation;
  if (dictation && dictation->shortcuts) dictation->shortcuts->cancel_dictation_mouse_captures();
}

bool Core::prepare_exit() {
  if (auto& dictation = parts_->dictation) {
    dictation->speech.end();
    // The commands that wait for a click would hold up the end.
    if (dictation->shortcuts) dictation->shortcuts->cancel_dictation_mouse_captures();
    dictation->coordinator.begin_exit();
    auto patience = base::OperationBudget::lasting(5s);
    while (dictation->coordinator.active_capture()) {
      if (patience.sleep_for(20ms)) continue;
      // What is sealed can be recognised at the next start, too.
      const auto phase = dictation->coordinator.status_now().phase;
      if (phase == audio::CapturePhase::Idle || phase > audio::CapturePhase::Stopping) break;
      return false;
    }
  }
  if (auto& desk = parts_->desk) {
    desk->paste.finish();
    (void)delivery::hand_over_clipboard(*desk->clipboard);
  }
  if (auto& profile = parts_->profile; profile && !profile->results.finish()) {
    base::log_diagnostic(base::LogLevel::Warn, "Result session cleanup deferred");
  }
  return true;
}

}  // namespace quillvox::shell
