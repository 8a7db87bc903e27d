#include "program/core.h"

#include <thread>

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
#include "speech/pack/speech_pack.h"
#include "store/settings/load_settings.h"
#include "store/settings/product_settings.h"
#include "system/desktop/compositor.h"
#include "system/desktop/entries.h"
#include "system/desktop/session_watch.h"
#include "windows/commands/snapshot_owner.h"

namespace quillvox::program {
namespace {

using Reason = std::string;  // why a part can't start, for the log

}  // namespace

// In the order in which they start; each uses only what stands above it.
struct Core::Parts {
  Parts(const std::filesystem::path& data, Windows to);
  ~Parts() { bell.connect(nullptr); }

  // The steps of the start.
  std::string language() const;
  void open_profile(const std::filesystem::path& data);
  void enter_desktop();
  void start_dictation(const std::filesystem::path& data);
  void keep_snapshot();
  void offer_to_commands();
  template <class T>
  std::unique_ptr<T> keep(std::string_view part, std::expected<std::unique_ptr<T>, Reason> opened);

  const Windows windows;
  const commands::Events events;
  std::string trouble;
  SnapshotBell bell;
  state::NoticeStore notices;
  desktop::SessionWatch session;
  settings::SettingsStore settings;
  settings::ProductSettingsOwner product_settings;
  pack::SpeechPack speech_pack;
  std::unique_ptr<ProfileParts> profile;  // these are null when they can't start
  std::unique_ptr<delivery::UsersDesk> desk;
  std::unique_ptr<DictationParts> dictation;
  std::unique_ptr<commands::SnapshotOwner> snapshot;
  std::vector<base::Subscription> subscriptions;
  std::jthread upkeep;
  App app;
};

Core::Parts::Parts(const std::filesystem::path& data, Windows to)
    : windows(std::move(to)),
      events(windows.send),
      notices([this](const state::NoticesChanged& change) { events.emit(change); }),
      settings(data, {.installed = base::installation().has_value()}),
      product_settings(settings),
      speech_pack({.app_version = std::string(base::kVersion)}) {
  if (auto folder = base::open_folder(data)) base::sweep_temporary_files(folder->get());
  open_profile(data);
  if (base::installation()) {
    enter_desktop();
  } else if (desktop::is_wayland()) {
    (void)desktop::keep_hidden_entry();
  }
  desk = keep("Pasting", delivery::UsersDesk::open(session, settings, data));
  if (profile && desk) start_dictation(data);
  keep_snapshot();
  offer_to_commands();
}

void Core::Parts::open_profile(const std::filesystem::path& data) {
  profile = keep("The profile", ProfileParts::open(data, settings, [this] {
                   events.emit("history-audio-changed", "null");
                 }));
  if (profile) {
    job::finish_setup_after_practice(*profile->store, settings);
  } else {
    (void)settings.open();  // the language and the colours, if nothing else
  }
  const bool is_raw = settings.get_settings()->dictation_mode == settings::DictationMode::Raw;
  base::log_diagnostic(base::LogLevel::Info, "startup version=" + std::string(base::kVersion) +
                                                 " mode=" + (is_raw ? "Raw" : "Prepared"));
}

// The user's.
std::string Core::Parts::language() const {
  return settings::resolve_app_language(settings.get_settings()->app_language,
                                        base::system_languages());
}

// An installed copy stands in the menu, and starts at login.
void Core::Parts::enter_desktop() {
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
  if (!desktop::repair_autostart(settings.get_settings()->autostart_enabled)) {
    notices.raise(state::NoticeCode::AutostartFailed, state::NoticeSource::Autostart);
  }
}

void Core::Parts::start_dictation(const std::filesystem::path& data) {
  if (desk->listener && !profile->backups->empty()) desk->listener->release_left_keys();
  results::return_clipboard(*profile->store, *profile->backups, *desk->clipboard);
  const auto capture_changed = [this](const state::DictationView& view) {
    events.emit(view);
    windows.indicator(view);
    bell.ring();
  };
  const auto test_changed = [this](const state::MicrophoneTestView& view) {
    events.emit(view);
    bell.ring();
  };
  const auto learned = [this](const dictionary::LearnedAlias& alias) {
    events.emit("dictionary-learned", "null");
    windows.learned({base::Uuid::random(), alias.source, alias.word});
  };
  dictation = keep("Dictation", DictationParts::start({.data = data,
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
                                                       .practise = windows.practise,
                                                       .text = [this](std::string_view key) {
                                                         return windows.text(language(), key);
                                                       }}));
}

// The pages hear of whatever changes in it.
void Core::Parts::keep_snapshot() {
  snapshot = std::make_unique<commands::SnapshotOwner>(
      [this] {
        return take_snapshot(settings, product_settings, speech_pack, profile.get(),
                             dictation.get());
      },
      [this](const commands::Snapshot& now) { events.emit(now); });
  bell.connect(snapshot.get());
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
  if (dictation && dictation->shortcuts) {
    subscriptions.push_back(dictation->shortcuts->status().subscribe(ring));
  }
  if (dictation && dictation->desktop_keys) {
    subscriptions.push_back(dictation->desktop_keys->view().subscribe(ring));
  }
}

void Core::Parts::offer_to_commands() {
  app.add(&settings, &product_settings, &notices, &microphone::shared_microphones(),
          snapshot.get());
  if (profile) {
    app.add(&profile->policy, &profile->history, &profile->results, &*profile->word_corrections,
            profile->dictionary.get(), &profile->recordings);
  }
  if (desk) app.add(desk->observer.get());
  if (dictation) {
    app.add<job::DictationControl>(&dictation->coordinator);
    app.add<commands::ResultControls>(&dictation->results_for_pages);
    app.add(&dictation->audio, &dictation->speech, &dictation->recovery, &dictation->replay,
            &dictation->drafts, dictation->files.get(), dictation->shortcuts.get(), dictation->desktop_keys.get());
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
  return parts_->dictation && parts_->dictation->answer_indicator(revision, open_settings);
}

void Core::prolong_result(std::uint64_t revision) {
  if (parts_->dictation) parts_->dictation->coordinator.prolong_result(revision);
}

void Core::undo_learned() {
  if (parts_->dictation && parts_->dictation->learning.undo()) {
    parts_->events.emit("dictionary-learned", "null");
  }
}

void Core::page_gone() {
  if (parts_->dictation) parts_->dictation->page_gone();
  if (parts_->profile) parts_->profile->word_corrections->close_any();
  page_left();
  parts_->bell.ring();
}

void Core::page_left() {
  if (parts_->dictation) parts_->dictation->page_left();
}

void Core::begin_upkeep() {
  if (!parts_->profile) return;
  parts_->upkeep =
      base::start_thread("history-upkeep", [&parts = *parts_](const std::stop_token& stop) {
        parts.profile->remove_expired(stop, [&parts] { parts.bell.ring(); });
      });
}

bool Core::prepare_exit() {
  if (parts_->dictation && !parts_->dictation->finish()) return false;
  if (parts_->desk) parts_->desk->finish();
  if (parts_->profile) parts_->profile->finish();
  return true;
}

}  // namespace quillvox::program
