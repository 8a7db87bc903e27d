// English verbs that don't agree with their subjects.
#include <optional>

#include "text/cleanup/english.h"
#include "text/cleanup/english_sentence.h"
#include "text/cleanup/lexicon.h"
#include "text/cleanup/phrase.h"

namespace quillvox::cleanup {
namespace {

std::string with_s(std::string_view word) {
  return std::string(word) + "s";
}

bool is_question_word(std::string_view word) {
  return is_one_of(word, {"why", "how", "who", "when", "what", "where", "which"});
}
// The third person's form of a verb, or the one without its "s". Nothing when it has that already,
// or when the word may be something else.
std::optional<std::string> inflect_verb(std::string_view verb, NounNumber number) {
  // Any number but Singular asks for the form without "s".
  const bool singular = number == NounNumber::Singular;
  // The pairs are read in both directions: "have" becomes "has" for Singular, "has" becomes "have"
  // otherwise. They have to come before the letter test below, which would turn away the forms
  // with an apostrophe.
  constexpr std::pair<std::string_view, std::string_view> kPairs[] = {
      {"are", "is"},  {"were", "was"},      {"have", "has"},
      {"do", "does"}, {"don't", "doesn't"}, {"don’t", "doesn’t"}};
  for (auto [many, one] : kPairs) {
    if (verb == (singular ? many : one)) return std::string(singular ? one : many);
  }
  if (verb.ends_with("ed") || verb.ends_with("ing") || !small_letters_only(verb))
    return std::nullopt;
  // Many of these look the same in the past, as "put" and "cut", or are the past of another verb,
  // as "found", so "she put" may be right as it stands. Forms such as "is" get here when the pairs
  // found nothing to change.
  if (is_one_of(verb, {"am",     "be",      "is",     "do",     "are",      "was",       "has",
                       "did",    "can",     "may",    "let",    "set",      "cut",       "put",
                       "hit",    "saw",     "lay",    "fit",    "bid",      "rid",       "use",
                       "now",    "been",    "were",   "have",   "does",     "will",      "must",
                       "read",   "hurt",    "cost",   "left",   "fell",     "shut",      "quit",
                       "cast",   "used",    "like",   "just",   "also",     "only",      "then",
                       "could",  "would",   "might",  "shall",  "ought",    "found",     "still",
                       "first",  "should",  "spread", "better", "forecast", "broadcast", "beat",
                       "thrust", "misread", "upset",  "offset"})) {
    return std::nullopt;
  }
  // Serves both ways: it tells where "es" is added and where a whole "es" may be taken off again.
  const auto takes_es = [](std::string_view stem) {
    return ends_with_any(stem, "sxz") || stem.ends_with("ch") || stem.ends_with("sh") ||
           stem == "go";
  };

  if (singular) {
    // "open" and "clean" are adjectives as well; "runs" has its "s".
    if (!is_verb(verb) || has_class(verb, 'j') || is_irregular_past(verb) ||
        (verb.ends_with('s') && is_verb(verb.substr(0, verb.size() - 1)))) {
      return std::nullopt;
    }
    const std::string_view stem = verb.substr(0, verb.size() - 1);
    // "carry" leaves "carr" and becomes "carries"; "play" leaves "pla", which ends with a vowel,
    // and becomes "plays" below.
    if (verb.ends_with('y') && !ends_with_any(stem, "aeiou")) return std::string(stem) + "ies";
    return std::string(verb) + (takes_es(verb) ? "es" : "s");
  }

  if (!verb.ends_with('s')) return std::nullopt;
  const std::string_view stem = verb.substr(0, verb.size() - 1);
  // "watches" leaves "watche" and then "watch", which takes "es" and is the answer if it's a known
  // verb. "carries" leaves "carri" and is tried as "carry". "makes" fits neither and gets only its
  // "s" removed below. The lookups matter: "uses" would otherwise become "us".
  if (stem.ends_with('e')) {
    const std::string_view shorter = stem.substr(0, stem.size() - 1);
    if (takes_es(shorter) && is_verb(shorter)) return std::string(shorter);
    if (shorter.ends_with('i')) {
      const std::string with_y = std::string(shorter.substr(0, shorter.size() - 1)) + "y";
      if (is_verb(with_y)) return with_y;
    }
  }
  if (is_verb(stem) && !takes_es(stem)) return std::string(stem);
  return std::nullopt;
}

// Undetermined means that no usable subject was found; find_subject gives up on it rather than
// guess.
struct Subject {
  std::size_t end = 0;  // where the words behind it begin
  NounNumber number = NounNumber::Undetermined;
};

// The noun whose phrase begins here, behind its determiner. An adjective alone is none: "the rich".
Subject find_subject_head(const Sentence& words, std::size_t start) {
  const std::string_view word = words[start], next = words[start + 1], third = words[start + 2];
  // Keeps the place behind the noun, but makes the number Undetermined for words of time and for
  // nouns that are adjectives as well, so that the callers stop there.
  const auto head = [&](std::string_view noun, std::size_t end) {
    // "This week do you", "a few minutes is all"
    const bool tells_time =
        is_one_of(singular(noun), {"day", "week", "month", "year", "time", "way", "morning",
                                   "night", "hour", "minute", "moment"});
    const bool is_unsure = tells_time || has_class(noun, 'j');
    return Subject{end, is_unsure ? NounNumber::Undetermined : noun_number(noun)};
  };
  if (!has_class(word, 'j')) return head(word, start + 1);
  const std::string_view fourth = words[start + 3];
  // With a word that is both adjective and noun, the next one may be the verb already, and not the
  // noun that the adjective belongs to.
  const bool noun_verb_noun = has_class(word, 'n') && has_class(next, 'v') &&
                              has_class(third, 'n') && !is_determiner(fourth) &&
                              !is_subject_pronoun(fourth);
  // An adjective and its noun are accepted only if a verb follows that could change in one
  // direction or the other. In "the new reports shows" the third word is such a verb, so "reports"
  // is the head and the subject ends behind it. Whether the verb agrees is decided later.
  if (!noun_verb_noun && noun_number(next) != NounNumber::Undetermined && !third.empty() &&
      third != "or" && third != "and" &&
      (inflect_verb(third, NounNumber::Plural) || inflect_verb(third, NounNumber::Singular))) {
    return head(next, start + 2);
  }
  // The word is an adjective here, so head makes the number Undetermined and every caller gives
  // up.
  return head(word, start + 1);
}

// "did you went": the verb gets its base form.
std::optional<Change> fix_verb_after_did(const Sentence& words) {
  const auto is_did = [](std::string_view word) {
    return is_one_of(word, {"did", "didn't", "didn’t"});
  };
  // Only the first "did" counts. Its place tells a question from a statement: 0, or 1 behind a
  // question word, is a question; otherwise 1 or 2 leaves room for a subject in front.
  std::size_t did = 0;
  while (did < words.size() && !is_did(words.lower(did))) ++did;
  if (did == words.size()) return std::nullopt;

  const std::string first = words.lower(0);
  std::size_t verb = did + 1;
  // In "did the team went" the determiner and its noun take two places, so the verb is at did + 3.
  // In "why did she went" the subject takes one, so it's at did + 2.
  if (did == 0 || (did == 1 && is_question_word(first))) {
    const std::string subject = words.lower(did + 1);
    if (is_determiner(subject)) {
      if (words[did + 2].empty() || !letters_only(words[did + 2])) return std::nullopt;
      verb = did + 3;
    } else if (is_subject_pronoun(subject) || starts_with_capital(words[did + 1]) ||
               subject.ends_with('s')) {
      verb = did + 2;
    } else {
      return std::nullopt;
    }
  } else if (did == 1) {
    // "She didn't went": the subject is the single word in front, and the verb stays at did + 1.
    // Two words in front must be a determiner and a noun, as in "the team didn't went".
    if (!is_subject_pronoun(first) && !starts_with_capital(words[0])) return std::nullopt;
  } else if (did > 2 || !is_determiner(first) || is_subject_pronoun(words[1])) {
    return std::nullopt;
  }
  // These two steps run in this order, so "did you not really went" gets past both words to
  // "went".
  if (words[verb] == "not" || words[verb] == "never") ++verb;
  if (has_class(words[verb], 'f') || words[verb].ends_with("ly")) ++verb;

  const std::string_view wrong = words[verb];
  // A word that can be a verb in its base form is left alone, and so are pasts that have another
  // meaning, as "found" or "saw". What remains must have a known base form: "went" becomes "go".
  if (has_class(wrong, 'v') ||
      is_one_of(wrong, {"saw", "lay", "fell", "rose", "bore", "dove", "felt", "found", "wound",
                        "bound", "spoke", "ground"})) {
    return std::nullopt;
  }
  const auto base = irregular_base_form(wrong);
  return base ? std::optional(Change{wrong, std::string(*base)}) : std::nullopt;
}

// Mistakes that a sentence begins with. The first row that fits tells which word is wrong, counted
// from 0, and what it becomes; "-s": it gets this ending.
struct Opening {
  Phrase words;
  std::size_t wrong;
  std::string_view right;
};

std::optional<Change> fix_opening(const Sentence& words) {
  // Being static, the table is built once, on the first call. The words in capitals that fits
  // knows stand for kinds of words; a row with the typographic apostrophe answers with the same
  // one.
  static const Opening kOpenings[] = {
      {Phrase("this ITEMS are|were|have"), 0, "these"},
      {Phrase("that ITEMS are|were|have"), 0, "those"},
      {Phrase("your going to need|miss|lose|want|enjoy|forget|receive"), 0, "you're"},
      {Phrase("we|you|they was"), 1, "were"},
      {Phrase("he|she|it dont|don't"), 1, "doesn't"},
      {Phrase("he|she|it don’t"), 1, "doesn’t"},
      {Phrase("he|she|it do"), 1, "does"},
      {Phrase("he|she|it go"), 1, "goes"},
      {Phrase("he|she|it have"), 1, "has"},
      // But not "she live streamed"
      {Phrase("he|she|it need|want|like|know|work|live|take|make|come|seem|think !-ed"), 1, "-s"},
      // "I have three ticket": the nouns that are counted most.
      {Phrase("i|we|you|they|he|she|it has|have|need|needs|want|wants|sent|received|ordered|bought "
              "FIGURE|two|three|four|five|six|seven|eight|nine|ten|many|several ITEM "
              "END|on|in|for|from|with|about"),
       3, "-s"}};
  // "This" is "this", but "IT" isn't "it".
  std::string first(words[0]);
  const bool capital = !first.empty() && first[0] >= 'A' && first[0] <= 'Z';
  // Only the first letter is made small, in a copy.
  if (capital) first[0] += 'a' - 'A';
  const auto fits = [&](std::size_t i, std::string_view what) {
    const std::string_view word = i == 0 ? first : words[i];
    if (what == "FIGURE") return is_plural_figure(word);
    if (what == "ITEM") return is_listed_noun(word);
    if (what == "ITEMS")
      return word.ends_with('s') && is_listed_noun(word.substr(0, word.size() - 1));
    return is_word(word, what);
  };
  for (const auto& [opening, wrong, right] : kOpenings) {
    if (!opening.match(fits, 0)) continue;
    // Taken from the sentence and not from the copy, since record needs a view into the text.
    const std::string_view word = words[wrong];
    if (right == "-s") return Change{word, with_s(word)};
    // A replaced first word keeps its capital: "This reports are" begins with "These" afterwards.
    return Change{word, wrong == 0 && capital ? with_upper_first(right) : std::string(right)};
  }
  return std::nullopt;
}

// "Sarah": a capital that begins a sentence, and no word that we know. With an "s" at the end it's
// more often a plural that we don't know, as "Zoomers", unless people are called so.
bool begins_with_name(const Sentence& words, const std::string& first) {
  // No classes means that the word isn't known. The other tests keep out short words, plurals,
  // quantities and words that often begin a sentence. A second word with "s" at its end is passed
  // by, as is a sentence of fewer than three words.
  const std::string_view classes = word_classes(first);
  return starts_with_capital(words[0]) && first.size() > 2 && small_letters_only(first) &&
         (first.ends_with('s') ? classes.starts_with('g') : classes.empty()) &&
         noun_number(first) != NounNumber::Plural && !is_phrase_boundary_word(first) &&
         !is_plural_quantity(first) && words.size() >= 3 && !words[1].ends_with('s') &&
         !is_one_of(first,
                    {"why",   "how",   "who",    "any",    "and",    "but",    "not",   "now",
                     "can",   "let",   "all",    "when",   "what",   "both",   "each",  "once",
                     "some",  "where", "there",  "whose",  "which",  "while",  "never", "every",
                     "could", "would", "please", "unless", "should", "whether"});
}

std::optional<Subject> find_subject(const Sentence& words, bool question) {
  using enum NounNumber;
  const std::string first = words.lower(0);
  Subject subject;
  // "AIDS" is no plural.
  if (words[0].size() > 1 && is_uppercase(last_character(words[0]))) return std::nullopt;
  if (is_subject_pronoun(first))
    return Subject{1, is_one_of(first, {"he", "she", "it"}) ? Singular : Plural};
  if (is_determiner(first)) {
    subject = find_subject_head(words, 1);
  } else if (first == "one" && words[1] == "of" && words[2] == "the") {
    // In "one of the reports are" the noun has to be a plural, but the verb follows "one", hence
    // Singular.
    subject = find_subject_head(words, 3);
    if (subject.number != Plural) return std::nullopt;
    subject.number = Singular;
  } else if (first.ends_with('s') && noun_number(first) == Plural) {
    // "Windows is", "Wales was"
    if (is_one_of(words[1], {"is", "was", "has"})) return std::nullopt;
    subject = {1, Plural};
  } else if (!question && begins_with_name(words, first)) {
    subject = {1, Singular};
  }
  // Also reached when no branch fitted, as the number is Undetermined from the start.
  if (subject.number == Undetermined) return std::nullopt;

  // Two subjects joined by "and" need a plural verb, even if both are singular. In "the manager
  // and the team wants" the end moves from 2 to 5, where "wants" stands.
  if (words[subject.end] == "and" && is_determiner(words[subject.end + 1])) {
    subject = find_subject_head(words, subject.end + 2);
    if (subject.number == Undetermined) return std::nullopt;
    subject.number = Plural;
  }
  // "the price of the tickets"
  if (is_one_of(words[subject.end], {"on", "in", "of", "by", "near", "with", "from", "under",
                                     "above", "beside", "behind"}) &&
      is_determiner(words[subject.end + 1])) {
    // Only the end moves on; the number stays that of the first noun, so that "the price of the
    // tickets are" is judged by "price". One such phrase is passed over; a further "in" or "of"
    // stops fix_agreement.
    const Subject other = find_subject_head(words, subject.end + 2);
    if (other.number == Undetermined) return std::nullopt;
    subject.end = other.end;
  }
  return subject;
}

// The word behind the subject is its verb and not one more noun, as in "the team reports arrived".
bool is_surely_verb(const Sentence& words, std::size_t at, bool after_adverb) {
  const std::string_view word = words[at], next = words[at + 1], third = words[at + 2];
  if (is_one_of(word,
                {"is", "are", "was", "has", "were", "have", "do", "does", "don't", "doesn't"}))
    return true;
  // Something that looks like a verb right behind the word means that the word itself still
  // belongs to the subject.
  const auto is_verb_itself = [](std::string_view other) {
    return other.ends_with("ed") || inflect_verb(other, NounNumber::Plural).has_value();
  };
  if (is_verb_itself(next)) return false;
  // Behind an adverb, or when the word can't be a noun, there is nothing left to doubt. All tests
  // below are for words that can be both.
  if (after_adverb || (!has_class(word, 'n') && noun_number(word) == NounNumber::Undetermined))
    return true;
  // "the phone call regarding", "the office phone number": a verb is needed or wanted there only.
  if (next.ends_with("ing") ||
      (!is_one_of(word, {"need", "want"}) &&
       (has_class(next, 'n') || noun_number(next) != NounNumber::Undetermined)))
    return false;
  // An empty next word counts as a boundary, so a word that may be a noun isn't taken for a verb
  // at the end of the sentence.
  if (is_phrase_boundary_word(next) || is_irregular_past(next) || is_subject_pronoun(next) ||
      is_one_of(next, {"I", "who", "whose", "which", "where", "whom", "that", "when"})) {
    return false;
  }
  return third.empty() || is_determiner(next) ||
         !(is_frequency_adverb(next) || next.ends_with("ly") || is_auxiliary_verb(third) ||
           is_irregular_past(third) || is_verb_itself(third));
}

// Behind a pronoun: "you guys want", "we parents sometimes", "she hand wrote".
bool names_more(const Sentence& words, std::size_t at) {
  const std::string_view word = words[at], next = words[at + 1];
  if (is_one_of(word, {"guys", "folks", "time", "floor"})) return true;
  // "Wrote" behind "hand" shows that "hand" isn't the verb; behind an auxiliary a past form is
  // normal.
  if (next.ends_with("ed") || is_irregular_past(next)) return !is_auxiliary_verb(word);
  return noun_number(word) == NounNumber::Plural && next != "like" &&
         (has_class(next, 'v') || is_frequency_adverb(next) || next.ends_with("ly"));
}

std::optional<Change> fix_agreement(const Sentence& words, bool question) {
  const auto subject = find_subject(words, question);
  if (!subject) return std::nullopt;
  const std::string first = words.lower(0);
  const bool after_adverb = is_frequency_adverb(words[subject->end]);
  // The bool adds 0 or 1: in "the manager often forget" the subject ends at 2 and the verb is at
  // 3.
  const std::size_t at = subject->end + after_adverb;
  const std::string_view verb = words[at], next = words[at + 1];
  // An empty word is a boundary too, so a sentence without a verb here ends the check. The three
  // exceptions are on that list but are verbs to be corrected.
  if (is_phrase_boundary_word(verb) && !is_one_of(verb, {"are", "were", "have"}))
    return std::nullopt;
  if (is_one_of(verb, {"and", "but", "not", "nor", "for", "yet", "out", "off", "down", "or", "as",
                       "up", "so"})) {
    return std::nullopt;
  }
  if (first == "i" && is_one_of(verb, {"is", "was", "am", "are", "were"})) return std::nullopt;
  // An auxiliary behind the word is likely the real verb, and "and" or "or" may go on with the
  // subject.
  if (is_auxiliary_verb(next) || next == "and" || next == "or") return std::nullopt;
  if (is_subject_pronoun(first)) {
    if (names_more(words, at)) return std::nullopt;
  } else if (!is_surely_verb(words, at, after_adverb)) {
    return std::nullopt;
  }
  // "Sarah call me when you're home" is a request.
  if (begins_with_name(words, first) &&
      !is_one_of(verb, {"have", "do", "don't", "don’t", "are", "were"})) {
    return std::nullopt;
  }
  auto right = inflect_verb(verb, subject->number);
  return right ? std::optional(Change{verb, std::move(*right)}) : std::nullopt;
}

}  // namespace

void fix_subject_verb_agreement(std::string& text) {
  // One such character anywhere leaves the whole text alone, as it may be markup, a list or
  // several lines.
  if (contains_any(text, "|<>()[]:;=\n\r") || !has_english_words()) return;
  const auto pieces = cut_behind_marks(text);
  const auto begins_apart = [&](std::size_t i) { return is_space(first_character(pieces[i])); };
  Edits edits;
  for (std::size_t i = 0; i < pieces.size(); ++i) {
    // A dot inside of "3.5" ends no sentence; what stands on both sides of it is left alone.
    if ((i > 0 && !begins_apart(i)) || (i + 1 < pieces.size() && !begins_apart(i + 1))) continue;
    Sentence words(without_sentence_end(pieces[i]));
    // A sentence gets one change at most, from the first check that finds one. The narrow patterns
    // go before the general agreement check.
    auto change = fix_verb_after_did(words);
    if (!change) change = fix_opening(words);
    if (!change) {
      constexpr std::size_t kLookedAt = 14;
      // Words beyond these read as empty, so fix_agreement gives up on a verb that stands further
      // back.
      words.keep(kLookedAt);
      // The question mark is read from the piece because the words were split without it.
      change = fix_agreement(words, pieces[i].ends_with('?'));
    }
    if (change) record(edits, text, std::move(*change));
  }
  // Applied only after the loop: a change to the text before that would spoil the pieces, the
  // words and the offsets already recorded.
  edits.apply(text);
}

}  // namespace quillvox::cleanup
