/*
 * Checks how load_settings turns a stored record, or none at all, into complete settings. load()
 * parses a JSON text, sorts its keys and passes it on with fixed surroundings; member() converts
 * the result back and picks one key, so expectations are written as JSON too. The large table
 * covers damaged members, steps from older schema versions, languages and rules that bind current
 * records as well, and loads every result a second time to show that it is stable. The later tests
 * cover key bindings, a first start and the two language helpers.
 */
#include "store/settings/load_settings.h"

#include <gmock/gmock.h>

namespace quillvox::settings {
namespace {

// By this rule "de" and "zh" are recognised, but "zh-Hant" with its seven characters isn't.
const Surroundings kSurroundings{.installed = true,
                                 .system_languages = {"ru-RU", "zh-HK"},
                                 .is_recognised = [](auto code) { return code.size() < 4; }};

// The text must be valid JSON, since the parsed value is used without a check. It needn't be an
// object, as the case "7" shows.
LoadedSettings load(const std::string& text) {
  auto value = records::parse(text);
  records::sort_keys(*value);
  return load_settings(&*value, kSurroundings);
}

std::string member(const AppSettings& settings, std::string_view key) {
  return records::to_json(*records::to_value(settings).find(key));
}

TEST(LoadSettings, LiftsOlderRecordsAndSalvagesDamagedOnes) {
  struct Case {
    const char* stored;
    const char* key;
    const char* loaded;
  };
  // A current record that needs no step but the ones that a case adds to.
#define CURRENT \
  R"("settings_schema_version":5,"chinese_script":"simplified","overlay_style":"live")"
  // Several cases differ only in the version. A period of "weeks2" becomes 14 days at version 4,
  // but at version 5 that step is past and the days stay null. history_enabled survives from
  // version 4, but not from a record without a version. CURRENT is joined to the raw strings
  // around it, so the text after it has to begin with a comma.
  const Case cases[] = {
      // Damage costs only what is damaged.
      {R"({"hold_threshold_ms":"long","theme":"dark"})", "hold_threshold_ms", "300"},
      {R"({"hold_threshold_ms":"long","theme":"dark"})", "theme", R"("dark")"},
      {R"({"log_level":"INFO"})", "log_level", R"("info")"},
      {R"({"log_level":4})", "log_level", R"("warn")"},
      {R"({"log_level":6,"theme":"dark"})", "theme", R"("dark")"},
      {"7", "history_enabled", "false"},
      {R"({)" CURRENT R"(,"history_enabled":true,"debug_mode":null})", "history_enabled", "true"},

      // Without a version the record is older than all steps.
      {R"({"onboarding_completed":true,"selected_model":"m","history_enabled":true})",
       "history_enabled", "false"},
      {R"({"selected_model":"m"})", "onboarding_completed", "true"},
      {R"({)" CURRENT R"(,"selected_model":"m"})", "selected_model", R"("")"},
      {R"({)" CURRENT R"(,"selected_model":"m","spoken_languages_hold":true})", "selected_model",
       R"("m")"},
      {R"({"theme":"dark"})", "whats_new_last_seen_version", R"("")"},
      {R"({"push_to_talk":true})", "shortcut_activation", R"("push_to_talk")"},
      {R"({"push_to_talk":false})", "shortcut_activation", R"("toggle")"},
      {R"({"transcribe_gpu_device":3,"transcribe_accelerator":"gpu"})", "transcribe_accelerator",
       R"("auto")"},
      {R"({"settings_schema_version":4,"history_enabled":true})", "history_enabled", "true"},
      {R"({"settings_schema_version":4,"recording_retention_period":"weeks2"})",
       "history_retention_days", "14"},
      {R"({"settings_schema_version":4,"recording_retention_period":"preserve_limit"})",
       "recording_retention_period", R"("never")"},
      {R"({)" CURRENT R"(,"recording_retention_period":"weeks2"})", "history_retention_days",
       "null"},
      {R"({"settings_schema_version":7})", "settings_schema_version", "7"},

      // Languages
      {R"({"selected_language":"zh-Hant"})", "chinese_script", R"("traditional_tw")"},
      {R"({"selected_language":"zh-Hant"})", "selected_language", R"("zh")"},
      {R"({"chinese_script":"traditional"})", "chinese_script", R"("traditional_hk")"},
      {R"({"onboarding_completed":true,"selected_language":"de","chinese_script":"simplified"})",
       "spoken_languages", R"(["de","zh","ru","en"])"},

      // What always holds
      {R"({)" CURRENT R"(,"history_retention_days":0})", "history_retention_days", "null"},
      {R"({)" CURRENT R"(,"transcribe_accelerator":"gpu"})", "transcribe_accelerator", R"("auto")"},
      {R"({)" CURRENT R"(,"paste_method":"external_script"})", "paste_method", R"("ctrl_v")"},
      {R"({"overlay_position":"none"})", "overlay_style", R"("none")"},
      {R"({"overlay_position":"none"})", "overlay_position", R"("bottom")"},
  };
  for (const Case& it : cases) {
    const LoadedSettings loaded = load(it.stored);
    EXPECT_EQ(member(loaded.settings, it.key), it.loaded) << it.stored;
    // No case stores a binding, so this one has to come from the defaults.
    EXPECT_TRUE(loaded.settings.bindings.contains("cancel")) << it.stored;
    // What is written back is the same at the next start.
    records::Value written = records::to_value(loaded.settings);
    // Without this mark the second load would treat the record as an earlier one and change it: in
    // the table, a current record that lacks it loses its selected model "m".
    written.set(kSpokenLanguagesHold, records::to_value(true));
    const LoadedSettings again = load(records::to_json(written));
    EXPECT_EQ(again.settings, loaded.settings) << it.stored;
    EXPECT_FALSE(again.changed) << it.stored;
  }
}

TEST(LoadSettings, ABadKeyBindingLeavesTheOthers) {
  // The entry for cancel has nothing but an id, so the default with escape takes its place. For
  // transcribe the chosen key f9 is kept, but the stored default ctrl+space gives way to the
  // program's own, ctrl_left.
  const auto loaded = load(R"({"bindings":{"cancel":{"id":"cancel"},"transcribe":{
      "id":"transcribe","name":"n","description":"d","default_binding":"ctrl+space","current_binding":"f9"}}})");
  const auto& bindings = loaded.settings.bindings;
  EXPECT_EQ(bindings.at("transcribe").current_binding, "f9");
  EXPECT_EQ(bindings.at("transcribe").default_binding, "ctrl_left");
  EXPECT_EQ(bindings.at("cancel").current_binding, "escape");
}

