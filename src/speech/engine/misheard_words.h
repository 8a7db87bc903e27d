// The user's words, where a model that was told of them still writes something that sounds alike:
// "Shaman's key" for "Szymanski".
#pragma once

#include <functional>
#include <span>
#include <string>

namespace quillvox::engine {

// Puts the user's words in, wherever the text is hardly less likely for that. `likelihood` answers
// the logarithm of how likely the model takes a text for what was said.
std::string put_words_right(std::string text, std::span<const std::string> words,
                            const std::function<float(const std::string& text)>& likelihood);

}  // namespace quillvox::engine
