// From whatever the settings file holds to a valid record of today.
#pragma once

#include "store/settings/app_settings.h"

namespace quillvox::settings {

// Stands beside the stored record: its spoken languages hold as they are, and its speech model is
// the user's choice. Versions before this member always had Russian among the languages, whether
// the list named it or not.
inline constexpr std::string_view kSpokenLanguagesHold = "spoken_languages_hold";

struct LoadedSettings {
  AppSettings settings;
  bool changed = false;  // the record isn't what is stored, and should be written back
};

// Keeps every member of a damaged record that can be read, and brings older records up to date.
// `stored`: nullptr when there is none, as in a new installation.
LoadedSettings load_settings(const records::Value* stored, const Surroundings& surroundings);

// How long the history was kept under this older setting; nothing: without a limit.
std::optional<std::uint32_t> days_of(RecordingRetentionPeriod period);

// Switches off what the program doesn't offer; answers whether any of it was on.
bool apply_platform_settings_policy(AppSettings& settings);

// "ru", "en", "ru-RU" or "en-US": the language of the pages under this `app_language` setting.
std::string resolve_app_language(const std::string& app_language,
                                 const std::vector<std::string>& system_languages);

}  // namespace quillvox::settings
