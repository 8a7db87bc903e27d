// Numbered lists that the speaker announced.
#pragma once

#include <string>
#include <string_view>

namespace quillvox::cleanup {

// "Plan: first, call John, second, book a table, third, send it" becomes a list with a line for
// each item; any other text stays as it is.
std::string format_spoken_list(std::string_view text);

}  // namespace quillvox::cleanup
