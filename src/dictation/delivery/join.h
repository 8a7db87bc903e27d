// Joins a dictated text to what stands around its place, as somebody would who writes all of it.
#pragma once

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
  // The last line that was dictated, where it stands right before the place and lacks its stop.
  std::string_view open = {};
};

// The text is UTF-8. With the text before alone, it gets a space where it would stick to that, and
// loses the line breaks that part it from nothing.
void join(base::SecretBytes& text, const Seams& seams, const Surroundings& around);

}  // namespace quillvox::delivery
