/*
 * Writes, checks and removes desktop entry files in GLib's key file format. An Entry holds one
 * file in memory: it is read or starts empty, is filled through describe() and set(), and is then
 * written as a whole. The public functions without paths choose the file and the program and call
 * the overloads that take both. Login entries go through apply(), which holds a lock, refuses an
 * entry that starts another program and reads the file again afterwards. The menu and link entries
 * are written without these checks.
 */
#include "system/desktop/entries.h"

#include <gio/gdesktopappinfo.h>

#include <memory>
#include <mutex>
#include <string_view>

#include "base/data_folders.h"
#include "base/files.h"
#include "base/installation.h"
#include "base/product.h"

namespace quillvox::desktop {
namespace {

namespace fs = std::filesystem;

using Done = std::expected<void, std::string>;
using GText = std::unique_ptr<char, decltype(&g_free)>;

constexpr char kGroup[] = G_KEY_FILE_DESKTOP_GROUP;
constexpr char kExec[] = G_KEY_FILE_DESKTOP_KEY_EXEC;
constexpr char kHidden[] = G_KEY_FILE_DESKTOP_KEY_NO_DISPLAY;

// As desktops read a command: with their own signs escaped, and in quotes where it needs them.
std::string command_of(const fs::path& program) {
  // For /opt/my $app/50% the result is "/opt/my \$app/50%%", quotes included: the space asks for
  // the quotes, the dollar gets a backslash and the percent sign is doubled. The key file adds its
  // own escaping of backslashes when the value is set.
  std::string command;
  bool quoted = false;
  for (const char c : program.string()) {
    if (std::string_view("\"`$\\").contains(c)) command += '\\';
    if (c == '%') command += '%';
    command += c;
    quoted |= std::string_view(" \t\n\"'\\><~|&;$*?#()`").contains(c);
  }
  return quoted ? '"' + command + '"' : command;
}

class Entry {
 public:
  Entry() : file_(g_key_file_new(), g_key_file_unref) {}

  // What stands there. An empty one: nothing does.
  static std::expected<Entry, std::string> read(const fs::path& path) {
    Entry entry;
    const auto content = base::read_file(path, 1 << 20);
    if (!content) {
      // A missing file is no error: the caller gets an entry whose is_there() is false. Other
      // failures are passed on as text.
      if (content.error() == base::FileError::NotFound) return entry;
      return std::unexpected(std::string(base::file_error_text(content.error())));
    }
    const std::string_view text = base::as_text(*content);
    // Without these flags, loading would drop comments and the names in other languages, and
    // apply() would lose them when it writes a kept entry back.
    const auto flags = GKeyFileFlags(G_KEY_FILE_KEEP_COMMENTS | G_KEY_FILE_KEEP_TRANSLATIONS);
    g_key_file_load_from_data(entry.file_.get(), text.data(), text.size(), flags, nullptr);
    // Says that a file was read, not that its text could be parsed.
    entry.is_there_ = true;
    return entry;
  }
  Done write(const fs::path& path) const {
    std::error_code failed;  // which the next step notices
    fs::create_directories(path.parent_path(), failed);
    const GText text(g_key_file_to_data(file_.get(), nullptr, nullptr), g_free);
    const auto written = base::replace_file(path, base::as_bytes(std::string_view(text.get())));
    if (!written) return std::unexpected(std::string(base::file_error_text(written.error())));
    return {};
  }

  bool is_there() const { return is_there_; }
  // A missing key counts as false, so such an entry is taken as shown.
  bool is_hidden() const { return g_key_file_get_boolean(file_.get(), kGroup, kHidden, nullptr); }
  // The file that it starts.
  std::string program() const {
    // Undoes command_of() in reverse: GLib removes the file's escaping, the shell parser removes
    // quotes and backslashes, and the loop halves the percent signs. Options such as
    // --start-hidden are later words and are ignored. Empty if there is no command or it can't be
    // split.
    const GText command(g_key_file_get_string(file_.get(), kGroup, kExec, nullptr), g_free);
    char** words = nullptr;
    if (!command || !g_shell_parse_argv(command.get(), nullptr, &words, nullptr)) return {};
    std::string program = words[0];
    g_strfreev(words);
    // After an erasure the search goes on behind the percent sign that remains, so "%%%%" becomes
    // "%%" and not "%".
    for (std::size_t at = 0; (at = program.find("%%", at)) != program.npos; ++at) {
      program.erase(at, 1);
    }
    return program;
  }
  // One that starts another copy of the program, or one that is gone, may be written anew.
  bool is_ours(const fs::path& own) const {
    // A program of the same file name counts in whatever folder it lies, and so does a command
    // that GLib no longer finds as an executable. An entry without a readable command is not ours,
    // so apply() leaves it alone.
    const std::string started = program();
    if (started.empty()) return false;
    return started == own || fs::path(started).filename() == "quillvox" ||
           !GText(g_find_program_in_path(started.c_str()), g_free);
  }

