// The parts of the program that commands use. The wiring names them; a command asks for one by
// taking it as a parameter. All other objects get what they use in their constructors.
#pragma once

#include <tuple>

namespace quillvox {

namespace account {
class Account;
}
namespace commands {
class DraftFields;
class Events;
class IndicatorControls;
class MainWindowControls;
class PracticeControls;
class ResultControls;
class SnapshotOwner;
class TrayControls;
}  // namespace commands
namespace delivery {
class ClipboardBackups;
class TargetObserver;
class UsersDesk;
}  // namespace delivery
namespace desktop {
class Clipboard;
}
namespace dictionary {
class Dictionary;
}
namespace fetching {
class ModelDownloads;
class Preparation;
}  // namespace fetching
namespace file_jobs {
class FileJobs;
}
namespace history {
class History;
class KeptRecordings;
class WordCorrections;
}  // namespace history
namespace job {
class DictationControl;
class Recovery;
class StoredSpeech;
}  // namespace job
namespace microphone {
class Microphones;
}
namespace models {
class ModelManager;
}
namespace recording {
class DictationRecorder;
}
namespace results {
class ResultRepository;
class TextReplay;
}  // namespace results
namespace settings {
class HistoryPolicyOwner;
class ProductSettingsOwner;
class SettingsStore;
}  // namespace settings
namespace sharing {
class Sharing;
}
namespace shortcut {
class DesktopKeys;
class Shortcuts;
}  // namespace shortcut
namespace state {
class NoticeStore;
}
namespace update {
class Updater;
}

class App {
 public:
  // add(&settings, &history), or add<job::DictationControl>(&coordinator) for an interface.
  template <class... Parts>
  void add(Parts*... parts) {
    ((std::get<Parts*>(parts_) = parts), ...);
  }
  template <class Part>
  void remove() {
    std::get<Part*>(parts_) = nullptr;
  }
  // Null when that part of the program could not start; commands that need it say so.
  template <class Part>
  Part* find() const {
    return std::get<Part*>(parts_);
  }

 private:
  std::tuple<account::Account*, sharing::Sharing*, settings::SettingsStore*,
             settings::ProductSettingsOwner*, settings::HistoryPolicyOwner*, history::History*,
             history::KeptRecordings*, history::WordCorrections*, dictionary::Dictionary*,
             state::NoticeStore*, fetching::Preparation*, models::ModelManager*,
             fetching::ModelDownloads*, desktop::Clipboard*, microphone::Microphones*,
             recording::DictationRecorder*, job::DictationControl*, job::StoredSpeech*,
             job::Recovery*, file_jobs::FileJobs*, results::ResultRepository*, results::TextReplay*,
             commands::ResultControls*, commands::DraftFields*, shortcut::Shortcuts*,
             shortcut::DesktopKeys*, commands::SnapshotOwner*, commands::IndicatorControls*,
             commands::MainWindowControls*, commands::TrayControls*, commands::PracticeControls*,
             delivery::TargetObserver*, delivery::UsersDesk*, const delivery::ClipboardBackups*,
             update::Updater*, const commands::Events*>
      parts_;
};

}  // namespace quillvox
