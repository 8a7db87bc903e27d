/*
 * Reads and writes the custom shortcuts that GNOME keeps in GSettings. One list names the paths,
 * and each path holds a name, a command and a binding: command_key() searches them, and
 * set_command_key() fills this program's own path and enters it in the list. Ask
 * has_command_keys() before either, since both open schemas that must be installed.
 */
#include "system/portal/command_key.h"

#include <algorithm>
#include <vector>

#include "base/installation.h"
#include "system/desktop/dbus.h"
#include "system/portal/key_name.h"
#include "system/portal/portal.h"

namespace quillvox::portal {
namespace {

using desktop::GOwned;

constexpr char kKeys[] = "org.gnome.settings-daemon.plugins.media-keys";
constexpr char kKey[] = "org.gnome.settings-daemon.plugins.media-keys.custom-keybinding";
constexpr char kList[] = "custom-keybindings";
constexpr char kOwnPlace[] =
    "/org/gnome/settings-daemon/plugins/media-keys/custom-keybindings/quillvox/";

std::vector<std::string> places() {
  const GOwned<GSettings> keys(g_settings_new(kKeys));
  // The array belongs to the caller; it is copied into strings and then freed.
  char** const list = g_settings_get_strv(keys.get(), kList);
  std::vector<std::string> result(list, list + g_strv_length(list));
  g_strfreev(list);
  return result;
}

std::string value(GSettings* key, const char* name) {
  return GOwned<char>(g_settings_get_string(key, name)).get();
}

}  // namespace

// A path such as "/opt/my app/x" is quoted for the shell, a plain one stays as it is. The argument
// is appended unquoted, so it must need no quotes.
std::string own_command(const std::string& argument) {
  std::string program = base::lasting_path();
  const std::string special = " \t\"'\\$`&;|<>()*?#~%!";
  if (program.find_first_of(special) != program.npos) {
    program = GOwned<char>(g_shell_quote(program.c_str())).get();
  }
  return program + " " + argument;
}

bool has_command_keys() {
  if (!is_desktop("GNOME")) return false;
  // GIO ends the program when it is asked for settings that aren't installed.
  auto* source = g_settings_schema_source_get_default();
  for (const char* name : {kKeys, kKey}) {
    auto* schema = source ? g_settings_schema_source_lookup(source, name, true) : nullptr;
    if (!schema) return false;
    g_settings_schema_unref(schema);
  }
  return true;
}

// The command must match to the letter, so look it up with the same text that was stored. An entry
// without a binding is passed over, and the search goes on.
std::optional<std::string> command_key(const std::string& command) {
  for (const auto& place : places()) {
    const GOwned<GSettings> key(g_settings_new_with_path(kKey, place.c_str()));
    const auto binding = value(key.get(), "binding");
    if (value(key.get(), "command") == command && !binding.empty()) return key_name(binding);
  }
  return {};
}

bool set_command_key(const std::string& name, const std::string& command, const std::string& key) {
  const GOwned<GSettings> own(g_settings_new_with_path(kKey, kOwnPlace));
  bool done = g_settings_set_string(own.get(), "name", name.c_str()) &&
              g_settings_set_string(own.get(), "command", command.c_str()) &&
              g_settings_set_string(own.get(), "binding", key.c_str());
  auto list = places();
  // The list is stored as a whole, so the entries of others are read first and kept. Setting the
  // key again adds no second entry.
  if (std::ranges::find(list, kOwnPlace) == list.end()) {
    list.emplace_back(kOwnPlace);
    // These pointers lead into the strings of `list`, which must not change until the call is
    // over. The null ends the array.
    std::vector<const char*> texts;
    for (const auto& place : list) texts.push_back(place.c_str());
    texts.push_back(nullptr);
    const GOwned<GSettings> keys(g_settings_new(kKeys));
    done = done && g_settings_set_strv(keys.get(), kList, texts.data());
  }
  // GSettings writes in the background; this waits until it is done, so that the program may end
  // right afterwards.
  g_settings_sync();
  return done;
}

}  // namespace quillvox::portal
