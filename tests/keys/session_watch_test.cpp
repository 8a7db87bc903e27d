#include "system/desktop/session_watch.h"
#include "system/desktop/silent_locker.h"

#include <gio/gio.h>
#include <gtest/gtest.h>

#include <atomic>
#include <cstdlib>
#include <optional>

#include "base/thread.h"
#include "target_window.h"

namespace quillvox {
namespace {

using namespace std::chrono_literals;
using desktop::SessionState;
using desktop::SessionWatch;

// Answers like logind, on the session bus that the test was given.
class FakeLogind {
 public:
  FakeLogind() {
    connection_ = g_dbus_connection_new_for_address_sync(
        std::getenv("DBUS_SESSION_BUS_ADDRESS"),
        GDBusConnectionFlags(G_DBUS_CONNECTION_FLAGS_AUTHENTICATION_CLIENT |
                             G_DBUS_CONNECTION_FLAGS_MESSAGE_BUS_CONNECTION),
        nullptr, nullptr, nullptr);
    EXPECT_TRUE(connection_);
    session_was_read = hangs = was_asked = locked_ = false;
    filter_ = g_dbus_connection_add_filter(connection_, answer, nullptr, nullptr);
    g_variant_unref(g_dbus_connection_call_sync(
        connection_, "org.freedesktop.DBus", "/org/freedesktop/DBus", "org.freedesktop.DBus",
        "RequestName", g_variant_new("(su)", "org.freedesktop.login1", 0), nullptr,
        G_DBUS_CALL_FLAGS_NONE, -1, nullptr, nullptr));
  }
  ~FakeLogind() {
    g_dbus_connection_remove_filter(connection_, filter_);
    g_dbus_connection_close_sync(connection_, nullptr, nullptr);
    g_object_unref(connection_);
  }

  void sleep(bool begins) {
    emit("/org/freedesktop/login1", "org.freedesktop.login1.Manager", "PrepareForSleep",
         g_variant_new("(b)", begins));
  }
  void lock(bool locked) {
    locked_ = locked;
    emit(kSession, "org.freedesktop.DBus.Properties", "PropertiesChanged",
         g_variant_new_parsed("('org.freedesktop.login1.Session', @a{sv} {}, ['LockedHint'])"));
  }
  void ask_to_lock() { emit(kSession, "org.freedesktop.login1.Session", "Lock", nullptr); }

  // Static, because GLib's thread can still be answering when its filter has been removed.
  inline static std::atomic<bool> session_was_read, hangs, was_asked;

 private:
  static constexpr char kSession[] = "/org/freedesktop/login1/session/_37";

  void emit(const char* path, const char* interface, const char* name, GVariant* arguments) {
    EXPECT_TRUE(g_dbus_connection_emit_signal(connection_, nullptr, path, interface, name,
                                              arguments, nullptr));
  }

  static GDBusMessage* answer(GDBusConnection* connection, GDBusMessage* message, gboolean incoming,
                              void*) {
    auto* member = incoming ? g_dbus_message_get_member(message) : nullptr;
    if (!member || g_dbus_message_get_message_type(message) != G_DBUS_MESSAGE_TYPE_METHOD_CALL) {
      return message;
    }
    was_asked = true;
    if (hangs) {
      g_object_unref(message);
      return nullptr;
    }
    auto* reply = g_dbus_message_new_method_reply(message);
    if (member == std::string_view("GetSession")) {
      g_dbus_message_set_body(reply, g_variant_new("(o)", kSession));
    } else {
      g_dbus_message_set_body(
          reply,
          g_variant_new_parsed("({'LockedHint': <%b>, 'Active': <true>},)", gboolean(locked_)));
      session_was_read = true;
    }
    g_dbus_connection_send_message(connection, reply, G_DBUS_SEND_MESSAGE_FLAGS_NONE, nullptr,
                                   nullptr);
    g_object_unref(reply);
    g_object_unref(message);
    return nullptr;
  }

