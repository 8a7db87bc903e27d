/*
 * Carries on one conversation with the desktop's portal over D-Bus. Opening connects, starts to
 * listen and then creates the session; `ask` sends a request and sleeps until its answer arrives
 * as a signal, while `tell` is done when the call returns. Signals pass through a filter on a
 * thread of GLib's into `Ears`, which filter and session share, so that a late one still finds it
 * alive.
 */
#include "system/portal/session.h"

#include <cstdlib>
#include <utility>

#include "base/hand_over.h"
#include "base/log.h"
#include "system/portal/portal.h"

namespace quillvox::portal {
namespace {

using desktop::kBus;
using desktop::kBusPath;

constexpr char kPortal[] = "org.freedesktop.portal.Desktop";
constexpr char kPortals[] = "org.freedesktop.portal.";
constexpr char kPortalPath[] = "/org/freedesktop/portal/desktop";
constexpr char kRequest[] = "org.freedesktop.portal.Request";
constexpr char kSession[] = "org.freedesktop.portal.Session";
// Desktops know a program by the name of its menu entry.
constexpr char kApplication[] = "local.quillvox";
constexpr int kCallPatience = 5000;  // milliseconds; the first call may have to start the portal

// GDBus gives null for a header that a message lacks, and a string_view can't be made from null.
std::string_view text(const char* value) {
  return value ? value : "";
}

}  // namespace

// A floating `value`, as the `g_variant_new` functions return, is taken over by the builder.
void add(GVariantBuilder& options, const char* name, GVariant* value) {
  g_variant_builder_add(&options, "{sv}", name, value);
}

bool is_offered(const char* part) {
  const auto bus = desktop::connect_to(G_BUS_TYPE_SESSION);
  if (!bus) return false;
  const std::string interface = std::string(kPortals) + part;
  // Portal interfaces have a "version" property, so any value means that this one is there. Its
  // number isn't looked at.
  const GOwned<GVariant> version(g_dbus_connection_call_sync(
      bus.get(), kPortal, kPortalPath, "org.freedesktop.DBus.Properties", "Get",
      g_variant_new("(ss)", interface.c_str(), "version"), G_VARIANT_TYPE("(v)"),
      G_DBUS_CALL_FLAGS_NONE, -1, nullptr, nullptr));
  return version != nullptr;
}

bool is_desktop(std::string_view name) {
  // The variable may hold several names, as in "ubuntu:GNOME", so it is searched and not compared.
  return text(std::getenv("XDG_CURRENT_DESKTOP")).contains(name);
}

// What a thread of GLib's hears for the session, which may be gone by then.
struct Session::Ears {
  std::string portal;  // its name on the bus: others could send the same signals
  std::string interface;

  // A callback must not destroy the session, since the destructor waits for this lock. It may call
  // `has_ended`, which takes the other one.
  std::mutex calling;  // held while one of these runs
  Signal signal;
  Ended ended;

  std::mutex mutex;
  std::condition_variable_any changed;
  std::string session;  // its path
  std::string request;  // that an answer is awaited to
  GOwned<GVariant> answer;
  bool has_ended = false;

  void hear(GDBusMessage* message) {
    const auto sender = text(g_dbus_message_get_sender(message));
    const auto path = text(g_dbus_message_get_path(message));
    const auto from = text(g_dbus_message_get_interface(message));
    const auto name = text(g_dbus_message_get_member(message));
    GVariant* const values = g_dbus_message_get_body(message);
    // The match rule added in `listen` names the portal, so the change of owner is the portal's
    // and the values need no look.
    if (sender == kBus && name == "NameOwnerChanged") return end();
    if (sender != portal) return;
    if (from == kRequest) {
      note_answer(path, values);
    } else if (from == interface && values) {
      std::lock_guard call(calling);
      if (signal) signal(name, values);
    } else if (from == kSession) {
      // The path is compared under the lock because `open` sets it on another thread. The lock
      // must be gone before `end`, which takes it again.
      std::unique_lock lock(mutex);
      const bool is_meant = path == session;
      lock.unlock();
      if (is_meant) end();
    }
  }

  void note_answer(std::string_view path, GVariant* values) {
    std::lock_guard lock(mutex);
    // An answer to an earlier request, such as one that ran out of time, has another path and is
    // dropped here.
    if (path != request || !g_variant_is_of_type(values, G_VARIANT_TYPE("(ua{sv})"))) return;
    // Child 0 is the response code, which is left out; callers judge by the results in child 1.
    answer.reset(g_variant_get_child_value(values, 1));
    changed.notify_all();
  }