  // Replaces a value that is there already, and creates the group if it is new.
  void set(const char* key, const std::string& value, const char* group = kGroup) {
    g_key_file_set_string(file_.get(), group, key, value.c_str());
  }
  // What both lists show.
  void describe(const fs::path& program) {
    set(G_KEY_FILE_DESKTOP_KEY_TYPE, G_KEY_FILE_DESKTOP_TYPE_APPLICATION);
    set(G_KEY_FILE_DESKTOP_KEY_NAME, std::string(base::kVisibleName));
    set("Name[ru]", std::string(base::kVisibleRussianName));
    const fs::path icon = program.parent_path() / "quillvox.svg";
    std::error_code error;
    // Only an icon beside the program is named. Otherwise the key is left as it was, which in a
    // kept entry may be an earlier icon.
    if (fs::exists(icon, error)) set(G_KEY_FILE_DESKTOP_KEY_ICON, icon);
  }

 private:
  std::unique_ptr<GKeyFile, decltype(&g_key_file_unref)> file_;
  bool is_there_ = false;
};

// Stays keeps the keys that aren't set here, such as those by which a desktop switches an entry
// off. IsWrittenAnew starts from an empty entry, so they vanish.
enum class Existing : std::uint8_t { Stays, IsWrittenAnew };

// A missing file passes, since nobody owns it. Only one that exists and starts something else is
// refused.
std::expected<Entry, std::string> read_own(const fs::path& path, const fs::path& program) {
  auto entry = Entry::read(path);
  if (entry && entry->is_there() && !entry->is_ours(program))
    return std::unexpected("Another application owns the login entry " + path.string());
  return entry;
}

Done apply(bool enabled, Existing existing, const fs::path& path, const fs::path& program) {
  // One lock for all login entries: reading, changing and checking must not mix with the same
  // steps on another thread of this process.
  static std::mutex mutex;
  std::lock_guard lock(mutex);
  auto before = read_own(path, program);
  if (!before) return std::unexpected(before.error());
  if (enabled) {
    // An entry that starts this very path isn't touched at all, even if its other keys differ from
    // what would be written now.
    if (existing == Existing::Stays && before->program() == program) return {};
    Entry entry = existing == Existing::Stays ? std::move(*before) : Entry();
    entry.describe(program);
    // The option follows outside the quotes, so that it is a word of its own and program() still
    // finds the bare path.
    entry.set(kExec, command_of(program) + " --start-hidden");
    if (auto written = entry.write(path); !written) return written;
  } else if (before->is_there()) {
    std::error_code failed;
    fs::remove(path, failed);
    if (failed) return std::unexpected(failed.message());
  }
  // Reads from the disk again, with the test for ownership: an entry that came out without a
  // usable command fails here, as does one that is still there after switching off.
  const auto after = read_own(path, program);
  if (!after) return std::unexpected(after.error());
  if (after->is_there() != enabled)
    return std::unexpected("Autostart registration did not match the requested state");
  return {};
}

// A copy that is carried along has one of its own: whoever switches it off there means that copy.
fs::path login_entry() {
  const bool is_portable = base::portable_state().portable_root.has_value();
  return base::configuration_folder() / "autostart" /
         (is_portable ? "quillvox-portable.desktop" : "quillvox.desktop");
}

// Desktops know the program by this name, as "local.quillvox".
fs::path menu_entry() {
  return fs::path(g_get_user_data_dir()) / "applications/local.quillvox.desktop";
}

}  // namespace

Done set_autostart(bool enabled) {
  return set_autostart(enabled, login_entry(), base::lasting_path());
}
Done repair_autostart(bool enabled) {
  return repair_autostart(enabled, login_entry(), base::lasting_path());
}
std::expected<bool, std::string> keep_menu_entry() {
  // A copy that isn't installed gets no menu entry, and false says that nothing was new.
  if (!base::installation()) return false;
  return keep_menu_entry(menu_entry(), base::lasting_path());
}
std::expected<void, std::string> keep_hidden_entry() {
  return keep_hidden_entry(menu_entry(), base::lasting_path());
}

// Writes the entry anew on each call, then makes it the default for the link type. The order
// matters, as GIO loads the entry from the file just written.
Done keep_link_entry() {
  constexpr char kName[] = "quillvox-sign-in.desktop";
  const fs::path program = base::lasting_path();
  const std::string type = std::string("x-scheme-handler/") + base::kApplicationIdentifier;
  Entry entry;
  entry.describe(program);
  // The desktop puts the link in place of %u. It is added after command_of(), which would have
  // doubled its percent sign.
  entry.set(kExec, command_of(program) + " %u");
  entry.set(G_KEY_FILE_DESKTOP_KEY_MIME_TYPE, type + ';');
  entry.set(kHidden, "true");
  // Also of a copy that is carried along: only there do desktops look for it.
  const fs::path list = fs::path(g_get_user_data_dir()) / "applications";
  if (auto written = entry.write(list / kName); !written) return written;

  const std::unique_ptr<GDesktopAppInfo, decltype(&g_object_unref)> info(
      g_desktop_app_info_new_from_filename((list / kName).c_str()), g_object_unref);
  GError* refusal = nullptr;
  if (!info) return std::unexpected("the desktop doesn't take the entry");
  if (g_app_info_set_as_default_for_type(G_APP_INFO(info.get()), type.c_str(), &refusal)) return {};
  const std::unique_ptr<GError, decltype(&g_error_free)> owner(refusal, g_error_free);
  // The text is copied into the result before the owner frees the error.
  return std::unexpected(refusal->message);
}

// The desktop's own settings may have switched off what stands there.
Done set_autostart(bool enabled, const fs::path& entry, const fs::path& program) {
  return apply(enabled, Existing::IsWrittenAnew, entry, program);
}
Done repair_autostart(bool enabled, const fs::path& entry, const fs::path& program) {
  return apply(enabled, Existing::Stays, entry, program);
}

std::expected<bool, std::string> keep_menu_entry(const fs::path& path, const fs::path& program) {
  const auto existing = Entry::read(path);
  // Compares the exact path: an entry that starts a copy elsewhere is written anew, without what
  // the user changed in it.
  if (existing && existing->program() == program) return false;
  Entry entry;
  entry.describe(program);
  entry.set(G_KEY_FILE_DESKTOP_KEY_COMMENT, "Dictate text into any program");
  entry.set("Comment[ru]", "Диктовка текста в любую программу");
  entry.set(kExec, command_of(program));
  entry.set(G_KEY_FILE_DESKTOP_KEY_CATEGORIES, "Utility;");
  entry.set(G_KEY_FILE_DESKTOP_KEY_STARTUP_WM_CLASS, "quillvox");
  entry.set(G_KEY_FILE_DESKTOP_KEY_ACTIONS, "remove;");
  // Must end in the name listed under the actions: desktops look for "Desktop Action remove" to
  // match "remove;".
  constexpr char kRemove[] = "Desktop Action remove";
  entry.set(G_KEY_FILE_DESKTOP_KEY_NAME, "Remove Parlomo", kRemove);
  entry.set("Name[ru]", "Удалить Парломо", kRemove);
  entry.set(kExec, command_of(program) + " --remove", kRemove);
  if (auto written = entry.write(path); !written) return std::unexpected(written.error());
  // This is what was read before the write. A hidden entry counts as none, since no menu showed
  // it; one that couldn't be read doesn't count as new.
  return existing && (!existing->is_there() || existing->is_hidden());
}

Done keep_hidden_entry(const fs::path& path, const fs::path& program) {
  const auto existing = Entry::read(path);
  // After a failed read the write is still tried, and its error is the one that the caller gets.
  if (existing && existing->is_there()) return {};
  Entry entry;
  entry.describe(program);
  entry.set(kExec, command_of(program));
  entry.set(kHidden, "true");
  return entry.write(path);
}

}  // namespace quillvox::desktop
