#include "shell/core.h"

#include <mutex>
#include <thread>

#include "base/data_folders.h"
#include "base/log.h"
#include "base/notice_store.h"
#include "base/product.h"
#include "base/thread.h"
#include "commands/snapshot_owner.h"
#include "delivery/clipboard_keeper.h"
#include "dictionary/old_words.h"
#include "platform/autostart.h"
#include "platform/session_watch.h"
#include "preparation/speech_pack.h"
#include "results/delivery_ledger.h"
#include "settings/product_settings.h"
#include "shell/desk.h"
#include "shell/dictation.h"
#include "shell/profile.h"
#include "shortcut/active_dictation.h"

namespace quillvox::shell {
namespace {

using namespace std::chrono_literals;
using Reason = std::string;  // why a part can't start, for the log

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
