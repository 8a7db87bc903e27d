#include "system/desktop/show_file.h"

#include "system/desktop/dbus.h"

namespace quillvox::desktop {
namespace {

constexpr char kFileManager[] = "org.freedesktop.FileManager1";
constexpr int kPatience = 10'000;  // milliseconds; it may have to start

GOwned<char> address_of(const std::filesystem::path& file) {
  return GOwned<char>(g_filename_to_uri(file.c_str(), nullptr, nullptr));
}

bool select_in_file_manager(const std::filesystem::path& file) {
  const auto bus = connect_to(G_BUS_TYPE_SESSION);
  if (!bus) return false;
  const GOwned<char> address = address_of(file);
  const char* addresses[] = {address.get(), nullptr};
  const GOwned<GVariant> shown(
      g_dbus_connection_call_sync(bus.get(), kFileManager, "/org/freedesktop/FileManager1",
                                  kFileManager, "ShowItems", g_variant_new("(^ass)", addresses, ""),
                                  nullptr, G_DBUS_CALL_FLAGS_NONE, kPatience, nullptr, nullptr));
  return shown != nullptr;
}

}  // namespace

void show_file(const std::filesystem::path& file) {
  if (select_in_file_manager(file)) return;
  const GOwned<char> folder = address_of(file.parent_path());
  g_app_info_launch_default_for_uri(folder.get(), nullptr, nullptr);
}

}  // namespace quillvox::desktop
