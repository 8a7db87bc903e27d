// Stands in for everything behind the pages, so that the real windows can be driven step by step.
#pragma once

#include <atomic>
#include <filesystem>
#include <functional>
#include <memory>
#include <mutex>
#include <string>
#include <vector>

#include "dictation/job/dictation_control.h"
#include "dictation/state/notice_store.h"
#include "store/settings/settings_store.h"
#include "system/microphone/backend.h"
#include "windows/commands/all_commands.h"
#include "windows/commands/app.h"
#include "windows/commands/dispatcher.h"
#include "windows/commands/events.h"
#include "windows/commands/result_controls.h"
#include "windows/commands/snapshot_owner.h"

namespace quillvox::testing {

using namespace commands;
using profile::Refused;
using recordings::DictationId;
using results::ResultError;
using state::DictationPhase;
using state::DictationView;

// A test writes `state` inside `change`; the pages are told as the program tells them.
class ScriptedCore final : public job::DictationControl,
                           public microphone::Microphones,
                           public ResultControls {
 public:
  ScriptedCore(const std::filesystem::path& folder, Events::Send send)
      : events(std::move(send)), settings(folder) {
    state.account_scope_id = base::Uuid::random();
    state.onboarding_complete = true;
    app.add(&settings, &notices, &snapshot);
    // The interface is named so that the object is registered as that and not as a ScriptedCore.
    app.add<microphone::Microphones>(this);
    app.add<job::DictationControl>(this);
    app.add<commands::ResultControls>(this);
  }

  // `edit` runs with the mutex held, so it must not call change, calls or another method that
  // locks it. The lock is released before wake, because the snapshot's reader takes the same
  // mutex, which one thread can't lock twice.
  void change(const std::function<void(Snapshot&)>& edit) {
    {
      std::lock_guard lock(mutex_);
      edit(state);
    }
    snapshot.wake();
  }

  // The next state of the dictation.
  DictationView capture(DictationPhase phase,
                        const std::function<void(DictationView&)>& edit = {}) {
    // The view gets the next revision and, unless idle, the current token; `edit` comes last and
    // can override both. The snapshot is woken first, then the event is sent, then on_capture
    // runs, outside the lock, so it may call change itself.
    DictationView view;
    change([&](Snapshot& now) {
      view.revision = {++revision_};
      view.phase = phase;
      if (phase != DictationPhase::Idle) {
        view.token = token;
        view.style = state::DictationStyle::Hold;
        view.kind = state::DictationKind::Dictation;
        view.origin = state::DictationOrigin::Ordinary;
      }
      if (edit) edit(view);
      now.capture = view;
    });
    events.emit(view);
    if (on_capture) on_capture(view);
    return view;
  }

  // Gives a new id and the next generation, 2 after the initial 1, so that the views that follow
  // belong to another dictation.
  void begin_token() { token = {base::Uuid::random(), token.generation.value + 1}; }

  // Just builds a result for the current token. For view and last to find it, a test has to store
  // it in state.last_result through change.
  state::ResultView result(state::ResultDelivery delivery) const {
    state::ResultView view;
    view.id = token.id;
    view.revision = {1};
    view.completeness = state::Completeness::Complete;
    view.delivery = std::move(delivery);
    view.preview = "The meeting is at eleven.";
    view.token = token;
    return view;
  }

  // Like the next three methods, this notes a word for calls() and reports success but leaves the
  // state alone; a test plays the next phase itself with capture. The words aren't the method
  // names: finish notes "stop" and retire_job "cancel".
  std::expected<DictationId, Refused> start(const job::StartRequest&) override {
    called("start");
    return token;
  }
  bool finish(const DictationId&) override {
    called("stop");
    return true;
  }
  bool request_original(const DictationId&) override {
    called("original");
    return true;
  }
  std::expected<state::DictationOutcome, Refused> retire_job(const DictationId& job) override {
    called("cancel");
    return state::DictationOutcome{job, job.id, state::OutcomeText::AcceptedBeforeCommit, {}};
  }
  // This and the next three aren't noted in calls() and answer as if no dictation were going on.
  std::optional<DictationId> cancel_latest() override { return {}; }
  bool drop_if_silent(const DictationId&) override { return false; }
  std::optional<DictationId> latest_live() const override { return {}; }
  bool absorb_cancel_press() override { return false; }

  std::expected<std::vector<microphone::DeviceDescriptor>, microphone::BackendError>
  list_input_devices() override {
    return std::vector{microphone::DeviceDescriptor{"desk", "Desk microphone", "test", 1, true}};
  }
  // Gives no stream: the device above is there to be listed, not to be recorded from.
  std::unique_ptr<microphone::InputStream> open_input(
      std::optional<std::string>, std::shared_ptr<microphone::InputListener>) override {
    return nullptr;
  }
  bool microphone_allowed() override { return true; }

  // Ignores the id and gives the last result. With none it reports NotFound, while last() returns
  // an empty optional, which isn't an error.
  std::expected<state::ResultView, ResultError> view(const base::Uuid&) override {
    std::lock_guard lock(mutex_);
    if (!state.last_result) return std::unexpected(ResultError::NotFound);
    return *state.last_result;
  }
  std::expected<std::optional<state::ResultView>, ResultError> last() override {
    std::lock_guard lock(mutex_);
    return state.last_result;
  }
  std::expected<ResultTextPage, ResultError> read(const ResultReference&, state::ResultVariant,
                                                  std::uint64_t, std::uint32_t) override {
    return std::unexpected(ResultError::NotFound);
  }
  std::expected<void, ResultError> copy(const ResultReference&, state::ResultVariant,
                                        bool from_indicator) override {
    called(from_indicator ? "copy from indicator" : "copy");
    return {};
  }
  bool confirm_paste(const ResultReference&) override { return paste_lands; }
  bool on_clipboard(const ResultReference&) override { return copied_already; }

  std::vector<std::string> calls() {
    std::lock_guard lock(mutex_);
    return calls_;
  }

  App app;
  Snapshot state;
  Events events;
  DictationId token{base::Uuid::random(), 1};
  std::function<void(const DictationView&)> on_capture;
  // Atomic, because confirm_paste and on_clipboard read them without the mutex.
  std::atomic<bool> paste_lands = true, copied_already = false;
  settings::SettingsStore settings;
  state::NoticeStore notices{[this](const state::NoticesChanged& change) { events.emit(change); }};

 private:
  // Takes the mutex itself, so a caller must not hold it.
  void called(std::string what) {
    std::lock_guard lock(mutex_);
    calls_.push_back(std::move(what));
  }

  std::mutex mutex_;
  std::vector<std::string> calls_;
  std::uint64_t revision_ = 0;
  // Comes after events and settings, which it uses, and so is destroyed before them.
  base::Subscription settings_told_ = settings.watch().subscribe(
      [this](const settings::SettingsUpdate& update, std::uint64_t) { events.emit(update); });

 public:
  // Declared last, after the private members, because its reader locks mutex_ and copies state. It
  // is thus destroyed first, while both still exist.
  SnapshotOwner snapshot{[this]() -> std::expected<Snapshot, Refused> {
                           std::lock_guard lock(mutex_);
                           return state;
                         },
                         [this](const Snapshot& now) { events.emit(now); }};
};

}  // namespace quillvox::testing
