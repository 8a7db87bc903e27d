/*
 * Looks for Russian phrases of three words in which the middle one joins two days or two
 * infinitives; one match is enough.
 */
#include "local_editor/policy.h"

#include "cleanup/vocabulary.h"

namespace quillvox::local_editor {
namespace {

using cleanup::Language;
using std::string_view;

bool is_day(string_view word) {
  return cleanup::ordinal_day_value(word, Language::Russian).has_value();
}
bool is_weekday(string_view word) {
  return cleanup::is_weekday(word, Language::Russian);
}
bool is_infinitive(string_view word) {
  return word.ends_with("ть") || word.ends_with("ти") || word.ends_with("ться");
}

}  // namespace

bool has_protected_wording(const cleanup::Piece& piece) {
  // Joined with its surroundings, so that a phrase that crosses the edge of the piece is found
  // too.
  const std::string text = std::string(piece.before).append(piece.text).append(piece.after);
  const cleanup::WordTokens words = cleanup::tokenize_words(text);
  // The middle word needs a neighbour on both sides; writing i + 1 keeps an empty list from
  // wrapping below zero.
  for (std::size_t i = 1; i + 1 < words.size(); ++i) {
    const string_view left = words[i - 1].lower, word = words[i].lower, right = words[i + 1].lower;
    const auto both = [&](bool (*test)(string_view)) { return test(left) && test(right); };
    if ((word == "или" || word == "либо") && (both(is_day) || both(is_weekday))) return true;
    if (word == "нельзя" && both(is_infinitive)) return true;
  }
  return false;
}

}  // namespace quillvox::local_editor
