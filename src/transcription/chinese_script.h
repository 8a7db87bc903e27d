#pragma once

#include <string>

#include "transcription/languages.h"

namespace quillvox::transcription {

// Mandarin or Cantonese in the script that the user reads. Other languages share the characters, so
// the caller must know that the text is Chinese.
std::string convert_chinese_script(const std::string& text, ChineseScript script);

}  // namespace quillvox::transcription