  GDBusConnection* connection_;
  guint filter_;
  inline static std::atomic<bool> locked_;
};

TEST(SessionWatch, ReportsWhatLogindSays) {
  FakeLogind logind;
  setenv("DBUS_SYSTEM_BUS_ADDRESS", std::getenv("DBUS_SESSION_BUS_ADDRESS"), 1);
  std::atomic<std::chrono::nanoseconds> slept = 0ns;
  SessionWatch watch([&] { return slept.load(); });
  ASSERT_TRUE(test::within(20s, [&] { return logind.session_was_read.load(); }));
  auto becomes = [&](SessionState expected) {
    return test::within(20s, [&] { return watch.state().value() == expected; });
  };

  logind.sleep(true);
  EXPECT_TRUE(becomes({.asleep = true, .sleeps = 1}));
  slept = 5s;  // the same sleep, seen by the clocks
  std::this_thread::sleep_for(1500ms);
  logind.sleep(false);
  EXPECT_TRUE(becomes({.asleep = false, .sleeps = 1}));
  logind.lock(true);
  EXPECT_TRUE(becomes({.sleeps = 1, .locked = true}));
  logind.lock(false);
  EXPECT_TRUE(becomes({.sleeps = 1}));

  auto revision = watch.state().get().revision;
  logind.ask_to_lock();
  EXPECT_TRUE(test::within(20s, [&] { return watch.state().get().revision > revision; }));
  EXPECT_EQ(watch.state().value(), (SessionState{.sleeps = 1}));
}

TEST(SessionWatch, EndsAtOnceWhileLogindHangs) {
  FakeLogind logind;
  logind.hangs = true;
  setenv("DBUS_SYSTEM_BUS_ADDRESS", std::getenv("DBUS_SESSION_BUS_ADDRESS"), 1);
  std::optional<SessionWatch> watch(std::in_place);
  ASSERT_TRUE(test::within(20s, [&] { return logind.was_asked.load(); }));
  auto began = std::chrono::steady_clock::now();
  watch.reset();
  EXPECT_LT(std::chrono::steady_clock::now() - began, 3s);
}

TEST(SessionWatch, NoticesASleepWithoutLogind) {
  setenv("DBUS_SYSTEM_BUS_ADDRESS", "unix:path=/nowhere", 1);
  std::atomic<std::chrono::nanoseconds> slept{1h};  // before the program started
  SessionWatch watch([&] { return slept.load(); });
  slept = 1h + 2s;
  EXPECT_TRUE(test::within(20s, [&] { return watch.state().value().sleeps == 1; }));
}

// A window as menus and lockers have them.
class Holder {
 public:
  Holder(std::uint16_t width, std::uint16_t height) {
    const std::uint32_t unmanaged = 1;
    xcb_create_window(x_, XCB_COPY_FROM_PARENT, xcb_generate_id(x_), x_.root(), 0, 0, width, height,
                      0, XCB_WINDOW_CLASS_INPUT_OUTPUT, XCB_COPY_FROM_PARENT,
                      XCB_CW_OVERRIDE_REDIRECT, &unmanaged);
    xcb_map_subwindows(x_, x_.root());
    x_.synchronize();
  }
  void hold_keyboard() {
    EXPECT_TRUE(test::within(20s, [&] {  // somebody may look at it just now
      const auto taken = x_.reply(xcb_grab_keyboard_reply,
                                  xcb_grab_keyboard(x_, false, x_.root(), XCB_CURRENT_TIME,
                                                    XCB_GRAB_MODE_ASYNC, XCB_GRAB_MODE_ASYNC));
      return taken && (*taken)->status == XCB_GRAB_STATUS_SUCCESS;
    }));
  }

 private:
  desktop::X11Connection x_ = desktop::X11Connection::open().value();
};

TEST(SessionWatch, SeesALockerThatTellsNobody) {
  setenv("DBUS_SYSTEM_BUS_ADDRESS", "unix:path=/nowhere", 1);
  SessionWatch watch;
  auto impatient = desktop::SilentLocker::watch(200ms).value();
  const auto is_seen = [&] { return impatient.is_there(); };
  const auto screen = desktop::X11Connection::open().value().screen();
  {
    Holder menu(300, 200);
    menu.hold_keyboard();
    EXPECT_FALSE(test::within(500ms, is_seen));
  }
  std::optional<Holder> locker(std::in_place, screen.width_in_pixels, screen.height_in_pixels);
  EXPECT_FALSE(test::within(500ms, is_seen)) << "it may be a picture in front of everything";
  locker->hold_keyboard();
  const auto since = std::chrono::steady_clock::now();
  EXPECT_TRUE(test::within(20s, is_seen));
  EXPECT_TRUE(test::within(20s, [&] { return watch.state().value().locked; }));
  EXPECT_GT(std::chrono::steady_clock::now() - since, 3s);
  locker.reset();
  EXPECT_TRUE(test::within(20s, [&] { return !watch.state().value().locked; }));
}

}  // namespace
}  // namespace quillvox
