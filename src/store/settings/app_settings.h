// The user's settings: one record, as it stands in the settings file and reaches the pages.
#pragma once

#include <functional>
#include <map>
#include <optional>
#include <string>
#include <vector>

#include "base/languages.h"
#include "base/log.h"
#include "base/product.h"
#include "base/records.h"

namespace quillvox::settings {

using base::ChineseScript;
using base::LogLevel;

enum class DictationMode : std::uint8_t { Raw, Prepared };
TEXTS(DictationMode, {Raw, "raw"}, {Prepared, "prepared"})

// How the presses of the dictation key drive a recording.
enum class ShortcutActivation : std::uint8_t {
  Toggle,        // press to start, press again to stop
  PushToTalk,    // hold to record
  HoldOrToggle,  // hold, or tap to record until the next press: see hold_threshold_ms
};
TEXTS(ShortcutActivation, {Toggle, "toggle"}, {PushToTalk, "push_to_talk"},
      {HoldOrToggle, "hold_or_toggle"})

enum class SoundTheme : std::uint8_t { Marimba, Pop, Custom };
TEXTS(SoundTheme, {Marimba, "marimba"}, {Pop, "pop"}, {Custom, "custom"})

enum class OverlayPosition : std::uint8_t { Top, Bottom };
TEXTS(OverlayPosition, {Top, "top"}, {Bottom, "bottom"}, {Bottom, "none", OnlyRead})

enum class ModelUnloadTimeout : std::uint8_t {
  Never,
  Immediately,
  Min2,
  Min5,
  Min10,
  Min15,
  Hour1,
  Sec15,
};
TEXTS(ModelUnloadTimeout, {Never, "never"}, {Immediately, "immediately"}, {Min2, "min2"},
      {Min5, "min5"}, {Min10, "min10"}, {Min15, "min15"}, {Hour1, "hour1"}, {Sec15, "sec15"})

enum class RecordingRetentionPeriod : std::uint8_t { Never, PreserveLimit, Days3, Weeks2, Months3 };
TEXTS(RecordingRetentionPeriod, {Never, "never"}, {PreserveLimit, "preserve_limit"},
      {Days3, "days3"}, {Weeks2, "weeks2"}, {Months3, "months3"})

enum class PasteMethod : std::uint8_t {
  CtrlV,
  Direct,
  Nothing,
  ShiftInsert,
  CtrlShiftV,
  ExternalScript,
};
TEXTS(PasteMethod, {CtrlV, "ctrl_v"}, {Direct, "direct"}, {Nothing, "none"},
      {ShiftInsert, "shift_insert"}, {CtrlShiftV, "ctrl_shift_v"},
      {ExternalScript, "external_script"})

enum class ClipboardHandling : std::uint8_t { DontModify, CopyToClipboard };
TEXTS(ClipboardHandling, {DontModify, "dont_modify"}, {CopyToClipboard, "copy_to_clipboard"})

enum class AutoSubmitKey : std::uint8_t { Enter, CtrlEnter, CmdEnter };
TEXTS(AutoSubmitKey, {Enter, "enter"}, {CtrlEnter, "ctrl_enter"}, {CmdEnter, "cmd_enter"})

enum class Theme : std::uint8_t { System, Light, Dark };
TEXTS(Theme, {System, "system"}, {Light, "light"}, {Dark, "dark"})

enum class KeyboardImplementation : std::uint8_t { Framework, TamselKeys, Nothing };
TEXTS(KeyboardImplementation, {Framework, "framework"}, {TamselKeys, "tamsel_keys"},
      {Nothing, "none"})

enum class TypingTool : std::uint8_t { Auto, Wtype, Kwtype, Dotool, Ydotool, Xdotool };
TEXTS(TypingTool, {Auto, "auto"}, {Wtype, "wtype"}, {Kwtype, "kwtype"}, {Dotool, "dotool"},
      {Ydotool, "ydotool"}, {Xdotool, "xdotool"})

enum class TranscribeAcceleratorSetting : std::uint8_t { Auto, Cpu, Gpu };
TEXTS(TranscribeAcceleratorSetting, {Auto, "auto"}, {Cpu, "cpu"}, {Gpu, "gpu"})

enum class VadBackend : std::uint8_t { Silero, Earshot };
TEXTS(VadBackend, {Silero, "silero"}, {Earshot, "earshot"})

enum class LanguageDetectionMode : std::uint8_t {
  WhenNeeded,  // only for models that can't tell the language themselves
  Always,      // for every model but streaming ones
};
TEXTS(LanguageDetectionMode, {WhenNeeded, "when_needed"}, {Always, "always"})

// The recording indicator.
enum class OverlayStyle : std::uint8_t { Hidden, Minimal, Live };
TEXTS(OverlayStyle, {Hidden, "none"}, {Minimal, "minimal"}, {Live, "live"})

enum class PostProcessApiFormat : std::uint8_t { OpenAi, Anthropic };
TEXTS(PostProcessApiFormat, {OpenAi, "openai"}, {Anthropic, "anthropic"})

struct ShortcutBinding {
  std::string id;
  std::string name;
  std::string description;
  std::string default_binding;
  std::string current_binding;
  bool operator==(const ShortcutBinding&) const = default;
};
RECORD(ShortcutBinding, FIELD(id), FIELD(name), FIELD(description), FIELD(default_binding),
       FIELD(current_binding))

struct LLMPrompt {
  std::string id;
  std::string name;
  std::string prompt;
  bool operator==(const LLMPrompt&) const = default;
};
RECORD(LLMPrompt, FIELD(id), FIELD(name), FIELD(prompt))

struct PostProcessProvider {
  std::string id;
  std::string label;
  std::string base_url;
  bool allow_base_url_edit = false;
  std::optional<std::string> models_endpoint;
  bool supports_structured_output = false;
  PostProcessApiFormat api_format{};
  bool operator==(const PostProcessProvider&) const = default;
};
RECORD(PostProcessProvider, FIELD(id), FIELD(label), FIELD(base_url),
       FIELD(allow_base_url_edit, Defaulted), FIELD(models_endpoint, Defaulted),
       FIELD(supports_structured_output, Defaulted), FIELD(api_format, Defaulted))

// The recognition engine's lasting name for a device. Old files hold a number that meant something
// only while the program ran; it reads as no device.
struct GpuDeviceSelector {
  std::optional<std::string> name;
  bool operator==(const GpuDeviceSelector&) const = default;
};

std::vector<LLMPrompt> default_post_process_prompts();

inline constexpr std::uint32_t kSettingsSchemaVersion = 5;

// The initialisers are what a stored record's missing members take; default_settings adds to them.
struct AppSettings {
  std::uint32_t settings_schema_version = kSettingsSchemaVersion;

