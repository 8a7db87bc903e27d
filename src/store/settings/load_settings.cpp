/*
 * Turns a stored settings value into a current AppSettings and tells whether the result has to be
 * written back. The value is first parsed whole; if that fails, it is salvaged field by field over
 * the defaults. Either way a Migration then edits the result in place. It consults the raw value
 * too, because the parsed record no longer shows which members were missing. Its steps build on
 * one another, so their order counts.
 */
#include "store/settings/load_settings.h"

#include <algorithm>

#include "base/log.h"

namespace quillvox::settings {
namespace {

using base::chinese_script_for_tag;
using records::Value;

void warn(const std::string& text) {
  base::log_diagnostic(LogLevel::Warn, text);
}

// An entry that can't be read is left out here. If its key is among default_bindings(), the merge
// at the end of Migration::run puts the default back; any other key is gone.
void salvage_bindings(const Value& stored, AppSettings& settings) {
  settings.bindings.clear();  // the default ones that are missing come back later
  for (const records::Member& member : stored.members) {
    if (auto binding = records::from_value<ShortcutBinding>(member.value)) {
      settings.bindings[member.key] = *binding;
    } else {
      warn("Dropping an invalid key binding");
    }
  }
}

// Reads each member by itself, and each key binding, so that one bad value costs nothing else.
AppSettings salvage(const Value& stored, const Surroundings& surroundings) {
  warn("Failed to parse stored settings; salvaging valid fields");
  AppSettings settings = default_settings(surroundings);
  if (stored.kind != Value::Kind::Object) {
    warn("Stored settings are not a JSON object; falling back to defaults");
    return settings;
  }
  for (const records::Field& field : records::type_of<AppSettings>().fields) {
    const Value* const value = stored.find(field.key);
    if (!value) continue;
    // Whatever a failed read leaves behind lands in this throwaway record, so `settings` keeps its
    // default unless the value is known to be readable.
    AppSettings trial;
    if (records::read(field.type(), field.member(&trial), *value)) {
      (void)records::read(field.type(), field.member(&settings), *value);
    } else if (field.key == "bindings" && value->kind == Value::Kind::Object) {
      salvage_bindings(*value, settings);
    } else {
      warn("Dropping invalid settings field '" + std::string(field.key) + "', keeping its default");
    }
  }
  return settings;
}

// The steps from older records. Each looks at the record as it was stored, too: what is missing
// there has a default by now.
class Migration {
 public:
  Migration(const Value& stored, AppSettings& settings, const Surroundings& surroundings)
      : stored_(stored), settings_(settings), surroundings_(surroundings) {}

  // The order matters. fill_missing_members asks whether a model is selected before forget_model
  // clears it. The spoken languages are filled before add_russian extends them and
  // region_of_traditional searches them. fill_spoken_languages must still see "zh-Hans" as
  // selected, before fill_chinese_script shortens it to "zh".
  void run() {
    mend_default_dictation_key();
    fill_missing_members();
    forget_model();
    fill_spoken_languages();
    add_russian();
    fill_chinese_script();
    raise_schema();

    // Must come after raise_schema: there a stored 0 still counts as set, so no days are derived
    // from the older retention period. Here it becomes empty, which means no limit.
    if (settings_.history_retention_days == 0u) settings_.history_retention_days.reset();
    if (settings_.recording_retention_period == RecordingRetentionPeriod::PreserveLimit) {
      settings_.recording_retention_period = RecordingRetentionPeriod::Never;
    }
    apply_platform_settings_policy(settings_);
    // raise_schema may just have removed the device name, and a GPU choice that names no device
    // falls back to Auto.
    if (settings_.transcribe_accelerator == TranscribeAcceleratorSetting::Gpu &&
        !settings_.transcribe_gpu_device.name) {
      settings_.transcribe_accelerator = TranscribeAcceleratorSetting::Auto;
    }
    if (is_missing("overlay_style")) {
      settings_.overlay_style =
          stored_text("overlay_position") == "none" ? OverlayStyle::Hidden : OverlayStyle::Live;
    }
    settings_.bindings.merge(default_bindings());  // adds only those that are missing
  }

