/*
 * Builds the parts of the desktop application in a fixed order, joins them by callbacks and
 * prepares their end. Dictation needs both the profile and the desk; a part that can't start
 * leaves a null pointer and a line in `trouble`, and the rest goes on without it. Changes ring a
 * bell that wakes the snapshot's owner, for which collect() reads the state of the parts anew. App
 * holds plain pointers into the parts and is of use only while they live. prepare_exit() comes
 * before the destruction and can refuse the exit.
 */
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
#include "results/delivery_ledger.h"
#include "settings/product_settings.h"
#include "shell/desk.h"
#include "shell/dictation.h"
#include "shell/profile.h"
#include "shortcut/active_dictation.h"
#include "speech_pack/speech_pack.h"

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
  // The lock is held during wake(), so that once connect(nullptr) has returned, no thread is still
  // inside the old owner. Without an owner, as early in the start, a ring does nothing.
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
  // The snapshot is destroyed before the dictation, whose callbacks may still ring. Taking the
  // owner out first keeps them from waking one that is gone.
  ~Parts() { bell.connect(nullptr); }

  // The steps of the start.
  void open_profile(const std::filesystem::path& data);
  void start_dictation(const std::filesystem::path& data);
  void keep_snapshot();
  void offer_to_commands();
  template <class T>
  std::unique_ptr<T> keep(std::string_view part, std::expected<std::unique_ptr<T>, Reason> opened);

  std::expected<commands::ProductSnapshot, profile::AuthError> collect();

  // Must stay above `events`, which is initialised from it.
  const Windows windows;
  const commands::Events events;
  std::string trouble;
  // Stands above what rings it, and so outlives it.
  SnapshotBell bell;
  base::NoticeStore notices;
  platform::SessionWatch session;
  settings::SettingsStore settings;
  settings::ProductSettingsOwner product_settings;
  speech_pack::SpeechPack speech_pack;
  std::unique_ptr<Profile> profile;  // these are null when they can't start
  std::unique_ptr<Desk> desk;
  std::unique_ptr<Dictation> dictation;
  std::unique_ptr<commands::SnapshotOwner> snapshot;
  // Below what they watch, so that they end first.
  std::vector<base::Subscription> subscriptions;
  // Below the profile that its thread works on: the jthread is joined before the profile goes.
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
  // Done before the profile and dictation are opened, so that it doesn't meet temporary files of
  // theirs.
  if (auto folder = base::open_folder(data)) base::sweep_temporary_files(folder->get());
  open_profile(data);
  desk = keep("Pasting", Desk::open(session, settings));
  // Dictation::start gets both by reference. If one is missing, the reason is in `trouble`
  // already, and no second line is added for dictation.
  if (profile && desk) start_dictation(data);
  // Follows dictation, because it subscribes to the shortcuts, which come with that.
  keep_snapshot();
  if (profile) {
    upkeep = base::start_thread("history-upkeep", [this](const std::stop_token& stop) {
      profile->remove_expired(stop, [this] { bell.ring(); });
    });
  }
  // Comes last, as it copies addresses: a part that was made later would be missing in `app`.
  offer_to_commands();
}

void Core::Parts::open_profile(const std::filesystem::path& data) {
  profile =
      keep("The profile",
           Profile::open(data, settings, [this] { events.emit("history-audio-changed", "null"); }));
  if (profile) {
    dictation_job::finish_setup_after_practice(*profile->store, settings);
  } else {
    (void)settings.open();  // the language and the colours, if nothing else
  }
  // Read only now, after the settings have been opened on either path.
  const bool is_raw = settings.get_settings()->dictation_mode == settings::DictationMode::Raw;
  base::log_diagnostic(base::LogLevel::Info, "startup version=" + std::string(base::kVersion) +
                                                 " mode=" + (is_raw ? "Raw" : "Prepared"));
  // Where the settings can't be read, nobody knows what the user wants.
  if (profile && platform::is_installed() &&
      !platform::repair_autostart(settings.get_settings()->autostart_enabled)) {
    notices.raise(base::NoticeCode::AutostartFailed, base::NoticeSource::Autostart);
  }
}

