// The two scripts of Chinese.
#pragma once

#include <string>

#include "base/languages.h"

namespace quillvox::recognition {

// Mandarin or Cantonese in the script that the user reads. Text in any other language, or in none
// that is known, stays as it is: some share the characters.
std::string convert_chinese_script(const std::string& text, std::string_view language,
                                   base::ChineseScript script);

}  // namespace quillvox::recognition
