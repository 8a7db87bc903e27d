// Commands that no window may call: whoever tests or repairs the program does, with core-console.
// Some change what nothing reads any more; app_settings.h says which settings these are.
#include <algorithm>

#include "base/ascii.h"
#include "base/child_process.h"
#include "base/data_folders.h"
#include "dictation/recording/dictation_recorder.h"
#include "dictation/shortcut/shortcuts.h"
#include "store/settings/load_settings.h"
#include "system/microphone/backend.h"
#include "windows/commands/all_commands.h"
#include "windows/commands/audio_device.h"
#include "windows/commands/setters.h"

namespace quillvox::commands {

// Gives whoever repairs the program a way to change single settings, list devices, open folders
// and switch the keyboard implementation. Most setters are instances of the set and set_named
// templates; functions of their own exist where a value needs a rule first. Questions about things
// this system lacks get fixed answers, so their commands still exist and reply.
// add_repair_commands registers everything: first the setters, which run On::Turn, then the rest,
// which run on the pool.
struct SecureInputStatus {
  bool enabled = false, sustained = false;
  std::optional<std::uint32_t> culprit_pid;
  std::optional<std::string> culprit_name;
  bool fallback_active = false;
  std::vector<std::string> covered_bindings, degraded_bindings, uncovered_bindings;
  bool recorder_blocked = false;
};
RECORD(SecureInputStatus, FIELD(enabled), FIELD(sustained), FIELD(culprit_pid), FIELD(culprit_name),
       FIELD(fallback_active), FIELD(covered_bindings), FIELD(degraded_bindings),
       FIELD(uncovered_bindings), FIELD(recorder_blocked))

struct GpuDeviceOption {
  std::string id;  // as the settings remember it
  std::string name;
  std::uint64_t total_vram_mb = 0;
};
RECORD(GpuDeviceOption, FIELD(id), FIELD(name), FIELD(total_vram_mb))
struct AvailableAccelerators {
  // Holds "auto" and "cpu", and "gpu" as well when gpu_devices isn't empty.
  std::vector<std::string> transcribe;
  std::vector<GpuDeviceOption> gpu_devices;
};
RECORD(AvailableAccelerators, FIELD(transcribe), FIELD(gpu_devices))

namespace {

using settings::AppSettings;
using settings::SettingsStore;

// Left at its defaults and shared by all commands of this file.
constexpr Refusals kPlain;

// ---- Settings with rules of their own ----

Changed change_language_detection_window_setting(SettingsStore& settings, std::uint32_t seconds) {
  // Out-of-range values are moved to the nearest limit, not refused: 1 becomes 2 and 45 becomes
  // 30.
  return set<&AppSettings::language_detection_window_secs>(settings, std::clamp(seconds, 2u, 30u));
}

Changed change_whats_new_last_seen_version_setting(SettingsStore& settings, std::string version) {
  constexpr std::string_view kSpace = " \t\r\n";
  // The end is cut first. For a text of nothing but spaces find_last_not_of gives npos, and npos +
  // 1 wraps to 0, so everything is erased. Otherwise "\t1.2 \n" becomes "\t1.2" here and "1.2" in
  // the next line.
  version.erase(version.find_last_not_of(kSpace) + 1);
  version.erase(0, version.find_first_not_of(kSpace));
  return set<&AppSettings::whats_new_last_seen_version>(settings, version);
}

// ---- What this system doesn't have ----

Changed change_update_checks_setting(bool /*enabled*/) {
  // Refuses true and false alike. is_update_checks_locked is registered with yes() and so agrees
  // with it.
  return std::unexpected(
      "Update checks are disabled by system configuration (TAMSEL_DISABLE_UPDATER)");
}
Changed run_keyboard_diagnostic(std::optional<std::uint32_t> /*duration_secs*/) {
  return std::unexpected("The keyboard diagnostic is only supported on macOS");
}
SecureInputStatus get_secure_input_status() {
  // The defaults say it all: nothing is enabled, nobody is to blame and the lists are empty.
  return {};
}
std::vector<std::string> get_available_typing_tools() {
  return {"auto"};
}
// This and the next two are bodies shared by several commands whose answer is fixed here. no(),
// for one, serves both get_microphone_mode and is_laptop.
bool yes() {
  return true;
}
bool no() {
  return false;
}
void nothing() {}

// ---- Devices ----

std::expected<AvailableAccelerators, std::string> get_available_accelerators(
    recording::DictationRecorder& recorder) {
  const auto devices = recorder.engine().probe_devices();
  if (!devices) return std::unexpected("compute devices could not be listed");
  // These two are offered whatever the probe finds.
  AvailableAccelerators available{.transcribe = {"auto", "cpu"}};
  for (const auto& device : *devices) {
    if (!device.is_gpu()) continue;
    // Shifting by 20 bits divides by 1048576: 8589934592 becomes 8192. A remainder is dropped. The
    // key goes into `id`, which is what change_transcribe_gpu_device is meant to store.
    available.gpu_devices.push_back({device.key, device.label(), device.memory_total >> 20});
  }
  // Offered only when at least one GPU is in the list, so the choice "gpu" has a device behind it.
  if (!available.gpu_devices.empty()) available.transcribe.push_back("gpu");
  return available;
}

std::expected<std::uint16_t, std::string> get_microphone_channels(
    microphone::Microphones& microphones, std::string name) {
  const auto devices = microphones.list_input_devices();
  if (!devices) {
    return std::unexpected("Failed to list audio devices: " + devices.error().message);
  }
  // The name for the default device is recognised in any case. It then matches by the is_default
  // flag, while other names must equal the device's name exactly.
  const bool is_default = base::lower_ascii(name) == kDefaultDevice;
  const auto found = std::ranges::find_if(*devices, [&](const auto& device) {
    return is_default ? device.is_default : device.name == name;
  });
  // The comparison with end() has to come first, since the iterator is read right after it. An
  // unknown device, or one that reports 0 channels, answers 1 instead of an error. Only a failed
  // listing is an error.
  const bool is_known = found != devices->end() && found->default_channels > 0;
  return is_known ? found->default_channels : std::uint16_t(1);
}

std::expected<void, state::MicrophoneError> set_selected_channel(
    recording::DictationRecorder& recorder, std::optional<std::uint16_t> channel) {
  // An empty channel is passed on as it is; what it means is up to the recorder.
  return recorder.select_channel(channel);
}

bool is_recording(recording::DictationRecorder* recorder) {
  // Without a recorder the answer is false. With one, whatever try_is_idle() doesn't call idle
  // counts as recording.
  return recorder && !recorder->try_is_idle();
}

std::string get_clamshell_microphone(SettingsStore& settings) {
  // An unset microphone reads as kDefaultDevice, the counterpart of what set_clamshell_microphone
  // stores.
  return settings.get_settings()->clamshell_microphone.value_or(kDefaultDevice);
}
Changed set_clamshell_microphone(SettingsStore& settings, std::string device) {
  // The default is stored as no value at all, so choosing kDefaultDevice clears the setting. Other
  // names are kept as given.
  return set<&AppSettings::clamshell_microphone>(
      settings, device == kDefaultDevice ? std::nullopt : std::optional(std::move(device)));
}

Changed update_microphone_mode(SettingsStore& settings, bool always_on) {
  // Only switching off is possible. True is refused before the settings are touched, false is
  // written.
  if (always_on) return std::unexpected("Use the dictation shortcut to open the microphone");
  return set<&AppSettings::always_on_microphone>(settings, false);
}

// ---- Folders ----

AppSettings get_default_settings() {
  // Starts from a fresh AppSettings and lays the product's overrides over it. The user's stored
  // settings play no part.
  return settings::apply_product_setting_overrides({});
}
bool is_portable() {
  return base::portable_state().portable_root.has_value();
}
std::string get_app_dir_path() {
  return base::data_root();
}
std::string get_log_dir_path() {
  return base::log_folder();
}

Changed open_folder(const std::filesystem::path& folder, const std::string& what) {
  // Puts each reason behind the same opening, as in "Failed to open log directory: there is no
  // xdg-open".
  const auto refuse = [&](const std::string& why) {
    return std::unexpected("Failed to open " + what + ": " + why);
  };
  std::error_code error;
  // The overload with an error code doesn't throw. A folder that can't be examined gives false
  // too, and so gets the same answer as a missing one.
  if (!std::filesystem::is_directory(folder, error)) return refuse("there is no such folder");
  const auto opener = base::find_program("xdg-open");
  if (!opener) return refuse("there is no xdg-open");
  // `outlives` is set because the file manager is to stay open after this command, and after the
  // program. Success means that xdg-open was started, not that a window appeared.
  const auto opened =
      base::ChildProcess::start({.program = *opener, .arguments = {folder}, .outlives = true});
  return opened ? Changed() : refuse(std::string(base::file_error_text(opened.error())));
}
Changed open_app_data_dir() {
  return open_folder(base::data_root(), "app data directory");
}
Changed open_log_dir() {
  return open_folder(base::log_folder(), "log directory");
}
Changed open_recordings_folder() {
  // The folder lies below the data root. If it doesn't exist, open_folder refuses and doesn't
  // create it.
  return open_folder(base::data_root() / "recordings", "recordings folder");
}

// ---- Keys ----

std::string get_keyboard_implementation(SettingsStore& settings) {
  // Gives the implementation's name from its text table, not the number of the enum value.
  return std::string(records::name_of(settings.get_settings()->keyboard_implementation));
}

std::expected<shortcut::ImplementationChange, std::string> change_keyboard_implementation_setting(
    shortcut::Shortcuts& shortcuts, std::string implementation) {
  // The name goes on unchecked by this function: Shortcuts decides whether it is valid and what
  // the change brings about.
  return shortcuts.change_implementation(implementation);
}

void add_setters(Commands& c) {
  // `body` is auto because each instance of set<> is a function with a type of its own, depending
  // on the setting's type. Every setter takes exactly one key.
  const auto add = [&](const char* name, auto body, const char* key) {
    c.add(kPlain, name, From::Nobody, On::Turn, body, key);
  };
  using enum settings::PasteMethod;
  // CtrlV can stand alone because of the `using enum` above. The values of the other enums are
  // written out in full.
  add("change_paste_method_setting", &set_named<&AppSettings::paste_method, CtrlV>, "method");
  add("change_clipboard_handling_setting",
      &set_named<&AppSettings::clipboard_handling, settings::ClipboardHandling::DontModify>,
      "handling");
  add("change_auto_submit_key_setting",
      &set_named<&AppSettings::auto_submit_key, settings::AutoSubmitKey::Enter>, "key");
  add("change_typing_tool_setting",
      &set_named<&AppSettings::typing_tool, settings::TypingTool::Auto>, "tool");
  add("change_overlay_position_setting",
      &set_named<&AppSettings::overlay_position, settings::OverlayPosition::Bottom>, "position");

  // The member pointer picks the setting, so adding a plain one takes a single line here. A
  // setting whose values need a check gets its own function instead, as the detection window does
  // further down.
  add("change_paste_delay_ms_setting", &set<&AppSettings::paste_delay_ms>, "ms");
  add("change_paste_delay_after_ms_setting", &set<&AppSettings::paste_delay_after_ms>, "ms");
  add("change_reliable_paste_setting", &set<&AppSettings::reliable_paste>, "enabled");
  add("change_auto_submit_setting", &set<&AppSettings::auto_submit>, "enabled");
  add("change_append_trailing_space_setting", &set<&AppSettings::append_trailing_space>, "enabled");
  add("change_external_script_path_setting", &set<&AppSettings::external_script_path>, "path");

  add("change_chinese_script_setting", &set<&AppSettings::chinese_script>, "script");
  add("change_language_detection_setting", &set<&AppSettings::language_detection>, "mode");
  // Goes through its own function for the limits of 2 to 30 seconds; set<> alone would store any
  // number.
  add("change_language_detection_window_setting", &change_language_detection_window_setting,
      "secs");
  add("change_translate_to_english_setting", &set<&AppSettings::translate_to_english>, "enabled");

  add("change_transcribe_accelerator_setting", &set<&AppSettings::transcribe_accelerator>,
      "accelerator");
  add("change_transcribe_gpu_device", &set<&AppSettings::transcribe_gpu_device>, "device");
  add("change_vad_backend_setting", &set<&AppSettings::vad_backend>, "backend");
  add("change_vad_enabled_setting", &set<&AppSettings::vad_enabled>, "enabled");
  add("change_long_form_chunking_setting", &set<&AppSettings::long_form_chunking>, "enabled");
  add("change_filler_word_removal_enabled_setting", &set<&AppSettings::filler_word_removal_enabled>,
      "enabled");
  add("update_custom_words", &set<&AppSettings::custom_words>, "words");
  add("change_extra_recording_buffer_setting", &set<&AppSettings::extra_recording_buffer_ms>, "ms");
  add("change_lazy_stream_close_setting", &set<&AppSettings::lazy_stream_close>, "enabled");
  add("change_experimental_enabled_setting", &set<&AppSettings::experimental_enabled>, "enabled");
  add("set_model_unload_timeout", &set<&AppSettings::model_unload_timeout>, "timeout");

  add("change_shortcut_activation_setting", &set<&AppSettings::shortcut_activation>, "activation");
  add("change_hold_threshold_ms_setting", &set<&AppSettings::hold_threshold_ms>, "ms");

  add("change_start_hidden_setting", &set<&AppSettings::start_hidden>, "enabled");
  add("change_show_tray_icon_setting", &set<&AppSettings::show_tray_icon>, "enabled");
  add("change_debug_mode_setting", &set<&AppSettings::debug_mode>, "enabled");
  add("set_log_level", &set<&AppSettings::log_level>, "level");
  add("change_show_whats_new_on_update_setting", &set<&AppSettings::show_whats_new_on_update>,
      "enabled");
  add("change_whats_new_last_seen_version_setting", &change_whats_new_last_seen_version_setting,
      "version");

  // These two differ from their neighbours in this block: one turns the default device into no
  // value, the other refuses to switch on.
  add("set_clamshell_microphone", &set_clamshell_microphone, "deviceName");
  add("change_airpods_mode_setting", &set<&AppSettings::airpods_mode>, "enabled");
  add("update_microphone_mode", &update_microphone_mode, "alwaysOn");
}

}  // namespace

void add_repair_commands(Commands& c) {
  add_setters(c);
  // The keys are a parameter pack, because commands here take either none or one. A command
  // without arguments is registered with its name and body alone.
  const auto add = [&](const char* name, auto body, auto... keys) {
    c.add(kPlain, name, From::Nobody, On::Pool, body, keys...);
  };
  add("change_update_checks_setting", &change_update_checks_setting, "enabled");
  add("is_update_checks_locked", &yes);
  add("trigger_update_check", &nothing);
  add("run_keyboard_diagnostic", &run_keyboard_diagnostic, "durationSecs");
  add("get_secure_input_status", &get_secure_input_status);
  add("initialize_input_simulation", &nothing);
  add("get_available_typing_tools", &get_available_typing_tools);
  add("get_microphone_mode", &no);
  add("is_laptop", &no);

  add("get_available_accelerators", &get_available_accelerators);
  add("get_microphone_channels", &get_microphone_channels, "deviceName");
  add("set_selected_channel", &set_selected_channel, "channel");
  add("is_recording", &is_recording);
  add("get_clamshell_microphone", &get_clamshell_microphone);

  add("get_default_settings", &get_default_settings);
  add("is_portable", &is_portable);
  add("get_app_dir_path", &get_app_dir_path);
  add("get_log_dir_path", &get_log_dir_path);
  add("open_app_data_dir", &open_app_data_dir);
  add("open_log_dir", &open_log_dir);
  add("open_recordings_folder", &open_recordings_folder);

  add("get_keyboard_implementation", &get_keyboard_implementation);
  // Stands here and not among the setters because it goes through Shortcuts instead of writing the
  // setting directly, and answers with an ImplementationChange.
  add("change_keyboard_implementation_setting", &change_keyboard_implementation_setting,
      "implementation");
}

}  // namespace quillvox::commands
