// Everything that lives as long as the program. The shell builds it; only the shell, the commands,
// the windows and the tray see it. All other objects get what they use in their constructors.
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
class IndicatorControls;
class MainWindowControls;
class Recoveries;
class Results;
class SnapshotOwner;
}  // namespace commands
namespace dictation_job {
class DictationControl;
}
namespace dictionary {
class Dictionary;
}
namespace history {
class History;
}
namespace settings {
class HistoryPolicyOwner;
class ProductSettingsOwner;
class SettingsStore;
}  // namespace settings

// A member is null when that part of the program could not start; commands that need it say so.
struct App {
  settings::SettingsStore* settings = nullptr;
  settings::ProductSettingsOwner* product_settings = nullptr;
  settings::HistoryPolicyOwner* history_policy = nullptr;
  history::History* history = nullptr;
  dictionary::Dictionary* dictionary = nullptr;
  base::NoticeStore* notices = nullptr;
  capture::CaptureBackend* microphones = nullptr;
  audio::ProductAudio* audio = nullptr;
  dictation_job::DictationControl* dictation = nullptr;
  commands::Results* results = nullptr;
  commands::Recoveries* recoveries = nullptr;
  commands::SnapshotOwner* snapshot = nullptr;
  commands::IndicatorControls* indicator = nullptr;
  commands::MainWindowControls* main_window = nullptr;
};

}  // namespace quillvox
