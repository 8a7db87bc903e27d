/*
 * Turns locale names and language tags into the forms that the program works with. The system's
 * list comes from the environment, read once on first use, so later changes to the variables have
 * no effect. The Chinese script is read from the subtags, and spoken languages are reduced to
 * distinct primary codes in the order of the candidates.
 */
#include "base/languages.h"

#include <algorithm>
#include <cstdlib>

#include "base/ascii.h"

namespace quillvox::base {
namespace {

// "ru_RU.UTF-8@euro" as "ru-RU".
std::string tag_of_locale(std::string_view locale) {
  std::string tag(locale.substr(0, locale.find_first_of(".@")));
  std::ranges::replace(tag, '_', '-');
  return tag;
}

}  // namespace

std::string primary_language_subtag(std::string_view tag) {
  std::string first = lower_ascii(tag.substr(0, tag.find_first_of("-_")));
  if (first == "no") return "nb";
  if (first == "tl") return "fil";
  if (first == "iw") return "he";
  if (first == "jw") return "jv";
  return first;
}

std::vector<std::string> system_languages_from(
    const std::function<const char*(const char* name)>& variable) {
  std::string_view locales;
  // The first variable with a value wins alone; the others aren't added. An empty LANGUAGE counts
  // as unset and leaves the choice to LC_ALL.
  for (const char* name : {"LANGUAGE", "LC_ALL", "LC_MESSAGES", "LANG"}) {
    const char* const value = variable(name);
    if (value && *value) {
      locales = value;
      break;
    }
  }
  std::vector<std::string> tags;
  while (!locales.empty()) {  // LANGUAGE holds several, with colons between them
    // For "de:fr" the end is 2, and 3 characters go, colon included. For the last name find gives
    // npos; both minimums then hold it to the length, and the loop ends.
    const std::size_t end = std::min(locales.find(':'), locales.size());
    const std::string tag = tag_of_locale(locales.substr(0, end));
    locales.remove_prefix(std::min(end + 1, locales.size()));
    if (tag.empty() || tag == "C" || tag == "POSIX") continue;
    if (std::ranges::find(tags, tag) == tags.end()) tags.push_back(tag);
  }
  return tags;
}

const std::vector<std::string>& system_languages() {
  static const std::vector<std::string> languages =
      system_languages_from([](const char* name) { return std::getenv(name); });
  return languages;
}

std::string system_languages_script() {
  return "window.__TAMSEL_SYSTEM_LANGUAGES__ = " + records::to_json(system_languages()) + ";";
}

std::optional<ChineseScript> chinese_script_for_tag(std::string_view tag) {
  std::string lower = lower_ascii(tag);
  std::ranges::replace(lower, '_', '-');
  // Hyphens at both ends let `has` match whole subtags only, also the first and the last: "zh-HK"
  // becomes "-zh-hk-".
  const std::string whole = "-" + lower + "-";
  auto has = [&](std::string_view subtag) {
    return whole.find("-" + std::string(subtag) + "-") != whole.npos;
  };
  const std::string_view language = std::string_view(lower).substr(0, lower.find('-'));
  if (language == "zh") {
    // A written "hans" beats the region, so "zh-Hans-HK" is Simplified. The region comes before
    // "hant", so that "zh-Hant-HK" gets the Hong Kong forms.
    if (has("hans")) return ChineseScript::Simplified;
    if (has("hk") || has("mo")) return ChineseScript::TraditionalHk;
    if (has("hant") || has("tw")) return ChineseScript::TraditionalTw;
    return ChineseScript::Simplified;
  }
  if (language == "yue") {  // Cantonese
    if (has("hans")) return ChineseScript::Simplified;
    return has("tw") ? ChineseScript::TraditionalTw : ChineseScript::TraditionalHk;
  }
  return {};
}

std::vector<std::string> derive_spoken_languages(
    const std::vector<std::string>& candidates,
    const std::function<bool(std::string_view code)>& is_recognised) {
  std::vector<std::string> languages;
  for (const std::string& candidate : candidates) {
    // The limit holds before English is added: de, fr, it, es give de, fr, it, en. Unknown codes
    // and repeats take no place.
    if (languages.size() == 3) break;
    const std::string code = primary_language_subtag(candidate);
    if (code.empty() || !is_recognised(code)) continue;
    if (std::ranges::find(languages, code) == languages.end()) languages.push_back(code);
  }
  if (std::ranges::find(languages, "en") == languages.end()) languages.push_back("en");
  return languages;
}

}  // namespace quillvox::base
