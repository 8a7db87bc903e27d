#pragma once

#include <string>

#include "base/languages.h"

namespace quillvox::transcription {

// Mandarin or Cantonese in the script that the user reads. Text in any other language, or in none
// that is known, stays as it is: some share the characters.
std::string convert_chinese_script(const std::string& text, std::string_view language,
                                   languages::ChineseScript script);

}  // namespace quillvox::transcription
