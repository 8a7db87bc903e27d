/*
 * Keeps a SessionState up to date from a thread of its own: whether the session is locked or
 * active, whether the machine sleeps, and how often it has slept. The news comes from logind's
 * signals on the system bus, from comparing two clocks, and from a watch for a locker on the
 * screen. Watcher::run() turns one GLib main context, and the signal handlers and both checks run
 * on its thread, so the fields they share need no lock. Without logind the other two sources go on
 * working.
 */
#include "system/desktop/session_watch.h"

#include <glib-unix.h>

#include <memory>
#include <string>
#include <utility>
#include <vector>

#include "base/log.h"
#include "base/thread.h"
#include "base/time.h"
#include "system/desktop/dbus.h"
#include "system/desktop/silent_locker.h"

namespace quillvox::desktop {
namespace {

using namespace std::chrono_literals;

constexpr char kLogind[] = "org.freedesktop.login1";
constexpr char kManagerPath[] = "/org/freedesktop/login1";
constexpr char kManager[] = "org.freedesktop.login1.Manager";
constexpr char kSession[] = "org.freedesktop.login1.Session";
constexpr int kCallLimitMs = 5000;

// One of the two clocks stands still while the machine sleeps.
std::chrono::nanoseconds time_slept_by_clocks() {
  const base::Clock& clock = base::Clock::system();
  // With 500 s since boot and 440 s on the monotonic clock, the machine has slept for 60 s in all.
  return clock.since_boot() - clock.monotonic().time_since_epoch();
}

class Watcher {
 public:
  // Takes the time slept so far as the starting point, so that earlier sleeps aren't counted. It
  // can call time_slept_ because that member is declared, and so initialised, before known_sleep_.
  Watcher(base::Watch<SessionState>& state, std::function<std::chrono::nanoseconds()> time_slept)
      : state_(state), time_slept_(std::move(time_slept)), known_sleep_(time_slept_()) {}

  void run(const std::stop_token& stop) {
    GOwned<GMainContext> context(g_main_context_new());
    // Runs on the thread that asks for the stop. Cancelling ends a blocking call to the service,
    // and the wakeup ends an iteration that waits for events; either alone could leave run()
    // hanging.
    std::stop_callback on_stop(stop, [&] {
      g_cancellable_cancel(cancellable_.get());
      g_main_context_wakeup(context.get());
    });
    // Must come before connect(): GIO delivers signals to the context that is the thread's default
    // at the time of subscribing.
    g_main_context_push_thread_default(context.get());
    if (!connect()) {
      base::log_diagnostic(base::LogLevel::Info,
                           "No session service: sleep is noticed from the clocks");
    }

    // Does nothing but end the wait below once a second, so that the clocks are looked at even if
    // no event comes.
    auto* timer = g_timeout_source_new_seconds(1);
    g_source_set_callback(
        timer, [](void*) -> gboolean { return G_SOURCE_CONTINUE; }, nullptr, nullptr);
    g_source_attach(timer, context.get());
    GSource* windows = locker_ ? wake_for(locker_->descriptor(), context.get()) : nullptr;
    while (!stop.stop_requested()) {
      // Waits for the timer, a signal or the screen's descriptor. Signal handlers run inside this
      // call, so the two checks after it see what they changed.
      g_main_context_iteration(context.get(), true);
      look_at_clocks();
      look_at_screen();
    }
    for (GSource* source : {timer, windows}) {
      if (!source) continue;
      // Destroying takes the source out of the context; the reference from its creation has to be
      // dropped as well.
      g_source_destroy(source);
      g_source_unref(source);
    }

    if (connection_) {
      for (auto subscription : subscriptions_) {
        g_dbus_connection_signal_unsubscribe(connection_.get(), subscription);
      }
      g_dbus_connection_close_sync(connection_.get(), nullptr, nullptr);
      connection_.reset();
      // Dispatches what GIO still has queued for this context, while the context and this object
      // exist.
      while (g_main_context_iteration(context.get(), false)) {
      }
    }
    g_main_context_pop_thread_default(context.get());
  }

 private:
  bool connect() {
    connection_ = connect_to(G_BUS_TYPE_SYSTEM, cancellable_.get());
    if (!connection_) return false;

    // "auto" is the session of this process or, for one started by the user's service manager, the
    // user's graphical session.
    auto answer = call(kManagerPath, kManager, "GetSession", g_variant_new("(s)", "auto"), "(o)");
    if (!answer) return false;
    const char* path = nullptr;
    g_variant_get(answer.get(), "(&o)", &path);
    // The path points into the answer, which is freed when this method returns; read_session()
    // needs it later.
    session_path_ = path;

    subscribe(kManagerPath, kManager, "PrepareForSleep");
    subscribe(path, kSession, "Lock");
    subscribe(path, kSession, "Unlock");
    subscribe(path, "org.freedesktop.DBus.Properties", "PropertiesChanged");
    // Read only after subscribing: a change between the two steps then still arrives as a signal.
    read_session();
    return true;
  }

  GOwned<GVariant> call(const char* path, const char* interface, const char* method,
                        GVariant* arguments, const char* answer) {
    // Holds up the loop for five seconds at most. Null stands for a refusal, a timeout, a
    // cancelled wait and an answer of another type alike.
    return GOwned<GVariant>(g_dbus_connection_call_sync(
        connection_.get(), kLogind, path, interface, method, arguments, G_VARIANT_TYPE(answer),
        G_DBUS_CALL_FLAGS_NONE, kCallLimitMs, cancellable_.get(), nullptr));
  }

