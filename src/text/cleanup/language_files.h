// The lists of words that the rules know: files in the folder "language" beside the program.
#pragma once

#include <string>
#include <string_view>

namespace quillvox::cleanup {

// Its content, which stays mapped for as long as the program runs. Empty where it's missing.
std::string_view map_language_file(const std::string& name);

}  // namespace quillvox::cleanup
