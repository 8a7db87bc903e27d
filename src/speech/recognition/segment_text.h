// The text of a long recording, put together from its pieces. Pure functions.
#pragma once

#include <string>
#include <string_view>

namespace quillvox::recognition {

// Without white space at either end.
std::string_view trim_white_space(std::string_view text);

// Adds the next piece, with one space in between unless the script there has none. One without
// words adds nothing, be it blank or the name of a sound, as in "[Music]". Recognisers end each
// piece with a full stop; where the sentence goes on, it goes.
void join_text(std::string& text, std::string_view next);
// The same across a long pause: after a whole sentence a new paragraph begins.
void join_paragraphs(std::string& text, std::string_view next);

}  // namespace quillvox::recognition
