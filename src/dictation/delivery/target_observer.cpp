/*
 * Retires a paste target's watch as soon as something happens to the window or the field it stands
 * for. X events are handled by a thread of their own and by whoever else has just used the
 * connection, under one mutex, while the search for the field runs on a pool. A new watch first
 * gets its events selected and is listed, and then the front window is looked at once more, so a
 * change before the selection is noticed too. When the last handle goes, the watch leaves the list
 * and its subscriptions end on the pool. Shutdown stops the event thread first and the pool after
 * it.
 */
#include "dictation/delivery/target_observer.h"

#include <poll.h>
#include <sys/eventfd.h>

#include <algorithm>
#include <array>
#include <filesystem>
#include <mutex>
#include <thread>
#include <vector>

#include "base/files.h"
#include "base/thread.h"
#include "system/desktop/compositor.h"

namespace quillvox::delivery {
namespace {

using desktop::AccessibleElement;
using desktop::FieldEvent;
using desktop::FocusKind;
using desktop::X11Connection;
using desktop::X11Owned;

PasteDiagnostic diagnostic_of(FieldEvent event) {
  switch (event) {
    case FieldEvent::Text:
      return PasteDiagnostic::EventValue;
    case FieldEvent::Selection:
      return PasteDiagnostic::EventTextSelection;
    case FieldEvent::State:
      return PasteDiagnostic::EventState;
    case FieldEvent::FocusMoved:
      return PasteDiagnostic::EventFocus;
  }
  return PasteDiagnostic::Revoked;
}

// Editors that take keys as terminals do, and a terminal whose open files nobody may see.
constexpr std::array<std::string_view, 3> kLikeTerminals{"Emacs", "Gvim", "URxvt"};

// A program that runs others in its window holds the near end of their terminal.
bool holds_terminal(pid_t process) {
  // A process that has gone, or whose files may not be read, sets the error and ends the loop, so
  // the answer is then false and not an exception.
  std::error_code error;
  const std::filesystem::path files = "/proc/" + std::to_string(process) + "/fd";
  for (std::filesystem::directory_iterator file(files, error), end; !error && file != end;
       file.increment(error)) {
    // A descriptor may be closed between the listing and this look. With an error of its own, that
    // one is passed over and the search goes on.
    std::error_code gone;
    if (std::filesystem::read_symlink(*file, gone).filename() == "ptmx") return true;
  }
  return false;
}

// Shared by the list, the pool's job and the handle's deleter, because each of them may need it
// after the others have let go.
struct Watched {
  const Watching watching;
  std::shared_ptr<TargetWatch> watch = {};
  base::Subscription field_events = {};

  bool concerns(xcb_window_t window) const {
    return window == watch->target.active || window == watch->target.focus;
  }
};

}  // namespace

struct TargetObserver::State {
  State(X11Connection connection, const base::Watch<desktop::SessionState>& the_session)
      : session(the_session), x(std::move(connection)) {}

  const base::Watch<desktop::SessionState>& session;

  // Held for every use of the connection; whoever holds it handles the events that came along.
  std::mutex mutex;
  X11Connection x;
  std::vector<std::shared_ptr<Watched>> watched;
  // forget() only puts them here, as it runs in whichever thread let go last and holds the mutex,
  // while ending a subscription may wait for other programs.
  std::vector<std::shared_ptr<Watched>> forgotten;  // whose subscriptions are still to be ended
  // Guarded by the mutex. It is also set when the X connection is lost, and from then on observe()
  // returns watches that are already retired.
  bool closed = false;                              // nothing is posted to the pool any more

  std::once_flag accessibility_connected;
  std::unique_ptr<desktop::Accessibility> accessibility;
  // Declared after accessibility, so it is destroyed before the object it came from.
  base::Subscription native_windows;

  // Written once, by the destructor, and never read, so it stays readable. The poll() in run() has
  // no timeout and would otherwise sleep through a stop request.
  base::FileDescriptor wake{eventfd(0, EFD_CLOEXEC)};
  std::jthread events;
  // Held by pointer so that the destructor can end it at the right moment, before the rest of the
  // state.
  std::unique_ptr<base::TaskPool> pool = std::make_unique<base::TaskPool>(1, "target");

