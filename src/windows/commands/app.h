// Everything that lives as long as the program. The shell builds it, and beside it only the
// commands see it. All other objects get what they use in their constructors.
#pragma once

namespace quillvox {

namespace audio {
class ProductAudio;
}
namespace base {
class NoticeStore;
}
namespace capture {
class CaptureBackend;
}
namespace commands {
class DraftFields;
class IndicatorControls;
class MainWindowControls;
class PracticeControls;
class ResultControls;
class SnapshotOwner;
class TrayControls;
}  // namespace commands
namespace dictation_job {
class DictationControl;
class Recovery;
class StoredSpeech;
}  // namespace dictation_job
namespace dictionary {
class Dictionary;
}
namespace history {
class History;
class Recordings;
class WordCorrections;
}  // namespace history
namespace results {
class ResultRepository;
class TextReplay;
}  // namespace results
namespace settings {
class HistoryPolicyOwner;
class ProductSettingsOwner;
class SettingsStore;
}  // namespace settings
namespace shortcut {
class Shortcuts;
}

// A member is null when that part of the program could not start; commands that need it say so.
struct App {
  settings::SettingsStore* settings = nullptr;
  settings::ProductSettingsOwner* product_settings = nullptr;
  settings::HistoryPolicyOwner* history_policy = nullptr;
  history::History* history = nullptr;
  history::Recordings* recordings = nullptr;
  history::WordCorrections* word_corrections = nullptr;
  dictionary::Dictionary* dictionary = nullptr;
  base::NoticeStore* notices = nullptr;
  capture::CaptureBackend* microphones = nullptr;
  audio::ProductAudio* audio = nullptr;
  dictation_job::DictationControl* dictation = nullptr;
  dictation_job::StoredSpeech* stored_speech = nullptr;
  dictation_job::Recovery* recovery = nullptr;
  results::ResultRepository* results = nullptr;
  results::TextReplay* replay = nullptr;
  commands::ResultControls* result_controls = nullptr;
  commands::DraftFields* drafts = nullptr;
  shortcut::Shortcuts* shortcuts = nullptr;
  commands::SnapshotOwner* snapshot = nullptr;
  commands::IndicatorControls* indicator = nullptr;
  commands::MainWindowControls* main_window = nullptr;
  commands::TrayControls* tray = nullptr;
  commands::PracticeControls* practice = nullptr;
};

}  // namespace quillvox
