/*
 * Completes the punctuation of a text of three lines that begin with fixed ordinal markers, in
 * English or Russian: a comma behind the marker and a full stop at the end. The text is checked as
 * a whole first, then line by line, and each line must also read as a short instruction. It's all
 * or nothing: one line that doesn't fit gives no result. Places are offsets into the unchanged
 * text, and the edits are applied to a copy at the end.
 */
#include "text/cleanup/enumeration.h"

#include <algorithm>
#include <vector>

namespace quillvox::cleanup {
namespace {

using std::string_view;

constexpr std::size_t kLongestText = 4096;  // in bytes

bool can_be_enumeration(const Piece& piece) {
  static constexpr std::u32string_view kQuotationMarks = U"\"'«»‘’“”„";
  string_view text = piece.text;
  // The size is tested first, so that a long text isn't scanned. The plain apostrophe is among the
  // quotation marks, so a text with "don't" is left alone.
  return text.size() <= kLongestText && piece.is_whole() && piece.quotes.is_outside() &&
         all_characters(text, [](char32_t each) { return !kQuotationMarks.contains(each); }) &&
         std::ranges::all_of(piece.protected_spans, [&](const Span& span) {
           return is_range_of(text, span.start, span.end) &&
                  !text.substr(span.start, span.end - span.start).contains('\n');
         });
}

}  // namespace

bool is_action_instruction(string_view text, Language language) {
  static constexpr string_view kOpenEnglish[] = {
      "a",    "or",   "if",    "to",    "in",    "on",     "at",     "of",
      "by",   "an",   "and",   "but",   "for",   "the",    "then",   "when",
      "with", "from", "where", "after", "until", "unless", "before", "because"};
  static constexpr string_view kOpenRussian[] = {
      "и",   "а",    "в",    "к",    "с",     "о",     "но",    "во",    "ко",    "на",
      "со",  "по",   "за",   "до",   "об",    "из",    "или",   "что",   "под",   "над",
      "для", "либо", "если", "пока", "затем", "потом", "когда", "чтобы", "перед", "после"};
  const std::size_t space = text.find(' ');
  if (space == text.npos) return false;
  string_view verb = text.substr(0, space), rest = text.substr(space + 1);
  if (text.ends_with("...") || text.ends_with("…")) return false;
  const auto words = split_words(rest);
  // A last word such as "the" or "и" shows that the sentence goes on, so "send it to the" is
  // refused.
  const std::string last = words.empty() ? "" : lower_case(trim_end(words.back(), U".!?"));

  if (language == Language::Russian) {
    return is_one_of(verb, {"сверь", "проверь", "отправь", "сохрани", "передай", "скопируй"}) &&
           is_letter(first_character(rest)) && !is_one_of(last, kOpenRussian);
  }
  // "send it." passes by its object alone; "send the report" passes by its first word; "send
  // reports" is refused.
  string_view object = trim_end(rest, U".!?");
  return is_one_of(verb, {"copy", "keep", "save", "send", "check", "verify", "archive"}) &&
         !is_one_of(last, kOpenEnglish) &&
         (is_one_of(object, {"it", "them"}) ||
          (words.size() > 1 && is_one_of(words[0], {"the", "it", "them", "your", "our", "my",
                                                    "this", "that", "a", "an"})));
}

std::optional<std::string> format_enumerations(const Piece& piece) {
  if (!can_be_enumeration(piece)) return {};
  static constexpr string_view kEnglish[] = {"First", "Second", "Finally"};
  static constexpr string_view kRussian[] = {"Во-первых", "Во-вторых", "В-третьих"};
  string_view text = piece.text;
  // Anything that doesn't begin with "First" is tried as Russian and fails at the first marker if
  // it isn't.
  const Language language = text.starts_with(kEnglish[0]) ? Language::English : Language::Russian;
  const auto is_protected = [&](std::size_t place) {
    return std::ranges::any_of(piece.protected_spans, [&](const Span& span) {
      // Both edges of a span are free: with 5 to 9, only 6, 7 and 8 are protected.
      return span.start < place && place < span.end;
    });
  };

  std::string result(text);
  Edits edits;
  string_view rest = text;
  const auto place_of = [&](const char* here) {
    return static_cast<std::size_t>(here - text.data());
  };
  for (string_view marker : language == Language::English ? kEnglish : kRussian) {
    // The last line may have no line break; both minimums keep the views inside the text then.
    const std::size_t end = std::min(rest.find('\n'), rest.size());
    string_view item = rest.substr(0, end);
    rest.remove_prefix(std::min(end + 1, rest.size()));
    // Without the "\r" the full stop goes in front of it and not between it and "\n".
    if (item.ends_with('\r')) item.remove_suffix(1);
    if (!item.starts_with(marker)) return {};
    item.remove_prefix(marker.size());
    if (item.starts_with(", ")) {
      item.remove_prefix(2);
    } else if (item.starts_with(' ') && !is_protected(place_of(item.data()))) {
      // For "First send it" the comma goes in at 5, in front of the space.
      edits.insert(place_of(item.data()), ",");
      item.remove_prefix(1);
    } else {
      return {};
    }
    // Further spaces at either end of the item are refused, not removed.
    if (trim(item) != item || !is_action_instruction(item, language)) return {};
    if (ends_with_any(item, kSentenceEnds)) continue;
    const std::size_t behind = place_of(item.data() + item.size());
    if (!is_letter(last_character(item)) || is_protected(behind)) return {};
    edits.insert(behind, ".");
  }
  // Refuses text behind the third line, though one final line break is allowed, and a text that
  // needs no change.
  if (!rest.empty() || edits.empty()) return {};
  edits.apply(result);
  return result;
}

}  // namespace quillvox::cleanup
