// How the commands find the parts of the core.
#pragma once

#include "windows/commands/app.h"
#include "windows/commands/command.h"

namespace quillvox::commands {

// Gives each part of the core its own specialisation of `service`, so that a command asks for a
// part by its type and gets the App member named beside it. The member is returned as it stands,
// with no check. A full specialisation is no longer a template, so `inline` is what lets several
// source files include this header without defining the function twice.
#define QUILLVOX_SERVICE(TYPE, MEMBER) \
  template <>                          \
  inline TYPE* service(App& app) {     \
    return app.MEMBER;                 \
  }
// A type can stand in this list once only, since a second line for it would define the same
// specialisation again. The member's name is free, because callers look up by type.
QUILLVOX_SERVICE(settings::SettingsStore, settings)
QUILLVOX_SERVICE(settings::ProductSettingsOwner, product_settings)
QUILLVOX_SERVICE(settings::HistoryPolicyOwner, history_policy)
QUILLVOX_SERVICE(history::History, history)
QUILLVOX_SERVICE(history::Recordings, recordings)
QUILLVOX_SERVICE(history::WordCorrections, word_corrections)
QUILLVOX_SERVICE(dictation_job::StoredSpeech, stored_speech)
QUILLVOX_SERVICE(dictionary::Dictionary, dictionary)
QUILLVOX_SERVICE(base::NoticeStore, notices)
QUILLVOX_SERVICE(capture::CaptureBackend, microphones)
QUILLVOX_SERVICE(audio::ProductAudio, audio)
QUILLVOX_SERVICE(dictation_job::DictationControl, dictation)
QUILLVOX_SERVICE(dictation_job::Recovery, recovery)
QUILLVOX_SERVICE(results::ResultRepository, results)
QUILLVOX_SERVICE(results::TextReplay, replay)
QUILLVOX_SERVICE(ResultControls, result_controls)
QUILLVOX_SERVICE(DraftFields, drafts)
QUILLVOX_SERVICE(shortcut::Shortcuts, shortcuts)
QUILLVOX_SERVICE(SnapshotOwner, snapshot)
QUILLVOX_SERVICE(IndicatorControls, indicator)
QUILLVOX_SERVICE(MainWindowControls, main_window)
QUILLVOX_SERVICE(TrayControls, tray)
QUILLVOX_SERVICE(PracticeControls, practice)
#undef QUILLVOX_SERVICE

}  // namespace quillvox::commands
