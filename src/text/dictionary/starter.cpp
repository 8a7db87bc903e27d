/*
 * Gives a new dictionary its first replacements, from spoken forms to written words, and goes
 * through an older one once to switch off the words it began with. apply_starter_dictionary
 * chooses between the two by marker tables of one row, where the insert itself is the test. Both
 * paths read kWords and write through upsert_rule.
 */
#include "text/dictionary/starter.h"

#include <array>
#include <map>

#include "text/dictionary/keys.h"
#include "text/dictionary/rules.h"

namespace quillvox::dictionary {
namespace {

using base::Sqlite;
using Done = std::expected<void, DictionaryConflict>;

// Places in said that aren't needed stay empty, and for_each_form skips them.
struct StarterWord {
  std::string_view word;
  std::array<std::string_view, 3> said;
};
// A word without forms adds no replacement, but disable_older_words still expects it among the
// hints. That function compares a dictionary with this whole table, so after a word or form is
// added here it leaves alone each older dictionary that lacks it.
constexpr StarterWord kWords[] = {
    {"OpenAI", {"опен эй ай", "Open AI"}},
    {"ChatGPT", {"чат джи пи ти", "чат GPT", "Chat GPT"}},
    {"Telegram", {"телеграм"}},
    {"WhatsApp", {"ватсап"}},
    {"YouTube", {"ютуб"}},
    {"GitHub", {"гитхаб"}},
    {"Google", {"гугл"}},
    {"Microsoft", {"майкрософт"}},
    {"Windows", {"виндовс"}},
    {"Excel", {"эксель"}},
    {"PowerPoint", {"пауэр поинт"}},
    {"Wi-Fi", {"вай фай", "вай-фай"}},
    {"API", {"эй пи ай"}},
    {"PDF", {"пи ди эф", "пэ дэ эф"}},
    {"VPN", {"ви пи эн"}},
    {"USB", {"ю эс би"}},
    {"GPS", {"джи пи эс"}},
    {"CRM", {"си ар эм"}},
    {"HTML", {"эйч ти эм эл"}},
    {"SMS", {"эс эм эс"}},
    {"ИИ", {}},
    {"ИНН", {"и эн эн"}},
    {"НДС", {"эн дэ эс"}},
    {"СНИЛС", {"снилс"}},
    {"ЖКХ", {"жэ ка ха"}},
    {"МФЦ", {"эм эф цэ"}},
    {"Госуслуги", {}},
    {"Яндекс", {}},
};

template <class Use>
void for_each_form(Use use) {
  for (const auto& [word, said] : kWords) {
    for (const std::string_view form : said) {
      if (!form.empty()) use(std::string(form), std::string(word));
    }
  }
}

Done add_replacements(Sqlite& db) {
  std::map<std::string, Replace> rules;
  for_each_form([&](const std::string& form, const std::string& word) {
    rules.insert_or_assign(normalize_rule_source(form), Replace{form, word});
  });
  // The stored key of a plain replacement is only in NFC, so it is normalised once more to compare
  // with the map. Phrases and switched-off rules count as taken too, as the query asks for the
  // kind alone.
  auto taken = db.prepare("SELECT source_nfc FROM dictionary_rule WHERE kind = 'replace'");
  while (taken.step()) rules.erase(normalize_rule_source(taken.text(0)));
  for (const auto& [key, rule] : rules) {
    if (const auto added = upsert_rule(db, {.rule = rule}); !added) {
      return std::unexpected(added.error());
    }
  }
  return {};
}

// Older versions began with the words themselves, too. Where the user has changed none of it, they
// are switched off; otherwise everything stays.
Done disable_older_words(Sqlite& db) {
  // An empty value is a word not found yet. These keys are normalised, while forms are compared
  // exactly as written.
  std::map<std::string, std::optional<DictionaryEntry>> hints;
  std::map<std::string, std::string> forms, spelling;
  for (const StarterWord& each : kWords) {
    const std::string key = normalize_rule_source(each.word);
    hints[key];
    spelling[key] = each.word;
  }
  for_each_form([&](const std::string& form, const std::string& word) { forms[form] = word; });

  // upsert inserts at revision 1 and raises it with each change, so 1 means unchanged since.
  const auto is_untouched = [](const DictionaryEntry& entry) {
    return entry.enabled && entry.revision.value == 1 && !entry.learned;
  };
  for (DictionaryEntry& entry : read_all_dictionary_entries(db)) {
    if (const auto* hint = std::get_if<Hint>(&entry.rule)) {
      const std::string key = normalize_rule_source(hint->text);
      const auto slot = hints.find(key);
      if (slot == hints.end()) continue;
      if (slot->second || hint->text != spelling[key]) return {};
      slot->second = std::move(entry);
    } else if (const auto* replace = std::get_if<Replace>(&entry.rule)) {
      const auto form = forms.find(replace->source);
      if (form == forms.end()) continue;
      if (replace->replacement != form->second || !is_untouched(entry)) return {};
      forms.erase(form);
    }
  }
  // Each form that was found has been erased, so one that remains is no longer in the dictionary.
  // Writing starts only after this and the check of the hints, so nothing is switched off halfway.
  if (!forms.empty()) return {};
  for (const auto& [key, hint] : hints) {
    if (!hint) return {};
  }
  for (const auto& [key, hint] : hints) {
    // A word that was edited, learned or switched off doesn't stop the others; it is just passed
    // over.
    if (!is_untouched(*hint)) continue;
    const auto disabled = upsert_rule(
        db, {.id = hint->id, .rule = hint->rule, .enabled = false, .expected_revision = 1});
    if (!disabled) return std::unexpected(disabled.error());
  }
  return {};
}

}  // namespace

// Both markers are set on the first call, so a dictionary that is new now doesn't go through
// disable_older_words later. After an error the markers have to be rolled back with the rest, or
// the next start would take the work for done.
Done apply_starter_dictionary(Sqlite& db) {
  const bool is_new =
      db.run("INSERT INTO dictionary_starter (id) VALUES (1) ON CONFLICT DO NOTHING") > 0;
  const bool is_unreviewed = db.run(
                                 "INSERT INTO dictionary_starter_hints_reviewed (id) VALUES (1) "
                                 "ON CONFLICT DO NOTHING") > 0;
  if (is_new) return add_replacements(db);
  return is_unreviewed ? disable_older_words(db) : Done();
}

}  // namespace quillvox::dictionary