  void end() {
    {
      std::lock_guard lock(mutex);
      // The end may be heard twice, from the session's own signal and from the portal's leaving
      // the bus. The exchange lets the first one through, so `ended` runs at most once, after a
      // waiting `ask` has been woken.
      if (std::exchange(has_ended, true)) return;
      changed.notify_all();
    }
    std::lock_guard call(calling);
    if (ended) ended();
  }
};

std::unique_ptr<Session> Session::open(const char* portal, Signal signal, Ended ended) {
  auto bus = desktop::connect_to(G_BUS_TYPE_SESSION);
  if (!bus) return {};
  std::unique_ptr<Session> session(new Session(portal, std::move(bus)));
  // Listening comes first, because the answer to "CreateSession" is itself a signal.
  if (!session->listen(std::move(signal), std::move(ended))) return {};
  const auto answer =
      session->ask("CreateSession", base::OperationBudget::lasting(std::chrono::seconds(5)),
                   [](GVariantBuilder* options) {
                     // The same token will do for each session: the portal puts the connection's
                     // own name into the path as well, and each session has its own connection.
                     add(*options, "session_handle_token", g_variant_new_string("quillvox"));
                     return g_variant_new("(a{sv})", options);
                   });
  const char* path = nullptr;
  if (!answer || !g_variant_lookup(answer.get(), "session_handle", "&s", &path)) return {};
  session->path_ = path;
  std::lock_guard lock(session->ears_->mutex);
  session->ears_->session = path;
  return session;
}

Session::Session(const char* portal, GOwned<GDBusConnection> bus)
    : interface_(std::string(kPortals) + portal),
      bus_(std::move(bus)),
      ears_(std::make_shared<Ears>()) {}

bool Session::listen(Signal signal, Ended ended) {
  // Older portals don't know the question, and need no answer.
  (void)call(kPortal, kPortalPath, "org.freedesktop.host.portal.Registry", "Register",
             g_variant_new("(sa{sv})", kApplication, nullptr));
  const std::string its_end =
      std::string("type='signal',sender='org.freedesktop.DBus',member='NameOwnerChanged',arg0='") +
      kPortal + "'";
  (void)call(kBus, kBusPath, kBus, "AddMatch", g_variant_new("(s)", its_end.c_str()));
  // Signals bear the unique name of their sender, such as ":1.42", and not the well-known one, so
  // `hear` needs the owner's to compare with.
  const auto owner = call(kBus, kBusPath, kBus, "GetNameOwner", g_variant_new("(s)", kPortal));
  if (!owner) return false;
  const char* name = nullptr;
  g_variant_get(owner.get(), "(&s)", &name);
  // All four are filled in before the filter is added, as the other thread then reads them without
  // `mutex`.
  ears_->portal = name;
  ears_->interface = interface_;
  ears_->signal = std::move(signal);
  ears_->ended = std::move(ended);
  // The filter gets a shared_ptr of its own on the heap, which keeps `Ears` alive until GLib frees
  // the filter's data.
  auto* const shared = new std::shared_ptr(ears_);
  base::hand_over(shared);
  g_dbus_connection_add_filter(
      bus_.get(),
      [](GDBusConnection*, GDBusMessage* message, gboolean incoming, gpointer ears) {
        base::take_over(ears);
        if (incoming && g_dbus_message_get_message_type(message) == G_DBUS_MESSAGE_TYPE_SIGNAL) {
          (*static_cast<std::shared_ptr<Ears>*>(ears))->hear(message);
        }
        base::hand_over(ears);
        // The filter sees replies to calls too, and must return the message to pass it on.
        return message;
      },
      shared,
      [](gpointer ears) {
        base::take_over(ears);
        delete static_cast<std::shared_ptr<Ears>*>(ears);
      });
  return true;
}

Session::~Session() {
  {
    // Waits for a callback that is still running, then empties both, so that none can reach an
    // owner that is going away.
    std::lock_guard call(ears_->calling);
    ears_->signal = {};
    ears_->ended = {};
  }
  // The path is empty if `open` failed before the portal gave a session; then there is none to
  // close.
  if (!path_.empty()) (void)call(kPortal, path_.c_str(), kSession, "Close", nullptr);
  g_dbus_connection_close_sync(bus_.get(), nullptr, nullptr);
}

bool Session::has_ended() const {
  std::lock_guard lock(ears_->mutex);
  return ears_->has_ended;
}

GOwned<GVariant> Session::ask(const char* method, const base::OperationBudget& patience,
                              const Arguments& arguments) {
  const std::string token = "quillvox" + std::to_string(++asked_);
  // The portal forms a request's path from the caller's unique name without its colon, with dots
  // as underscores, and the token. For ":1.42", the first request is ".../request/1_42/quillvox1".
  std::string sender = g_dbus_connection_get_unique_name(bus_.get()) + 1;
  for (char& letter : sender) letter = letter == '.' ? '_' : letter;
  const std::string request = std::string(kPortalPath) + "/request/" + sender + "/" + token;
  {
    std::lock_guard lock(ears_->mutex);
    ears_->request = request;  // first, as the answer may come before the call returns
    ears_->answer.reset();
  }
  GVariantBuilder options;
  g_variant_builder_init(&options, G_VARIANT_TYPE_VARDICT);
  add(options, "handle_token", g_variant_new_string(token.c_str()));
  // A call that has failed gets no answer, so there is nothing to wait for.
  if (!tell(method, arguments(&options))) return {};

  std::unique_lock lock(ears_->mutex);
  while (!ears_->answer && !ears_->has_ended) {
    const auto wait = patience.next_wait();
    if (!wait) {
      // The call may take up to five seconds, and the thread of GLib's needs this lock to note
      // signals meanwhile.
      lock.unlock();
      (void)call(kPortal, request.c_str(), kRequest, "Close", nullptr);
      return {};
    }
    ears_->changed.wait_for(lock, *wait);
  }
  return std::move(ears_->answer);
}

bool Session::tell(const char* method, GVariant* arguments) {
  return call(kPortal, kPortalPath, interface_.c_str(), method, arguments) != nullptr;
}

// Null after any failure, which is logged and not thrown. Floating arguments are used up even
// then, so callers have nothing to free.
GOwned<GVariant> Session::call(const char* program, const char* path, const char* interface,
                               const char* method, GVariant* arguments) const {
  GError* failure = nullptr;
  GOwned<GVariant> answer(g_dbus_connection_call_sync(bus_.get(), program, path, interface, method,
                                                      arguments, nullptr, G_DBUS_CALL_FLAGS_NONE,
                                                      kCallPatience, nullptr, &failure));
  if (failure) {
    const GOwned<GError> error(failure);
    base::log_diagnostic(base::LogLevel::Debug,
                         std::string("portal: ") + method + ": " + error->message);
  }
  return answer;
}

}  // namespace quillvox::portal
