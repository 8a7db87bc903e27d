/*
 * Starts the parts of the program in a fixed order, ties them together and offers them to the
 * commands. Parts owns them all, and Core's own methods pass calls on to them. A part that can't
 * start is written to the log and to the trouble text and stays null; whatever needs it is left
 * out, and the others go on. Changes travel from the parts' watches to the pages as events, and to
 * the snapshot by way of the bell. prepare_exit() winds the work down in order before the parts
 * are destroyed.
 */
#include "program/core.h"

#include <thread>

#include "base/data_folders.h"
#include "base/installation.h"
#include "base/languages.h"
#include "base/log.h"
#include "base/product.h"
#include "base/thread.h"
#include "dictation/results/delivery_ledger.h"
#include "dictation/shortcut/active_dictation.h"
#include "dictation/state/notice_store.h"
#include "program/dictation_parts.h"
#include "program/profile_parts.h"
#include "program/snapshot.h"
#include "program/speech_models.h"
#include "program/update_steps.h"
#include "service/account/packs.h"
#include "service/sharing/sharing.h"
#include "service/update/trial.h"
#include "service/update/updater.h"
#include "speech/fetching/preparation.h"
#include "store/settings/load_settings.h"
#include "store/settings/product_settings.h"
#include "system/desktop/compositor.h"
#include "system/desktop/entries.h"
#include "system/desktop/idle_time.h"
#include "system/desktop/session_watch.h"
#include "system/desktop/show_file.h"
#include "windows/commands/snapshot_owner.h"

namespace quillvox::program {
namespace {

namespace fs = std::filesystem;
using namespace std::chrono_literals;
using Reason = std::string;  // why a part can't start, for the log
using Pause = job::DictationCoordinator::Pause;

// The version before this one may have to come back.
bool is_on_trial() {
  // Without an installation there is no trial. Handed to speech_pack as its keeps_older question.
  const auto& here = base::installation();
  return here && update::is_on_trial(*here);
}

// Swaps only the last piece of the executable's path, so the file is sought in the same folder
// whatever the working directory is.
fs::path beside_us(const char* name) {
  return base::executable_path().replace_filename(name);
}

// A copy that is neither installed nor portable follows nobody, even when a deployment.json lies
// beside it.
std::optional<update::Publisher> publisher() {
  const bool could_use_it = base::installation() || base::portable_state().portable_root;
  return could_use_it ? update::read_publisher(beside_us("deployment.json")) : std::nullopt;
}

// A portable copy may have a publisher, yet it doesn't count here. The user's choice is read from
// the disk on each call, and only when the first two tests have passed.
bool updates_itself(const fs::path& data) {
  return base::installation() && publisher() &&
         update::read_state(update::update_folder(data)).automatic;
}

}  // namespace

// In the order in which they start; each uses only what stands above it.
struct Core::Parts {
  Parts(const std::filesystem::path& data, Windows to);
  // Members go in the reverse of their order, so the snapshot and the account are gone before
  // parts above them that may still use them. The bell is therefore cut off from the snapshot
  // first, and the account and the speech packs are stopped while both still exist.
  ~Parts() {
    bell.connect(nullptr);
    if (account) account->stop();
    speech_pack.stop();  // it may ask the account
  }

  // The steps of the start.
  fetching::SourceOf source_of_packs();
  void open_profile(const std::filesystem::path& data);
  void enter_desktop();
  void start_dictation(const std::filesystem::path& data);
  void reach_service();
  void follow_publisher(const std::filesystem::path& data);
  void report_updates();
  void keep_snapshot();
  void offer_to_commands();
  void tell_of_own_model(bool failed);
  template <class T>
  std::unique_ptr<T> keep(std::string_view part, std::expected<std::unique_ptr<T>, Reason> opened);
  void note_trouble(std::string_view part, const Reason& reason);

