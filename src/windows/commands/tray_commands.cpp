// What the tray's window and its plain menu do, and the start with the desktop.
#include "base/languages.h"
#include "dictation/job/dictation_control.h"
#include "dictation/shortcut/shortcuts.h"
#include "dictation/state/notice_store.h"
#include "speech/fetching/preparation.h"
#include "store/settings/history_policy.h"
#include "store/settings/load_settings.h"
#include "store/settings/settings_store.h"
#include "system/desktop/entries.h"
#include "windows/commands/all_commands.h"
#include "windows/commands/result_controls.h"
#include "windows/commands/snapshot_owner.h"
#include "windows/commands/tray_controls.h"

namespace quillvox::commands {
namespace {

// Shows the tray its state and carries out what the user picks there. `tray_snapshot` gathers the
// state, and `tray_action` hands one `TrayAction` to an `Actor`, whose overload does it and
// answers with a bool. Both are tied to the session of the tray that is showing, so that nothing
// meant for an earlier opening takes effect or is drawn. Parts passed as pointers may be absent,
// which most actions answer with false.
constexpr Refusals kTray{.service = "null", .crash = "null"};

// Where the words of a dictation go: into the window that was in front when the tray opened, if
// the user hasn't gone elsewhere since.
std::optional<desktop::ActiveWindow> still_in_front(
    const std::optional<desktop::ActiveWindow>& target) {
  if (!target) return {};
  auto x = desktop::X11Connection::open();
  // No X11 connection and another window in front both end in no target. The dictation starts all
  // the same, only without one.
  if (!x || desktop::active_window(*x) != *target) return {};
  return target;
}

// One call operator for each kind of `TrayAction`, picked by `std::visit`. It holds references,
// among them one to the showing that is local to `tray_action`, so it must not outlive that call.
// Where an action closes the tray, `close()` stands last in the chain: if the action fails, the
// tray stays open and the user can try again.
struct Actor {
  TrayControls& tray;
  const TrayShowing& showing;
  job::DictationControl* dictation;
  ResultControls* results;
  SnapshotOwner& snapshot;
  settings::SettingsStore& settings;
  settings::HistoryPolicyOwner* policy;
  fetching::Preparation* preparation;

  // Each answers whether it was done.
  bool operator()(TrayOpen) const { return open(""); }
  bool operator()(TraySettings) const { return open("#settings"); }
  bool operator()(TrayDetail) const {
    const auto last = last_result();
    if (!last) return false;
    // Asked before the window opens, so that a page which is just loading finds the request in its
    // first snapshot.
    snapshot.ask_to_open(*last);
    return open("");
  }
  bool operator()(TrayClose) const { return close(); }
  bool operator()(TrayQuit) const {
    tray.quit();
    return close();
  }
  bool operator()(TrayCopy) const {
    const auto last = last_result();
    // `results` needs no test of its own, since `last_result` is empty without it.
    return last && results->copy({last->id, last->revision.value}, last->effective_variant, false);
  }
  bool operator()(TrayStart) const {
    return dictation && dictation->start({.target = still_in_front(showing.target)}) && close();
  }
  bool operator()(const TrayStop& stop) const {
    const auto live = live_job(stop.job);
    return live && dictation->finish(*live) && close();
  }
  bool operator()(const TrayCancel& cancel) const {
    const auto live = live_job(cancel.job);
    return live && dictation->retire_job(*live) && close();
  }
  bool operator()(TrayPrivacy privacy) const {
    // Refused during a live dictation, the same rule as in the `set_without_saving` command.
    return policy && !is_live() && policy->update({.without_saving = privacy.enabled});
  }
  bool operator()(const TraySpeech& speech) const {
    // Without a `preparation` there is nothing to ask, so any language passes. Otherwise it has to
    // be one that the current view takes.
    const bool is_known = !preparation || preparation->view().value().takes(speech.language);
    return is_known && !is_live() && settings.update([&](settings::AppSettings& now) {
      now.selected_language = speech.language;
    });
  }

  bool operator()(TrayDownload) const { return preparation && preparation->start() && close(); }
  bool operator()(const TrayConfirm& confirm) const {
    return preparation && preparation->confirm(confirm.id, confirm.revision) && close();
  }
  bool operator()(const TrayPause& pause) const {
    return preparation && preparation->pause(pause.id) && close();
  }
  bool operator()(const TrayResume& resume) const {
    return preparation && preparation->resume(resume.id) && close();
  }