  desktop::Accessibility* connected_accessibility() {
    // The first caller connects and the others wait for it. A null result stays: there is no
    // second try.
    std::call_once(accessibility_connected,
                   [&] { accessibility = desktop::Accessibility::connect(); });
    return accessibility.get();
  }

  // On Wayland, X names no window, or a nameless one, while one that it doesn't know is in front.
  const bool on_wayland = desktop::is_wayland();
  // Needs the mutex. Outside Wayland even window 0 counts as known, and window_in_front() then
  // answers Unknown for it.
  bool is_known_to_x(xcb_window_t window) {
    return !on_wayland || (window != 0 && !desktop::window_class(x, window).empty());
  }

  std::expected<TargetWindow, PasteFailure> native_window() {
    auto* programs = connected_accessibility();
    if (!programs) return std::unexpected(PasteFailure::Unknown);
    auto window = programs->active_window().value();
    // The subscribed value may name no process at the moment, so the window is searched for before
    // the answer becomes Unknown.
    if (window.process == 0) window = programs->look_for_active_window();
    if (window.process == 0) return std::unexpected(PasteFailure::Unknown);
    // The native name is joined just as in follow_native_windows(), which compares the two as
    // strings.
    return TargetWindow{.focus_in_active = true,
                        .owner = {.process = window.process},
                        .native = window.element.program + window.element.path};
  }

  // Only another window's coming to the front counts: during the desktop's own menus there is none.
  void follow_native_windows() {
    // Outside Wayland nothing is subscribed here: the X events tell of the window in front.
    auto* programs = on_wayland ? connected_accessibility() : nullptr;
    if (!programs) return;
    native_windows = programs->active_window().subscribe([this](const auto& window, std::uint64_t) {
      if (window.process == 0) return;
      const std::string now = window.element.program + window.element.path;
      std::lock_guard lock(mutex);
      retire_if(PasteDiagnostic::EventForeground, [&](const Watched& one) {
        const std::string& native = one.watch->target.native;
        // Targets without a native name are left to the X events.
        return !native.empty() && native != now;
      });
    });
  }

  // Of a window that accessibility knows nothing of.
  bool is_terminal(const TargetWindow& target) {
    // The open files come first, as they need neither the lock nor the connection. The class name
    // decides only where they showed nothing.
    if (holds_terminal(target.owner.process)) return true;
    std::lock_guard lock(mutex);
    const auto name = desktop::window_class(x, target.active);
    // While a reply was awaited, xcb may have read events into its own queue. The socket is then
    // no longer readable and run() would sleep on them, so whoever used the connection handles
    // them before unlocking.
    handle_events();
    return std::ranges::find(kLikeTerminals, name) != kLikeTerminals.end();
  }

  desktop::Focus focus_in(const TargetWindow& target) {
    auto* fields = connected_accessibility();
    auto focus = fields ? fields->focus(target.owner.process) : desktop::Focus();
    // Only an Untold focus is looked into further; a program that names its focus is believed.
    // Don't call this with the mutex held, since is_terminal() locks it.
    if (focus.kind == FocusKind::Untold && is_terminal(target)) focus.kind = FocusKind::Terminal;
    return focus;
  }

  void select(xcb_window_t window, std::uint32_t events_wanted) {
    // This replaces the connection's whole mask for the window and doesn't count: two watches of
    // one window share one mask, and clearing it ends the events for both.
    xcb_change_window_attributes(x, window, XCB_CW_EVENT_MASK, &events_wanted);
  }

  void run(std::stop_token stop) {
    while (!stop.stop_requested() && !x.lost()) {
      {
        std::lock_guard lock(mutex);
        handle_events();
      }
      // The wait is outside the lock, or nobody else could use the connection until the next
      // event.
      pollfd ready[]{{x.descriptor(), POLLIN, 0}, {wake.get(), POLLIN, 0}};
      ::poll(ready, std::size(ready), -1);
    }
    // Closing and retiring under one lock leaves no gap: observe() has either listed its watch by
    // now, and it is retired here, or it finds the observer closed.
    std::lock_guard lock(mutex);
    closed = true;
    for (auto& one : watched) {
      one->watch->retire(x.lost() ? PasteFailure::ObservationFailed : PasteFailure::Retired);
    }
  }

