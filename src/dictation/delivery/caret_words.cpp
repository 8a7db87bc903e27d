/*
 * Picks words from the text around a caret, and reads what is selected in a field.
 * read_words_near_caret() gets both sides through read_sides() and works out which of them were
 * cut short; words_near_caret() then drops broken words and filters the rest, without asking any
 * program. The place's retirement is checked after the field's program was asked, since the target
 * may be given up during the wait.
 */
#include "dictation/delivery/caret_words.h"

#include <algorithm>

#include "text/cleanup/text.h"

namespace quillvox::delivery {
namespace {

using std::string_view;

constexpr int kMostBefore = 600, kMostAfter = 200;  // characters
constexpr std::size_t kMostWords = 48;

// The space goes too: "lo world" becomes "world". A text without a space becomes empty, as it may
// be one broken word.
void drop_first_word(string_view& text) {
  std::size_t place = 0;
  while (place < text.size() && !cleanup::is_space(cleanup::next_character(text, place))) {
  }
  text.remove_prefix(place);
}
void drop_last_word(string_view& text) {
  std::size_t place = text.size();
  while (place > 0 && !cleanup::is_space(cleanup::previous_character(text, place))) {
  }
  text = text.substr(0, place);
}

// No numbers, which may be secrets, and nothing that is no word.
bool is_plain_word(string_view word) {
  // "covid19" passes; "2024" has no letter, and "code12345" has five digits.
  std::size_t digits = 0, letters = 0;
  const bool is_plain = cleanup::all_characters(word, [&](char32_t character) {
    digits += cleanup::is_digit(character);
    letters += cleanup::is_letter(character);
    return cleanup::is_digit(character) || cleanup::is_letter(character) || character == '-';
  });
  const std::size_t length = cleanup::count_characters(word);
  return is_plain && letters > 0 && digits <= 4 && length >= 2 &&
         length <= (digits > 0 ? 20 : 40) && !word.starts_with('-') && !word.ends_with('-') &&
         !word.contains("--");
}

bool names_secret(string_view word) {
  return cleanup::is_one_of(cleanup::lower_case(word),
                            {"otp", "pin", "token", "secret", "password", "passcode", "пин",
                             "токен", "пароль", "секрет"});
}

}  // namespace

std::vector<std::string> words_near_caret(SideText before, SideText after) {
  if (before.cut) drop_first_word(before.text);
  if (after.cut) drop_last_word(after.text);
  // The caret stands inside a word, as in "dicta|tion". Neither half is a word of the user's, so
  // both go.
  if (cleanup::is_alphanumeric(cleanup::last_character(before.text)) &&
      cleanup::is_alphanumeric(cleanup::first_character(after.text))) {
    drop_last_word(before.text);
    drop_first_word(after.text);
  }
  auto left = cleanup::split_words(before.text);
  // Now index 0 is the word nearest to the caret on both sides. Around "one two | three four" the
  // result is two, three, one, four.
  std::ranges::reverse(left);
  auto right = cleanup::split_words(after.text);

  std::vector<std::string> words;
  for (std::size_t i = 0; i < std::max(left.size(), right.size()); ++i) {
    for (const auto* side : {&left, &right}) {
      if (i >= side->size()) continue;
      constexpr std::u32string_view kAround = U".,;:!?\"«»()“”‘’";
      const string_view word = cleanup::trim_start(cleanup::trim_end((*side)[i], kAround), kAround);
      if (!is_plain_word(word)) continue;
      // Gives up the words gathered so far as well. The loop therefore runs on when the list is
      // full: a telling word further out must still empty it.
      if (names_secret(word)) return {};
      if (words.size() < kMostWords && std::ranges::count(words, word) == 0) {
        words.emplace_back(word);
      }
    }
  }
  return words;
}

std::vector<std::string> read_words_near_caret(desktop::Accessibility& accessibility,
                                               const TargetWatch& place) {
  const auto field = place.field();
  const auto sides =
      field ? read_sides(accessibility, *field, kMostBefore, kMostAfter) : std::nullopt;
  if (!sides || place.retirement_reason()) return {};
  const auto& [range, before, after] = *sides;
  // The side before is cut when text was left unread: a caret at 601 starts the reading at 1. How
  // long the text after is isn't known, so a full 200 units count as cut, which costs at most one
  // whole word.
  return words_near_caret({before, range.from > kMostBefore},
                          {after, desktop::utf16_units(after) >= std::size_t(kMostAfter)});
}

std::optional<std::string> read_selection(desktop::Accessibility& accessibility,
                                          const TargetWatch& place) {
  const auto field = place.field();
  const auto range = field ? accessibility.selection(*field) : std::nullopt;
  if (!range || range->from == range->to || place.retirement_reason()) return {};
  return accessibility.text(*field, range->from, range->to);
}

std::optional<Sides> read_sides(desktop::Accessibility& accessibility,
                                const desktop::AccessibleElement& field, int most_before,
                                int most_after) {
  const auto place = accessibility.selection(field);
  if (!place) return {};
  const auto& [from, to] = *place;
  // Near the start there is less to read: a caret at 50 gives 0 to 50.
  auto before = accessibility.text(field, std::max(0, from - most_before), from);
  auto after = accessibility.text(field, to, to + most_after);
  if (!before || !after) return {};
  return Sides{*place, std::move(*before), std::move(*after)};
}

}  // namespace quillvox::delivery