  // ---- What the program follows ----

  // These three, and the switch to work without saving, belong to the HistoryPolicyOwner.
  bool history_enabled = false;
  std::uint64_t history_policy_revision = 0;
  std::optional<std::uint32_t> history_retention_days;  // none: until deleted by hand
  RecordingRetentionPeriod recording_retention_period = RecordingRetentionPeriod::Never;
  std::uint64_t history_limit = 5;  // of the older history

  bool onboarding_completed = false;
  bool autostart_enabled = false;
  bool start_hidden = false;
  bool show_tray_icon = true;
  std::string app_language;  // empty: the system's
  Theme theme = Theme::System;
  OverlayStyle overlay_style = OverlayStyle::Live;
  bool debug_mode = false;
  LogLevel log_level = LogLevel::Debug;

  std::map<std::string, ShortcutBinding> bindings;
  std::optional<std::uint16_t> dictation_mouse;  // the mouse button that dictates
  KeyboardImplementation keyboard_implementation = KeyboardImplementation::TamselKeys;

  std::optional<std::string> selected_microphone;
  std::optional<std::uint16_t> selected_channel;  // none: the average of all
  bool mute_while_recording = false;              // other programs play more quietly
  bool audio_feedback = false;
  std::optional<bool> audio_feedback_end;  // none: as audio_feedback
  float audio_feedback_volume = 1;
  SoundTheme sound_theme = SoundTheme::Marimba;
  std::optional<std::string> selected_output_device;  // for these sounds