  void handle_events() {
    // Needs the mutex. Requests such as a new event mask may still be in the output buffer, and no
    // events would come for them before they are sent.
    xcb_flush(x);
    while (X11Owned<xcb_generic_event_t> event{xcb_poll_for_event(x)}) {
      switch (desktop::event_type(*event)) {
        case XCB_PROPERTY_NOTIFY:
          if (reinterpret_cast<xcb_property_notify_event_t&>(*event).atom ==
              x.atom("_NET_ACTIVE_WINDOW")) {
            // The event tells only that the property changed, so the new value is asked for.
            // Events that arrive with the reply are taken by this same loop.
            auto active = desktop::active_window(x).active;
            retire_if(PasteDiagnostic::EventForeground, [&](const Watched& one) {
              const TargetWindow& target = one.watch->target;
              // A native target stays when the active window becomes 0 or nameless, as this may be
              // the native window itself. It is retired once X knows the new window by its class.
              // A target without a native name is retired by any other value.
              return target.active != active && (target.native.empty() || is_known_to_x(active));
            });
          }
          break;
        case XCB_FOCUS_OUT:
          focus_left(reinterpret_cast<xcb_focus_out_event_t&>(*event));
          break;
        case XCB_UNMAP_NOTIFY:
          window_went(reinterpret_cast<xcb_unmap_notify_event_t&>(*event).window,
                      PasteDiagnostic::EventHide);
          break;
        case XCB_DESTROY_NOTIFY:
          window_went(reinterpret_cast<xcb_destroy_notify_event_t&>(*event).window,
                      PasteDiagnostic::EventDestroy);
          break;
      }
    }
  }

  void focus_left(const xcb_focus_out_event_t& event) {
    // A program that takes all keys for a moment, for a shortcut or a menu, leaves the focus where
    // it is. And the last details tell of the pointer.
    if (event.mode == XCB_NOTIFY_MODE_GRAB || event.mode == XCB_NOTIFY_MODE_UNGRAB) return;
    // X numbers the details Pointer, PointerRoot and None from 5 to 7, so the comparison drops
    // just these three.
    if (event.detail >= XCB_NOTIFY_DETAIL_POINTER) return;
    // A window manager may give the window in front the focus once more, as where it follows the
    // mouse. It goes up to the window then, and its program puts it back into the same place.
    retire_if(PasteDiagnostic::EventFocus, [&](const Watched& one) {
      const TargetWindow& target = one.watch->target;
      // When the focus goes from the inner window up to the active one, the inner one reports
      // Ancestor; on the way back the active one reports Inferior. Neither retires the watch. A
      // move to another program's window reports Nonlinear and does. If both are the same window,
      // each detail passes one of the two tests, so any real loss of focus counts.
      return (event.event == target.focus && event.detail != XCB_NOTIFY_DETAIL_ANCESTOR) ||
             (event.event == target.active && event.detail != XCB_NOTIFY_DETAIL_INFERIOR);
    });
  }

  // The server unmaps a visible window before it destroys it, so closing one gives EventHide
  // before EventDestroy, and the watch keeps the earlier diagnostic.
  void window_went(xcb_window_t window, PasteDiagnostic diagnostic) {
    retire_if(diagnostic, [&](const Watched& one) { return one.concerns(window); });
  }

  template <class Which>
  void retire_if(PasteDiagnostic diagnostic, Which which) {
    // Needs the mutex. Retired watches stay in the list until forget(); retiring them again
    // changes nothing.
    for (auto& one : watched) {
      if (which(*one)) one->watch->retire(PasteFailure::Revoked, diagnostic);
    }
  }