void Core::Parts::start_dictation(const std::filesystem::path& data) {
  // Runs before Dictation::start, while there is no dictation of this run yet.
  results::return_clipboard(*profile->store, *profile->backups, *desk->clipboard);
  // One change goes three ways: to the pages as an event, to the indicator's window, and into the
  // next snapshot.
  const auto capture_changed = [this](const audio::CaptureView& view) {
    events.emit(view);
    windows.indicator(view);
    bell.ring();
  };
  const auto test_changed = [this](const audio::MicrophoneTestView& view) {
    events.emit(view);
    bell.ring();
  };
  // The event carries no data and only says that the dictionary has changed; the words themselves
  // go to the window.
  const auto learned = [this](const dictionary::LearnedAlias& alias) {
    events.emit("dictionary-learned", "null");
    windows.learned({base::Uuid::random(), alias.source, alias.word});
  };
  // What is handed over here stands above `dictation` in Parts, and is destroyed after it.
  dictation = keep("Dictation", Dictation::start({.data = data,
                                                  .settings = settings,
                                                  .product_settings = product_settings,
                                                  .speech_pack = speech_pack,
                                                  .notices = notices,
                                                  .session = session,
                                                  .profile = *profile,
                                                  .desk = *desk,
                                                  .events = events,
                                                  .capture_changed = capture_changed,
                                                  .replayed = [this] { bell.ring(); },
                                                  .learned = learned,
                                                  .test_changed = test_changed,
                                                  .main_in_front = windows.main_in_front,
                                                  .practise = windows.practise}));
}

// The pages hear of whatever changes in it.
void Core::Parts::keep_snapshot() {
  snapshot = std::make_unique<commands::SnapshotOwner>(
      [this] { return collect(); },
      [this](const commands::ProductSnapshot& now) { events.emit(now); });
  // Connected before the subscriptions are made, so that a change they report finds an owner to
  // wake.
  bell.connect(snapshot.get());
  // The value is ignored, as collect() reads the current state itself. The speech pack and the
  // settings have handlers of their own, because they also send an event.
  const auto ring = [this](const auto&, std::uint64_t) { bell.ring(); };
  subscriptions.push_back(speech_pack.view().subscribe([this](const auto& view, std::uint64_t) {
    events.emit("preparation-state", records::to_json(view));
    bell.ring();
  }));
  subscriptions.push_back(
      settings.watch().subscribe([this](const settings::SettingsUpdate& update, std::uint64_t) {
        events.emit(update);
        bell.ring();
      }));
  subscriptions.push_back(product_settings.watch().subscribe(ring));
  if (profile) subscriptions.push_back(profile->policy.watch().subscribe(ring));
  // The shortcuts can be null even where dictation runs, so both are tested, here and elsewhere.
  if (dictation && dictation->shortcuts) {
    subscriptions.push_back(dictation->shortcuts->status().subscribe(ring));
  }
}

// For a part that is missing, the pointers stay as App initialises them, so a command has to
// reckon with a missing part.
void Core::Parts::offer_to_commands() {
  app.settings = &settings;
  app.product_settings = &product_settings;
  app.notices = &notices;
  app.microphones = &capture::shared_capture_backend();
  app.snapshot = snapshot.get();
  if (profile) {
    app.history_policy = &profile->policy;
    app.history = &profile->history;
    app.results = &profile->results;
    app.word_corrections = &*profile->word_corrections;
    app.dictionary = profile->dictionary.get();
    app.recordings = &profile->recordings;
  }
  if (dictation) {
    app.audio = &dictation->audio;
    app.dictation = &dictation->coordinator;
    app.stored_speech = &dictation->speech;
    app.result_controls = &dictation->results_for_pages;
    app.recovery = &dictation->recovery;
    app.replay = &dictation->replay;
    app.drafts = &dictation->drafts;
    app.shortcuts = dictation->shortcuts.get();
  }
}

template <class T>
std::unique_ptr<T> Core::Parts::keep(std::string_view part,
                                     std::expected<std::unique_ptr<T>, Reason> opened) {
  // The value moves out of the expected, and the caller owns it. On failure, "Pasting" with the
  // reason "no display" gives "Pasting can't start: no display"; a second failure goes on a new
  // line.
  if (opened) return std::move(*opened);
  const std::string why = std::string(part) + " can't start: " + opened.error();
  base::log_diagnostic(base::LogLevel::Error, why);
  trouble += (trouble.empty() ? "" : "\n") + why;
  return nullptr;
}

// Only a session that can't be read makes this fail. Parts that are missing, or have nothing to
// tell, leave their fields at the defaults.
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
  // Must come before a Core is built, as its Parts open the settings. The limit is 1 << 24 bytes,
  // or 16 MiB. No file at all means that there are no old words to lose.
  const auto file = base::read_file(data / "settings_store.json", 1 << 24);
  if (!file && file.error() == base::FileError::NotFound) return {};
  // If the words can be read, they can still be taken over, and the state of the profile doesn't
  // matter. Otherwise the key, the store and its scope must all open, which shows that the profile
  // is readable.
  if (file && dictionary::read_old_words(*file)) return {};
  const auto sealer = base::Sealer::for_user(base::user_key_path());
  const auto store = sealer ? profile::AccessStore::open(data, *sealer) : std::unexpected("");
  if (store && (*store)->unseal_scope()) return {};
  return std::unexpected("cannot protect vocabulary without a readable product profile");
}

