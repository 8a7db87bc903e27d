// What a model writes once it was told of the user's words.
#pragma once

#include <span>
#include <string>
#include <string_view>

namespace quillvox::engine {

// The list that a model is given has commas between its words, and some come along into the text:
// "Grzegorz, Kowalczyk, about". Beside one of the words, a comma stays only if the text that the
// model wrote without the list has one there, too.
std::string without_list_commas(std::string_view text, std::string_view plain,
                                std::span<const std::string> words);

}  // namespace quillvox::engine