  const Windows windows;
  // Built from the functions in windows, which for that reason stands above it.
  const commands::Events events;
  // One line for each part that couldn't start; empty when there was no trouble.
  std::string trouble;
  // Kept apart from the trouble text, since it is asked about by itself.
  bool has_foreign_profile = false;
  // Stands high up because callbacks of many parts ring it; the snapshot it rings for is connected
  // only once it exists.
  SnapshotBell bell;
  state::NoticeStore notices;
  desktop::SessionWatch session;
  settings::SettingsStore settings;
  settings::ProductSettingsOwner product_settings;
  base::Watch<account::Account*> reached;  // the account below, for the speech packs; or null
  fetching::Preparation speech_pack;
  SpeechModels speech_models;
  std::unique_ptr<ProfileParts> profile;  // these are null when they can't start
  std::unique_ptr<delivery::UsersDesk> desk;
  std::unique_ptr<DictationParts> dictation;
  std::unique_ptr<account::Account> account;  // null, too, where the makers have no service
  std::unique_ptr<sharing::Sharing> sharing;  // the same
  std::unique_ptr<update::Updater> updater;   // null, too, where nobody publishes newer versions
  // Reads nearly all the parts above, so it comes after them and goes before them.
  std::unique_ptr<commands::SnapshotOwner> snapshot;
  // Below everything they watch, so they are dropped while the watched parts still stand.
  std::vector<base::Subscription> subscriptions;
  // Its destructor asks the thread to stop and waits for it. Being below the profile and the bell,
  // the thread has ended before these go.
  std::jthread upkeep;
  // Holds plain pointers to the parts, so it is the last to be filled and the first to go.
  App app;
};

// The initialisers build what the rest can't do without; the body then starts what may fail. Each
// step looks at what the earlier ones left: without a profile the desk for pasting still opens,
// but dictation, the account and sharing stay null, and only the profile is reported as trouble.
Core::Parts::Parts(const std::filesystem::path& data, Windows to)
    : windows(std::move(to)),
      events(windows.send),
      notices([this](const state::NoticesChanged& change) { events.emit(change); }),
      settings(data, {.installed = base::installation().has_value()}),
      product_settings(settings),
      speech_pack({.places = pack::places_of(data),
                   .app_version = std::string(base::kVersion),
                   .updates_itself = [data] { return updates_itself(data); },
                   .keeps_older = is_on_trial,
                   .own_model_failed = [this](bool failed) { tell_of_own_model(failed); },
                   .source = source_of_packs()}),
      speech_models(data, events) {
  // If the folder can't be opened, the sweep is simply left out.
  if (auto folder = base::open_folder(data)) base::sweep_temporary_files(folder->get());
  open_profile(data);
  // Menu entry and autostart are for an installed copy only. Another copy gets no more than a
  // hidden entry, and that under Wayland.
  if (base::installation()) {
    enter_desktop();
  } else if (desktop::is_wayland()) {
    (void)desktop::keep_hidden_entry();
  }
  // Desk before dictation before service: each step needs the one before it.
  desk = keep("Pasting", delivery::UsersDesk::open(session, settings, data));
  if (profile && desk) start_dictation(data);
  if (dictation) reach_service();
  // The speech packs were set up before there was an account, and learn of it here.
  reached.set(account.get());
  follow_publisher(data);
  // The last three steps read what the earlier ones have built. Called sooner, they would pass
  // over an updater or an account that was still to come.
  report_updates();
  keep_snapshot();
  offer_to_commands();
}

// The function it returns decides anew for each publisher whether the account's service hands out
// the packs or the publisher's own place does. It is made before the account exists, so it passes
// on the watch instead of a pointer. Both speech_pack and the updater use one.
fetching::SourceOf Core::Parts::source_of_packs() {
  return [this](const pack::Publisher& publisher, std::string version) {
    return account::hands_out(publisher)
               ? account::packs_of_service(reached, publisher, std::move(version))
               : fetching::source_of(publisher, std::move(version));
  };
}

// Tries the whole profile first. If that fails, the settings alone are opened, and a failure there
// is ignored, because the program can go on with what get_settings() gives.
void Core::Parts::open_profile(const std::filesystem::path& data) {
  auto opened = ProfileParts::open(data, settings);
  if (opened) {
    profile = std::move(*opened);
    job::finish_setup_after_practice(*profile->store, settings);
  } else {
    // A foreign profile is remembered by itself as well; the trouble text holds only the name of
    // the reason.
    has_foreign_profile = opened.error() == ProfileTrouble::Foreign;
    note_trouble("The profile", std::string(records::name_of(opened.error())));
    (void)settings.open();  // the language and the colours, if nothing else
  }
  // Any mode but Raw is logged as Prepared.
  const bool is_raw = settings.get_settings()->dictation_mode == settings::DictationMode::Raw;
  base::log_diagnostic(base::LogLevel::Info, "startup version=" + std::string(base::kVersion) +
                                                 " mode=" + (is_raw ? "Raw" : "Prepared"));
}

// An installed copy stands in the menu, and starts at login.
void Core::Parts::enter_desktop() {
  // Two answers in one: an error means there is no entry, and the value tells whether it was added
  // just now.
  const auto added = desktop::keep_menu_entry();
  if (!added) {
    base::log_diagnostic(base::LogLevel::Warn, "there is no menu entry: " + added.error());
  }
  // Where the settings can't be read, nobody knows what the user wants.
  if (!profile) return;
  // They may stem from a copy that somebody tried before, which doesn't start by itself.
  if (added && *added) {
    (void)settings.update([](settings::AppSettings& now) { now.autostart_enabled = true; });
  }
  // Brings the desktop's list in line with the setting, whether that is on or off. A failure
  // becomes a notice for the user and doesn't hold up the start.
  if (!desktop::repair_autostart(settings.get_settings()->autostart_enabled)) {
    notices.raise(state::NoticeCode::AutostartFailed, state::NoticeSource::Autostart);
  }
}

// Needs the profile and the desk, which the constructor has checked. The callbacks are made first,
// since DictationParts takes them when it starts.
void Core::Parts::start_dictation(const std::filesystem::path& data) {
  // Backups that are still there come from an earlier run that didn't give the clipboard back, so
  // its keys may be down as well. This is asked before return_clipboard() works on the same
  // backups.
  if (desk->listener && !profile->backups->empty()) desk->listener->release_left_keys();
  results::return_clipboard(*profile->store, *profile->backups, *desk->clipboard);
  // One change goes three ways: to the pages, to the indicator and, through the bell, to the
  // snapshot.
  const auto capture_changed = [this](const state::DictationView& view) {
    events.emit(view);
    windows.indicator(view);
    bell.ring();
  };
  const auto test_changed = [this](const state::MicrophoneTestView& view) {
    events.emit(view);
    bell.ring();
  };
  // The pages only hear that something was learned, without the word. The word itself goes to the
  // windows under a fresh id, so that learning the same one twice makes two messages.
  const auto learned = [this](const dictionary::LearnedAlias& alias) {
    events.emit("dictionary-learned", "null");
    windows.learned({base::Uuid::random(), alias.source, alias.word});
  };
  // Every part handed over here stands above dictation in Parts, so it outlives it.
  dictation = keep("Dictation",
                   DictationParts::start({.data = data,
                                          .settings = settings,
                                          .product_settings = product_settings,
                                          .speech_pack = speech_pack,
                                          .models = speech_models.all,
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
                                          .practise = windows.practise,
                                          .text =
                                              [this](std::string_view key) {
                                                // The language is read at each call, so a change of
                                                // it counts from the next text on.
                                                return windows.text(
                                                    settings.get_settings()->app_language, key);
                                              }}));
}

// Runs only with dictation, and so with a profile. Where no service is named, the account and
// sharing both stay null.
void Core::Parts::reach_service() {
  auto service = account::read_service(beside_us("deployment.json"));
  if (!service) return;
  account = std::make_unique<account::Account>(std::move(*service), *profile->store,
                                               dictation->coordinator, dictation->recovery);
  // Comes after the account, which it refers to.
  sharing = std::make_unique<sharing::Sharing>(
      sharing::Sharing::Around{.account = *account,
                               .store = *profile->store,
                               .results = profile->results,
                               .history = profile->history,
                               .recordings = profile->recordings,
                               .policy = profile->policy,
                               .settings = product_settings,
                               .listeners = dictation->listeners});
}

// Also where dictation can't start: a newer version may mend that.
void Core::Parts::follow_publisher(const fs::path& data) {
  // Nobody to follow: the updater stays null, and the steps below have to ask for that.
  auto followed = publisher();
  if (!followed) return;
  // Only null means no. Without dictation there is nothing to interrupt, so any pointer will do,
  // and the bool in it is never read. Otherwise the pointer owns the coordinator's pause, which
  // lasts until the last copy is dropped.
  const auto pause = [this]() -> std::shared_ptr<void> {
    if (!dictation) return std::make_shared<bool>();
    auto given = dictation->coordinator.pause();
    return given ? std::make_shared<Pause>(std::move(*given)) : nullptr;
  };
  // All three must hold. A session that has been locked for twelve minutes with the main window
  // still open doesn't count.
  const auto nobody_is_there = [this] {
    return session.state().value().locked && desktop::idle_time() >= 10min && windows.main_hidden();
  };
  updater = std::make_unique<update::Updater>(
      update::Updater::Around{.publisher = std::move(*followed),
                              .program = base::executable_path().parent_path(),
                              .here = base::installation(),
                              .data = data,
                              .pause = pause,
                              .nobody_is_there = nobody_is_there,
                              .may_install = [this] { events.emit(update::kMayInstall, "null"); },
                              .show = desktop::show_file,
                              .source = source_of_packs()});
}

// Both kinds of steps, those of the speech packs and those of the program, go to sharing by the
// same function. Without sharing there is nobody to tell.
void Core::Parts::report_updates() {
  if (!sharing) return;
  const auto tell = [this](std::string_view step) { sharing->checked({step}); };
  subscriptions.push_back(follow_steps(speech_pack.view(), tell));
  if (updater) subscriptions.push_back(follow_steps(updater->view(), tell));
}

// The pages hear of whatever changes in it.
void Core::Parts::keep_snapshot() {
  // The parts are looked up each time a snapshot is taken, and those that couldn't start are
  // passed as null.
  snapshot = std::make_unique<commands::SnapshotOwner>(
      [this] {
        return take_snapshot(settings, product_settings, speech_pack, profile.get(),
                             dictation.get(), account.get());
      },
      [this](const commands::Snapshot& now) { events.emit(now); });
  // From here on a ring reaches the snapshot. The subscriptions below are made after it.
  bell.connect(snapshot.get());
  // For watches whose new value doesn't matter here, only that there is one.
  const auto ring = [this](const auto&, std::uint64_t) { bell.ring(); };
  subscriptions.push_back(speech_pack.view().subscribe([this](const auto& view, std::uint64_t) {
    // The models are looked through again before the event goes out, so that a page that asks on
    // hearing it finds the new ones.
    if (view.phase == pack::PreparationPhase::Ready) speech_models.all.rescan();
    events.emit(view);
    bell.ring();
  }));
  // The view of updates is put together from two sources: the updater knows the program,
  // speech_pack knows the models. Whichever changes, the other half is fetched, so that the pages
  // get a whole one. Without an updater its half is a default view.
  subscriptions.push_back(speech_pack.update().subscribe([this](const auto& models, std::uint64_t) {
    auto view = updater ? updater->view().value() : update::UpdateView();
    view.models = models;
    events.emit(view);
  }));
  if (updater) {
    // Takes the view by value, because the models are written into it.
    subscriptions.push_back(updater->view().subscribe([this](auto view, std::uint64_t) {
      view.models = speech_pack.update().value();
      events.emit(view);
    }));
  }
  subscriptions.push_back(
      settings.watch().subscribe([this](const settings::SettingsUpdate& update, std::uint64_t) {
        events.emit(update);
        bell.ring();
      }));
  subscriptions.push_back(product_settings.watch().subscribe(ring));
  if (profile) {
    subscriptions.push_back(profile->policy.watch().subscribe(ring));
    // Pages are told by an event alone; this one doesn't ring for a snapshot.
    subscriptions.push_back(profile->recordings.changes().subscribe(
        [this](auto&&...) { events.emit("history-audio-changed", "null"); }));
  }
  if (account) {
    subscriptions.push_back(account->view().subscribe([this](const auto& view, std::uint64_t) {
      events.emit(view);
      bell.ring();
    }));
  }
  // Dictation can run without either of the two sources of keys, so each is tested by itself.
  if (dictation && dictation->shortcuts) {
    subscriptions.push_back(dictation->shortcuts->status().subscribe(ring));
  }
  if (dictation && dictation->desktop_keys) {
    subscriptions.push_back(dictation->desktop_keys->view().subscribe(ring));
  }
}

// speech_pack calls this with the outcome for the user's own model. Success takes back this one
// notice and leaves others from the same source.
void Core::Parts::tell_of_own_model(bool failed) {
  if (failed) {
    notices.raise(state::NoticeCode::OwnModelFailed, state::NoticeSource::Model);
  } else {
    notices.clear(state::NoticeSource::Model, state::NoticeCode::OwnModelFailed);
  }
}

// The commands get pointers and own nothing. Parts that belong to the profile, the desk or
// dictation are added only when their owner has started, since their addresses are taken through
// it.
void Core::Parts::offer_to_commands() {
  app.add(&events, &settings, &product_settings, &notices, &microphone::shared_microphones(),
          &speech_pack, &speech_models.all, &speech_models.downloads, snapshot.get(), account.get(),
          sharing.get(), updater.get());
  if (profile) {
    app.add(&profile->policy, &profile->history, &profile->results, &*profile->word_corrections,
            profile->dictionary.get(), &profile->recordings, profile->backups.get());
  }
  if (desk) app.add(desk.get(), desk->clipboard.get(), desk->observer.get());
  if (dictation) {
    // The type is named so that the object is offered under the interface that commands ask for,
    // not under its own class.
    app.add<job::DictationControl>(&dictation->coordinator);
    app.add<commands::ResultControls>(&dictation->results_for_pages);
    app.add(&dictation->audio, &dictation->speech, &dictation->recovery, &dictation->replay,
            &dictation->drafts, dictation->files.get(), dictation->shortcuts.get(),
            dictation->desktop_keys.get());
  }
}

// Unwraps what has started. Otherwise the reason is noted and the null pointer tells the later
// steps to do without.
template <class T>
std::unique_ptr<T> Core::Parts::keep(std::string_view part,
                                     std::expected<std::unique_ptr<T>, Reason> opened) {
  if (opened) return std::move(*opened);
  note_trouble(part, opened.error());
  return nullptr;
}

// The part's name begins the sentence, as in "Pasting can't start: " and the reason. A second
// trouble goes on a new line below the first.
void Core::Parts::note_trouble(std::string_view part, const Reason& reason) {
  const std::string why = std::string(part) + " can't start: " + reason;
  base::log_diagnostic(base::LogLevel::Error, why);
  trouble += (trouble.empty() ? "" : "\n") + why;
}

Core::Core(const std::filesystem::path& data, Windows windows)
    : parts_(std::make_unique<Parts>(data, std::move(windows))) {}

// Stands here because Parts is complete only in this file, and the pointer needs its destructor.
Core::~Core() = default;

App& Core::app() const {
  return parts_->app;
}

const std::string& Core::trouble() const {
  return parts_->trouble;
}
bool Core::has_foreign_profile() const {
  return parts_->has_foreign_profile;
}
// False, too, when the profile couldn't be opened at all.
bool Core::has_mended_profile() const {
  return parts_->profile && parts_->profile->was_mended;
}

void Core::started_again(const std::vector<std::string>& arguments,
                         const std::function<void()>& show_main_window) {
  shortcut::handle_second_instance(arguments, parts_->dictation->coordinator, show_main_window);
}

// Without an account no link is taken, and the answer is false.
bool Core::open_link(std::string_view link) {
  return parts_->account && parts_->account->open_link(link);
}

// The listener still belongs to the desk. Null when pasting couldn't start or the desk has none.
keys::Listener* Core::listener() const {
  return parts_->desk ? parts_->desk->listener.get() : nullptr;
}

// When the product settings can't be read, the defaults give the position.
settings::IndicatorPosition Core::indicator_position() const {
  return parts_->product_settings.current()
      .value_or(settings::ProductSettings{})
      .indicator_position;
}

bool Core::answer_indicator(std::uint64_t revision, bool open_settings) {
  return parts_->dictation && parts_->dictation->answer_indicator(revision, open_settings);
}

void Core::prolong_result(std::uint64_t revision) {
  if (parts_->dictation) parts_->dictation->coordinator.prolong_result(revision);
}

// The pages are told only if there was something to undo.
void Core::undo_learned() {
  if (parts_->dictation && parts_->dictation->learning.undo()) {
    parts_->events.emit("dictionary-learned", "null");
  }
}

// Does all that page_left() does, and also closes a word correction that the vanished page can't
// close any more.
void Core::page_gone() {
  if (parts_->dictation) parts_->dictation->page_gone();
  if (parts_->profile) parts_->profile->word_corrections->close_any();
  page_left();
  parts_->bell.ring();
}

void Core::page_left() {
  if (parts_->dictation) parts_->dictation->page_left();
}

// Waits only while the answer is Stale; any other error means no at once. It looks every 25 ms for
// at most two minutes, so about 4800 times, and a request to stop is noticed at the next look.
bool Core::has_speech_model(const std::stop_token& stop) const {
  for (auto patience = base::OperationBudget::lasting(2min);;) {
    const auto pack = parts_->speech_pack.ready();
    if (pack) return true;
    if (pack.error() != pack::PreparationError::Stale || stop.stop_requested()) return false;
    if (!patience.sleep_for(25ms)) return false;
  }
}

void Core::tell_of_failed_update(const std::string& version) {
  parts_->notices.raise(state::NoticeCode::UpdateFailed, state::NoticeSource::Update, version);
}

// Updates begin even without a profile; the upkeep of the history needs one.
void Core::begin_upkeep() {
  if (parts_->updater) parts_->updater->begin();
  if (!parts_->profile) return;
  // The thread refers to Parts, which stays in place on the heap, and not to this Core. It must
  // end before Parts does, which the order of the members sees to.
  parts_->upkeep =
      base::start_thread("history-upkeep", [&parts = *parts_](const std::stop_token& stop) {
        parts.profile->look_after(stop, [&parts] { parts.bell.ring(); });
      });
}

// False means that dictation couldn't finish and the program must stay; the updater is told so,
// and nothing after that is shut. Otherwise the desk and the profile are finished only after
// dictation, which was given both to work with.
bool Core::prepare_exit() {
  parts_->speech_models.downloads.stop_all();
  if (parts_->dictation && !parts_->dictation->finish()) {
    if (parts_->updater) parts_->updater->stay();
    return false;
  }
  if (parts_->desk) parts_->desk->finish();
  if (parts_->profile) parts_->profile->finish();
  if (parts_->account) parts_->account->stop();
  return true;
}

// Nothing when there is no updater, so the caller simply ends.
std::optional<std::vector<std::string>> Core::make_way_for_update() {
  return parts_->updater ? parts_->updater->leave() : std::nullopt;
}

}  // namespace quillvox::program
