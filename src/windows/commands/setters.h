// A command that changes one setting is one of these functions:
//
//   c.add(kPlain, "change_mute_while_recording_setting", From::Main, On::Turn,
//         &set<&AppSettings::mute_while_recording>, "enabled");
#pragma once

#include <cctype>
#include <expected>
#include <functional>
#include <string>

#include "base/log.h"
#include "store/settings/settings_store.h"

namespace quillvox::commands {

using Changed = std::expected<void, std::string>;  // or why not, for the page

inline Changed change(settings::SettingsStore& settings,
                      const std::function<void(settings::AppSettings&)>& edit) {
  if (settings.update(edit)) return {};
  return std::unexpected("settings_storage");
}

template <class Value>
Value value_of(Value settings::AppSettings::*);

template <auto kMember>
Changed set(settings::SettingsStore& settings, decltype(value_of(kMember)) value) {
  return change(settings, [&](settings::AppSettings& now) { now.*kMember = value; });
}

// The same for one of several texts. An unknown text stands for the usual one.
template <auto kMember, auto kUsual>
Changed set_named(settings::SettingsStore& settings, std::string text) {
  const auto known = records::from_name<decltype(kUsual)>(text);
  if (!known) {
    std::string what;  // "PasteMethod" is the paste method
    for (const char letter : records::type_of<decltype(kUsual)>().name) {
      if (std::isupper(letter) && !what.empty()) what += ' ';
      what += char(std::tolower(letter));
    }
    base::log_diagnostic(base::LogLevel::Warn, "Invalid " + what + " '" + text +
                                                   "', defaulting to " +
                                                   std::string(records::name_of(kUsual)));
  }
  return set<kMember>(settings, known.value_or(kUsual));
}

}  // namespace quillvox::commands