  // Runs on the pool: the target's program may take its time.
  void find_field(Watched& one) {
    auto* fields = connected_accessibility();
    if (!fields || one.watch->retirement_reason()) return;
    auto focus = fields->focus(one.watch->target.owner.process);
    if (focus.kind == FocusKind::Other) {
      one.watch->retire(PasteFailure::Unqualified, PasteDiagnostic::FieldNotWritable);
    } else if (focus.kind == FocusKind::TextField) {
      // The callback holds the watch and not the Watched, which owns this subscription: the two
      // would otherwise keep each other alive.
      one.field_events =
          fields->watch(focus.element, [fields, watch = one.watch, field = focus.element,
                                        watching = one.watching](FieldEvent event) {
            // With Place, typing and moving the caret are allowed, while a changed state or a
            // focus that moved away still retires the watch.
            const bool is_text = event == FieldEvent::Text || event == FieldEvent::Selection;
            if (is_text && watching != Watching::Text) return;
            // Some programs call a chosen line in a closed list focused, too.
            if (event == FieldEvent::FocusMoved && fields->kind(field) == FocusKind::TextField) {
              return;
            }
            watch->retire(PasteFailure::Revoked, diagnostic_of(event));
          });
      one.watch->set_focus(focus);
    }
  }

  void forget(const std::shared_ptr<Watched>& one) {
    std::lock_guard lock(mutex);
    // Erased before the masks are looked at, so that it doesn't count as needing its own windows.
    // Of two watches on one window, the first to end leaves the mask and the second clears it.
    std::erase(watched, one);
    for (auto window : {one->watch->target.active, one->watch->target.focus}) {
      if (window == 0) continue;
      auto still_needed = [&](auto& other) { return other->concerns(window); };
      if (!std::ranges::any_of(watched, still_needed)) select(window, XCB_EVENT_MASK_NO_EVENT);
    }
    handle_events();
    forgotten.push_back(one);
    // Once closed, the entry waits in the list for the destructor.
    if (!closed) pool->post([this] { end_subscriptions(); });
  }