 private:
  bool is_missing(std::string_view key) const { return !stored_.find(key); }
  std::string_view stored_text(std::string_view key) const {
    const Value* const value = stored_.find(key);
    return value && value->kind == Value::Kind::Text ? value->text : std::string_view();
  }
  std::uint64_t stored_number(std::string_view key) const {
    const Value* const value = stored_.find(key);
    return value && value->kind == Value::Kind::Unsigned ? value->integer : 0;
  }

  void mend_default_dictation_key() {
    const auto binding = settings_.bindings.find("transcribe");
    if (binding == settings_.bindings.end()) return;
    std::string& key = binding->second.default_binding;
    if (key == "alt_right" || key == "ctrl+space") key = "ctrl_left";
  }

  void fill_missing_members() {
    if (is_missing("onboarding_completed")) {
      settings_.onboarding_completed = !settings_.selected_model.empty();
    }
    // Whoever comes from a version before this member sees the news.
    if (is_missing("whats_new_last_seen_version")) settings_.whats_new_last_seen_version.clear();
    if (const Value* held = stored_.find("push_to_talk");
        held && held->kind == Value::Kind::Boolean && is_missing("shortcut_activation")) {
      settings_.shortcut_activation =
          held->integer ? ShortcutActivation::PushToTalk : ShortcutActivation::Toggle;
    }
  }

  // Versions before this member chose one by themselves. That would keep a better one, which a
  // later speech pack brings, from being used.
  void forget_model() {
    // SettingsStore::load puts this marker beside what it loads, so once that is saved, a model
    // chosen later is kept.
    if (is_missing(kSpokenLanguagesHold)) settings_.selected_model.clear();
  }

  // Fills the list only after onboarding and only while it is empty. Candidates may repeat and go
  // in by precedence: with "auto" selected, no stored script, app language "en" and system
  // language "ru-RU", they are "en", "ru-RU".
  void fill_spoken_languages() {
    if (!settings_.onboarding_completed || !settings_.spoken_languages.empty()) return;
    std::vector<std::string> candidates;
    if (settings_.selected_language != "auto") candidates.push_back(settings_.selected_language);
    const std::string_view script = stored_text("chinese_script");
    if (!script.empty() && script != "as_transcribed" &&
        !chinese_script_for_tag(settings_.selected_language)) {
      candidates.push_back("zh");
    }
    candidates.push_back(settings_.app_language);
    for (const std::string& tag : surroundings_.system_languages) candidates.push_back(tag);
    settings_.spoken_languages = usual_languages(candidates, surroundings_);
  }

  void add_russian() {
    auto& spoken = settings_.spoken_languages;
    // An empty list has to stay empty: with "ru" alone in it, fill_spoken_languages would no
    // longer fill it on a later load.
    if (spoken.empty() || !is_missing(kSpokenLanguagesHold)) return;
    if (std::ranges::find(spoken, "ru") == spoken.end()) spoken.push_back("ru");
  }

  // Without a stored script, the language tag is split in two: "zh-Hans" becomes "zh" with
  // Simplified, "zh-Hant" becomes "zh" with TraditionalTw, and other languages get AsTranscribed.
  void fill_chinese_script() {
    if (is_missing("chinese_script")) {
      settings_.chinese_script = ChineseScript::AsTranscribed;
      if (settings_.selected_language == "zh-Hans") {
        settings_.chinese_script = ChineseScript::Simplified;
        settings_.selected_language = "zh";
      } else if (settings_.selected_language == "zh-Hant") {
        settings_.chinese_script = ChineseScript::TraditionalTw;
        settings_.selected_language = "zh";
      }
    } else if (stored_text("chinese_script") == "traditional") {
      settings_.chinese_script = region_of_traditional();
    }
  }
  // A spoken "yue" decides first. Otherwise the first system language that has a script other than
  // Simplified does, and TraditionalTw is left when none has.
  ChineseScript region_of_traditional() const {
    const auto& spoken = settings_.spoken_languages;
    if (std::ranges::find(spoken, "yue") != spoken.end()) return ChineseScript::TraditionalHk;
    for (const std::string& tag : surroundings_.system_languages) {
      const auto script = chinese_script_for_tag(tag);
      if (script && *script != ChineseScript::Simplified) return *script;
    }
    return ChineseScript::TraditionalTw;
  }

