// Marks and line breaks that the speaker asked for.
#pragma once

#include <string>
#include <string_view>

namespace quillvox::cleanup {

// "Hello comma World", "See you soon, new paragraph, kind regards", "Ты идёшь вопросительный знак".
// Where such words belong to the sentence they stay: "the notice period", "start a new paragraph".
// A text that begins with a line break has it said first, for what stands before the caret.
std::string apply_spoken_marks(std::string_view text);

// The same for a whole text, which may also be an address or a list.
std::string apply_spoken_punctuation(std::string_view text);

// What a line that has no mark at its end gets there when another one follows: a comma behind "Dear
// Anna" and "Kind regards", nothing behind "Milk", and a full stop behind a sentence.
std::string_view mark_before_break(std::string_view line);

}  // namespace quillvox::cleanup
