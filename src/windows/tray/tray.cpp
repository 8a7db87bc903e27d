/*
 * Joins the state of the dictation to the panel's icon, its menu and its window. Opening the
 * window or the menu begins a showing, with a random session and the window that was in front. A
 * close has to name that session, so a late one can't end a newer showing. The showing lies behind
 * a mutex because commands may come from other threads, while close and on_key post their work on
 * the window to the main thread.
 */
#include "windows/tray/tray.h"

#include <unistd.h>

#include <algorithm>
#include <utility>

#include "base/product.h"
#include "windows/web/main_thread.h"
#include "windows/web/texts.h"

namespace quillvox::windows {
namespace {

// The views point to literals, so they outlive the call and the menu can keep them. Without a
// default case the compiler can warn when a new code has no title here.
std::string_view title_of(state::NoticeCode code) {
  using enum state::NoticeCode;
  switch (code) {
    case AutostartFailed:
      return "errors.autostartFailedTitle";
    case TranscriptionFailed:
      return "errors.transcriptionFailedTitle";
    case NoWordsFound:
      return "v7.noWordsTitle";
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
    case OwnModelFailed:
      return "v7.ownModelFailedTitle";
    case SelectionEditFailed:
      return "consumer.recording.editorFailed";
    case PostProcessFailed:
      return "consumer.recording.editorFailure";
    case FileTranscriptionFailed:
      return "errors.fileTranscriptionFailedTitle";
    case FilePostProcessFailed:
      return "errors.filePostProcessFailedTitle";
    case UpdateFailed:
      return "v7.updateFailedTitle";
  }
  return {};
}

}  // namespace

// Work goes before trouble: a problem during a recording still gives "quillvox-recording", and the
// warning shows once nothing is being done.
std::string TrayState::picture() const {
  const char* shown = doing == Doing::Recording      ? "recording"
                      : doing == Doing::Transcribing ? "transcribing"
                      : problem                      ? "warning"
                                                     : "idle";
  return "quillvox-" + std::string(shown);
}

TrayState tray_state(const state::DictationView& view, const std::vector<state::Notice>& notices) {
  using enum state::DictationPhase;
  TrayState state;
  // Both tests rely on the order in which the phases are declared. A new phase between Opening and
  // Speech counts as recording, and one outside both ranges leaves Nothing.
  if (view.phase >= Opening && view.phase <= Speech) state.doing = TrayState::Doing::Recording;
  if (view.phase >= Stopping && view.phase <= Publishing)
    state.doing = TrayState::Doing::Transcribing;
  // The menu sends this number back with a stop or cancel, so that it names the job it was built
  // for.
  if (state.doing != TrayState::Doing::Nothing && view.token)
    state.job = std::to_string(view.token->generation.value);
  // The first error in the list's order wins, or else the first notice of any level. With a
  // non-error A before the errors B and C it is B; with no notices the problem stays empty.
  auto worst = std::ranges::find(notices, state::NoticeLevel::Error, &state::Notice::level);
  if (worst == notices.end()) worst = notices.begin();
  if (worst != notices.end()) state.problem = worst->code;
  return state;
}

// With a listener the window gets an empty callback, as Elsewhere then does the closing.
Tray::Tray(windows::WebHost& host, Core core)
    : core_(std::move(core)),
      host_(host),
      window_(
          host, core_.listener ? std::function<void()>() : [this] { close_showing(); }),
      icon_({.clicked =
                 [this] {
                   close_showing();
                   core_.open_main_window("");
                 },
             .right_clicked = [this] { open_window(); },
             .menu = [this] { return menu(); },
             .panel_changed = [this] { core_.panel_changed(); }}) {
  show({});
  // Comes last, since events may arrive as soon as the sink is added and on_key needs the members
  // to be there.
  if (core_.listener) (void)core_.listener->add(elsewhere_);
}

Tray::~Tray() {
  if (core_.listener) core_.listener->remove(elsewhere_);
}

void Tray::show(TrayState state) {
  state_ = std::move(state);
  const std::string name = windows::text(core_.language(), "v7.product");
  icon_.show(state_.picture(), name + " v" + std::string(base::kVersion));
  window_.set_title(name);
}

std::optional<commands::TrayShowing> Tray::showing() {
  std::lock_guard lock(mutex_);
  return showing_;
}

// Does nothing for a session that has ended or been replaced. The lock is given back before the
// post, and the posted part takes it again through showing().
void Tray::close(const base::Uuid& session) {
  {
    std::lock_guard lock(mutex_);
    if (!showing_ || showing_->session != session) return;
    showing_.reset();
  }
  windows::post([this] {
    if (showing()) return;  // it was opened anew
    // Zero first, so that refresh() and on_key take the window for closed. The event below is sent
    // directly because refresh() would now send nothing.
    open_since_ = 0;
    window_.hide();
    host_.emit(base::kTrayWindow, commands::kTrayRefresh, "null");
  });
}

// The session is read and then compared again in close(), so a showing that begins in between is
// left alone.
void Tray::close_showing() {
  if (const auto now = showing()) close(now->session);
}

void Tray::open_main_window(std::string address) {
  if (!core_.listener) close_showing();  // it would stay over the other window
  core_.open_main_window(address);
}

// Sends nothing while the window is closed; open_window() calls this on opening, which makes up
// for changes missed until then.
void Tray::refresh() {
  if (open_since_) host_.emit(base::kTrayWindow, commands::kTrayRefresh, "null");
}

void Tray::open_window() {
  // Must come before the window is shown, or our own window could be the one in front and the
  // target would be lost.
  begin_showing();
  window_.show_at_pointer();
  open_since_ = keys::monotonic_ms();
  refresh();
}

bool Tray::Elsewhere::on_key(const keys::KeyEvent& event) {
  using enum keys::Key;
  const bool escape = event.key == Escape;
  const std::uint64_t since = tray.open_since_;
  // Events up to the moment of opening don't count, such as the click that opened the window.
  if (event.pressed && since && event.time > since &&
      (escape || event.key == MouseLeft || event.key == MouseRight)) {
    windows::post([&to = tray, since, escape] {
      // Compared once more on the main thread: if the window was closed or opened anew meanwhile,
      // the old press has no effect. A click within the window keeps it open, but Escape closes it
      // wherever the pointer is.
      if (to.open_since_ == since && (escape || !to.window_.is_under_pointer())) to.close_showing();
    });
  }
  return false;
}

void Tray::begin_showing() {
  commands::TrayShowing showing{.session = base::Uuid::random()};
  if (auto x = desktop::X11Connection::open()) {
    const auto front = desktop::active_window(*x);
    // The target stays unset without an X connection, without an active window, or when that
    // window is our own. The lock is taken after these questions to the X server, so they hold up
    // no other thread.
    if (front.active && front.owner.process != getpid()) showing.target = front;
  }
  std::lock_guard lock(mutex_);
  showing_ = showing;
}

std::vector<windows::MenuItem> Tray::menu() {
  begin_showing();
  return TrayMenu{
      .language = core_.language(),
      .problem = state_.problem ? std::optional(title_of(*state_.problem)) : std::nullopt,
      .doing = state_.doing,
      .job = state_.job,
      .choices = core_.choices(),
      .act =
          [this, session = showing()->session.text()](commands::TrayAction action) {
            core_.act(records::to_json(commands::TrayRequest{session, std::move(action)}));
          },
      .choose_model = core_.choose_model,
      .unload_model = core_.unload_model}
      .items();
}

}  // namespace quillvox::windows
