// English nouns whose number isn't that of the quantity before them.
#include <optional>

#include "text/cleanup/english.h"
#include "text/cleanup/english_sentence.h"
#include "text/cleanup/lexicon.h"
#include "text/cleanup/number_words.h"
#include "text/cleanup/numbers.h"

namespace quillvox::cleanup {
namespace {

// The words added here can follow a counted noun directly: in "three ticket left" the noun is
// complete before "left".
bool ends_noun_phrase(std::string_view word) {
  return is_phrase_boundary_word(word) ||
         is_one_of(word, {"ago", "left", "each", "today", "inside", "outside", "tomorrow",
                          "remaining", "yesterday"});
}
// Dates, times, versions, rooms, ranges: a noun behind these numbers isn't counted by them.
bool numbers_something_else(const Sentence& words, std::size_t at) {
  // Asked first for all quantities, whether one or many. For a number that begins the sentence
  // `before` is empty, and none of the word lists fits.
  const std::string count = words.lower(at), before = words.lower(at - 1);
  const bool figure = digits_only(count);
  // "My Boeing 747 ticket"
  const bool belongs_to_name =
      figure && at > 1 && letters_only(words[at - 1]) && !small_letters_only(words[at - 1]);
  // "January 15", "hundred and five", "3 to 5", "room 12" and "the 2019 report" are all caught
  // here. The last needs four figures, a leading 1 or 2 and a determiner in front.
  return belongs_to_name || is_valid_month_day(before, count, Language::English) ||
         (before == "and" && is_scale_word(words.lower(at - 2))) || (before == "to" && figure) ||
         is_one_of(before, {"at",     "by",      "past",    "from",    "page",   "part",   "room",
                            "line",   "step",    "gate",    "size",    "unit",   "until",  "since",
                            "after",  "point",   "level",   "route",   "model",  "around", "before",
                            "number", "between", "version", "chapter", "section"}) ||
         (figure && count.size() == 4 && (count[0] == '1' || count[0] == '2') &&
          is_one_of(before, {"a", "an", "my", "the", "our", "his", "her", "its", "your", "their"}));
}

// "The 10 train", "a magnitude 6 earthquake", "do you two know": the number belongs to what stands
// before it.
bool names_one_thing(const Sentence& words, std::size_t at) {
  // Not asked for "one" or "both", just for quantities that would make the noun plural.
  const std::string count = words.lower(at), before = words.lower(at - 1);
  const bool figure = digits_only(count);
  if (is_subject_pronoun(before) || before == count) return true;  // "twenty twenty vision"
  if (before == "and" && is_plural_quantity(words[at - 2])) return true;
  const bool behind_noun = has_class(before, 'n') && !has_class(before, 'v');
  // A figure behind a determiner, or one word further on, may be a name: "the 10 train", "the top
  // 10 list". Number words aren't held back by this test, so "the three ticket" can still get its
  // "s".
  if (figure && (is_determiner(before) || behind_noun || is_determiner(words[at - 2]))) return true;
  // "Many stay at home", "what many search for"
  const std::string_view noun = words[at + 1];
  const bool may_be_verb =
      (has_class(noun, 'v') && noun != "time") || noun.ends_with("ed") || noun == "just";
  // "many report" is still counted although "report" can be a verb, as it's a listed noun.
  // Otherwise a verb or an auxiliary must stand in front to show that the quantity has an object.
  return is_one_of(count, {"many", "few", "several"}) && may_be_verb && !is_listed_noun(noun) &&
         !has_class(before, 'v') && !is_auxiliary_verb(before);
}

// A word that can be the noun behind a quantity, or stand between them.
bool is_plain_noun_candidate(std::string_view word) {
  // Quantities and number words are out, so in "two hundred ticket" the word "hundred" isn't taken
  // for the noun. Words in the list may follow a number without being counted by it, as in "two
  // more" or "five pm".
  return word.size() > 1 && small_letters_only(word) && !is_phrase_boundary_word(word) &&
         !is_plural_quantity(word) && !is_number_word(word) &&
         !is_one_of(
             word,
             {"is",       "am",       "pm",      "do",    "or",    "no",    "as",       "if",
              "we",       "he",       "it",      "an",    "has",   "was",   "can",      "and",
              "but",      "not",      "ago",     "she",   "you",   "who",   "now",      "the",
              "one",      "will",     "does",    "than",  "they",  "here",  "soon",     "then",
              "this",     "that",     "each",    "next",  "last",  "more",  "less",     "which",
              "later",    "there",    "today",   "these", "those", "every", "instead",  "tonight",
              "hundred",  "million",  "billion", "go",    "out",   "down",  "together", "tomorrow",
              "thousand", "yesterday"});
}

bool is_never_inflected(std::string_view noun) {
  // Adjectives are refused here too: if the word left as the noun may be one, a plural ending
  // could be wrong.
  return has_class(noun, 'f') || has_class(noun, 'i') || has_class(noun, 'j') ||
         has_class(noun, 'm') ||
         is_one_of(noun, {"mm",  "cm",   "dm",  "km",  "in",  "ft",  "yd",  "mi",  "mg",
                          "kg",  "oz",   "lb",  "ml",  "cl",  "ms",  "hr",  "hz",  "pa",
                          "db",  "kb",   "mb",  "gb",  "tb",  "kw",  "mw",  "mv",  "lux",
                          "bit", "baht", "gal", "min", "khz", "mhz", "ghz", "mph", "kph",
                          "rpm", "psi",  "kpa", "mpa", "dpi", "kwh", "mah", "mmhg"}) ||
         is_one_of(noun, {"money", "cash", "music", "means", "series", "news", "data", "species",
                          "glasses", "staff", "pants", "scissors", "trousers"});
}

// The noun that the quantity at this place counts gets its number.
std::optional<Change> fix_noun_after(const Sentence& words, std::size_t at) {
  // Reads the quantity, then finds the noun, one or two places on, and then proves its new form.
  // Each step can end with nullopt, and the Change names the noun, not the quantity.
  enum class Quantity { One, Both, Many } quantity;
  const std::string count = words.lower(at), before = words.lower(at - 1);
  if (count == "1" || count == "one" || (count == "single" && before == "a")) {
    quantity = Quantity::One;
    // "the one", "each one" and "any one" point at something and count nothing. The look two
    // places on spares phrases such as "one day ago".
    if (is_one_of(before, {"no", "or", "any", "the", "this", "that", "each", "only", "which",
                           "every", "either"}) ||
        words[at + 2] == "ago") {
      return std::nullopt;
    }
  } else if (count == "both") {
    quantity = Quantity::Both;
    // In "they both" the word belongs to the pronoun and no noun has to follow.
    if (is_subject_pronoun(before)) return std::nullopt;
  } else if (is_plural_quantity(count) ||
             (count == "half" && words[at - 1] == "a" && words[at - 2] == "and" &&
              words.lower(at - 3) == "one")) {
    quantity = Quantity::Many;
  } else {
    return std::nullopt;
  }
  if (numbers_something_else(words, at)) return std::nullopt;
  if (quantity == Quantity::Many && names_one_thing(words, at)) return std::nullopt;

  std::string_view noun = words[at + 1];
  const std::string_view next = words[at + 2];
  if (!is_plain_noun_candidate(noun)) return std::nullopt;
  const bool alone = ends_noun_phrase(next);
  if (!alone) {
    // "two big box", but neither "a two hour meeting" nor "two managers reported"
    if (!is_plain_noun_candidate(next) || !ends_noun_phrase(words[at + 3])) return std::nullopt;
    if (quantity != Quantity::Many && !has_class(noun, 'j') && !noun.ends_with("ed"))
      return std::nullopt;
    // "a good two day meeting"
    const auto is_article = [](std::string_view word) { return word == "a" || word == "an"; };
    // An article in front makes number and noun one adjective: "a two person team" keeps "person".
    // It's looked for one and two places back, the latter for "a good two day meeting". When the
    // noun stands alone this isn't asked.
    if (quantity != Quantity::One && (is_article(before) || is_article(words[at - 2])))
      return std::nullopt;
    if (!has_class(noun, 'j') && !has_class(noun, 'n')) return std::nullopt;
    // The middle word must be neither a measure nor a plural nor a word without a plural of its
    // own, and `next` must not look like a verb or an adverb. Otherwise the middle word might be
    // what is counted.
    if (is_number_trigger_word(noun) ||
        is_one_of(noun, {"day", "hour", "week", "year", "month", "second", "minute", "bit", "cent",
                         "dollar"}) ||
        next.ends_with("ed") || next.ends_with("ing") || next.ends_with("ly") ||
        singular(noun) != noun || plural(noun) == noun || (at == 0 && words[at + 3].empty())) {
      return std::nullopt;
    }
    // From here on both shapes are treated alike.
    noun = next;
  }

  if (is_never_inflected(noun)) return std::nullopt;
  // A plural is made just of a known or a listed noun. "one" is tested below on its singular.
  if (quantity != Quantity::One && !has_class(noun, 'n') && !is_listed_noun(noun))
    return std::nullopt;
  if (quantity == Quantity::Both && !has_class(before, 'v') &&
      (!has_class(noun, 'n') || has_class(noun, 'v'))) {
    return std::nullopt;
  }
  const std::string right = quantity == Quantity::One ? singular(noun) : plural(noun);
  // Guards against wrong guesses of singular() and plural(): "tickets" gives "ticket" and this
  // gives "tickets" again. A noun that already has the right number stops here too, as `right`
  // equals it.
  const std::string back = quantity == Quantity::One ? plural(right) : singular(right);
  if (right == noun || back != noun) return std::nullopt;
  if (quantity == Quantity::One) {
    // "one wants to go": the "s" may be the verb's.
    const bool verb_too =
        alone && (has_class(right, 'v') || is_verb(noun.substr(0, noun.size() - 1)));
    if (!has_class(right, 'n') ||
        (verb_too && !is_one_of(before, {"a", "has", "have", "need", "want", "needs", "found",
                                         "bought", "ordered", "received"}))) {
      return std::nullopt;
    }
  }
  return Change{noun, right};
}

}  // namespace

void fix_noun_number_after_quantity(std::string& text) {
  const bool ascii = all_characters(text, [](char32_t character) { return character < 0x80; });
  // The slash counts here, as "and/or" or a date such as "5/6" breaks the reading by words.
  if (!ascii || contains_any(text, "/|<>()[]:;=\n\r") || !has_english_words()) return;
  for (std::string_view word : split_words(text)) {
    // An abbreviation, a decimal number or an address.
    if (word.substr(0, word.find_last_not_of('.') + 1).find('.') != word.npos) return;
  }
  Edits edits;
  for (std::string_view piece : cut_behind_marks(text)) {
    const Sentence words(without_sentence_end(piece));
    // "A Nov. 15 meeting"
    const bool continues = piece.data() != text.data() && digits_only(words[0]);
    for (std::size_t i = continues; i < words.size(); ++i) {
      if (auto change = fix_noun_after(words, i)) record(edits, text, std::move(*change));
    }
  }
  // The text changes here for the first time; until then the pieces and the nouns found are views
  // into it.
  edits.apply(text);
}

}  // namespace quillvox::cleanup
