/*
 * Checks which language, or which choice of languages, a dictation is recognised with, and what
 * the status says about it. Each row gives the language selected, those spoken and a model's
 * capabilities to both plan and derive_language_status, so that the two stay in step. The models
 * differ in whether they list their languages and can detect one.
 */
#include "speech/recognition/spoken_language.h"

#include <gtest/gtest.h>

namespace quillvox::recognition {
namespace {

using Languages = std::vector<std::string>;

TEST(SpokenLanguage, IsTheChosenOneOrFoundAmongThoseThatFitTheModel) {
  const engine::Capabilities whisper{.languages = {"en", "de", "es", "no", "ru"},
                                     .supports_language_detect = true};
  const engine::Capabilities english{.languages = {"en"}};
  const engine::Capabilities deaf{.languages = {"en", "ru", "de"}};  // to what language it is
  const engine::Capabilities silent;                                 // on what it knows
  // Spoken languages that the model lists are kept once each, so de-DE and de give one de. If
  // several remain, whisper gets them all to choose from, while deaf, which can't detect, gets the
  // first. If none remain, whisper gets an empty plan and english falls back on en. silent lists
  // nothing, so it takes the languages as they are.
  const struct {
    const char* selected;
    Languages spoken;
    const engine::Capabilities& model;
    LanguagePlan plan;
    const char* status;
  } rows[] = {
      {"es", {"en"}, whisper, {"es"}, R"({"kind":"selected","language":"es"})"},
      {"nb", {"en"}, whisper, {"nb"}, R"({"kind":"selected","language":"nb"})"},
      {"auto", {"en", "de-DE", "de"}, whisper, {"", {"en", "de"}}, R"({"kind":"auto"})"},
      {"auto", {"fr"}, whisper, {}, R"({"kind":"auto"})"},
      {"auto",
       {"de"},
       whisper,
       {"de"},
       R"({"kind":"auto_unavailable","language":"de","reason":{"kind":"one_language"}})"},
      // What the model doesn't know keeps no dictation from being written.
      {"fr", {"en", "ru"}, whisper, {"", {"en", "ru"}}, R"({"kind":"auto"})"},
      {"ru",
       {"en", "ru"},
       english,
       {"en"},
       R"({"kind":"auto_unavailable","language":"en","reason":{"kind":"one_language"}})"},
      {"ru",
       {"ru"},
       english,
       {"en"},
       R"({"kind":"auto_unavailable","language":"en","reason":{"kind":"no_match"}})"},
      {"auto",
       {"ru", "fr", "de"},
       deaf,
       {"ru"},
       R"({"kind":"auto_unavailable","language":"ru","reason":)"
       R"({"kind":"undetectable","languages":["ru","de"]}})"},
      {"auto", {"ru", "en"}, silent, {"", {"ru", "en"}}, R"({"kind":"auto"})"},
      {"", {"ru", "en"}, silent, {"", {"ru", "en"}}, R"({"kind":"auto"})"},
      {"fr", {"ru", "en"}, silent, {"fr"}, R"({"kind":"selected","language":"fr"})"},
  };
  for (const auto& [selected, spoken, model, expected, status] : rows) {
    EXPECT_EQ(plan(selected, spoken, model), expected) << selected << ' ' << status;
    EXPECT_EQ(records::to_json(derive_language_status(selected, spoken, model)), status);
  }
}

}  // namespace
}  // namespace quillvox::recognition
