// Steps that stand on three lines: "First send the report", "Second save it", "Finally check it".
#pragma once

#include <optional>
#include <string>
#include <string_view>

#include "text/cleanup/cleanup.h"
#include "text/cleanup/vocabulary.h"

namespace quillvox::cleanup {

// A comma behind each "first" and a full stop behind each step. Nothing if the text is no such
// enumeration, or has them already.
std::optional<std::string> format_enumerations(const Piece& piece);

// One complete instruction: "send them the report", but not "send them the report and".
bool is_action_instruction(std::string_view text, Language language);

}  // namespace quillvox::cleanup
