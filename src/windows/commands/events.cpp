/*
 * Keeps the table that ties an event's name to the type of its payload and to the windows that get
 * it, and sends events by that table. A record passes through the template in the header, which
 * turns it into JSON and hands it on under its event_name. The emit by name then looks up the
 * windows and calls send_ once for each of them. An update of the settings is first split into its
 * changes, which take the same way.
 */
#include "windows/commands/events.h"

#include <algorithm>

#include "base/product.h"
#include "dictation/file_jobs/file_entry.h"
#include "dictation/shortcut/key_choice.h"
#include "dictation/state/notices.h"
#include "service/update/update_view.h"
#include "speech/fetching/model_downloads.h"
#include "windows/commands/indicator_controls.h"
#include "windows/commands/model_state.h"
#include "windows/commands/practice_controls.h"
#include "windows/commands/product_state.h"
#include "windows/commands/tray_controls.h"
#include "windows/commands/window_action.h"

namespace quillvox::commands {
namespace {

// Fits payloads that carry their own event_name. Rows with a plain string, a bool or no payload
// are written out in the table instead.
template <class Payload>
constexpr Event event(Event::To to) {
  return {Payload::event_name, &records::type_of<Payload>, to};
}

// The lookup takes the first row with a name, so a second row of the same name would have no
// effect on where the event goes.
constexpr Event kEvents[] = {
    event<Snapshot>(Event::Both),
    event<account::AccountView>(Event::Main),
    event<state::DictationView>(Event::Both),
    event<state::DictationSignal>(Event::Indicator),
    event<state::StreamTextEvent>(Event::Indicator),
    event<state::TranscriptionCompleteEvent>(Event::Main),
    event<file_jobs::TranscriptionJob>(Event::Main),
    {file_jobs::kHistoryUpdate, &records::type_of<file_jobs::HistoryUpdatePayload>, Event::Main},
    event<state::MicrophoneTestView>(Event::Main),
    event<state::MicrophoneLevel>(Event::Main),
    event<pack::PreparationView>(Event::Main),
    event<update::UpdateView>(Event::Main),
    {update::kMayInstall, nullptr, Event::Main},
    {"models-updated", nullptr, Event::Main},
    event<ModelState>(Event::Main),
    {"model-deleted", &records::type_of<std::string>, Event::Main},
    event<fetching::DownloadProgress>(Event::Main),
    {"model-download-complete", &records::type_of<std::string>, Event::Main},
    {"model-download-cancelled", &records::type_of<std::string>, Event::Main},
    event<DownloadFailure>(Event::Main),
    event<state::NoticesChanged>(Event::Both),
    event<settings::SettingChange>(Event::Both),
    event<LogRecord>(Event::Main),
    event<shortcut::RecordedKey>(Event::Main),
    {commands::kWindowMaximizedEvent, &records::type_of<bool>, Event::Main},
    event<DraggedFiles>(Event::Main),
    {"history-audio-changed", nullptr, Event::Main},
    {"history-icons-changed", nullptr, Event::Main},
    {"dictionary-learned", nullptr, Event::Main},
    {kImportRefused, &records::type_of<std::string>, Event::Main},
    {LearningNotice::event_name, &records::type_of<std::optional<LearningNotice>>,
     Event::Indicator},
    {kPracticeLayoutWanted, nullptr, Event::Main},
    event<PracticeFocus>(Event::Main),
    event<PracticeTab>(Event::Main),
    event<PracticeFinished>(Event::Main),
    {kTrayRefresh, nullptr, Event::Tray},
    {"theme-changed", &records::type_of<std::string>, Event::Both},
};

}  // namespace

// A view of the constant table, valid as long as the program runs.
std::span<const Event> all_events() {
  return kEvents;
}

void Events::emit(std::string_view event, const std::string& payload) const {
  const auto* known = std::ranges::find(kEvents, event, &Event::name);
  // A name that the table lacks still goes out, to the main window alone.
  const auto to = known == std::end(kEvents) ? Event::Main : known->to;
  // This has to come first: Tray differs from both Main and Indicator, so the two tests below
  // would send it to both of those windows.
  if (to == Event::Tray) return send_(base::kTrayWindow, event, payload);
  if (to != Event::Main) send_(base::kIndicatorWindow, event, payload);
  if (to != Event::Indicator) send_(base::kMainWindow, event, payload);
}

// Both sides of the update are dereferenced, so neither may be null.
void Events::emit(const settings::SettingsUpdate& update) const {
  for (const auto& change : settings::changes_between(*update.before, *update.now)) {
    // A new theme is told twice: first its bare value under a name of its own, then as a
    // SettingChange like the others.
    if (change.setting == "theme") emit("theme-changed", records::to_json(change.value));
    emit(change);
  }
}

}  // namespace quillvox::commands