  // The blocks add up from the stored version to the newest. Version 2 skips the first two, gets
  // the switches turned off, and then the retention days; 5 or higher changes nothing. A missing
  // version reads as 0 and counts as the oldest.
  void raise_schema() {
    const std::uint64_t version = stored_number("settings_schema_version");
    if (version == 0 && stored_number("transcribe_gpu_device") > 0) {
      settings_.transcribe_accelerator = TranscribeAcceleratorSetting::Auto;
    }
    if (version <= 1) settings_.transcribe_gpu_device.name.reset();
    if (version <= 3) {
      settings_.suggestions_enabled = false;
      settings_.autostart_enabled = false;
      settings_.history_enabled = false;
      settings_.filler_word_removal_enabled = false;
      settings_.dictation_mode = DictationMode::Raw;
    }
    if (version <= 4) {
      if (!settings_.history_retention_days) {
        settings_.history_retention_days = days_of(settings_.recording_retention_period);
      }
      settings_.settings_schema_version = kSettingsSchemaVersion;
    }
  }

  const Value& stored_;
  AppSettings& settings_;
  const Surroundings& surroundings_;
};

}  // namespace

std::optional<std::uint32_t> days_of(RecordingRetentionPeriod period) {
  switch (period) {
    case RecordingRetentionPeriod::Never:
    case RecordingRetentionPeriod::PreserveLimit:
      return {};
    case RecordingRetentionPeriod::Days3:
      return 3;
    case RecordingRetentionPeriod::Weeks2:
      return 14;
    case RecordingRetentionPeriod::Months3:
      return 90;
  }
  return {};
}

LoadedSettings load_settings(const Value* stored, const Surroundings& surroundings) {
  if (!stored) return {apply_product_setting_overrides(surroundings), true};
  auto parsed = records::from_value<AppSettings>(*stored);
  AppSettings settings = parsed ? *parsed : salvage(*stored, surroundings);
  Migration(*stored, settings, surroundings).run();
  // The two keys are checked by themselves because a derived value may equal the one that parsing
  // gave. Comparing the records would then miss that the choice isn't stored yet.
  const bool changed = !parsed || settings != *parsed || !stored->find("chinese_script") ||
                       !stored->find("overlay_style");
  return {std::move(settings), changed};
}

bool apply_platform_settings_policy(AppSettings& settings) {
  const AppSettings before = settings;
  settings.update_checks_enabled = false;
  settings.post_process_enabled = false;
  settings.always_on_microphone = false;
  settings.lazy_stream_close = false;
  settings.post_process_provider_id.clear();
  settings.post_process_providers.clear();
  settings.post_process_api_keys.clear();
  settings.post_process_models.clear();
  settings.external_script_path.reset();
  // The script path has just been removed, so this method would have nothing to run.
  if (settings.paste_method == PasteMethod::ExternalScript) {
    settings.paste_method = PasteMethod::CtrlV;
  }
  return settings != before;
}

// Only the first system language counts: "de" with the system languages "ru-UA", "en-US" gives
// "ru-RU", and with an empty list "en-US".
std::string resolve_app_language(const std::string& app_language,
                                 const std::vector<std::string>& system_languages) {
  if (app_language == "ru" || app_language == "en") return app_language;
  const std::string system = system_languages.empty() ? "en" : system_languages.front();
  return base::primary_language_subtag(system) == "ru" ? "ru-RU" : "en-US";
}

}  // namespace quillvox::settings
