// Which words may be taken for others. All tests take a word in lower case.
#pragma once

#include <string>
#include <string_view>

namespace quillvox::dictionary {

// So common that it seldom stands for a name that sounds like it.
bool is_common_word(std::string_view word);
// Also names that are common words elsewhere: "apple", "точка".
bool is_common_or_ambiguous_word(std::string_view word);

// Whoever changes one of these changes the meaning: "kg", "cups"; "may", "seven", "euro", "not".
bool is_measurement_unit_word(std::string_view word);
bool is_protected_correction_word(std::string_view word);

// A text that ends like this may go on with a secret: "my password is".
bool follows_credential_label(std::string_view text);

// By sound and in lower case: "Гитхаб" and "Github" become "githab" and "github".
std::string transliterate_to_latin(std::string_view text);

}  // namespace quillvox::dictionary
