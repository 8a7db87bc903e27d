// The dictionary of Russian word forms: what a written word can be, and its other forms. It lies in
// the folder "language" beside the program, is opened at the first question and read where it lies.
// Any thread may ask.
#pragma once

#include <cstdint>
#include <optional>
#include <string>
#include <string_view>
#include <vector>

namespace quillvox::cleanup {

// What a form is, by OpenCorpora's names, each of four letters: "NOUN,inan,femn sing,nomn".
class Tag {
 public:
  Tag() = default;
  explicit Tag(std::string_view text) : text_(text) {}

  // It has each of these, as in "NOUN gent".
  bool has(std::string_view names) const;
  // The one that it has of these; empty when it has none.
  std::string_view one_of(std::string_view names) const;
  std::string_view text() const { return text_; }

 private:
  std::string_view text_;
};

inline constexpr std::string_view kCases = "ablt accs datv gent loct nomn voct";
inline constexpr std::string_view kNumbers = "plur sing";
inline constexpr std::string_view kGenders = "femn masc neut";
inline constexpr std::string_view kTenses = "futr past pres";
inline constexpr std::string_view kPersons = "1per 2per 3per";

// One thing that a word can be.
struct Parse {
  std::string word;  // with its "ё", however it was written
  std::string normal_form;
  Tag tag;
  std::uint16_t paradigm = 0, form = 0;  // its place in the dictionary
  bool guessed = false;                  // by the ending: the dictionary doesn't have the word
};
using Parses = std::vector<Parse>;
bool is_proper_name(const Parse& parse);  // of a person, a place, a company
bool is_common_noun(const Parse& parse);

constexpr bool is_small_russian_letter(char32_t character) {
  return (character >= U'а' && character <= U'я') || character == U'ё';
}

// False where the dictionary is missing or damaged: no word has any parses then.
bool has_russian_dictionary();

// Abbreviations and slips that the dictionary lists too are left out. What it doesn't know is
// judged by its ending. Empty for a word with anything but Russian letters.
Parses parse_russian_word(std::string_view word);
// All forms of the parse's word, the normal form first.
Parses forms_of(const Parse& parse);
// The form with these names that is otherwise most like the parse.
std::optional<Parse> inflect(const Parse& parse, std::string_view names);

}  // namespace quillvox::cleanup
