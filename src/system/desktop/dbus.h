// What all who speak D-Bus here share. Only for .cpp files: it brings GIO along.
#pragma once

#include <gio/gio.h>

#include <memory>

namespace quillvox::desktop {

struct GFree {
  void operator()(GVariant* value) const { g_variant_unref(value); }
  void operator()(GMainContext* value) const { g_main_context_unref(value); }
  void operator()(GMainLoop* value) const { g_main_loop_unref(value); }
  void operator()(GError* value) const { g_error_free(value); }
  void operator()(char* value) const { g_free(value); }
  void operator()(gpointer object) const { g_object_unref(object); }
};
template <class T>
using GOwned = std::unique_ptr<T, GFree>;

inline constexpr char kBus[] = "org.freedesktop.DBus";
inline constexpr char kBusPath[] = "/org/freedesktop/DBus";

// A connection of our own: the one that a process shares ends the process when the bus ends. Null:
// there is no such bus.
GOwned<GDBusConnection> connect_to(const char* address, GCancellable* cancellable = nullptr);
GOwned<GDBusConnection> connect_to(GBusType bus, GCancellable* cancellable = nullptr);

}  // namespace quillvox::desktop
