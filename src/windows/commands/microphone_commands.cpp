// Microphones: which there are, and which one dictations hear.

#include "base/child_process.h"
#include "dictation/recording/dictation_recorder.h"
#include "store/settings/settings_store.h"
#include "system/microphone/backend.h"
#include "system/microphone/microphone_access.h"
#include "windows/commands/all_commands.h"
#include "windows/commands/audio_device.h"

namespace quillvox::commands {
namespace {

constexpr Refusals kPlain;
// Differs from kPlain in the answer to bad arguments, such as a malformed token.
constexpr Refusals kTest{.arguments = "\"Stale\""};

// The switch is the whole desktop's; none is there for single programs.
enum class PermissionAccess : std::uint8_t { Allowed, Denied, Unknown };
TEXTS(PermissionAccess, {Allowed, "allowed"}, {Denied, "denied"}, {Unknown, "unknown"})
struct WindowsMicrophonePermissionStatus {
  bool supported = true;
  // Members that aren't set start as the first value, Allowed, and not as Unknown.
  PermissionAccess overall_access{}, device_access{}, app_access{}, desktop_app_access{};
};
RECORD(WindowsMicrophonePermissionStatus, FIELD(supported), FIELD(overall_access),
       FIELD(device_access), FIELD(app_access), FIELD(desktop_app_access))

std::expected<std::vector<AudioDevice>, std::string> get_available_microphones(
    microphone::Microphones& microphones) {
  auto devices = microphones.list_input_devices();
  if (!devices) {
    return std::unexpected("Failed to list audio devices: " + devices.error().message);
  }
  // The list starts with a row that stands for the default device, so it isn't empty even if no
  // device is found. The real devices follow with their own marks, so a second row may be marked
  // as default as well.
  std::vector<AudioDevice> list{{kDefaultDevice, "Default", true}};
  for (const auto& device : *devices) list.push_back({device.id, device.name, device.is_default});
  return list;
}

// If no microphone was chosen, this answers the id of the first row of the list above, so the page
// can look the answer up there.
std::string get_selected_microphone(settings::SettingsStore& settings) {
  return settings.get_settings()->selected_microphone.value_or(kDefaultDevice);
}

std::expected<void, state::MicrophoneError> set_selected_microphone(
    recording::DictationRecorder& audio, std::string device) {
  // The id of the default row is no real device. It is passed on as no choice, the reverse of what
  // get_selected_microphone does.
  if (device == kDefaultDevice) return audio.select_microphone({});
  return audio.select_microphone(std::move(device));
}

WindowsMicrophonePermissionStatus get_windows_microphone_permission_status() {
  // There is one yes or no to go by, and both the overall and the device access take it. The two
  // for programs keep their default, and Unknown is never answered.
  const auto access =
      microphone::microphone_allowed() ? PermissionAccess::Allowed : PermissionAccess::Denied;
  return {.overall_access = access, .device_access = access};
}

// Every desktop has its own place for this.
std::expected<void, std::string> open_microphone_privacy_settings() {
  struct SoundSettings {
    std::string_view name;
    std::vector<std::string> arguments;
  };
  // Tried from top to bottom until one starts, so the order decides if several are installed. The
  // arguments differ from program to program and may be missing.
  const SoundSettings known[] = {{"gnome-control-center", {"sound"}},
                                 {"systemsettings", {"kcm_pulseaudio"}},
                                 {"cinnamon-settings", {"sound"}},
                                 {"mate-volume-control", {}},
                                 {"pavucontrol", {"--tab=4"}}};
  for (const auto& [name, arguments] : known) {
    // A program that is found but doesn't start doesn't end the search; the next one gets its
    // turn.
    const auto program = base::find_program(name);
    if (program &&
        base::ChildProcess::start({.program = *program, .arguments = arguments, .outlives = true}))
      return {};
  }
  return std::unexpected("Failed to open the microphone settings: no such program was found");
}

std::expected<state::MicrophoneTestStart, state::MicrophoneError> start_microphone_test(
    recording::DictationRecorder& audio) {
  return audio.test().start();
}

// The token comes from the page and goes on as it is; whether it still fits the running test is
// left to the recorder's test.
std::expected<void, state::MicrophoneError> stop_microphone_test(
    recording::DictationRecorder& audio, recordings::DictationId token) {
  return audio.test().stop(token);
}

}  // namespace

// The two commands that run on Turn neither list devices nor start a program. Those that do run on
// Pool, as do the ones that go to the recorder.
void add_microphone_commands(Commands& c) {
  c.add(kPlain, "get_available_microphones", From::Pages, On::Pool, &get_available_microphones);
  c.add(kPlain, "get_windows_microphone_permission_status", From::Pages, On::Turn,
        &get_windows_microphone_permission_status);
  c.add(kPlain, "open_microphone_privacy_settings", From::Pages, On::Pool,
        &open_microphone_privacy_settings);
  c.add(kPlain, "get_selected_microphone", From::Main, On::Turn, &get_selected_microphone);
  c.add(kPlain, "set_selected_microphone", From::Main, On::Pool, &set_selected_microphone,
        "deviceName");
  // The two commands of the test take kTest, the others kPlain.
  c.add(kTest, "start_microphone_test", From::Main, On::Pool, &start_microphone_test);
  c.add(kTest, "stop_microphone_test", From::Main, On::Pool, &stop_microphone_test, "token");
}

}  // namespace quillvox::commands
