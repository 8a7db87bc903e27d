// How the recording cues sound, for whoever tests or repairs the program with core-console.
#include "dictation/recording/output_devices.h"
#include "dictation/recording/recording_cues.h"
#include "windows/commands/all_commands.h"
#include "windows/commands/audio_device.h"
#include "windows/commands/setters.h"

namespace quillvox::commands {

// Serves the commands that choose, try out and check the recording cues and the device they play
// on. Choices are stored through the setters, and `play_test_sound` reads the stored settings, so
// a new theme or volume is heard once it has been saved. The default device is an empty setting in
// the store but `kDefaultDevice` to the caller, and the getter and setter translate between the
// two.
struct CustomSounds {  // whether the user has them
  bool start = false, stop = false;
};
RECORD(CustomSounds, FIELD(start), FIELD(stop))

namespace {

using recording::RecordingCue;
using settings::AppSettings;
using settings::SettingsStore;

void play_test_sound(SettingsStore& settings, std::string type) {
  if (type != "start" && type != "stop") {
    // An unknown type is only logged, so the caller sees no error.
    return base::log_diagnostic(base::LogLevel::Warn, "Unknown sound type: " + type);
  }
  recording::try_out(type == "start" ? RecordingCue::Start : RecordingCue::Stop,
                     recording::CueSounds(*settings.get_settings()));
}

CustomSounds check_custom_sounds() {
  // With an error code `exists` doesn't throw for a path that can't be examined; it answers false.
  std::error_code error;
  return {std::filesystem::exists(recording::own_cue(RecordingCue::Start), error),
          std::filesystem::exists(recording::own_cue(RecordingCue::Stop), error)};
}

std::expected<std::vector<AudioDevice>, std::string> get_available_output_devices() {
  const auto devices = recording::list_output_devices();
  if (!devices) return std::unexpected("Failed to list output devices: " + devices.error());
  std::vector<AudioDevice> list{{kDefaultDevice, "Default", true}};
  for (const auto& device : *devices) {
    // The default entry already fills the first place, hence the minus one: the first real device
    // gets "0", the second "1".
    list.push_back({std::to_string(list.size() - 1), device.name, device.is_default});
  }
  return list;
}

std::string get_selected_output_device(SettingsStore& settings) {
  return settings.get_settings()->selected_output_device.value_or(kDefaultDevice);
}
Changed set_selected_output_device(SettingsStore& settings, std::string device) {
  // The default is stored as no device at all, the reverse of `value_or` in the getter.
  return set<&AppSettings::selected_output_device>(
      settings, device == kDefaultDevice ? std::nullopt : std::optional(std::move(device)));
}

}  // namespace

void add_sound_commands(Commands& c) {
  // What these commands share: default refusals, `From::Nobody` and the pool.
  const auto add = [&](const char* name, auto body, auto... keys) {
    c.add({}, name, From::Nobody, On::Pool, body, keys...);
  };
  add("change_sound_theme_setting",
      &set_named<&AppSettings::sound_theme, settings::SoundTheme::Marimba>, "theme");
  add("change_audio_feedback_volume_setting", &set<&AppSettings::audio_feedback_volume>, "volume");
  add("play_test_sound", &play_test_sound, "soundType");
  add("check_custom_sounds", &check_custom_sounds);
  add("get_available_output_devices", &get_available_output_devices);
  add("get_selected_output_device", &get_selected_output_device);
  add("set_selected_output_device", &set_selected_output_device, "deviceName");
}

}  // namespace quillvox::commands
