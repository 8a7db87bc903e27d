#include "system/desktop/autostart.h"

#include <glib.h>

#include <memory>
#include <mutex>
#include <string_view>

#include "base/data_folders.h"
#include "base/files.h"
#include "base/product.h"

namespace quillvox::desktop {
namespace {

using KeyFile = std::unique_ptr<GKeyFile, decltype(&g_key_file_unref)>;
using GText = std::unique_ptr<char, decltype(&g_free)>;

// As desktops read a command: in quotes, and with their own signs escaped.
std::string command_of(const std::filesystem::path& program) {
  std::string command = "\"";
  for (const char c : program.string()) {
    if (std::string_view("\"`$\\").contains(c)) command += '\\';
    if (c == '%') command += '%';
    command += c;
  }
  return command + '"';
}

bool starts(GKeyFile* entry, const std::filesystem::path& program) {
  const GText command(
      g_key_file_get_string(entry, G_KEY_FILE_DESKTOP_GROUP, G_KEY_FILE_DESKTOP_KEY_EXEC, nullptr),
      g_free);
  std::string_view text = command ? command.get() : "";
  text = text.substr(0, text.find_last_not_of(' ') + 1);
  return text == command_of(program) || text == program.string();
}

// Whether the program is in the list.
std::expected<bool, std::string> is_listed(const std::filesystem::path& entry,
                                           const std::filesystem::path& program) {
  const auto content = base::read_file(entry, 1 << 20);
  if (!content) {
    if (content.error() == base::FileError::NotFound) return false;
    return std::unexpected(std::string(base::file_error_text(content.error())));
  }
  const KeyFile file(g_key_file_new(), g_key_file_unref);
  const std::string_view text = base::as_text(*content);
  if (g_key_file_load_from_data(file.get(), text.data(), text.size(), G_KEY_FILE_NONE, nullptr) &&
      starts(file.get(), program)) {
    return true;
  }
  return std::unexpected("Another application owns the login entry " + entry.string());
}

std::string entry_for(const std::filesystem::path& program) {
  const KeyFile file(g_key_file_new(), g_key_file_unref);
  const auto set = [&](const char* key, const std::string& value) {
    g_key_file_set_string(file.get(), G_KEY_FILE_DESKTOP_GROUP, key, value.c_str());
  };
  set(G_KEY_FILE_DESKTOP_KEY_TYPE, G_KEY_FILE_DESKTOP_TYPE_APPLICATION);
  set(G_KEY_FILE_DESKTOP_KEY_NAME, std::string(base::kVisibleName));
  set("Name[ru]", std::string(base::kVisibleRussianName));
  set(G_KEY_FILE_DESKTOP_KEY_EXEC, command_of(program));
  return GText(g_key_file_to_data(file.get(), nullptr, nullptr), g_free).get();
}

// In the user's list of what starts with the desktop, and in the menu.
constexpr char kEntry[] = "quillvox.desktop";

std::filesystem::path login_entry() {
  return base::configuration_folder() / "autostart" / kEntry;
}

enum class Existing : std::uint8_t { Stays, IsWrittenAnew };

std::expected<void, std::string> apply(bool enabled, Existing existing,
                                       const std::filesystem::path& entry,
                                       const std::filesystem::path& program) {
  static std::mutex mutex;
  std::lock_guard lock(mutex);
  const auto before = is_listed(entry, program);
  if (!before) return std::unexpected(before.error());
  if (*before == enabled && existing == Existing::Stays) return {};
  std::error_code failed;
  if (enabled) {
    std::filesystem::create_directories(entry.parent_path(), failed);
    const auto written = base::replace_file(entry, base::as_bytes(entry_for(program)));
    if (!written) return std::unexpected(std::string(base::file_error_text(written.error())));
  } else {
    std::filesystem::remove(entry, failed);
    if (failed) return std::unexpected(failed.message());
  }
  const auto after = is_listed(entry, program);
  if (!after) return std::unexpected(after.error());
  if (*after != enabled)
    return std::unexpected("Autostart registration did not match the requested state");
  return {};
}

}  // namespace

std::expected<void, std::string> set_autostart(bool enabled) {
  return set_autostart(enabled, login_entry(), base::executable_path());
}
std::expected<void, std::string> repair_autostart(bool enabled) {
  return repair_autostart(enabled, login_entry(), base::executable_path());
}

// The desktop's own settings may have switched off what stands there.
std::expected<void, std::string> set_autostart(bool enabled, const std::filesystem::path& entry,
                                               const std::filesystem::path& program) {
  return apply(enabled, Existing::IsWrittenAnew, entry, program);
}
std::expected<void, std::string> repair_autostart(bool enabled, const std::filesystem::path& entry,
                                                  const std::filesystem::path& program) {
  return apply(enabled, Existing::Stays, entry, program);
}

bool is_installed() {
  const KeyFile file(g_key_file_new(), g_key_file_unref);
  const std::string name = std::string("applications/") + kEntry;
  return g_key_file_load_from_data_dirs(file.get(), name.c_str(), nullptr, G_KEY_FILE_NONE,
                                        nullptr) &&
         starts(file.get(), base::executable_path());
}

}  // namespace quillvox::desktop
