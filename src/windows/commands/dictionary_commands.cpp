// The user's own words, replacements and phrases.
#include "base/ascii.h"
#include "text/dictionary/dictionary.h"
#include "windows/commands/all_commands.h"
#include "windows/commands/events.h"
#include "windows/commands/main_window_controls.h"

namespace quillvox::commands {
namespace {

using dictionary::Dictionary;
using dictionary::DictionaryConflict;
using dictionary::DictionaryEntry;
using dictionary::DictionaryPage;

// The texts are JSON already, hence the inner quotes. The dispatcher sends the crash text as it
// stands.
constexpr Refusals kDictionary{
    .arguments = "\"invalid_request\"", .service = "\"storage\"", .crash = "\"storage\""};

std::expected<DictionaryPage, DictionaryConflict> list_rules(Dictionary& all,
                                                             std::optional<base::Uuid> cursor,
                                                             std::uint32_t limit) {
  return all.list(cursor, limit);
}

std::expected<DictionaryEntry, DictionaryConflict> save_rule(
    std::optional<base::Uuid> id, dictionary::DictionaryRule rule, bool enabled,
    std::optional<records::Counter> expected_revision,
    std::optional<dictionary::WordAliases> aliases, Dictionary& all) {
  // Both the id and the expected revision may be absent. transform unwraps the counter to its
  // plain number and leaves an absent one absent, so the dictionary can tell "none given" from a
  // revision of 0.
  return all.save({.id = id,
                   .rule = std::move(rule),
                   .enabled = enabled,
                   .expected_revision =
                       expected_revision.transform([](auto revision) { return revision.value; }),
                   .aliases = std::move(aliases)});
}

std::expected<void, DictionaryConflict> remove_rule(Dictionary& all, base::Uuid id,
                                                    records::Counter expected_revision) {
  return all.remove(id, expected_revision.value);
}

std::expected<bool, DictionaryConflict> word_learning_enabled(Dictionary& all) {
  // The generation carries the switch in its lowest bit: odd is on, even is off. A generation of 3
  // answers true, 4 answers false, and so does 0.
  return all.learning_generation() % 2 == 1;
}

std::expected<bool, DictionaryConflict> set_word_learning(Dictionary& all, bool enabled) {
  return all.set_learning(enabled);
}

std::expected<std::optional<std::string>, DictionaryConflict> damaged_words_file(Dictionary& all) {
  // An empty path means that there is no such file, and the page gets no value instead of an empty
  // string.
  if (all.older_words().empty()) return std::nullopt;
  return all.older_words().string();
}

// Answers whether the user has chosen a file.
std::expected<bool, DictionaryConflict> transfer(
    MainWindowControls& window, const std::optional<std::string>& new_name,
    const std::function<Dictionary::Answer<void>(const std::filesystem::path&)>& carry_out) {
  // Export passes a name for the new file, import passes none. A user who chooses nothing gets
  // false, which is an answer and not an error.
  const auto path = window.choose_file(new_name);
  if (!path) return false;
  // Tested before carry_out, so a file with another ending is neither read nor written. The case
  // doesn't matter: "words.JSON" passes, while "words.txt" and a name without an ending are
  // refused.
  if (base::lower_ascii(path->extension().native()) != ".json")
    return std::unexpected(DictionaryConflict::InvalidRequest);
  if (const auto done = carry_out(*path); !done) return std::unexpected(done.error());
  return true;
}

std::expected<bool, DictionaryConflict> export_dictionary(MainWindowControls& window,
                                                          Dictionary& all) {
  return transfer(window, "Quillvox.json", [&](const auto& path) { return all.export_to(path); });
}

std::expected<bool, DictionaryConflict> import_dictionary(MainWindowControls& window,
                                                          Dictionary& all, const Events* events) {
  return transfer(window, {}, [&](const auto& path) -> Dictionary::Answer<void> {
    const auto done = all.import_from(path);
    if (done) return {};
    // The failure holds a reason and perhaps the rule that caused it. The command can answer only
    // with the reason, so the words of the rule go out as an event, sent before the answer is
    // returned.
    const auto& [reason, rule] = done.error();
    if (rule && events) {
      events->emit(kImportRefused, records::to_json(dictionary::words_of(*rule)));
    }
    return std::unexpected(reason);
  });
}

}  // namespace

// save_rule takes the dictionary as its last parameter, not its first; the keys skip it and still
// follow the order of the others. Export and import, which ask the user for a file through the
// main window, are open to that window only.
void add_dictionary_commands(Commands& c) {
  c.add(kDictionary, "list_rules", From::Pages, On::Pool, &list_rules, "cursor", "limit");
  c.add(kDictionary, "save_rule", From::Pages, On::Pool, &save_rule, "id", "rule", "enabled",
        "expectedRevision", "aliases");
  c.add(kDictionary, "remove_rule", From::Pages, On::Pool, &remove_rule, "id", "expectedRevision");
  c.add(kDictionary, "word_learning_enabled", From::Pages, On::Pool, &word_learning_enabled);
  c.add(kDictionary, "set_word_learning", From::Pages, On::Pool, &set_word_learning, "enabled");
  c.add(kDictionary, "damaged_words_file", From::Main, On::Pool, &damaged_words_file);
  c.add(kDictionary, "export_dictionary", From::Main, On::Pool, &export_dictionary);
  c.add(kDictionary, "import_dictionary", From::Main, On::Pool, &import_dictionary);
}

}  // namespace quillvox::commands
