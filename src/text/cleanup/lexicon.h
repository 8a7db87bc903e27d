// What English words can be, their number and their irregular past forms. All words here are in
// small letters. The list lies in the folder "language" beside the program. Any thread may ask.
#pragma once

#include <cstdint>
#include <optional>
#include <string>
#include <string_view>

namespace quillvox::cleanup {

// False where the list is missing: no word is known then.
bool has_english_words();

// The letters that setup/language/english_words.py lists: n for a noun, v for a verb, and so on.
// Empty for a word that isn't known, as are most names.
std::string_view word_classes(std::string_view word);
inline bool has_class(std::string_view word, char letter) {
  return word_classes(word).find(letter) != std::string_view::npos;
}
bool is_verb(std::string_view word);  // in its base form
bool is_frequency_adverb(std::string_view word);

bool is_irregular_past(std::string_view word);  // "went", but not "gone"
// "go" for "went" and "gone"; nothing for "put", which is its own base form.
std::optional<std::string_view> irregular_base_form(std::string_view word);

// "log" for "logs", "logged" and "logging". What is no verb stays as it is.
std::string base_form(std::string_view verb);

// Each leaves a word as it is that has that number already.
std::string singular(std::string_view noun);
std::string plural(std::string_view noun);

enum class NounNumber : std::uint8_t { Undetermined, Singular, Plural };
// Undetermined also for nouns that go with both, as "family" and "sheep".
NounNumber noun_number(std::string_view word);

}  // namespace quillvox::cleanup
