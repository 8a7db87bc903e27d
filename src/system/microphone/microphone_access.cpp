#include "system/microphone/microphone_access.h"

#include <gio/gio.h>

#include <memory>

namespace quillvox::microphone {

bool microphone_allowed() {
  // Asking for a schema that isn't installed would end the program, so it is looked up first.
  auto* source = g_settings_schema_source_get_default();
  if (!source) return true;
  std::unique_ptr<GSettingsSchema, decltype(&g_settings_schema_unref)> schema(
      g_settings_schema_source_lookup(source, "org.gnome.desktop.privacy", TRUE),
      g_settings_schema_unref);
  if (!schema || !g_settings_schema_has_key(schema.get(), "disable-microphone")) return true;
  std::unique_ptr<GSettings, decltype(&g_object_unref)> settings(
      g_settings_new_full(schema.get(), nullptr, nullptr), g_object_unref);
  return !g_settings_get_boolean(settings.get(), "disable-microphone");
}

std::string_view microphone_permission_advice() {
  return "microphone access is switched off (Settings > Privacy > Microphone)";
}

}  // namespace quillvox::microphone
