/*
 * Passes Chinese text through OpenCC into the script that the user wants; with no such wish, in
 * another language or when the conversion fails, the text comes back unchanged.
 */
#include "speech/recognition/chinese_script.h"

#include <opencc/SimpleConverter.hpp>

#include "base/log.h"

namespace quillvox::recognition {

std::string convert_chinese_script(const std::string& text, std::string_view language,
                                   base::ChineseScript script) {
  using enum base::ChineseScript;
  if (script == AsTranscribed || !base::chinese_script_for_tag(language)) return text;
  // The names give the source first: "t2s" goes from traditional to simplified.
  const char* conversion = script == Simplified      ? "t2s.json"
                           : script == TraditionalTw ? "s2tw.json"
                                                     : "s2hk.json";
  try {
    return opencc::SimpleConverter(conversion).Convert(text);
  } catch (const std::exception& error) {
    base::log_diagnostic(base::LogLevel::Warn,
                         std::string("Chinese text stays in its script: ") + error.what());
    return text;
  }
}

}  // namespace quillvox::recognition