TEST(LoadSettings, ANewInstallationHasDefaultsOfItsOwn) {
  // A null pointer means that there is no record. That differs from a record that can't be used:
  // history is on here, but off for the stored "7" above.
  const auto loaded = load_settings(nullptr, kSurroundings);
  EXPECT_TRUE(loaded.changed);
  EXPECT_TRUE(loaded.settings.history_enabled);
  EXPECT_TRUE(loaded.settings.autostart_enabled);
  EXPECT_EQ(loaded.settings.chinese_script, ChineseScript::TraditionalHk);
  const std::string& prompt = loaded.settings.post_process_prompts.at(0).prompt;
  // Pins the length of the default prompt in bytes, so an edit that changes the length has to
  // change this number too.
  EXPECT_EQ(prompt.size(), 934u);
}

TEST(LoadSettings, RussianIsExpectedOnAnEnglishSystemToo) {
  using testing::ElementsAre;
  AppSettings settings;
  // With no languages chosen, English and Russian are added to those of the system. Regions are
  // cut off and nothing appears twice: de-DE and en-US give de, en, ru. A choice of the user is
  // taken as it is, without additions.
  EXPECT_THAT(settings.expected_languages({}), ElementsAre("en", "ru"));
  EXPECT_THAT(settings.expected_languages({"de-DE", "en-US"}), ElementsAre("de", "en", "ru"));
  settings.spoken_languages = {"fr"};
  EXPECT_THAT(settings.expected_languages({"de-DE"}), ElementsAre("fr")) << "the user said so";
}

TEST(LoadSettings, ThePagesSpeakRussianOrEnglish) {
  EXPECT_EQ(resolve_app_language("ru", {"en-US"}), "ru");
  // An empty choice falls back to the system's language and keeps its region, while a language
  // without pages ends at en-US.
  EXPECT_EQ(resolve_app_language("", {"ru-RU", "en"}), "ru-RU");
  EXPECT_EQ(resolve_app_language("de", {"de-DE"}), "en-US");
  EXPECT_EQ(resolve_app_language("", {}), "en-US");
}

}  // namespace
}  // namespace quillvox::settings
