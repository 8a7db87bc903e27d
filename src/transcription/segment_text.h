// The text of a long recording, put together from its pieces. Pure functions.
#pragma once

#include <string>
#include <string_view>

namespace quillvox::transcription {

// Without white space at either end.
std::string_view trim_white_space(std::string_view text);

// Adds the next piece, with one space in between unless the script there has none. A blank piece
// adds nothing.
void join_text(std::string& text, std::string_view next);

}  // namespace quillvox::transcription
