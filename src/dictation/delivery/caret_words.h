// What stands around the place where a text will go. Its words tell what the user writes about.
#pragma once

#include <string>
#include <string_view>
#include <vector>

#include "dictation/delivery/target_watch.h"

namespace quillvox::delivery {

// The field's text on both sides of what an insertion would replace: up to so many characters.
struct Sides {
  desktop::Accessibility::Range place;
  std::string before, after;
};
std::optional<Sides> read_sides(desktop::Accessibility& accessibility,
                                const desktop::AccessibleElement& field, int most_before,
                                int most_after);

// What a text field holds on one side of the caret, or less.
struct SideText {
  std::string_view text;
  bool cut = false;  // there is more at its far end
};

// The nearest first, each once. None at all beside a word like "password".
std::vector<std::string> words_near_caret(SideText before, SideText after);

// Waits for the target's program, for a second and a half at most. Nothing where it tells nothing.
std::vector<std::string> read_words_near_caret(desktop::Accessibility& accessibility,
                                               const TargetWatch& place);

// What is selected in the field. Waits as long; nothing where nothing is, or nobody tells.
std::optional<std::string> read_selection(desktop::Accessibility& accessibility,
                                          const TargetWatch& place);

}  // namespace quillvox::delivery