Core::Core(const std::filesystem::path& data, Windows windows)
    : parts_(std::make_unique<Parts>(data, std::move(windows))) {}

// Defined here because Parts is complete only in this file, and unique_ptr needs the complete type
// to delete it.
Core::~Core() = default;

App& Core::app() const {
  return parts_->app;
}

const std::string& Core::trouble() const {
  return parts_->trouble;
}
// Searches the collected text, so the reason given by Profile::open has to pass through keep()
// unchanged.
bool Core::has_foreign_profile() const {
  return parts_->trouble.contains(kForeignProfile);
}

void Core::started_again(const std::vector<std::string>& arguments,
                         const std::function<void()>& show_main_window) {
  shortcut::handle_second_instance(arguments, parts_->dictation->coordinator, show_main_window);
}

// Null when the desk couldn't start.
keys::Listener* Core::listener() const {
  return parts_->desk ? parts_->desk->listener.get() : nullptr;
}

// If the product settings can't be had, the position is that of a default ProductSettings.
settings::IndicatorPosition Core::indicator_position() const {
  return parts_->product_settings.current()
      .value_or(settings::ProductSettings{})
      .indicator_position;
}

bool Core::answer_indicator(std::uint64_t revision, bool open_settings) {
  using audio::IndicatorFeedback;
  if (!parts_->dictation) return false;
  auto& coordinator = parts_->dictation->coordinator;
  // The notice is read once, and that same value goes to the coordinator with the revision of the
  // click. Without a notice the answer is false.
  const auto shown = coordinator.status_now().indicator_feedback;
  // Only one of the notices offers the settings.
  if (!shown || (open_settings && *shown != IndicatorFeedback::Mic)) return false;
  return coordinator.take_indicator_action(revision, *shown);
}

void Core::prolong_result(std::uint64_t revision) {
  if (parts_->dictation) parts_->dictation->coordinator.prolong_result(revision);
}

void Core::undo_learned() {
  // The pages are told only if something was undone.
  if (parts_->dictation && parts_->dictation->learning.undo()) {
    parts_->events.emit("dictionary-learned", "null");
  }
}

// Ends what needs a page to go on: the armed replay, the microphone test, the recording of a
// shortcut and an open word correction. The bell comes last, so that the snapshot shows the
// result.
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

// The milder case, in which the page still exists: only the mouse captures end, while page_gone()
// also stops the recording of keys.
void Core::page_left() {
  // A key that is being recorded looks for itself whether the window is in front.
  auto& dictation = parts_->dictation;
  if (dictation && dictation->shortcuts) dictation->shortcuts->cancel_dictation_mouse_captures();
}

// The order matters: recognition and dictation are ended first, then pasting, then the results.
// False means that a recording was still going on when the patience ran out, and that the later
// steps weren't taken.
bool Core::prepare_exit() {
  if (auto& dictation = parts_->dictation) {
    dictation->speech.end();
    // The commands that wait for a click would hold up the end.
    if (dictation->shortcuts) dictation->shortcuts->cancel_dictation_mouse_captures();
    dictation->coordinator.begin_exit();
    // Five seconds in steps of 20 ms make about 250 looks at the capture; without an active one
    // the loop is skipped.
    auto patience = base::OperationBudget::lasting(5s);
    while (dictation->coordinator.active_capture()) {
      if (patience.sleep_for(20ms)) continue;
      // What is sealed can be recognised at the next start, too.
      const auto phase = dictation->coordinator.status_now().phase;
      // Idle means that the capture ended between the two looks. The comparison relies on the
      // order of CapturePhase: what stands after Stopping counts as sealed, so a phase put in
      // there would let the program end.
      if (phase == audio::CapturePhase::Idle || phase > audio::CapturePhase::Stopping) break;
      return false;
    }
  }
  if (auto& desk = parts_->desk) {
    // Pasting is finished before the clipboard is handed over, since both work on the same desk.
    desk->paste.finish();
    (void)delivery::hand_over_clipboard(*desk->clipboard);
  }
  // A failure here is only logged and doesn't hold up the exit.
  if (auto& profile = parts_->profile; profile && !profile->results.finish()) {
    base::log_diagnostic(base::LogLevel::Warn, "Result session cleanup deferred");
  }
  return true;
}

}  // namespace quillvox::shell