  std::string selected_model;  // of speech; empty: that of the speech pack
  std::string selected_language = "auto";
  std::vector<std::string> spoken_languages;
  ChineseScript chinese_script = ChineseScript::AsTranscribed;
  TranscribeAcceleratorSetting transcribe_accelerator = TranscribeAcceleratorSetting::Auto;
  GpuDeviceSelector transcribe_gpu_device;
  VadBackend vad_backend = VadBackend::Silero;
  ModelUnloadTimeout model_unload_timeout = ModelUnloadTimeout::Min5;

  PasteMethod paste_method = PasteMethod::CtrlV;
  ClipboardHandling clipboard_handling = ClipboardHandling::DontModify;
  bool auto_submit = false;
  AutoSubmitKey auto_submit_key = AutoSubmitKey::Enter;
  std::uint64_t paste_delay_ms = 60;
  std::uint64_t paste_delay_after_ms = 60;
  bool reliable_paste = false;  // give the clipboard back only after the text was read from it

  // Of texts made of sound files.
  bool long_form_chunking = true;
  bool filler_word_removal_enabled = false;
  std::optional<std::vector<std::string>> custom_filler_words;

  // ---- What is only kept ----
  //
  // Files of older versions and of other systems hold these. Nothing reads them but the commands
  // that change them, and apply_platform_settings_policy switches some of them off.

  DictationMode dictation_mode = DictationMode::Raw;
  bool suggestions_enabled = false;
  std::vector<std::string> custom_words;  // the dictionary takes them over at the first start
  ShortcutActivation shortcut_activation = ShortcutActivation::HoldOrToggle;
  std::uint64_t hold_threshold_ms = 300;  // always: see shortcut/press_classifier.h
  bool update_checks_enabled = false;
  bool show_whats_new_on_update = true;
  std::string whats_new_last_seen_version{base::kVersion};
  OverlayPosition overlay_position = OverlayPosition::Bottom;
  bool always_on_microphone = false;
  std::optional<std::string> clamshell_microphone;
  bool airpods_mode = false;
  bool lazy_stream_close = false;
  std::uint64_t extra_recording_buffer_ms = 0;
  bool vad_enabled = true;
  bool translate_to_english = false;
  LanguageDetectionMode language_detection = LanguageDetectionMode::WhenNeeded;
  std::uint32_t language_detection_window_secs = 5;
  bool append_trailing_space = false;
  TypingTool typing_tool = TypingTool::Auto;
  std::optional<std::string> external_script_path;
  bool experimental_enabled = false;

  bool post_process_enabled = false;
  std::string post_process_provider_id;
  std::vector<PostProcessProvider> post_process_providers;
  std::map<std::string, std::string> post_process_api_keys;  // secrets
  std::map<std::string, std::string> post_process_models;
  std::vector<LLMPrompt> post_process_prompts = default_post_process_prompts();
  std::optional<std::string> post_process_selected_prompt_id;

  // What "auto" chooses from: the spoken languages, or the usual ones while there are none.
  std::vector<std::string> expected_languages(
      const std::vector<std::string>& system_languages = base::system_languages()) const;

