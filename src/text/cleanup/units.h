// The smallest parts of a text that have a meaning: words, runs of spaces, single marks.
#pragma once

#include <string_view>
#include <vector>

namespace quillvox::cleanup {

// Where each unit begins, and the end of the last one. 0 alone for an empty text.
std::vector<std::size_t> unit_boundaries(std::string_view text);

std::vector<std::string_view> split_at(std::string_view text,
                                       const std::vector<std::size_t>& boundaries);

// The units with letters or digits.
std::vector<std::string_view> words_in(std::string_view text);

}  // namespace quillvox::cleanup
