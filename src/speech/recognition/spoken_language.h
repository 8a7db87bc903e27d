// In which language the recogniser hears somebody: the one that they chose, or one of those that
// they speak. One rule for dictations, files and what the user is told.
#pragma once

#include <string>
#include <variant>
#include <vector>

#include "base/records.h"
#include "speech/engine/messages.h"

namespace quillvox::recognition {

// What the recogniser is asked. `selected` and `spoken` are the settings of these names.
struct LanguagePlan {
  std::string language = {};            // empty: the model finds it,
  std::vector<std::string> among = {};  // as one of these; or of all that it knows
  bool operator==(const LanguagePlan&) const = default;
};
LanguagePlan plan(const std::string& selected, const std::vector<std::string>& spoken,
                  const engine::Capabilities& model);

// ---- What comes of the user's choice ----

// Why "auto" can't choose.
struct OneLanguage {};  // only one of theirs, or only one at all, fits the model
struct Undetectable {   // the model can't tell these from each other
  std::vector<std::string> languages;
};
struct NoMatch {};  // the model knows none of theirs
RECORD_AS(Undetectable, "AutoUnavailableReason::Undetectable", {}, FIELD(languages))
using AutoUnavailableReason = std::variant<OneLanguage, Undetectable, NoMatch>;
UNION(AutoUnavailableReason, "kind", "one_language", "undetectable", "no_match")

struct SelectedLanguage {
  std::string language;
};
struct AutoLanguage {};
struct AutoUnavailable {  // and this one is taken instead
  std::string language;
  AutoUnavailableReason reason;
};
RECORD_AS(SelectedLanguage, "LanguageStatus::Selected", {}, FIELD(language))
RECORD_AS(AutoUnavailable, "LanguageStatus::AutoUnavailable", {}, FIELD(language), FIELD(reason))
using LanguageStatus = std::variant<SelectedLanguage, AutoLanguage, AutoUnavailable>;
UNION(LanguageStatus, "kind", "selected", "auto", "auto_unavailable")

LanguageStatus derive_language_status(const std::string& selected,
                                      const std::vector<std::string>& spoken,
                                      const engine::Capabilities& model);

}  // namespace quillvox::recognition
