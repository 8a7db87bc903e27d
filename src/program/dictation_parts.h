// All that makes a text of what is spoken, put together.
#pragma once

#include "dictation/delivery/desk.h"
#include "dictation/file_jobs/file_jobs.h"
#include "dictation/history/programs.h"
#include "dictation/history/word_corrections.h"
#include "dictation/history/word_learning.h"
#include "dictation/job/coordinator.h"
#include "dictation/job/job_ledger.h"
#include "dictation/job/recovery.h"
#include "dictation/job/stored_speech.h"
#include "dictation/recording/dictation_recorder.h"
#include "dictation/recording/dictation_reporter.h"
#include "dictation/results/text_replay.h"
#include "dictation/shortcut/desktop_keys.h"
#include "dictation/shortcut/shortcuts.h"
#include "dictation/state/notice_store.h"
#include "program/profile_parts.h"
#include "speech/engine/supervisor.h"
#include "store/settings/product_settings.h"
#include "text/editor/editor.h"
#include "windows/commands/draft_fields.h"
#include "windows/commands/events.h"
#include "windows/commands/practice_controls.h"
#include "windows/commands/results_for_pages.h"

namespace quillvox::program {

// Dictation, on top of the others.
struct DictationParts {
  struct Around {
    const std::filesystem::path& data;
    settings::SettingsStore& settings;
    settings::ProductSettingsOwner& product_settings;
    pack::SpeechPack& speech_pack;
    models::ModelManager& models;
    state::NoticeStore& notices;
    desktop::SessionWatch& session;
    ProfileParts& profile;
    delivery::UsersDesk& desk;
    const commands::Events& events;
    std::function<void(const state::DictationView&)> capture_changed;
    std::function<void()> replayed;  // the text that the user had chosen may have gone in
    std::function<void(const dictionary::LearnedAlias&)> learned;
    std::function<void(const state::MicrophoneTestView&)> test_changed;
    std::function<bool()> main_in_front;
    decltype(job::Services::practise) practise;
    shortcut::DesktopKeys::Texts text;
  };

  static std::expected<std::unique_ptr<DictationParts>, std::string> start(const Around& around) {
    auto engine = engine::EngineSupervisor::start({});
    if (!engine) return std::unexpected(engine.error());
    return std::unique_ptr<DictationParts>(new DictationParts(around, std::move(*engine)));
  }

  // The user answered the indicator. False: it shows something else by now.
  bool answer_indicator(std::uint64_t revision, bool open_settings);

  // What ends when the main page has gone, and already when the user leaves it. Both block.
  void page_gone();
  void page_left();
  // The end of the program. Blocks until the live dictation is safe on disk. False: after five
  // seconds it still isn't, and all goes on.
  bool finish();

  state::Listeners listeners;  // whoever wants to hear of dictations joins these
  recording::DictationRecorder audio;
  editor::Editor editor;
  commands::ResultsForPages results_for_pages;
  history::TargetPrograms programs;
  history::WordLearning learning;
  results::TextReplay replay;
  std::vector<base::Subscription> listening;  // of the four above
  job::DictationCoordinator coordinator;
  job::StoredSpeech speech;
  job::Recovery recovery;
  commands::DraftFields drafts;
  recording::DictationReporter reporter;
  std::unique_ptr<file_jobs::FileJobs> files;           // null: their texts can't be stored
  std::unique_ptr<shortcut::Shortcuts> shortcuts;       // null: no keys can be heard
  std::unique_ptr<shortcut::DesktopKeys> desktop_keys;  // on Wayland, in place of these

 private:
  DictationParts(const Around& a, engine::EngineHandle engine);

  void open_files(const Around& a);
  void hear_keys(const Around& a);
  void copy_last();
};

}  // namespace quillvox::program
