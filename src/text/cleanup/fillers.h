// Hesitations, and at the full level also phrases that only fill a pause, false starts and words
// said twice.
#pragma once

#include <string>
#include <string_view>

#include "text/cleanup/cleanup.h"

namespace quillvox::cleanup {

// The tokens are those of the text; of the piece only its surroundings count. The last word always
// stays.
std::string remove_fillers(std::string_view text, const WordTokens& tokens, const Piece& piece,
                           Level level);

}  // namespace quillvox::cleanup
