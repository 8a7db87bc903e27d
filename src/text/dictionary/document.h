// The file that carries a dictionary to another computer.
#pragma once

#include <expected>
#include <optional>
#include <string>
#include <string_view>
#include <vector>

#include "text/dictionary/rules.h"

namespace quillvox::dictionary {

constexpr std::size_t kLargestDocument = 16 << 20;

// Why nothing was imported.
struct RefusedImport {
  DictionaryConflict reason = DictionaryConflict::InvalidRequest;
  std::optional<DictionaryRule> at = {};  // none: the file as a whole
};

std::string write_document(const std::vector<DictionaryEntry>& entries);
// What to save, in this order.
std::expected<std::vector<RuleChange>, RefusedImport> read_document(std::string_view text);

}  // namespace quillvox::dictionary
