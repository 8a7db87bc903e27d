// What the language model is told, and the grammars that its answers must follow (in the form that
// llama.cpp reads).
#pragma once

#include <string_view>

namespace quillvox::editor {

extern const std::string_view kEditPrompt, kSelectionPrompt, kEditGrammar, kSelectionGrammar;

}  // namespace quillvox::editor
