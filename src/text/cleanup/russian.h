// Russian prose: sentence breaks and commas that recognition leaves out, and words that it heard in
// the wrong form. Needs the dictionary of morphology.h and does nothing without it.
#pragma once

#include <string>

namespace quillvox::cleanup {

// "пять рубль", "мы пошёл", "дом который стоит". For texts without protected markup. Leaves those
// alone that hold Latin letters, line breaks or brackets.
void apply_russian_prose_rules(std::string& text);

}  // namespace quillvox::cleanup
