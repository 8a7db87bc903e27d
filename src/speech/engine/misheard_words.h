// The user's words, where a model that was told of them still writes something that sounds alike:
// "Shaman's key" for "Szymanski".
#pragma once

#include <functional>
#include <span>
#include <string>

namespace quillvox::engine {

struct Version {
  std::string text;
  float likelihood = 0;  // the logarithm of how likely the model takes it for what was said
};
// Lets the model write on behind the beginning of a text.
using WriteOn = std::function<Version(const std::string& beginning)>;

// Puts the user's words in, wherever the text is hardly less likely for that. What follows them is
// heard better then, too: "Okonkwo will see you" for "Akon-Kwa-Wil-Cyu".
std::string put_words_right(std::string text, std::span<const std::string> words,
                            const WriteOn& write_on);

}  // namespace quillvox::engine
