// Numbers that follow a label: telephone numbers, Russian requisites and the numbers of documents.
#pragma once

#include "text/cleanup/number_words.h"

namespace quillvox::cleanup {

// Reads the label at the token with its number: "телефон +7 (912) 345-67-89", "ИНН 7701234567",
// "договор № 15". What has another count of digits than its label asks for stays as it is.
std::optional<Replacement> convert_number_field(std::string_view text, const NumberTokens& tokens,
                                                std::size_t i);

bool is_field_label_word(std::string_view word);

}  // namespace quillvox::cleanup
