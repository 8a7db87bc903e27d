/*
 * Turns a spoken Russian request into one of six instructions and carries it out on the selected
 * text by fixed rules. parse_voice_instruction recognises the request; apply_voice_instruction
 * picks the carry_out for its type and compares the result with the language model's reply. A
 * carry_out returns nothing if the request doesn't fit the selection in exactly one way, and that
 * becomes Refused. The text returned is the one computed here, and only if the reply amounts to
 * the same.
 */
#include "text/editor/voice_edit.h"

#include <unicode/unistr.h>

#include <algorithm>
#include <vector>

#include "base/pattern.h"
#include "text/cleanup/units.h"
#include "text/cleanup/vocabulary.h"
#include "text/editor/replies.h"

namespace quillvox::editor {
namespace {

using cleanup::lower_case;
using std::string_view;
using Result = std::optional<std::string>;
using Words = std::vector<string_view>;

// The groups of a pattern that the whole text fits; a group that took no part is empty.
std::vector<std::string> match(const char* pattern, string_view text) {
  // An empty vector means that the text doesn't fit, so callers ask empty() before they take a
  // group. They count the groups from 1.
  const auto found = base::Pattern(pattern).match(text);
  if (!found) return {};
  return {found->groups.begin(), found->groups.end()};
}

bool is_month_day(string_view text) {
  const auto day = cleanup::parse_decimal_u16(text);
  return day && *day >= 1 && *day <= 31;
}

// The units are views into the text, spaces and marks included. Callers rely on that when they
// compute a place from a unit's pointer.
Words units_of(string_view text) {
  return cleanup::split_at(text, cleanup::unit_boundaries(text));
}
bool is_word(string_view unit) {
  return !cleanup::all_characters(unit,
                                  [](char32_t each) { return !cleanup::is_alphanumeric(each); });
}

// Whole units are compared, so "кот" isn't touched within "котёл". A selection without the word
// comes back unchanged, whereas the other edits refuse if they find nothing to change.
Result carry_out(const ReplaceWordEverywhere& edit, string_view selection) {
  const std::string from = lower_case(edit.from);
  std::string result;
  for (string_view unit : units_of(selection)) {
    // The spelling that was said takes the new word as it is. Without keep_case, other spellings
    // stay as they are.
    if (unit == edit.from) {
      result += edit.to;
    } else if (!edit.keep_case || lower_case(unit) != from) {
      result += unit;
    } else if (cleanup::all_characters(unit, cleanup::is_uppercase)) {
      // toUTF8String appends to the result. With "кот" and "пёс", "КОТ" becomes "ПЁС" here, and
      // "Кот" becomes "Пёс" in the next branch.
      icu::UnicodeString::fromUTF8(edit.to).toUpper().toUTF8String(result);
    } else if (unit == cleanup::with_upper_first(from)) {
      result += cleanup::with_upper_first(edit.to);
    } else {
      return {};  // "кОт": nobody knows how to write the other word
    }
  }
  return result;
}

Result carry_out(const ReplaceInFirstSentence& edit, string_view selection) {
  // Without such a mark the whole selection is the sentence, since substr accepts npos as a
  // length.
  const string_view sentence = selection.substr(0, selection.find_first_of("\n.!?"));
  const Words units = units_of(sentence);
  const auto found = std::ranges::find(units, string_view(edit.from));
  // The word must stand there exactly once, in the same case. This check also ensures that `found`
  // may be dereferenced below.
  if (std::ranges::count(units, string_view(edit.from)) != 1) return {};
  std::string result(selection);
  // The unit points into the selection, and the copy has the same layout, so the distance between
  // the pointers is the place in both.
  return result.replace(static_cast<std::size_t>(found->data() - selection.data()), found->size(),
                        edit.to);
}

// The number between two words that only stand together once: "встречу 12 мая".
Result replace_number(string_view selection, string_view before, string_view after,
                      bool (*fits)(string_view), string_view number) {
  const Words units = units_of(selection);
  std::optional<string_view> found;
  // Written as i + 4, because size() - 4 would wrap around with fewer than five units.
  for (std::size_t i = 0; i + 4 < units.size(); ++i) {
    // Five units in a row: word, single space, number, single space, word. `before` and `after`
    // must be in lower case already, as the parser supplies them.
    const bool is_there = units[i + 1] == " " && units[i + 3] == " " &&
                          lower_case(units[i]) == before && lower_case(units[i + 4]) == after &&
                          cleanup::digits_only(units[i + 2]) && fits(units[i + 2]);
    if (!is_there) continue;
    // With a second such place it would be unclear which number is meant.
    if (found) return {};
    found = units[i + 2];
  }
  if (!found) return {};
  std::string result(selection);
  return result.replace(static_cast<std::size_t>(found->data() - selection.data()), found->size(),
                        number);
}
Result carry_out(const MoveOnly& edit, string_view selection) {
  return replace_number(selection, edit.item, edit.month, is_month_day, edit.day);
}
// Any old amount will do, so `fits` accepts everything: "доставку 300 рублей" with the amount 500
// becomes "доставку 500 рублей". The currency has to be the same word in the text.
Result carry_out(const ChangePrice& edit, string_view selection) {
  return replace_number(
      selection, edit.item, edit.currency, [](string_view) { return true; }, edit.amount);
}

Result carry_out(const DateOnSeparateLine&, string_view selection) {
  constexpr string_view kDate = " Дата: ";
  const std::size_t place = selection.find(kDate);
  // Refuses if the date is missing or there are two of them.
  if (place == selection.npos || selection.find(kDate, place + 1) != selection.npos) return {};
  std::string result(selection);
  // `place` is that of the space in front, which the line break replaces: "Встреча. Дата: 5 мая"
  // keeps its length.
  result[place] = '\n';
  return result;
}

Result carry_out(const ArrangeParagraphsByTimeOfDay&, string_view selection) {
  // "\r\n\r\n" doesn't contain "\n\n", so it has to be looked for separately. The paragraphs are
  // joined again with the same separator.
  const string_view separator = selection.contains("\r\n\r\n") ? "\r\n\r\n" : "\n\n";
  std::vector<std::pair<int, string_view>> paragraphs;
  for (string_view rest = selection;;) {
    const std::size_t end = rest.find(separator);
    const string_view paragraph = rest.substr(0, end);
    const Words units = units_of(paragraph);
    // Skips marks such as an opening quotation mark or a dash in front of the first word.
    const auto first = std::ranges::find_if(units, is_word);
    const std::string time = first == units.end() ? "" : lower_case(*first);
    const int order = time == "утром"                    ? 0
                      : time == "днём" || time == "днем" ? 1
                      : time == "вечером"                ? 2
                                                         : -1;
    // One paragraph without a time of day refuses the whole edit. So does an empty one, as a
    // separator at the very end leaves.
    if (order < 0) return {};
    paragraphs.emplace_back(order, paragraph);
    if (end == rest.npos) break;
    rest.remove_prefix(end + separator.size());
  }
  std::ranges::sort(paragraphs, {}, &std::pair<int, string_view>::first);
  std::string result;
  for (std::size_t i = 0; i < paragraphs.size(); ++i) {
    // Sorting has made equal times neighbours. Two paragraphs for the same time are refused, since
    // nothing says which comes first.
    if (i > 0 && paragraphs[i].first == paragraphs[i - 1].first) return {};
    if (i > 0) result += separator;
    result += paragraphs[i].second;
  }
  if (paragraphs.size() < 2) return {};
  return result;
}

}  // namespace

std::optional<VoiceInstruction> parse_voice_instruction(string_view spoken) {
  // For an empty text, or one of full stops alone, npos + 1 is 0 and nothing remains.
  const string_view said = spoken.substr(0, spoken.find_last_not_of('.') + 1);
  const std::string lower = lower_case(said);
  // Nobody says the quotation marks, and the recogniser seldom writes them.
  if (auto found = match("(?i)замени во вс[её]м тексте слово [«\"]?([\\p{L}\\p{N}_]+)[»\"]? на "
                         "[«\"]?([\\p{L}\\p{N}_]+)[»\"]?(, сохраняя регистр и остальные слова)?",
                         said);
      !found.empty() && found[1] != found[2]) {
    // The words come from `said`, not `lower`, because carry_out needs their spelling. Replacing a
    // word with itself isn't taken as a request.
    return ReplaceWordEverywhere{!found[3].empty(), found[1], found[2]};
  }
  if (auto found =
          match("(?i)в первой фразе замени ([\\p{L}\\p{N}_]+) на ([\\p{L}\\p{N}_]+)", said);
      !found.empty()) {
    return ReplaceInFirstSentence{found[1], found[2]};
  }
  // Matched against `lower`, as replace_number needs it. "перенеси только встречу на 12 мая" gives
  // "встречу", "12" and "мая"; the month serves to find the old date, and only the day is changed.
  if (auto found = match("перенеси только ([а-яё]+) на ([0-9]{1,2}) ([а-яё]+)", lower);
      !found.empty() && is_month_day(found[2]) &&
      cleanup::match_month_name(found[3], cleanup::Language::Russian)) {
    return MoveOnly{found[1], found[2], found[3]};
  }
  // "стоимость доставки", which the text may call "доставку".
  if (auto found =
          match("измени стоимость ([а-яё]{3,})и на ([0-9]{1,12}) (рублей|евро|долларов)", lower);
      !found.empty()) {
    // The pattern keeps the final "и" out of the group, so "доставки" gives "доставк" and then
    // "доставку".
    return ChangePrice{found[1] + "у", found[2], found[3]};
  }
  if (lower == "поставь дату на отдельную строку") return DateOnSeparateLine();
  if (lower ==
      "расположи абзацы по времени суток от утра до вечера. сохрани все предложения дословно") {
    return ArrangeParagraphsByTimeOfDay();
  }
  return {};
}

std::expected<std::string, Failure> apply_voice_instruction(const VoiceInstruction& instruction,
                                                            string_view selection,
                                                            string_view reply,
                                                            std::uint64_t segment) {
  // Carried out before the reply is read: a request that doesn't fit is Refused even if the reply
  // is malformed.
  auto result =
      std::visit([&](const auto& edit) { return carry_out(edit, selection); }, instruction);
  if (!result) return std::unexpected(Failure::Refused);
  const auto answer = records::from_json<SelectionReply>(reply);
  // The reply must be for this version and segment, and have a text exactly when it decides to
  // replace.
  if (!answer || answer->version != kReplyVersion || answer->segment != segment ||
      answer->text.has_value() != (answer->decision == SelectionDecision::Replace)) {
    return std::unexpected(Failure::Malformed);
  }
  // A reply without a text stands for the unchanged selection. It agrees only if the edit changed
  // nothing, as when the word to replace doesn't occur.
  if (answer->text.value_or(std::string(selection)) != *result) {
    return std::unexpected(Failure::Refused);
  }
  return std::move(*result);
}

}  // namespace quillvox::editor