  // Waits for other programs.
  void end_subscriptions() {
    std::vector<std::shared_ptr<Watched>> ending;
    {
      std::lock_guard lock(mutex);
      // Taken out under the lock but ended outside it, as ending may wait. If several jobs were
      // posted, the later ones may find the list empty.
      std::swap(ending, forgotten);
    }
    for (auto& one : ending) one->field_events = {};
  }
};

std::expected<std::unique_ptr<TargetObserver>, desktop::X11Error> TargetObserver::start(
    const base::Watch<desktop::SessionState>& session) {
  auto x = X11Connection::open();
  if (!x) return std::unexpected(x.error());
  auto state = std::make_shared<State>(std::move(*x), session);
  // Changes of the active window are announced on the root window. No lock is needed, as no other
  // thread has the state yet.
  state->select(state->x.root(), XCB_EVENT_MASK_PROPERTY_CHANGE);
  return std::unique_ptr<TargetObserver>(new TargetObserver(std::move(state)));
}

TargetObserver::TargetObserver(std::shared_ptr<State> state) : state_(std::move(state)) {
  // The thread and the pool get bare pointers, which hold because the destructor ends both before
  // it lets go of the state.
  state_->events = base::start_thread(
      "target-events", [state = state_.get()](std::stop_token stop) { state->run(stop); });
  // Programs need to know early that somebody listens.
  state_->pool->post([state = state_.get()] {
    state->connected_accessibility();
    state->follow_native_windows();
  });
}

TargetObserver::~TargetObserver() {
  // The request comes before the wake-up, so that run() sees it when poll() returns. The join
  // comes before the pool's end: by then closed is set, and no forget() can post any more.
  state_->events.request_stop();
  eventfd_write(state_->wake.get(), 1);
  state_->events.join();
  state_->pool.reset();
  {
    std::lock_guard lock(state_->mutex);
    // Handles may outlive the observer, and their field callbacks point to its accessibility
    // object. So these subscriptions are ended here, too, before that object goes.
    state_->forgotten.insert(state_->forgotten.end(), state_->watched.begin(),
                             state_->watched.end());
  }
  state_->end_subscriptions();
}

std::expected<TargetWindow, PasteFailure> TargetObserver::window_in_front() {
  auto session = state_->session.value();
  if (session.locked || !session.active) return std::unexpected(PasteFailure::Unqualified);
  std::unique_lock lock(state_->mutex);
  auto window = desktop::active_window(state_->x);
  const bool is_known = state_->is_known_to_x(window.active);
  state_->handle_events();
  // native_window() may have to search through other programs, which mustn't hold up the users of
  // the connection.
  lock.unlock();
  if (state_->x.lost()) return std::unexpected(PasteFailure::ObservationFailed);
  // Asked before the test for 0, because on Wayland 0 may stand for a native window and not for a
  // missing one.
  if (!is_known) return state_->native_window();
  if (window.active == 0 || window.focus == 0) return std::unexpected(PasteFailure::Unknown);
  if (!window.focus_in_active) return std::unexpected(PasteFailure::Changed);
  return window;
}

std::shared_ptr<TargetWatch> TargetObserver::observe(const TargetWindow& target,
                                                     Watching watching) {
  auto one = std::make_shared<Watched>(watching);
  one->watch = std::make_shared<TargetWatch>(target);
  {
    std::lock_guard lock(state_->mutex);
    if (state_->closed) {
      // It was never listed, so this handle needs no deleter that forgets it.
      one->watch->retire(PasteFailure::Retired);
      return one->watch;
    }
    for (auto window : {target.active, target.focus}) {
      if (window == 0) continue;
      state_->select(window, XCB_EVENT_MASK_FOCUS_CHANGE | XCB_EVENT_MASK_STRUCTURE_NOTIFY);
    }
    state_->watched.push_back(one);
    // Posted under the lock that showed the observer open: run() can't close it in between, so the
    // pool still exists.
    if (watching != Watching::Window)
      state_->pool->post([state = state_.get(), one] { state->find_field(*one); });
  }
  // Only now: what happened before the events were asked for is seen by looking.
  if (window_in_front() != target) {
    one->watch->retire(PasteFailure::Changed, PasteDiagnostic::AnchorMismatch);
  }
  // The holders' handle. The observer itself only uses the object behind it, so the handle's end is
  // always theirs.
  return {one->watch.get(), [one, state = std::weak_ptr(state_)](TargetWatch*) {
            // If the observer has gone, there is nothing left to forget. The captured entry keeps
            // the watch itself alive until this point.
            if (auto observer = state.lock()) observer->forget(one);
          }};
}

std::optional<PasteFailure> TargetObserver::check(TargetWatch& watch) {
  if (auto reason = watch.retirement_reason()) return reason;
  auto now = window_in_front();
  // A result that holds an error is unequal to every target, so both a failed look and another
  // window come here. A locked session, for example, gives Unqualified with Environment.
  if (now != watch.target) {
    auto reason = now ? PasteFailure::Changed : now.error();
    watch.retire(reason, now ? PasteDiagnostic::AnchorMismatch
                         : reason == PasteFailure::Unqualified
                             ? PasteDiagnostic::Environment
                             : PasteDiagnostic::WindowUnavailable);
    // Not the local reason: another thread may have retired the watch first, and then its reason
    // stands.
    return watch.retirement_reason();
  }
  if (auto field = watch.field()) {
    if (accessibility()->kind(*field) == FocusKind::Other) {
      watch.retire(PasteFailure::Changed, PasteDiagnostic::ElementChanged);
    }
    return watch.retirement_reason();
  }
  auto focus = state_->focus_in(watch.target);
  if (focus.kind == FocusKind::Other) {
    watch.retire(PasteFailure::Unqualified, PasteDiagnostic::FieldNotWritable);
  } else if (!watch.field()) {  // which the search of the key press may have found meanwhile
    watch.set_focus(std::move(focus));
  }
  return watch.retirement_reason();
}

bool TargetObserver::is_in_terminal() {
  const auto target = window_in_front();
  // Where the window in front can't be told, the answer is false.
  return target && state_->focus_in(*target).kind == FocusKind::Terminal;
}

desktop::Accessibility* TargetObserver::accessibility() {
  return state_->connected_accessibility();
}

}  // namespace quillvox::delivery
