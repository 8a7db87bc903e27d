// The pages' texts, for what GTK draws by itself. Any thread may call it.
#pragma once

#include <string>
#include <string_view>

namespace quillvox::windows {

// What the interface speaks, such as "de-DE": the setting, or the system's language.
std::string interface_language(const std::string& app_language);

// By their keys, such as "v7.tray.quit", in a language such as "ru-RU"; in English where it has
// none.
std::string text(std::string_view language, std::string_view key);

}  // namespace quillvox::windows
