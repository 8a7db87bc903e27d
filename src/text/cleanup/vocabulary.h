// The words that several rules know, English and Russian: one table each for numbers, months,
// weekdays and units. Words are compared with lower-case words that have no marks behind them.
#pragma once

#include <cstdint>
#include <optional>
#include <span>
#include <string>
#include <string_view>

#include "text/cleanup/text.h"

namespace quillvox::cleanup {

enum class Language { English, Russian };

// Hesitations, requests and conditions.
bool is_filler_token(const WordToken& token);  // "um", but not "UM" or "um?"
bool is_request_verb(std::string_view word);
bool is_request_or_ask_verb(std::string_view word);
bool is_need_or_order_verb(std::string_view word);
bool is_can_you_word(std::string_view word);  // "можешь" and the like, which hold their "you"
bool any_can_you_word_after(const WordTokens& tokens, std::size_t skip);
bool has_condition_word(const WordTokens& tokens);
bool has_back_reference(const WordTokens& tokens);
bool contains_word_pair(const WordTokens& tokens, std::string_view first, std::string_view second);
bool is_email_label(std::string_view word);         // as written: "email:"
bool is_sentence_connector(std::string_view word);  // no sentence ends with it: "and", "the"

// Numbers.
std::optional<std::uint32_t> number_word_value(std::string_view word, Language language);
std::optional<std::uint16_t> parse_decimal_u16(std::string_view text);
// 0 to 20 in either language, or digits.
std::optional<std::uint16_t> parse_small_number(std::string_view word);
bool is_number_word(std::string_view word);
bool is_number_or_hedge_word(std::string_view word);  // also "maybe", "not", "don't"

// Days: "fifth" and "пятого", 1 to 20 and 30.
std::optional<std::uint16_t> ordinal_day_value(std::string_view word, Language language);
bool is_weekday(std::string_view word, Language language);  // "monday", "среду"
struct Month {
  std::string_view english;  // "January"
  std::string_view russian;  // "января"
  std::uint16_t last_day;    // the longest February's
};
const Month* match_month_name(std::string_view word, Language language);
bool is_valid_month_day(std::string_view month, std::string_view day, Language language);

// Units.
bool is_unit_word(std::string_view word, Language language);
bool is_cents_word(std::string_view word);
bool is_count_unit_word(std::string_view word);

// What a short phrase tells: two phrases with equal slots can correct one another.
enum class SlotKind { ClockTime, HourPhrase, Weekday, Date, Quantity };
struct Slot {
  SlotKind kind;
  std::string label;  // its preposition, language or unit
  std::string unit;   // of an hour phrase
  bool operator==(const Slot&) const = default;
};
using Words = std::span<const std::string_view>;
bool is_clock_time(std::string_view word, std::string_view preposition);
// Two classifications for two sets of repairs. They use different labels: never compare a slot of
// one with a slot of the other.
std::optional<Slot> classify_time_phrase(Words words);
std::optional<Slot> classify_repair_slot(Words words);

// Words and clauses around a correction.
bool is_slot_follower_word(std::string_view word);
bool is_case_preposition(std::string_view word);
bool is_language_phrase(std::string_view preposition, std::string_view word);
bool is_name_word(std::string_view word);  // as written: "John"
bool is_plain_content_word(std::string_view word);
bool all_plain_content_words(Words words);
bool all_plain_words(std::string_view text);
bool all_plain_words_without_link(std::string_view text);
bool is_plain_event_clause(std::string_view clause, bool want_meeting_verb);
bool is_unit_phrase_tail(std::string_view unit, Words following);
// How long the text is without its last words; nothing if it has fewer.
std::optional<std::size_t> strip_last_words(std::string_view text, int count);

}  // namespace quillvox::cleanup
