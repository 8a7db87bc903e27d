#include "system/desktop/show_file.h"

#include <gio/gio.h>

#include <memory>

namespace quillvox::desktop {
namespace {

struct Free {
  void operator()(char* text) const { g_free(text); }
  void operator()(GVariant* value) const { g_variant_unref(value); }
  void operator()(GDBusConnection* bus) const { g_object_unref(bus); }
};
template <class T>
using Owned = std::unique_ptr<T, Free>;

Owned<char> address_of(const std::filesystem::path& file) {
  return Owned<char>(g_filename_to_uri(file.c_str(), nullptr, nullptr));
}

}  // namespace

void show_file(const std::filesystem::path& file) {
  const Owned<char> address = address_of(file);
  const Owned<GDBusConnection> bus(g_bus_get_sync(G_BUS_TYPE_SESSION, nullptr, nullptr));
  const char* addresses[] = {address.get(), nullptr};
  const Owned<GVariant> shown(
      bus ? g_dbus_connection_call_sync(
                bus.get(), "org.freedesktop.FileManager1", "/org/freedesktop/FileManager1",
                "org.freedesktop.FileManager1", "ShowItems", g_variant_new("(^ass)", addresses, ""),
                nullptr, G_DBUS_CALL_FLAGS_NONE, 10'000, nullptr, nullptr)
          : nullptr);
  if (shown) return;
  const Owned<char> folder = address_of(file.parent_path());
  g_app_info_launch_default_for_uri(folder.get(), nullptr, nullptr);
}

}  // namespace quillvox::desktop