  void subscribe(const char* path, const char* interface, const char* signal) {
    auto handler = [](GDBusConnection*, const char*, const char*, const char*, const char* name,
                      GVariant* arguments,
                      void* self) { static_cast<Watcher*>(self)->on_signal(name, arguments); };
    subscriptions_.push_back(g_dbus_connection_signal_subscribe(
        connection_.get(), kLogind, interface, signal, path, nullptr, G_DBUS_SIGNAL_FLAGS_NONE,
        handler, this, nullptr));
  }

  void on_signal(std::string_view name, GVariant* arguments) {
    if (name == "PropertiesChanged") {
      // Reads everything again and takes nothing from the signal itself.
      read_session();
    } else if (name == "PrepareForSleep" &&
               g_variant_is_of_type(arguments, G_VARIANT_TYPE("(b)"))) {
      gboolean begins = false;
      g_variant_get(arguments, "(b)", &begins);
      // Signalled with true before the sleep and false after it. Only the beginning counts: from
      // 0, sleeps goes to 1 and stays there on waking. A repeated signal changes nothing.
      state_.change([&](SessionState& state) {
        if (state.asleep == bool(begins)) return false;
        state.asleep = begins;
        state.sleeps += begins;
        return true;
      });
      // Moves the mark past the announced sleep, or look_at_clocks() would count it a second time.
      known_sleep_ = time_slept_();
    } else {
      // Lock and Unlock set no field here, as locked follows LockedHint and the screen; true
      // reports them all the same.
      state_.change([](SessionState&) { return true; });
    }
  }

  void read_session() {
    auto answer = call(session_path_.c_str(), "org.freedesktop.DBus.Properties", "GetAll",
                       g_variant_new("(s)", kSession), "(a{sv})");
    // If the service doesn't answer, the last known state stays.
    if (!answer) return;
    GOwned<GVariant> properties(g_variant_get_child_value(answer.get(), 0));
    // A lookup leaves these values alone if the property is missing, so the session then counts as
    // unlocked and active.
    gboolean locked = false, active = true;
    g_variant_lookup(properties.get(), "LockedHint", "b", &locked);
    g_variant_lookup(properties.get(), "Active", "b", &active);
    told_locked_ = locked;
    state_.change([&](SessionState& state) {
      const SessionState before = state;
      // Either source is enough: the session stays locked while one of them says so.
      state.locked = told_locked_ || seen_locked_;
      state.active = active;
      return state != before;
    });
  }

  static GSource* wake_for(int descriptor, GMainContext* context) {
    GSource* source = g_unix_fd_source_new(descriptor, G_IO_IN);
    // Without the X server it would never sleep again.
    GUnixFDSourceFunc wake = [](int, GIOCondition condition, void*) -> gboolean {
      // Removal only detaches the source. run() still holds its reference and may destroy it
      // again.
      return condition & (G_IO_HUP | G_IO_ERR) ? G_SOURCE_REMOVE : G_SOURCE_CONTINUE;
    };
    g_source_set_callback(source, G_SOURCE_FUNC(wake), nullptr, nullptr);
    g_source_attach(source, context);
    return source;
  }

  void look_at_screen() {
    const bool seen = locker_ && locker_->is_there();
    // Goes on only when the locker has appeared or vanished since the last look. If the service
    // also says locked, the state doesn't change.
    if (std::exchange(seen_locked_, seen) == seen) return;
    state_.change([&](SessionState& state) {
      const bool before = std::exchange(state.locked, told_locked_ || seen_locked_);
      return before != state.locked;
    });
  }

  void look_at_clocks() {
    auto slept = time_slept_();
    // The mark stays where it is for small differences. With 60 s known, 60.05 s is ignored, while
    // 90 s counts as one sleep, however long, and becomes the new mark.
    if (slept - known_sleep_ < 100ms) return;  // the two clocks aren't read at the same moment
    known_sleep_ = slept;
    // An announced sleep was counted when it began, and its end will be announced as well.
    if (state_.value().asleep) return;
    state_.change([](SessionState& state) {
      ++state.sleeps;
      return true;
    });
  }

  base::Watch<SessionState>& state_;
  std::function<std::chrono::nanoseconds()> time_slept_;
  std::chrono::nanoseconds known_sleep_;
  GOwned<GCancellable> cancellable_{g_cancellable_new()};  // ends every wait for the service
  GOwned<GDBusConnection> connection_;
  std::string session_path_;
  std::optional<SilentLocker> locker_ = SilentLocker::watch();
  bool told_locked_ = false, seen_locked_ = false;  // by the service, and on the screen
  std::vector<guint> subscriptions_;
};

}  // namespace

SessionWatch::SessionWatch() : SessionWatch(time_slept_by_clocks) {}

SessionWatch::SessionWatch(std::function<std::chrono::nanoseconds()> time_slept) {
  // Made on the caller's thread, so sleeps count from here on and not from when the thread gets to
  // run. The thread's function shares ownership, which keeps the watcher alive while it runs.
  auto watcher = std::make_shared<Watcher>(state_, std::move(time_slept));
  thread_ = base::start_thread("session-watch",
                               [watcher](const std::stop_token& stop) { watcher->run(stop); });
}

}  // namespace quillvox::desktop
