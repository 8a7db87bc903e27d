// The file that carries a dictionary to another computer.
#pragma once

#include <optional>
#include <string>
#include <string_view>
#include <vector>

#include "text/dictionary/rules.h"

namespace quillvox::dictionary {

constexpr std::size_t kLargestDocument = 16 << 20;

std::string write_document(const std::vector<DictionaryEntry>& entries);
// What to save, in this order. Nothing: it is no such file.
std::optional<std::vector<RuleChange>> read_document(std::string_view text);

}  // namespace quillvox::dictionary
