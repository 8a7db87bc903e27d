// The user's words, where a model that was told of them still writes something that sounds alike:
// "Shaman's key" for "Szymanski".
#pragma once

#include <optional>
#include <span>
#include <string>

namespace quillvox::engine {

// The model, which heard something and can write it down once more. Likelihoods are logarithms.
class Writer {
 public:
  virtual ~Writer() = default;
  // How likely it takes the text for what was said.
  virtual float judge(const std::string& text) = 0;
  // Writes on behind this beginning. Nothing: the whole text would be less likely than `least`.
  virtual std::optional<std::string> write_on(const std::string& beginning, float least) = 0;
};

// Puts the user's words in, wherever the text is hardly less likely for that. What follows them is
// heard better then, too: "Okonkwo will see you" for "Akon-Kwa-Wil-Cyu".
std::string put_words_right(std::string text, std::span<const std::string> words, Writer& writer);

}  // namespace quillvox::engine
