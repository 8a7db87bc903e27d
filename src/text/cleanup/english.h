// English grammar: what recognition gets wrong in the number of verbs and nouns. Both change the
// text only where the sentence leaves no doubt.
#pragma once

#include <string>

namespace quillvox::cleanup {

// "the managers has left", "she need help", "did you went", "this tickets are late".
void fix_subject_verb_agreement(std::string& text);
// "three ticket", "one tickets". For texts without protected markup.
void fix_noun_number_after_quantity(std::string& text);

}  // namespace quillvox::cleanup
