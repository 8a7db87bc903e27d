// Small repairs of what a recogniser wrote. Pure functions.
#pragma once

#include <optional>
#include <string>
#include <string_view>
#include <vector>

namespace quillvox::recognition {

// Drops hesitations such as "uh", with the comma or full stop behind them; the next word takes over
// a capital letter at the beginning of a sentence. The language is a tag, or empty when it isn't
// known. The user's own words, where given, replace the built-in ones.
std::string remove_filler_words(std::string_view text, std::string_view language,
                                const std::optional<std::vector<std::string>>& custom_words = {});

// Single spaces, none at the ends, and "the" for "the the the". Twice may be meant.
std::string tidy_transcript_text(std::string_view text);

}  // namespace quillvox::recognition
