/*
 * Replaces what a speaker corrected within one sentence: the old words and the cue are dropped,
 * and the new words take their place. At the full level a cue is first sought among the word
 * tokens. If that gives nothing, and at the light level at once, the sentence is split at a cue
 * behind a comma into the text before and after, and the repair functions try this pair in a fixed
 * order. Words are mostly compared in lower-case copies, while the result is cut from the original
 * text. An empty result means that no repair was sure enough.
 */
#include "text/cleanup/repairs.h"

#include <algorithm>
#include <vector>

#include "text/cleanup/lexicon.h"
#include "text/cleanup/morphology.h"
#include "text/cleanup/phrase.h"
#include "text/cleanup/vocabulary.h"

namespace quillvox::cleanup {
namespace {

using std::string_view;
using Result = std::optional<std::string>;

std::string joined(string_view first, string_view second, string_view third = {}) {
  return std::string(first).append(second).append(third);
}
string_view without_full_stop(string_view text) {
  return text.ends_with('.') ? text.substr(0, text.size() - 1) : text;
}
std::optional<Slot> time_phrase(string_view preposition, string_view word) {
  const string_view words[] = {preposition, word};
  return classify_time_phrase(words);
}
std::optional<Slot> repair_slot(string_view first, string_view second) {
  const string_view words[] = {first, second};
  return classify_repair_slot(words);
}

// The text without its last words, and these in lower case.
struct Ending {
  // A view of the caller's text, which must outlive this object. It stays empty, like the words,
  // when strip_last_words gives no length.
  string_view head;  // with the space behind it
  std::string lower;
  // Views into lower, not into the caller's text, so they can't be used for offsets in the
  // sentence.
  std::vector<string_view> words;

  Ending(string_view text, std::size_t count) {
    text = trim_end(text);
    auto length = strip_last_words(text, static_cast<int>(count));
    if (!length) return;
    head = text.substr(0, *length);
    lower = lower_case(text.substr(*length));
    words = split_words(lower);
  }
  // A copy would get its own lower, but words that still point into the first object's. With this
  // declared there is no implicit move either.
  Ending(const Ending&) = delete;
};

// Corrections among the words of a sentence, with commas or without: "5 boxes, no, 6 boxes".
class WordRepair {
 public:
  explicit WordRepair(string_view text) : text_(text), tokens_(tokenize_words(text)) {}

  // Tries the longest new phrase first, so that "6 boxes" is looked at before "6" alone. The first
  // length that could be a slot decides: if replace_slot refuses it, no shorter one is tried.
  // Where no length fits, a bare count may still be replaced, but not behind a short cue.
  Result repair() {
    if (!find_cue()) return {};
    for (std::size_t count = std::min<std::size_t>(3, after_.size()); count > 0; --count) {
      if (can_be_new_slot(count)) return replace_slot(count);
    }
    return is_short_cue_ ? Result() : replace_count();
  }

 private:
  string_view word(std::size_t i) const {
    return i < tokens_.size() ? string_view(tokens_[i].lower) : string_view();
  }
  // Counted back from the cue: 1 is the word in front of it.
  string_view word_before(std::size_t distance) const {
    // The distance is checked first because the subtraction is unsigned and would wrap near the
    // start of the sentence.
    return distance <= cue_ ? word(cue_ - distance) : string_view();
  }
  string_view text_before(std::size_t i) const { return text_.substr(0, tokens_[i].start); }
  string_view text_after() const { return text_.substr(tokens_[after_start_].start); }

  std::size_t length_of_cue(std::size_t i) const;
  bool find_cue();
  bool can_be_new_slot(std::size_t count) const;
  std::optional<SlotKind> corrected_kind(std::size_t count, Words old_words) const;
  Result replace_slot(std::size_t count) const;
  Result replace_count() const;

