/*
 * Boils the capture view and the notices down to a TrayState, and makes the icon's picture, its
 * tooltip and its menu from that. The menu is built when the icon asks for it, from the state last
 * given to show(). Each menu begins a showing, with an id of its own and the window that was in
 * front, which commands look up with showing() and end with close(). Commands may come from other
 * threads, so the mutex guards the showing; the rest stays with the main thread.
 */
#include "presenters/tray.h"

#include <unistd.h>

#include <algorithm>
#include <utility>

#include "base/product.h"
#include "desktop/texts.h"

namespace quillvox::presenters {
namespace {

// Gives the key of a text, which menu() then looks up in the user's language.
std::string_view title_of(base::NoticeCode code) {
  using enum base::NoticeCode;
  // There is no default case, so that compilers can warn when a new code has no title here.
  switch (code) {
    case AutostartFailed:
      return "errors.autostartFailedTitle";
    case TranscriptionFailed:
      return "errors.transcriptionFailedTitle";
    case PasteFailed:
      return "errors.pasteFailedTitle";
    case PasteBlockedElevated:
      return "errors.pasteBlockedElevatedTitle";
    case NoMicrophone:
      return "errors.noInputDeviceTitle";
    case MicrophoneSilent:
      return "errors.microphoneSilentTitle";
    case MicPermissionDenied:
      return "errors.micPermissionDeniedTitle";
    case RecordingFailed:
      return "errors.recordingFailedTitle";
    case ModelLoadFailed:
      return "errors.modelLoadFailedTitle";
    case NoModelSelected:
      return "errors.noModelSelectedTitle";
    case PostProcessFailed:
      return "consumer.recording.editorFailure";
    case FileTranscriptionFailed:
      return "errors.fileTranscriptionFailedTitle";
    case FilePostProcessFailed:
      return "errors.filePostProcessFailedTitle";
  }
  return {};
}

}  // namespace

// What the program does goes before a problem: with an error pending, a recording still shows as
// "quillvox-recording-symbolic", and the warning appears once it is done.
std::string TrayState::picture() const {
  const char* shown = doing == Doing::Recording      ? "recording"
                      : doing == Doing::Transcribing ? "transcribing"
                      : problem                      ? "warning"
                                                     : "idle";
  return "quillvox-" + std::string(shown) + "-symbolic";
}

TrayState tray_state(const audio::CaptureView& view, const std::vector<base::Notice>& notices) {
  using enum audio::CapturePhase;
  TrayState state;
  // Both ranges rest on the order in which CapturePhase lists its phases. A phase added between
  // two others falls into the range around it.
  if (view.phase >= Opening && view.phase <= Speech) state.doing = TrayState::Doing::Recording;
  if (view.phase >= Stopping && view.phase <= Publishing)
    state.doing = TrayState::Doing::Transcribing;
  // Without a token the job stays empty, though the state still says what is being done.
  if (state.doing != TrayState::Doing::Nothing && view.token)
    state.job = std::to_string(view.token->generation.value);
  // The first error wins, and without one the first notice of whatever level. With no notices both
  // searches end at end() and there is no problem.
  auto worst = std::ranges::find(notices, base::NoticeLevel::Error, &base::Notice::level);
  if (worst == notices.end()) worst = notices.begin();
  if (worst != notices.end()) state.problem = worst->code;
  return state;
}

// The callbacks reach into this object, so icon_ is declared last: it is built after everything
// they use and destroyed before it.
Tray::Tray(Core core)
    : core_(std::move(core)),
      icon_({.clicked = [this] { core_.open_main_window(""); },
             .menu = [this] { return menu(); },
             .panel_changed = [this] { core_.panel_changed(); }}) {
  show({});
}

// The state is kept because menu() reads it later. The tooltip's text is looked up on each call,
// which is how a new language gets there.
void Tray::show(TrayState state) {
  state_ = std::move(state);
  icon_.show(state_.picture(),
             desktop::text(core_.language(), "v7.product") + " v" + std::string(base::kVersion));
}

// Answers a copy, so the caller holds nothing that a later menu could change under it.
std::optional<commands::TrayShowing> Tray::showing() {
  std::lock_guard lock(mutex_);
  return showing_;
}

// Only the showing that is meant ends. If a second menu has opened since, closing the first one's
// session changes nothing.
void Tray::close(const base::Uuid& session) {
  std::lock_guard lock(mutex_);
  if (showing_ && showing_->session == session) showing_.reset();
}

// The X server is asked before the lock is taken, so that commands calling showing() don't wait
// for it. A window of this very process is no target; the showing then has none.
void Tray::begin_showing() {
  commands::TrayShowing showing{.session = base::Uuid::random()};
  if (auto x = platform::X11Connection::open()) {
    const auto front = platform::active_window(*x);
    if (front.active && front.owner.process != getpid()) showing.target = front;
  }
  std::lock_guard lock(mutex_);
  showing_ = showing;
}

std::vector<desktop::MenuItem> Tray::menu() {
  // Must come before the first add(), which reads the session of the showing.
  begin_showing();
  const std::string language = core_.language();
  std::vector<desktop::MenuItem> items;
  // The request is written out while the menu is built, so a click sends the session and the job
  // that the user saw, even if the state has changed since.
  const auto add = [&](std::string_view title, commands::TrayAction action) {
    items.push_back(
        {desktop::text(language, title),
         [this, request = records::to_json(commands::TrayRequest{
                    showing()->session.text(), std::move(action)})] { core_.act(request); }});
  };
  if (state_.problem) {
    add(title_of(*state_.problem), commands::TrayOpen{});
    items.emplace_back();
  }
  add("v7.tray.open", commands::TrayOpen{});
  // One of the three is offered. Stop and cancel carry the job, so that they speak of the one
  // shown here.
  if (state_.doing == TrayState::Doing::Recording)
    add("v7.tray.stop", commands::TrayStop{state_.job});
  else if (state_.doing == TrayState::Doing::Transcribing)
    add("v7.tray.cancel", commands::TrayCancel{state_.job});
  else
    add("v7.tray.start", commands::TrayStart{});
  add("v7.tray.copy", commands::TrayCopy{});
  add("v7.settings", commands::TraySettings{});
  items.emplace_back();
  add("v7.tray.quit", commands::TrayQuit{});
  return items;
}

}  // namespace quillvox::presenters
