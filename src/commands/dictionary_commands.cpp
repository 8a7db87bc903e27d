// The user's own words, replacements and phrases.
#include "commands/all_commands.h"
#include "commands/services.h"
#include "dictionary/dictionary.h"

namespace quillvox::commands {
namespace {

using dictionary::Dictionary;
using dictionary::DictionaryConflict;
using dictionary::DictionaryEntry;
using dictionary::DictionaryPage;

// These texts are sent as they stand, so each must be complete JSON, with its own quotes. The one
// for a crash also answers a command that was dropped before it ran.
constexpr Refusals kDictionary{
    .arguments = "\"invalid_request\"", .service = "\"storage\"", .crash = "\"storage\""};

// Cursor and limit go on unchanged; any bound on the limit is for Dictionary::list to set.
std::expected<DictionaryPage, DictionaryConflict> list_rules(Dictionary& all,
                                                             std::optional<base::Uuid> cursor,
                                                             std::uint32_t limit) {
  return all.list(cursor, limit);
}

// The service may stand anywhere among the parameters, here last; the keys cover only the others.
// A missing revision stays missing, and a Counter that holds 7 becomes the plain number 7.
std::expected<DictionaryEntry, DictionaryConflict> save_rule(
    std::optional<base::Uuid> id, dictionary::DictionaryRule rule, bool enabled,
    std::optional<records::Counter> expected_revision,
    std::optional<dictionary::WordAliases> aliases, Dictionary& all) {
  return all.save({.id = id,
                   .rule = std::move(rule),
                   .enabled = enabled,
                   .expected_revision =
                       expected_revision.transform([](auto revision) { return revision.value; }),
                   .aliases = std::move(aliases)});
}

// Here the revision is required, while save_rule also takes a call without one.
std::expected<void, DictionaryConflict> remove_rule(Dictionary& all, base::Uuid id,
                                                    records::Counter expected_revision) {
  return all.remove(id, expected_revision.value);
}

// A failure comes as a DictionaryConflict, so false means that learning is off and not that the
// answer is unknown.
std::expected<bool, DictionaryConflict> word_learning_enabled(Dictionary& all) {
  return all.learns();
}

std::expected<bool, DictionaryConflict> set_word_learning(Dictionary& all, bool enabled) {
  return all.set_learning(enabled);
}

}  // namespace

void add_dictionary_commands(Commands& c) {
  c.add(kDictionary, "list_rules", From::Pages, On::Pool, &list_rules, "cursor", "limit");
  // Keys and parameters belong together by position, not by name: "expectedRevision" fills
  // expected_revision. Changing the order of one means changing the other.
  c.add(kDictionary, "save_rule", From::Pages, On::Pool, &save_rule, "id", "rule", "enabled",
        "expectedRevision", "aliases");
  c.add(kDictionary, "remove_rule", From::Pages, On::Pool, &remove_rule, "id", "expectedRevision");
  c.add(kDictionary, "word_learning_enabled", From::Pages, On::Pool, &word_learning_enabled);
  c.add(kDictionary, "set_word_learning", From::Pages, On::Pool, &set_word_learning, "enabled");
}

}  // namespace quillvox::commands
