/*
 * Opens private D-Bus connections and blocks until each is ready. The overload for a bus type only
 * looks up that bus's address and hands it to the other one, so both give null on failure, without
 * a reason.
 */
#include "system/desktop/dbus.h"

namespace quillvox::desktop {

GOwned<GDBusConnection> connect_to(const char* address, GCancellable* cancellable) {
  // A failed address lookup in the other overload arrives here as null.
  if (!address) return {};
  // The second flag makes GIO greet the bus first, which gives the connection its unique name.
  const auto flags = GDBusConnectionFlags(G_DBUS_CONNECTION_FLAGS_AUTHENTICATION_CLIENT |
                                          G_DBUS_CONNECTION_FLAGS_MESSAGE_BUS_CONNECTION);
  return GOwned<GDBusConnection>(
      g_dbus_connection_new_for_address_sync(address, flags, nullptr, cancellable, nullptr));
}

GOwned<GDBusConnection> connect_to(GBusType bus, GCancellable* cancellable) {
  const GOwned<char> address(g_dbus_address_get_for_bus_sync(bus, cancellable, nullptr));
  return connect_to(address.get(), cancellable);
}

}  // namespace quillvox::desktop
