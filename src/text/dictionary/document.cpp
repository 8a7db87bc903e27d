/*
 * Turns dictionary entries into a JSON document, and such a document back into changes to save.
 * ExportedRule and Document give the shape for both ways, so a change to them also affects files
 * already written. Reading stops at the first entry it can't accept and then returns no changes at
 * all.
 */
#include "text/dictionary/document.h"

#include <algorithm>

namespace quillvox::dictionary {

struct ExportedRule {
  DictionaryRule rule;
  bool enabled = true;
  WordAliases aliases;
};
RECORD_AS(ExportedRule, "Entry", Strict, FIELD(rule), FIELD(enabled),
          FIELD(aliases, Omit | Defaulted))

struct Document {
  std::uint32_t version = 1;  // 2: there are aliases
  std::vector<ExportedRule> entries;
};
RECORD_AS(Document, "Document", Strict, FIELD(version), FIELD(entries))

namespace {

bool has_aliases(const ExportedRule& each) {
  return !each.aliases.empty();
}

}  // namespace

std::string write_document(const std::vector<DictionaryEntry>& entries) {
  Document document;
  for (const DictionaryEntry& entry : entries) {
    ExportedRule exported{entry.rule, entry.enabled, entry.aliases};
    // Must come before the test for a proposal: a disabled learned hint whose aliases are all
    // unconfirmed then has none left and stays out of the file.
    std::erase_if(exported.aliases, [](const WordAlias& alias) { return !alias.confirmed; });
    // Of these the user hasn't accepted anything yet.
    const bool is_proposal = std::holds_alternative<Hint>(entry.rule) && entry.learned &&
                             !entry.enabled && exported.aliases.empty();
    if (!is_proposal) document.entries.push_back(std::move(exported));
  }
  // Stays 1 while no exported entry has aliases; read_document() refuses aliases in a document of
  // version 1.
  if (std::ranges::any_of(document.entries, has_aliases)) document.version = 2;
  return records::to_json(document, records::Layout::Indented);
}

std::expected<std::vector<RuleChange>, RefusedImport> read_document(std::string_view text) {
  constexpr std::string_view kByteOrderMark = "\ufeff";  // some editors begin a file with it
  if (text.starts_with(kByteOrderMark)) text.remove_prefix(kByteOrderMark.size());
  auto document = records::from_json<Document>(text);
  if (!document || document->version < 1 || document->version > 2) {
    return std::unexpected(RefusedImport());
  }
  std::vector<RuleChange> changes;
  for (ExportedRule& each : document->entries) {
    // An unconfirmed alias is refused in either version, as write_document() never writes one.
    if (has_aliases(each) &&
        (document->version == 1 || !std::ranges::all_of(each.aliases, &WordAlias::confirmed))) {
      return std::unexpected(RefusedImport{.at = std::move(each.rule)});
    }
    RuleChange& change = changes.emplace_back();
    change.rule = std::move(each.rule);
    change.enabled = each.enabled;
    if (has_aliases(each)) change.aliases = std::move(each.aliases);
  }
  return changes;
}

}  // namespace quillvox::dictionary
