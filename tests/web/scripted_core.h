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
using audio::CapturePhase;
using audio::CaptureView;
using profile::AuthError;
using results::ResultError;
using spool::CaptureToken;

// A test writes `state` inside `change`; the pages are told as the program tells them.
class ScriptedCore final : public dictation_job::DictationControl,
                           public capture::CaptureBackend,
                           public ResultControls {
 public:
  ScriptedCore(const std::filesystem::path& folder, Events::Send send)
      : events(std::move(send)), settings(folder) {
    state.account_scope_id = base::Uuid::random();
    state.onboarding_complete = true;
    app.settings = &settings;
    app.microphones = this;
    app.dictation = this;
    app.result_controls = this;
    app.notices = &notices;
    app.snapshot = &snapshot;
  }

  void change(const std::function<void(ProductSnapshot&)>& edit) {
    {
      std::lock_guard lock(mutex_);
      edit(state);
    }
    snapshot.wake();
  }

  // The next state of the dictation.
  CaptureView capture(CapturePhase phase, const std::function<void(CaptureView&)>& edit = {}) {
    CaptureView view;
    change([&](ProductSnapshot& now) {
      view.revision = {++revision_};
      view.phase = phase;
      if (phase != CapturePhase::Idle) {
        view.token = audio::operation_token(token);
        view.style = audio::CaptureStyle::Hold;
        view.kind = audio::CaptureKind::Dictation;
        view.origin = audio::CaptureOrigin::Ordinary;
      }
      if (edit) edit(view);
      now.capture = view;
    });
    events.emit(view);
    if (on_capture) on_capture(view);
    return view;
  }

  void begin_token() { token = {base::Uuid::random(), token.generation + 1}; }

  base::ResultView result(base::ResultDelivery delivery) const {
    base::ResultView view;
    view.id = token.operation_id;
    view.revision = {1};
    view.completeness = base::Completeness::Complete;
    view.delivery = std::move(delivery);
    view.preview = "The meeting is at eleven.";
    view.token = audio::operation_token(token);
    return view;
  }

  std::expected<CaptureToken, AuthError> start_capture(
      const dictation_job::StartRequest&) override {
    called("start");
    return token;
  }
  bool terminate_capture(const CaptureToken&) override {
    called("stop");
    return true;
  }
  bool request_original(const CaptureToken&) override {
    called("original");
    return true;
  }
  std::expected<base::OperationOutcome, AuthError> retire_job(const CaptureToken& job) override {
    called("cancel");
    return base::OperationOutcome{
        audio::operation_token(job), job.operation_id, base::OutcomeText::AcceptedBeforeCommit, {}};
  }
  std::optional<CaptureToken> cancel_live_capture() override { return {}; }
  std::optional<CaptureToken> active_capture() const override { return {}; }
  bool absorb_cancel_press() override { return false; }

  std::expected<std::vector<capture::DeviceDescriptor>, capture::BackendError> list_input_devices()
      override {
    return std::vector{capture::DeviceDescriptor{"desk", "Desk microphone", "test", 1, true}};
  }
  std::unique_ptr<capture::InputStream> open_input(
      std::optional<std::string>, std::shared_ptr<capture::InputListener>) override {
    return nullptr;
  }
  bool microphone_allowed() override { return true; }

  std::expected<base::ResultView, ResultError> view(const base::Uuid&) override {
    std::lock_guard lock(mutex_);
    if (!state.last_result) return std::unexpected(ResultError::NotFound);
    return *state.last_result;
  }
  std::expected<std::optional<base::ResultView>, ResultError> last() override {
    std::lock_guard lock(mutex_);
    return state.last_result;
  }
  std::expected<ResultTextPage, ResultError> read(const ResultReference&, base::ResultVariant,
                                                  std::uint64_t, std::uint32_t) override {
    return std::unexpected(ResultError::NotFound);
  }
  std::expected<void, ResultError> copy(const ResultReference&, base::ResultVariant,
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
  ProductSnapshot state;
  Events events;
  CaptureToken token{base::Uuid::random(), 1};
  std::function<void(const CaptureView&)> on_capture;
  std::atomic<bool> paste_lands = true, copied_already = false;
  settings::SettingsStore settings;
  base::NoticeStore notices{[this](const base::NoticesChanged& change) { events.emit(change); }};

 private:
  void called(std::string what) {
    std::lock_guard lock(mutex_);
    calls_.push_back(std::move(what));
  }

  std::mutex mutex_;
  std::vector<std::string> calls_;
  std::uint64_t revision_ = 0;
  base::Subscription settings_told_ = settings.watch().subscribe(
      [this](const settings::SettingsUpdate& update, std::uint64_t) { events.emit(update); });

 public:
  SnapshotOwner snapshot{[this]() -> std::expected<ProductSnapshot, AuthError> {
                           std::lock_guard lock(mutex_);
                           return state;
                         },
                         [this](const ProductSnapshot& now) { events.emit(now); }};
};

}  // namespace quillvox::testing
