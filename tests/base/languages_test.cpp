/*
 * Checks how language tags are found and brought into one form: from the environment, as a primary
 * code, as a Chinese script, and as the list of spoken languages. The environment and the
 * recogniser's knowledge are passed in as functions, so no result depends on the machine.
 */
#include "base/languages.h"

#include <gmock/gmock.h>

#include <map>

namespace quillvox::base {
namespace {

using testing::ElementsAre;

TEST(Languages, ReadTheEnvironmentAsProgramsDo) {
  std::map<std::string, const char*> variables;
  // Looks the variables up at each call, so each assignment below shows in the next result.
  auto languages = [&] {
    return system_languages_from([&](const char* name) {
      auto it = variables.find(name);
      return it == variables.end() ? nullptr : it->second;
    });
  };
  EXPECT_THAT(languages(), ElementsAre());
  variables["LANG"] = "de_DE.UTF-8@euro";
  EXPECT_THAT(languages(), ElementsAre("de-DE"));
  variables["LC_ALL"] = "C.UTF-8";
  EXPECT_THAT(languages(), ElementsAre());
  // LANGUAGE is heeded although LC_ALL still says C. The empty parts, the repeated ru_RU and POSIX
  // drop out.
  variables["LANGUAGE"] = "ru_RU:en::ru_RU:POSIX:";
  EXPECT_THAT(languages(), ElementsAre("ru-RU", "en"));
}

TEST(Languages, HaveOneCodeHoweverTheirTagIsWritten) {
  const std::pair<const char*, const char*> cases[] = {
      {"pt-BR", "pt"}, {"zh_Hant_TW", "zh"}, {"EN", "en"},   {"No-NO", "nb"}, {"TL", "fil"},
      {"iw", "he"},    {"jw", "jv"},         {"yue", "yue"}, {"-en", ""},     {"Ü", "Ü"}};
  for (auto [tag, code] : cases) EXPECT_EQ(primary_language_subtag(tag), code) << tag;
}

TEST(Languages, TellTheScriptOfChinese) {
  using enum ChineseScript;
  // A script named in the tag outweighs the region: zh-Hans-HK is Simplified, though HK alone
  // would make it traditional.
  const std::pair<const char*, std::optional<ChineseScript>> cases[] = {
      {"zh", Simplified},
      {"zh_TW", TraditionalTw},
      {"zh-Hant", TraditionalTw},
      {"zh-Hant-HK", TraditionalHk},
      {"ZH-hant-mo", TraditionalHk},
      {"zh-Hans-HK", Simplified},
      {"yue", TraditionalHk},
      {"yue-TW", TraditionalTw},
      {"yue-Hans", Simplified},
      {"en-HK", std::nullopt},
      {"zhx", std::nullopt},
      {"", std::nullopt}};
  for (auto [tag, script] : cases) EXPECT_EQ(chinese_script_for_tag(tag), script) << tag;
}

TEST(Languages, SpokenOnesAreThreeThatTheRecogniserKnowsAndEnglish) {
  auto knows = [](std::string_view code) { return code != "tlh"; };
  // "tlh" is unknown, and no_NO and NB are both "nb". With "he" and "de" the three places are
  // full, so "fr" is left out and English is added.
  EXPECT_THAT(derive_spoken_languages({"tlh", "no_NO", "NB", "iw-IL", "de", "fr"}, knows),
              ElementsAre("nb", "he", "de", "en"));
  EXPECT_THAT(derive_spoken_languages({"en-GB", "ru"}, knows), ElementsAre("en", "ru"));
  EXPECT_THAT(derive_spoken_languages({}, knows), ElementsAre("en"));
}

}  // namespace
}  // namespace quillvox::base