  std::optional<state::ResultView> last_result() const {
    // A last result that can't be read looks the same as none.
    return results ? results->last().value_or(std::nullopt) : std::nullopt;
  }
  bool open(const char* address) const {
    tray.open_main_window(address);
    return true;
  }
  bool close() const {
    tray.close(showing.session);
    return true;
  }
  bool is_live() const { return dictation && dictation->latest_live(); }
  std::optional<job::DictationId> live_job(const std::string& job) const {
    const auto live = dictation ? dictation->latest_live() : std::nullopt;
    // The tray names the job by its generation as text. If it still shows 7 while 8 is live, "7"
    // doesn't match and nothing is stopped or cancelled.
    return live && std::to_string(live->generation.value) == job ? live : std::nullopt;
  }
};

std::expected<void, std::nullptr_t> tray_action(TrayControls& tray,
                                                job::DictationControl* dictation,
                                                ResultControls* results, SnapshotOwner& snapshot,
                                                settings::SettingsStore& settings,
                                                settings::HistoryPolicyOwner* policy,
                                                fetching::Preparation* preparation,
                                                std::string session, TrayAction action) {
  const auto showing = tray.showing();
  // A tray that was closed and opened again has another session, so a late click from the earlier
  // one is refused.
  if (!showing || showing->session.text() != session) return std::unexpected(nullptr);
  const Actor actor{tray, *showing, dictation, results, snapshot, settings, policy, preparation};
  if (std::visit(actor, action)) return {};
  return std::unexpected(nullptr);
}

// The main page goes where the tray asked it to.
void ack_tray_open_last(SnapshotOwner& snapshot, base::Uuid request_id) {
  snapshot.taken(request_id);
}

// Nothing while the tray is closed, or when it was opened anew meanwhile.
std::expected<std::optional<TraySnapshot>, std::nullptr_t> tray_snapshot(
    TrayControls& tray, SnapshotOwner& owner, settings::SettingsStore& store,
    job::DictationControl* dictation, shortcut::Shortcuts* shortcuts) {
  // Kept to the end, to be compared with the tray as it is after the building.
  const auto showing = tray.showing();
  if (!showing) return std::nullopt;
  const auto product = owner.build();
  if (!product) return std::unexpected(nullptr);
  const auto settings = store.get_settings();
  TraySnapshot now{
      .session = showing->session.text(),
      .locale = settings::resolve_app_language(settings->app_language, base::system_languages()),
      .theme = settings->theme,
      .language = settings->selected_language,
      .spoken = settings->expected_languages(),
      .key = product->shortcuts.record.binding_label,
      .mouse = shortcuts ? shortcuts->mouse().name() : std::nullopt,
      .onboarding = settings->onboarding_completed,
      .without_saving = product->history_policy.without_saving,
      .has_last = product->last_result.has_value()};
  now.preparation = product->preparation;
  if (const auto live = dictation ? dictation->latest_live() : std::nullopt) {
    now.job = std::to_string(live->generation.value);
    const auto& shown = product->capture;
    // The live job and the product state are read one after the other and may disagree. If 8 is
    // live while the capture still carries 7, the phase belongs to the former dictation, so
    // `Opening` is shown instead.
    const bool is_shown = shown && shown->token && shown->token->generation == live->generation;
    now.phase = is_shown ? shown->phase : state::DictationPhase::Opening;
  }
  // Asked anew because building takes a while. An empty answer here means the same as a closed
  // tray, not a failure.
  const auto still = tray.showing();
  if (!still || still->session != showing->session) return std::nullopt;
  return now;
}

std::expected<void, std::string> change_autostart_setting(settings::SettingsStore& settings,
                                                          state::NoticeStore& notices,
                                                          bool enabled) {
  // The desktop comes first: if it fails, the setting keeps its old value, a notice is raised and
  // the desktop's own error goes to the page.
  if (auto changed = desktop::set_autostart(enabled); !changed) {
    notices.raise(state::NoticeCode::AutostartFailed, state::NoticeSource::Autostart);
    return changed;
  }
  // Takes back the notice of an earlier failed try, now that the desktop has accepted the change.
  notices.clear(state::NoticeSource::Autostart);
  if (settings.update([&](settings::AppSettings& now) { now.autostart_enabled = enabled; }))
    return {};
  return std::unexpected("settings_storage");
}

}  // namespace

// `tray_snapshot` and `tray_action` are for the tray alone, while `ack_tray_open_last` is for the
// main page, which carries out the request.
void add_tray_commands(Commands& c) {
  c.add({}, "change_autostart_setting", From::Pages, On::Turn, &change_autostart_setting,
        "enabled");
  c.add(kProduct, "ack_tray_open_last", From::Main, On::Pool, &ack_tray_open_last, "requestId");
  c.add(kTray, "tray_snapshot", From::Tray, On::Pool, &tray_snapshot);
  c.add(kTray, "tray_action", From::Tray, On::Pool, &tray_action, "session", "action");
}

}  // namespace quillvox::commands
