// Language tags: what the system prefers, what a tag says of the script, and which languages a
// person speaks. Pure functions, but for the system's list, which is worked out once; any thread
// may call them.
#pragma once

#include <functional>
#include <optional>
#include <string>
#include <string_view>
#include <vector>

#include "base/records.h"

namespace quillvox::base {

// The script of Chinese text. Traditional carries its region, since the forms differ.
enum class ChineseScript : std::uint8_t { AsTranscribed, Simplified, TraditionalTw, TraditionalHk };
TEXTS(ChineseScript, {AsTranscribed, "as_transcribed"}, {Simplified, "simplified"},
      {TraditionalTw, "traditional", OnlyRead}, {TraditionalTw, "traditional_tw"},
      {TraditionalHk, "traditional_hk"})

// "pt-BR" and "PT" give "pt". Codes that were replaced give their present form.
std::string primary_language_subtag(std::string_view tag);

// The languages that the user prefers for programs, best first, as "de-DE".
const std::vector<std::string>& system_languages();
// The same, from the environment's words: for tests.
std::vector<std::string> system_languages_from(
    const std::function<const char*(const char* name)>& variable);
// A script that tells every page of them, to run before the page's own.
std::string system_languages_script();

// Nothing when the tag isn't Chinese.
std::optional<ChineseScript> chinese_script_for_tag(std::string_view tag);

// Up to three of the candidates that the recogniser knows, and English.
std::vector<std::string> derive_spoken_languages(
    const std::vector<std::string>& candidates,
    const std::function<bool(std::string_view code)>& is_recognised);

}  // namespace quillvox::base