  string_view text_;
  WordTokens tokens_;
  std::size_t cue_ = 0, after_start_ = 0;  // the first token of the cue; the first one behind it
  bool is_short_cue_ = false;              // one that can have other meanings
  // The words behind the cue as views into tokens_. find_cue fills them, so it has to succeed
  // before the other steps run.
  std::vector<string_view> after_;
};

// In words; 0 for none.
std::size_t WordRepair::length_of_cue(std::size_t i) const {
  // Built once and shared by later calls. The order counts: the first phrase that matches at this
  // word sets the length of the cue.
  static const Phrase kCues[] = {Phrase("sorry? i mean"), Phrase("make that"),
                                 Phrase("ой|хотя нет"),
                                 Phrase("ой|sorry|поправка|correction|точнее|вернее")};
  for (const Phrase& cue : kCues) {
    if (const auto found = cue.match(tokens_, i)) return found->end - i;
  }
  // A plain "no" is a cue only between two commas, as in "5 boxes, no, 6 boxes". In "there are no
  // boxes" it is an ordinary word.
  const bool is_no = is_one_of(word(i), {"no", "нет"}) && i > 0 &&
                     tokens_[i - 1].raw.ends_with(',') && tokens_[i].raw.ends_with(',');
  return is_no ? 1 : 0;
}

bool WordRepair::find_cue() {
  // A cue is stepped over as a whole, so that a word inside it isn't taken for a second cue.
  for (std::size_t i = 0, length = 0; i < tokens_.size(); i += std::max<std::size_t>(length, 1)) {
    length = length_of_cue(i);
    if (length == 0 || i == 0) continue;  // the first word has nothing to correct
    if (cue_ > 0) return false;           // which of the two corrects what?
    cue_ = i;
    after_start_ = i + length;
  }
  if (cue_ == 0 || after_start_ >= tokens_.size()) return false;
  // A mark inside the sentence splits it into parts that may not belong together. The last token
  // is left out, since its mark only closes the sentence.
  for (std::size_t i = 0; i + 1 < tokens_.size(); ++i) {
    if (ends_with_any(tokens_[i].raw, ".:;")) return false;
  }
  for (std::size_t i = after_start_; i < tokens_.size(); ++i) {
    // These words link, negate or set a condition, so what follows the cue may be more than a
    // replacement.
    static constexpr string_view kDoubts[] = {"и",  "if",    "or",  "not",    "and",  "не",
                                              "ни", "never", "или", "unless", "либо", "если"};
    if (is_one_of(word(i), kDoubts)) return false;
    after_.push_back(word(i));
  }
  is_short_cue_ = after_start_ == cue_ + 1 && is_one_of(word(cue_), {"no", "ой", "sorry", "нет"});
  // In "At 5, sorry, 6" the cue is token 2 and "at" stands two words before it, so the short cue
  // is refused. In "Meet at 5, sorry, 6" the cue is token 3, and the search goes on.
  return !is_short_cue_ || !is_one_of(word_before(2), {"at", "в", "во"}) || cue_ > 2;
}

// The new words pass as a phrase of their own, as a number with the noun that also stands before
// the cue, or as one word that borrows the old preposition: for "at 5, no, 6" the pair "at", "6"
// is classified. If more words follow, the next one must be able to stand behind a slot.
bool WordRepair::can_be_new_slot(std::size_t count) const {
  if (count < after_.size() && !is_slot_follower_word(after_[count])) return false;
  return classify_repair_slot(Words(after_).first(count)) ||
         (count == 2 && parse_small_number(after_[0]) && after_[1] == word_before(1)) ||
         (count == 1 && repair_slot(word_before(2), after_[0]));
}

// Nothing if the new words can't correct the old ones.
std::optional<SlotKind> WordRepair::corrected_kind(std::size_t count, Words old_words) const {
  const Words new_words = Words(after_).first(count);
  string_view last = word_before(1);
  // The same noun on both sides means that only the number changes. A noun that makes a valid date
  // with day 1 is a month, so "5 May, no, 6 May" is no quantity and goes on to the classification
  // below.
  if (count == 2 && last == new_words[1] && parse_small_number(old_words[0]) &&
      parse_small_number(new_words[0]) && letters_only(last) &&
      !is_valid_month_day(last, "1", Language::English) &&
      !is_valid_month_day(last, "1", Language::Russian) && !is_number_or_hedge_word(last) &&
      !is_one_of(last, {"were", "are", "was", "and", "is", "or"})) {
    return SlotKind::Quantity;
  }
  if (count == 1) {  // "at 5, no, 6"
    auto slot = repair_slot(word_before(2), new_words[0]);
    if (slot && slot == repair_slot(word_before(2), last)) return slot->kind;
  }
  // Without a shared noun or preposition, both sides must be classified by themselves and give
  // equal slots.
  auto slot = classify_repair_slot(new_words);
  if (!slot || slot != classify_repair_slot(old_words)) return {};
  return slot->kind;
}

Result WordRepair::replace_slot(std::size_t count) const {
  // The old phrase is taken to be as long as the new one, so that many words must stand before the
  // cue.
  if (cue_ < count) return {};
  const std::size_t old_start = cue_ - count;
  std::vector<string_view> old_words;
  for (std::size_t i = old_start; i < cue_; ++i) old_words.push_back(word(i));
  auto kind = corrected_kind(count, old_words);
  // Equal words on both sides correct nothing, so the sentence is left alone.
  if (!kind || std::ranges::equal(old_words, Words(after_).first(count))) return {};

  string_view head = text_before(old_start);
  const bool begins_text = trim(head).empty();
  if (!begins_text && !is_plain_event_clause(head, false)) return {};
  const bool is_hour = *kind == SlotKind::HourPhrase;
  if ((is_hour || *kind == SlotKind::ClockTime) && head.contains(',')) return {};
  // An hour phrase needs a cue with a clear meaning and no comma inside either phrase. The last
  // word of each isn't checked, because a comma there separates it from the cue or from what
  // follows.
  if (is_hour) {
    if (is_short_cue_) return {};
    for (std::size_t i = 0; i + 1 < count; ++i) {
      if (tokens_[old_start + i].raw.ends_with(',') || tokens_[after_start_ + i].raw.ends_with(','))
        return {};
    }
  }
  // Everything from the old phrase to the end of the cue falls away. For "5 boxes, no, 6 boxes"
  // the head is empty and "6 boxes" is the whole result; a new first word gets the capital that a
  // sentence needs.
  return begins_text ? capitalized(text_after()) : joined(head, text_after());
}

// "Order 5, correction, 6 apples"
Result WordRepair::replace_count() const {
  // Before the cue stands only a number, so the noun comes from the new side. The example keeps
  // "Order " and goes on with "6 apples".
  if (after_.size() < 2 || !parse_small_number(word_before(1)) || !parse_small_number(after_[0]) ||
      (after_.size() > 2 && !is_slot_follower_word(after_[2]))) {
    return {};
  }
  // The word behind the new number must be something that can be counted: a known unit, an English
  // plural, or a Russian common noun with a plural reading.
  const bool is_counted =
      is_count_unit_word(after_[1]) || noun_number(after_[1]) == NounNumber::Plural ||
      std::ranges::any_of(parse_russian_word(after_[1]), [](const Parse& parse) {
        return is_common_noun(parse) && parse.tag.has("plur");
      });
  // The old number is the one word between this head and the cue. A head that ends in "number" is
  // refused below, since "Order number 5" names an order and counts nothing.
  string_view head = text_before(cue_ - 1);
  if (!is_counted || !is_plain_event_clause(head, false) ||
      lower_case(trim_end(head)).ends_with("number")) {
    return {};
  }
  return joined(head, text_after());
}

// Corrections that commas set apart: "to London, sorry, to Paris".
struct Correction {
  // In lower case and without blanks around it. It is "ой" also where "нет" followed behind a
  // comma of its own.
  std::string cue;
  // Views of the sentence: up to the comma in front of the cue, and from behind the cue and its
  // comma, if it has one.
  string_view before, after;
  bool has_commas;  // on both sides of the cue
};

// What stands behind "i mean" and white space.
std::optional<string_view> behind_i_mean(string_view text) {
  text = trim_start(text);
  constexpr std::size_t kLength = string_view("i mean").size();
  if (lower_case(text.substr(0, kLength)) != "i mean") return {};
  text.remove_prefix(kLength);
  if (!is_space(first_character(text))) return {};
  return text;
}

// Nothing also if there are two.
std::optional<Correction> find_correction(string_view text) {
  std::optional<Correction> found;
  // What stands between two commas. Without a second comma the phrase is empty and matches no cue,
  // so wherever one of the listed cues is found, next is a real position.
  auto phrase_at = [&](std::size_t comma, std::size_t end) {
    return end == text.npos ? "" : lower_case(trim(text.substr(comma + 1, end - comma - 1)));
  };
  for (std::size_t comma = text.find(','), next; comma != text.npos; comma = next) {
    next = text.find(',', comma + 1);
    string_view before = text.substr(0, comma), rest = text.substr(comma + 1);
    if (auto after = behind_i_mean(rest)) {
      bool belongs_to_sorry = found && found->cue == "sorry" && found->after.data() == rest.data();
      if (found && !belongs_to_sorry) return {};
      if (!found) found = {"i mean", before, *after, false};
      continue;
    }
    std::string cue = phrase_at(comma, next);
    if (!is_one_of(cue,
                   {"no", "ой", "sorry", "i mean", "actually", "ой нет", "точнее", "хотя нет"}))
      continue;
    if (found) return {};
    if (cue == "ой") {
      // In "ой, нет, ..." the cue reaches to the comma behind "нет". Moving next there makes the
      // new text start behind it and takes the search past it too.
      std::size_t end = text.find(',', next + 1);
      if (phrase_at(next, end) == "нет") next = end;
    }
    found = {std::move(cue), before, text.substr(next + 1), true};
  }
  return found;
}

// "Call him on Monday, sorry, Tuesday, if he is free"
Result repair_weekday(const Correction& correction) {
  const Ending old(correction.before, 2);
  if (old.words.size() != 2 || old.head.contains(',')) return {};
  // "Во" is the form that "в" takes before some words, so "во вторник" and "в среду" are compared
  // under one preposition.
  string_view preposition = old.words[0] == "во" ? "в" : old.words[0];
  const auto slot = time_phrase(preposition, old.words[1]);
  if (!slot || slot->kind != SlotKind::Weekday) return {};
  const bool english = preposition == "on";

  // With a typographic apostrophe "don’t " would not be skipped below.
  const std::string lower = replace_all(lower_case(old.head), "’", "'");
  string_view request = lower;
  auto skip = [&](string_view words) {
    if (!request.starts_with(words)) return false;
    request.remove_prefix(words.size());
    return true;
  };
  // Courtesy and negation are passed over in this order, so that the errand verb comes first. They
  // stay in the result, which is built from old.head.
  if (english) {
    skip("please ");
    skip("don't ") || skip("do not ");
  } else {
    skip("не ");
  }
  static constexpr string_view kErrands[] = {
      "send",    "call",    "meet",    "start",   "publish",   "deliver",   "schedule", "отправь",
      "позвони", "доставь", "назначь", "начинай", "отправляй", "отправьте", "опубликуй"};
  if (!is_plain_event_clause(request, false) || !is_one_of(split_words(request)[0], kErrands)) {
    return {};
  }

  string_view after = correction.after;
  if (correction.cue == "sorry") after = behind_i_mean(after).value_or(after);
  after = trim(after);
  const WordTokens words = tokenize_words(after);
  if (words.empty()) return {};
  const bool has_preposition =
      english ? words[0].lower == "on" : is_one_of(words[0].lower, {"в", "во"});
  // English may leave out "on" the second time, and it is then added again. Russian must repeat
  // its preposition.
  if ((!has_preposition && !english) || words.size() < (has_preposition ? 2 : 1)) return {};
  string_view added = has_preposition ? "" : "on ";
  const std::size_t day_start = words[has_preposition ? 1 : 0].start;
  std::size_t day_end = day_start;
  // next_character moves place forward, and day_end follows only after a letter. A comma or full
  // stop behind the day thus falls into rest.
  for (std::size_t place = day_end; place < after.size(); day_end = place) {
    if (!is_letter(next_character(after, place))) break;
  }
  const std::string day = lower_case(after.substr(day_start, day_end - day_start));
  // It must be a different word that still gives the same slot under the old preposition.
  if (day == old.words[1] || time_phrase(preposition, day) != slot) return {};

  string_view rest = after.substr(day_end);
  if (rest.empty() || rest == ".") return joined(old.head, added, after);
  const bool has_comma = rest.starts_with(',');
  if (!has_comma && !is_space(first_character(rest))) return {};
  // More text behind the day is accepted only if it is a condition; anything else might change
  // what is corrected.
  string_view condition = trim(rest.substr(has_comma ? 1 : 0));
  const auto condition_words = tokenize_words(condition);
  if (condition_words.empty() || !(english ? is_one_of(condition_words[0].lower, {"if", "unless"})
                                           : condition_words[0].lower == "если")) {
    return {};
  }
  // English needs no comma before the condition, so the example becomes "Call him on Tuesday if he
  // is free". Russian keeps its comma.
  if (!english || !has_comma) return joined(old.head, added, after);
  return joined(old.head, added, after.substr(0, day_end)) + ' ' + std::string(condition);
}

// "Ask John, sorry, Mary to call back"
Result repair_recipient_name(const Correction& correction) {
  const auto before = split_words(correction.before);
  if (before.size() != 2 || !is_name_word(before[1])) return {};
  const std::string verb = lower_case(before[0]);
  const bool english = is_one_of(verb, {"ask", "tell"});
  // "Скажи" asks for more than a name, so it must be said again.
  const bool can_be_left_out = english || is_one_of(verb, {"попроси", "попросите"});
  if (!can_be_left_out && !is_one_of(verb, {"скажи", "скажите"})) return {};

  const string_view after = trim(correction.after);
  auto words = split_words(after);
  // A repeated verb is dropped from the new side, because the result keeps the first one as it was
  // written.
  if (!words.empty() && lower_case(words[0]) == verb) {
    words.erase(words.begin());
  } else if (!can_be_left_out) {
    return {};
  }
  // The index of the verb that names the task: behind "to" in "Mary to call", but right behind the
  // name in Russian, where an infinitive is told by its ending.
  const std::size_t task = english ? 2 : 1;
  if (words.size() <= task || !is_name_word(words[0]) || words[0] == before[1]) return {};
  string_view verb_of_task = without_full_stop(words[task]);
  if (verb_of_task.empty() || !letters_only(verb_of_task)) return {};
  const bool fits =
      english ? words[1] == "to" : verb_of_task.ends_with("ть") || verb_of_task.ends_with("ти");
  if (!fits) return {};
  // Both offsets rely on split_words giving views into the text it was passed. In the example the
  // verb ends at 3 and the name starts at 0, which gives "Ask", a blank and "Mary to call back".
  const auto name = static_cast<std::size_t>(words[0].data() - after.data());
  const auto verb_end =
      static_cast<std::size_t>(before[0].data() - correction.before.data()) + before[0].size();
  return joined(correction.before.substr(0, verb_end), " ", after.substr(name));
}

// "We meet at 5, sorry, at 6"
Result repair_time_slot(const Correction& correction) {
  const string_view after = trim(correction.after);
  const std::string lower = lower_case(without_full_stop(after));
  std::vector<string_view> words = split_words(lower);
  auto slot = classify_time_phrase(words);
  if (!slot && words.size() >= 3) {  // "at 6 near the station"
    const bool names_place =
        (words[0] == "at" && is_one_of(words[2], {"by", "near", "inside", "beside", "outside"})) ||
        (words[0] == "в" && is_one_of(words[2], {"возле", "около", "на", "у", "в"}));
    if (!names_place || !all_plain_content_words(Words(words).subspan(3))) return {};
    // Only the time is compared with the old side, so that two old words are taken as well. The
    // place stays in the result, since that uses all of after.
    words.resize(2);
    slot = classify_time_phrase(words);
  }
  if (!slot) return {};
  const Ending old(correction.before, words.size());
  if (classify_time_phrase(old.words) != slot || old.words == words ||
      !is_plain_event_clause(old.head, slot->kind == SlotKind::ClockTime)) {
    return {};
  }
  return joined(old.head, after);
}

// "My zip code is 12345, sorry, 12346"
bool are_codes(string_view head, string_view one, string_view other) {
  const std::string label = lower_case(trim_end(trim(head), U":"));
  auto names = [&](string_view code) {
    return label.ends_with(code) || label.ends_with(joined(code, " is"));
  };
  // The label decides how many digits a code has. For the example it is "my zip code is", which
  // asks for 5, and both codes have them. The new code must be as long as the old one in each
  // case.
  const std::size_t length = one.size();
  const bool fits = names("zip code")      ? length == 5
                    : names("postal code") ? length >= 4 && length <= 6
                    : label == "индекс" || label.ends_with("почтовый индекс") ? length == 6
                                                                              : false;
  return fits && other.size() == length && digits_only(one) && digits_only(other) &&
         std::ranges::all_of(split_words(label), [](string_view word) {
           return letters_only(word) && !is_number_or_hedge_word(word);
         });
}

// "Order 5, sorry, 6 boxes"
Result repair_number_or_code(const Correction& correction) {
  const Ending old(correction.before, 1);
  const string_view after = trim(correction.after);
  const std::string lower = lower_case(without_full_stop(after));
  const std::vector<string_view> words = split_words(lower);
  if (old.words.empty() || words.empty() || words[0] == old.words[0]) return {};
  // A single new word can only be a code, because a count has to name its unit. Behind this branch
  // there are at least two words, which subspan(2) needs.
  if (words.size() == 1) {
    if (!are_codes(old.head, old.words[0], words[0])) return {};
    return joined(old.head, after);
  }
  // The values are compared as well as the words, so one number written in two ways corrects
  // nothing.
  const auto old_number = parse_small_number(old.words[0]), number = parse_small_number(words[0]);
  const Words tail = Words(words).subspan(2);
  if (!old_number || !number || old_number == number || !is_count_unit_word(words[1]) ||
      !is_plain_event_clause(old.head, false) ||
      !is_need_or_order_verb(lower_case(split_words(old.head).back())) ||
      !is_unit_phrase_tail(words[1], tail) || !std::ranges::all_of(tail, is_plain_content_word)) {
    return {};
  }
  return joined(old.head, after);
}

// "Ship the parcel to London, sorry, to Paris"
Result repair_destination(const Correction& correction) {
  string_view after = trim(correction.after);
  constexpr string_view kThatIs = "то есть ";
  if (correction.cue == "ой" && after.starts_with(kThatIs)) after.remove_prefix(kThatIs.size());
  const auto new_words = split_words(without_full_stop(after));
  const auto before = split_words(correction.before);
  // The new side is just a preposition and a name. The old side needs a third word in front of
  // these two, so that old.head has a first word to look at.
  if (new_words.size() != 2 || before.size() < 3) return {};
  string_view preposition = before[before.size() - 2], place = before.back();
  if (new_words[0] != preposition || new_words[1] == place || !is_name_word(place) ||
      !is_name_word(new_words[1])) {
    return {};
  }

  static constexpr string_view kEnglish[] = {"fly",    "ship",    "mail",    "drive",
                                             "travel", "deliver", "dispatch"};
  static constexpr string_view kRussian[] = {"отвези",   "отправь",   "доставь",   "поезжай",
                                             "отвезите", "отправьте", "доставьте", "поезжайте"};
  const Ending old(correction.before, 2);
  const std::string lower = lower_case(old.head);
  auto words = split_words(lower);
  if (words[0] == "please") words.erase(words.begin());
  if (words.empty()) return {};
  const bool is_journey =
      preposition == "to" ? is_one_of(words[0], kEnglish)
                          : is_one_of(preposition, {"в", "во"}) && is_one_of(words[0], kRussian);
  // What is sent, between the verb and the old preposition: " the parcel " in the example. It may
  // hold only plain words without a link.
  string_view load = string_view(lower).substr(
      static_cast<std::size_t>(words[0].data() - lower.data()) + words[0].size());
  if (!is_journey || !all_plain_words_without_link(load)) return {};
  return joined(old.head, after);
}

// "Reply in English, sorry, in German"
Result repair_language(const Correction& correction) {
  const string_view after = trim(correction.after);
  // Remarks may follow behind further commas, so only the piece up to the first comma is read as
  // the new language.
  const std::size_t comma = std::min(after.find(','), after.size());
  const std::string lower = lower_case(without_full_stop(trim(after.substr(0, comma))));
  const auto words = split_words(lower);
  // Without a comma rfind gives npos, and adding 1 wraps to 0, so the whole text is used.
  const Ending old(correction.before.substr(correction.before.rfind(',') + 1), 2);
  if (words.size() != 2 || old.words.size() != 2 || words[0] != old.words[0] ||
      words[1] == old.words[1] || !is_language_phrase(words[0], words[1]) ||
      !is_language_phrase(old.words[0], old.words[1])) {
    return {};
  }
  // Each round starts on a comma, drops it and checks the piece up to the next one. A single piece
  // that isn't plain stops the whole repair.
  for (string_view rest = after.substr(comma); !rest.empty();) {
    rest.remove_prefix(1);
    const std::size_t end = std::min(rest.find(','), rest.size());
    const std::string remark = lower_case(without_full_stop(trim(rest.substr(0, end))));
    if (!is_one_of(remark, {"я не знаю", "может быть"}) && !all_plain_words(remark)) return {};
    rest.remove_prefix(end);
  }
  // old.head starts behind the last comma, so its offset is added to keep the earlier parts of the
  // sentence too.
  const auto kept = static_cast<std::size_t>(old.head.data() - correction.before.data());
  return joined(correction.before.substr(0, kept + old.head.size()), after);
}

// The light level gets as far as times and languages, and only with the cues of is_sure. The full
// level adds weekdays, names, numbers, codes and destinations.
Result repair_correction(const Correction& correction, bool full) {
  string_view cue = correction.cue;
  if (full && is_one_of(cue, {"sorry", "i mean", "точнее"})) {
    if (auto result = repair_weekday(correction)) return result;
  }
  const bool is_sure = is_one_of(cue, {"ой", "sorry", "i mean", "ой нет", "точнее"});
  if (!correction.has_commas || (!full && !is_sure)) return {};
  if (full && cue != "no") {
    auto result = repair_recipient_name(correction);
    // "Actually" can correct a name and nothing else, so the search ends here even without a
    // result.
    if (result || cue == "actually") return result;
  }
  // With more commas it's unclear how far the old and new words reach. repair_language below reads
  // such pieces itself.
  if (!correction.before.contains(',') && !correction.after.contains(',')) {
    if (auto result = repair_time_slot(correction)) return result;
    if (full) {
      if (auto result = repair_number_or_code(correction)) return result;
    }
    if (full && is_sure) {
      if (auto result = repair_destination(correction)) return result;
    }
  }
  return is_sure ? repair_language(correction) : Result();
}

}  // namespace

Result apply_self_repair(string_view text, Level level) {
  if (contains_protected_markup(text) || contains_any(text, "/\r\n?!")) return {};
  const bool full = level == Level::Full;
  if (full) {
    // The search among tokens goes first because it also finds cues without commas. If it gives
    // nothing, the same sentence is still tried by its commas.
    if (auto result = WordRepair(text).repair()) return result;
  }
  auto correction = find_correction(text);
  if (!correction) return {};
  return repair_correction(*correction, full);
}

}  // namespace quillvox::cleanup
