// Windows, notices and microphones.
#include <cstdlib>
#include <filesystem>

#include "base/notice_store.h"
#include "capture/backend.h"
#include "commands/all_commands.h"
#include "commands/core.h"
#include "commands/services.h"
#include "platform/child_process.h"
#include "platform/microphone_access.h"

namespace quillvox::commands {
namespace {

// Leaves every refusal at the default of Refusals; the dictionary and history commands set texts
// of their own.
constexpr Refusals kPlain;

struct AudioDevice {
  std::string index;
  std::string name;
  bool is_default = false;
};
RECORD(AudioDevice, FIELD(index), FIELD(name), FIELD(is_default))

// The switch is the whole desktop's; none is there for single programs.
enum class PermissionAccess : std::uint8_t { Allowed, Denied, Unknown };
TEXTS(PermissionAccess, {Allowed, "allowed"}, {Denied, "denied"}, {Unknown, "unknown"})
struct WindowsMicrophonePermissionStatus {
  bool supported = true;
  // Empty braces give the enumerator with the value 0, which is Allowed. An access that nobody
  // sets is therefore reported as allowed, and another enumerator in first place would change
  // that.
  PermissionAccess overall_access{}, device_access{}, app_access{}, desktop_app_access{};
};
RECORD(WindowsMicrophonePermissionStatus, FIELD(supported), FIELD(overall_access),
       FIELD(device_access), FIELD(app_access), FIELD(desktop_app_access))

void show_main_window_command(MainWindowControls* window) {
  if (window) window->show_main_window();
}

bool is_window_maximized(MainWindowControls& window) {
  return window.is_maximized();
}

void window_action(MainWindowControls& window, base::WindowAction action) {
  window.act(action);
}

// Without an indicator there is no notice to take away, and the command does nothing.
void dismiss_overlay_notice(IndicatorControls* indicator) {
  if (indicator) indicator->dismiss_notice();
}

std::vector<base::Notice> get_active_notices(base::NoticeStore& notices) {
  return notices.active();
}

// The code keeps a newer notice that the user hasn't seen yet.
void dismiss_notice(base::NoticeStore& notices, base::NoticeSource source, base::NoticeCode code) {
  notices.clear(source, code);
}

// Of the backend's error only the message reaches the page. A list without devices is a success,
// not an error.
std::expected<std::vector<AudioDevice>, std::string> get_available_microphones(
    capture::CaptureBackend& microphones) {
  auto devices = microphones.list_input_devices();
  if (!devices) return std::unexpected(devices.error().message);
  std::vector<AudioDevice> list;
  for (const auto& device : *devices) list.push_back({device.id, device.name, device.is_default});
  return list;
}

// One answer fills two fields, and the other two keep Allowed. A denial thus comes out as overall
// and device denied, app and desktop app allowed. Unknown never comes from here.
WindowsMicrophonePermissionStatus get_windows_microphone_permission_status() {
  const auto access =
      platform::microphone_allowed() ? PermissionAccess::Allowed : PermissionAccess::Denied;
  return {.overall_access = access, .device_access = access};
}

// Walks PATH from left to right and returns the first match; an unset PATH gives nothing. With
// "/usr/local/bin:/usr/bin", `end` is first 14, and 15 characters go, the colon included. Then no
// colon is left, so `end` is the remaining size, 8, and the rest becomes empty, which ends the
// loop.
std::optional<std::filesystem::path> find_program(std::string_view name) {
  const char* path = std::getenv("PATH");
  for (std::string_view rest = path ? path : ""; !rest.empty();) {
    const auto end = std::min(rest.find(':'), rest.size());
    const auto program = std::filesystem::path(rest.substr(0, end)) / name;
    // With an error code, exists() returns false for a directory that can't be read instead of
    // throwing, and the search goes on.
    std::error_code unreadable;
    if (std::filesystem::exists(program, unreadable)) return program;
    // The last entry has no colon after it. Without the limit, end + 1 would exceed the size,
    // which remove_prefix doesn't allow.
    rest.remove_prefix(std::min(end + 1, rest.size()));
  }
  return {};
}

// Every desktop has its own place for this.
std::expected<void, std::string> open_microphone_privacy_settings() {
  struct SoundSettings {
    std::string_view name;
    std::vector<std::string> arguments;
  };
  // Tried in this order, and the first that starts wins, so a place in the list is a priority.
  const SoundSettings known[] = {{"gnome-control-center", {"sound"}},
                                 {"systemsettings", {"kcm_pulseaudio"}},
                                 {"cinnamon-settings", {"sound"}},
                                 {"mate-volume-control", {}},
                                 {"pavucontrol", {"--tab=4"}}};
  for (const auto& [name, arguments] : known) {
    const auto program = find_program(name);
    // A program that is found but doesn't start doesn't end the search; the next one gets its
    // turn.
    if (program && platform::ChildProcess::start(
                       {.program = *program, .arguments = arguments, .outlives = true}))
      return {};
  }
  return std::unexpected("Failed to open the microphone settings: no such program was found");
}

}  // namespace

// The trailing strings are the JSON keys of the parameters that the page sends, in the order of
// the function's parameters; services such as NoticeStore get no key. The two commands on the pool
// don't hold up the single thread that runs the others.
void add_application_commands(Commands& c) {
  c.add(kPlain, "show_main_window_command", From::Pages, On::Turn, &show_main_window_command);
  c.add(kPlain, "is_window_maximized", From::Main, On::Turn, &is_window_maximized);
  c.add(kPlain, "window_action", From::Main, On::Turn, &window_action, "action");
  c.add(kPlain, "dismiss_overlay_notice", From::Pages, On::Turn, &dismiss_overlay_notice);
  c.add(kPlain, "get_active_notices", From::Pages, On::Turn, &get_active_notices);
  c.add(kPlain, "dismiss_notice", From::Pages, On::Turn, &dismiss_notice, "source", "code");
  c.add(kPlain, "get_available_microphones", From::Pages, On::Pool, &get_available_microphones);
  c.add(kPlain, "get_windows_microphone_permission_status", From::Pages, On::Turn,
        &get_windows_microphone_permission_status);
  c.add(kPlain, "open_microphone_privacy_settings", From::Pages, On::Pool,
        &open_microphone_privacy_settings);
}

}  // namespace quillvox::commands