  bool operator==(const AppSettings&) const = default;
};
RECORD_AS(AppSettings, "AppSettings", Defaulted, FIELD(settings_schema_version),
          FIELD(dictation_mode, Present), FIELD(history_enabled, Present),
          FIELD(history_policy_revision), FIELD(history_retention_days, Present),
          FIELD(suggestions_enabled, Present), FIELD(bindings), FIELD(dictation_mouse),
          FIELD(shortcut_activation), FIELD(hold_threshold_ms), FIELD(audio_feedback),
          FIELD(audio_feedback_end), FIELD(audio_feedback_volume), FIELD(sound_theme),
          FIELD(start_hidden), FIELD(autostart_enabled), FIELD(update_checks_enabled),
          FIELD(show_whats_new_on_update), FIELD(whats_new_last_seen_version),
          FIELD(selected_model), FIELD(onboarding_completed), FIELD(always_on_microphone),
          FIELD(selected_microphone), FIELD(selected_channel), FIELD(clamshell_microphone),
          FIELD(selected_output_device), FIELD(translate_to_english), FIELD(selected_language),
          FIELD(spoken_languages), FIELD(overlay_position), FIELD(debug_mode), FIELD(log_level),
          FIELD(custom_words), FIELD(model_unload_timeout), FIELD(history_limit),
          FIELD(recording_retention_period), FIELD(paste_method), FIELD(clipboard_handling),
          FIELD(auto_submit), FIELD(auto_submit_key), FIELD(post_process_enabled),
          FIELD(post_process_provider_id), FIELD(post_process_providers),
          FIELD(post_process_api_keys), FIELD(post_process_models), FIELD(post_process_prompts),
          FIELD(post_process_selected_prompt_id), FIELD(mute_while_recording),
          FIELD(append_trailing_space), FIELD(app_language), FIELD(theme),
          FIELD(experimental_enabled), FIELD(lazy_stream_close), FIELD(airpods_mode),
          FIELD(keyboard_implementation), FIELD(show_tray_icon), FIELD(paste_delay_ms),
          FIELD(paste_delay_after_ms), FIELD(reliable_paste), FIELD(typing_tool),
          FIELD(external_script_path), FIELD(filler_word_removal_enabled),
          FIELD(custom_filler_words), FIELD(chinese_script), FIELD(transcribe_accelerator),
          FIELD(transcribe_gpu_device), FIELD(extra_recording_buffer_ms), FIELD(vad_enabled),
          FIELD(vad_backend), FIELD(long_form_chunking), FIELD(language_detection),
          FIELD(language_detection_window_secs), FIELD(overlay_style))

// What the pages hear of a changed setting: its key in the record above, and what it is now.
struct SettingChange {
  static constexpr std::string_view event_name = "settings-changed";
  std::string setting;
  records::Value value;
};
RECORD(SettingChange, FIELD(setting), FIELD(value))
std::vector<SettingChange> changes_between(const AppSettings& before, const AppSettings& now);

// The bindings that every user has: "transcribe", "transcribe_with_post_process" and "cancel".
std::map<std::string, ShortcutBinding> default_bindings();

// What the settings take from their surroundings.
struct Surroundings {
  bool installed = false;  // this runs as the installed copy
  std::vector<std::string> system_languages = base::system_languages();
  // Whether the recogniser understands the language of this code.
  std::function<bool(std::string_view code)> is_recognised = [](std::string_view) { return true; };
};

// Those that somebody probably speaks who hasn't told: up to three of the candidates and English.
// Russian joins them, since people who dictate in it often have an English system.
std::vector<std::string> usual_languages(const std::vector<std::string>& candidates,
                                         const Surroundings& surroundings = {});

AppSettings default_settings(const Surroundings& surroundings);
// What a new installation starts with.
AppSettings apply_product_setting_overrides(const Surroundings& surroundings);

}  // namespace quillvox::settings

// The log level is also read in any letter case and as a number from 1 to 5.
template <>
const quillvox::records::Type& quillvox::records::Description<quillvox::settings::LogLevel>::type();
template <>
const quillvox::records::Type&
quillvox::records::Description<quillvox::settings::GpuDeviceSelector>::type();
