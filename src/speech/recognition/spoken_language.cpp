/*
 * Decides in which language a model is to listen, from the user's selection, the languages they
 * speak and what the model can do. The plan holds either one fixed language or the candidates
 * among which to detect it. The status is derived from that same plan, so what is reported can't
 * differ from what is used.
 */
#include "speech/recognition/spoken_language.h"

#include <algorithm>

#include "base/languages.h"

namespace quillvox::recognition {
namespace {

// A model that doesn't say what it knows may know any.
bool knows(const engine::Capabilities& model, const std::string& language) {
  // Only primary subtags are compared, so a model that lists "en-US" also knows "en-GB".
  return model.languages.empty() ||
         std::ranges::count(model.languages, base::primary_language_subtag(language),
                            base::primary_language_subtag) > 0;
}

bool is_chosen(const std::string& selected, const engine::Capabilities& model) {
  return !selected.empty() && selected != "auto" && knows(model, selected);
}

// Keeps the order of the spoken languages, since the first may become the fallback: "de-AT",
// "de-DE" and "en-US" give "de" and "en".
std::vector<std::string> known_of(const std::vector<std::string>& spoken,
                                  const engine::Capabilities& model) {
  std::vector<std::string> known;
  for (const std::string& tag : spoken) {
    std::string language = base::primary_language_subtag(tag);
    if (!knows(model, language) || std::ranges::count(known, language) > 0) continue;
    known.push_back(std::move(language));
  }
  return known;
}

}  // namespace

LanguagePlan plan(const std::string& selected, const std::vector<std::string>& spoken,
                  const engine::Capabilities& model) {
  if (is_chosen(selected, model)) return {.language = selected};
  std::vector<std::string> known = known_of(spoken, model);
  // With a single candidate there is nothing to detect, even if the model could.
  if (known.size() == 1) return {.language = known.front()};
  if (model.supports_language_detect || model.languages.empty()) return {.among = std::move(known)};
  // The list of the model can't be empty here, as the line above has returned in that case, so
  // front() is valid.
  return {.language = known.empty() ? model.languages.front() : known.front()};
}

LanguageStatus derive_language_status(const std::string& selected,
                                      const std::vector<std::string>& spoken,
                                      const engine::Capabilities& model) {
  const std::string language = plan(selected, spoken, model).language;
  // An empty language means that the plan leaves it to detection. What follows explains a fixed
  // language the user didn't choose: none of theirs is known, just one is, or several are and the
  // model can't tell them apart.
  if (language.empty()) return AutoLanguage{};
  if (is_chosen(selected, model)) return SelectedLanguage{language};
  std::vector<std::string> known = known_of(spoken, model);
  if (known.empty()) return AutoUnavailable{language, NoMatch{}};
  if (known.size() == 1) return AutoUnavailable{language, OneLanguage{}};
  return AutoUnavailable{language, Undetectable{std::move(known)}};
}

}  // namespace quillvox::recognition
