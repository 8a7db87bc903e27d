// Joins a dictated text to what stands around its place, as somebody would who writes all of it.
#pragma once

#include <deque>
#include <string>
#include <string_view>

#include "base/bytes.h"

namespace quillvox::delivery {

// What a text that goes out doesn't tell of itself.
struct Seams {
  bool lacks_stop = false;  // it ends without a mark: a short text needs none, if it stands alone
  bool may_go_on = false;   // within a sentence, its first word may lose the capital
};

// What is known of a place. An empty text: nothing stands there, or nobody can tell.
struct Surroundings {
  std::string before = {}, after = {};  // the nearest characters
  // A dictated line, where it stands right before the place and lacks its stop.
  std::string_view open = {};
};

// The text is UTF-8. Without seams it gets a space where it would stick to the text before, and
// loses the line breaks that would part it from nothing. Answers whether it still lacks its stop.
bool join(base::SecretBytes& text, const Seams& seams, const Surroundings& around);

// What was dictated lately and ends without a mark. Not for several threads at once.
class OpenLines {
 public:
  static constexpr int kLongest = 100;  // characters

  void add(std::string_view text);
  // The line that the text ends with, blanks aside. Empty: none.
  std::string_view end_of(std::string_view text) const;

 private:
  std::deque<base::SecretBytes> lines_;
};

}  // namespace quillvox::delivery
