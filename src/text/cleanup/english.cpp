/*
 * Corrects the number of English verbs and nouns, and past forms behind "did". A text is cut
 * behind its sentence marks, and each piece becomes a Sentence, whose words are views into that
 * text. A chain of rules then reads the words and returns either nothing or a Change, which names
 * the wrong word by its view. record() turns this view back into an offset, so the text must not
 * be touched until all pieces are read; Edits collects the replacements and applies them at the
 * end. Most tests here serve to refuse: where a word could be read in another way, a rule returns
 * nullopt.
 */
#include "text/cleanup/english.h"

#include <charconv>
#include <optional>
#include <vector>

#include "text/cleanup/lexicon.h"
#include "text/cleanup/number_words.h"
#include "text/cleanup/numbers.h"
#include "text/cleanup/phrase.h"
#include "text/cleanup/text.h"
#include "text/cleanup/vocabulary.h"

namespace quillvox::cleanup {
namespace {

// A word of the text, and what it becomes.
struct Change {
  // A view into the text being corrected, never into a copy: record() finds the place from its
  // address.
  std::string_view word;
  std::string text;
};

// Knows no spelling rules. That is enough for fix_opening, whose "-s" rows name words such as
// "need" and "ticket" that take a plain "s".
std::string with_s(std::string_view word) {
  return std::string(word) + "s";
}

// The words of a sentence. Before its first one (place - 1 wraps) and beyond its last one stand
// empty ones.
class Sentence {
 public:
  // Copies no letters, so the text must outlive the Sentence and keep its place in memory.
  explicit Sentence(std::string_view text) : words_(split_words(text)) {}

  std::size_t size() const { return words_.size(); }
  // Can shorten but not lengthen. The words cut off read as empty afterwards, just as if the
  // sentence ended there.
  void keep(std::size_t count) { words_.resize(std::min(count, words_.size())); }
  std::string_view operator[](std::size_t i) const {
    // Place 0 - 1 wraps to the largest size_t and fails this test, so rules can look behind and
    // ahead without checking bounds. The empty view points to no place in the text and must not
    // become the word of a Change.
    return i < words_.size() ? words_[i] : std::string_view();
  }
  // A copy, good for comparing. A Change needs the view from operator[] instead.
  std::string lower(std::size_t i) const { return lower_case((*this)[i]); }

 private:
  std::vector<std::string_view> words_;
};

bool starts_with_capital(std::string_view word) {
  return is_uppercase(first_character(word));
}
// ASCII letters alone count: a capital, a figure, a hyphen or an apostrophe makes the word fail.
bool small_letters_only(std::string_view word) {
  return all_characters(word, [](char32_t c) { return c >= 'a' && c <= 'z'; });
}

// The list is in small letters, so a word that may begin the sentence has to come through
// Sentence::lower().
bool is_determiner(std::string_view word) {
  return is_one_of(word, {"a", "an", "my", "the", "his", "her", "our", "its", "this", "that",
                          "your", "these", "those", "their"});
}
bool is_subject_pronoun(std::string_view word) {
  return is_one_of(word, {"i", "we", "it", "he", "you", "she", "they"});
}
bool is_question_word(std::string_view word) {
  return is_one_of(word, {"why", "how", "who", "when", "what", "where", "which"});
}
bool is_auxiliary_verb(std::string_view word) {
  // "hasn't" is looked up as "has".
  if (word.ends_with("n't")) word.remove_suffix(3);
  return is_one_of(word, {"is", "do", "are", "was", "has", "had", "can", "may", "did", "were",
                          "have", "will", "must", "does", "would", "could", "might", "should"});
}
// No noun phrase goes on over these; the sentence's end is one, too.
bool is_phrase_boundary_word(std::string_view word) {
  // "are", "were" and "have" are here because no noun phrase runs over them, but they are also
  // verbs to be corrected. fix_agreement therefore lets these three through by name.
  return is_one_of(
      word, {"",       "on",     "in",     "of",     "to",      "at",      "by",     "for",
             "per",    "are",    "from",   "near",   "with",    "into",    "over",   "were",
             "have",   "about",  "after",  "above",  "below",   "under",   "until",  "during",
             "beside", "across", "before", "behind", "through", "without", "between"});
}
bool ends_noun_phrase(std::string_view word) {
  return is_phrase_boundary_word(word) ||
         is_one_of(word, {"ago", "left", "each", "today", "inside", "outside", "tomorrow",
                          "remaining", "yesterday"});
}
// Things that office people count.
bool is_listed_noun(std::string_view word) {
  // In the singular; for a plural the caller cuts the "s" off first. Some of these are verbs as
  // well, as "report" and "order", and being listed here lets them pass as nouns where the lexicon
  // leaves doubt.
  return is_one_of(word, {"question", "message", "ticket", "document", "report", "file", "item",
                          "order", "request", "issue", "problem", "page", "email", "meeting",
                          "task", "invoice", "option", "comment"});
}

// Figures from 2 on, as "15" or "+15", but not "02".
bool is_plural_figure(std::string_view word) {
  if (word.starts_with('0')) return false;
  // from_chars takes no plus sign for an unsigned number, so it has to go first.
  if (word.starts_with('+')) word.remove_prefix(1);
  std::uint32_t value = 0;
  const auto [end, error] = std::from_chars(word.data(), word.data() + word.size(), value);
  // The whole word must be the number: "15th" stops behind "15" and fails. So do an empty word and
  // a figure too large for 32 bits, both through the error code.
  return error == std::errc() && end == word.data() + word.size() && value >= 2;
}

bool is_plural_quantity(std::string_view word) {
  // A word with a hyphen is decided here and doesn't reach the list below: "twenty-five" is a
  // quantity, "two-day" isn't.
  if (const auto hyphen = word.find('-'); hyphen != word.npos) {
    return is_one_of(word.substr(0, hyphen), {"twenty", "thirty", "forty", "fifty", "sixty",
                                              "seventy", "eighty", "ninety"}) &&
           is_one_of(word.substr(hyphen + 1),
                     {"one", "two", "three", "four", "five", "six", "seven", "eight", "nine"});
  }
  return is_plural_figure(word) ||
         is_one_of(word, {"two",      "three",   "four",    "five",      "six",      "seven",
                          "eight",    "nine",    "ten",     "eleven",    "twelve",   "thirteen",
                          "fourteen", "fifteen", "sixteen", "seventeen", "eighteen", "nineteen",
                          "twenty",   "few",     "many",    "several"});
}

// The third person's form of a verb, or the one without its "s". Nothing when it has that already,
// or when the word may be something else.
std::optional<std::string> inflect_verb(std::string_view verb, NounNumber number) {
  // What isn't Singular is treated as plural, so callers must have settled an undetermined number
  // before.
  const bool singular = number == NounNumber::Singular;
  constexpr std::pair<std::string_view, std::string_view> kPairs[] = {
      {"are", "is"},  {"were", "was"},      {"have", "has"},
      {"do", "does"}, {"don't", "doesn't"}, {"don’t", "doesn’t"}};
  // The table is read in both directions: a singular subject turns "have" into "has", a plural one
  // "has" into "have". It has to come before the test for small letters, which "don't" would fail
  // because of its apostrophe.
  for (auto [many, one] : kPairs) {
    if (verb == (singular ? many : one)) return std::string(singular ? one : many);
  }
  // "wanted" and "waiting" are the same for all persons, so there is nothing to correct.
  if (verb.ends_with("ed") || verb.ends_with("ing") || !small_letters_only(verb))
    return std::nullopt;
  // Forms that don't tell the number, as "put", which may be the past, and words that are often no
  // verb at all. As the pairs went first, "have" gets here just when the subject is plural, and
  // "has" when it is singular: both are right already.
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
  // Stems that take "es" and not "s": "watch", "pass", "go".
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
    // Without its last letter "carry" is "carr", which ends in no vowel, so it becomes "carries".
    // "stay" leaves "sta" and goes on to the plain "s". "watch" gets "es".
    const std::string_view stem = verb.substr(0, verb.size() - 1);
    if (verb.ends_with('y') && !ends_with_any(stem, "aeiou")) return std::string(stem) + "ies";
    return std::string(verb) + (takes_es(verb) ? "es" : "s");
  }

  if (!verb.ends_with('s')) return std::nullopt;
  const std::string_view stem = verb.substr(0, verb.size() - 1);
  // Undoes the endings above. "watches" gives "watche", then "watch", which takes "es" and is a
  // verb. "carries" gives "carrie", then "carri", then "carry". "makes" fits neither way, as "mak"
  // takes no "es", and is left to the plain "s" below.
  if (stem.ends_with('e')) {
    const std::string_view shorter = stem.substr(0, stem.size() - 1);
    if (takes_es(shorter) && is_verb(shorter)) return std::string(shorter);
    if (shorter.ends_with('i')) {
      const std::string with_y = std::string(shorter.substr(0, shorter.size() - 1)) + "y";
      if (is_verb(with_y)) return with_y;
    }
  }
  // The second test keeps "pass" whole: its stem "pas" ends in "s" and would have needed "es".
  if (is_verb(stem) && !takes_es(stem)) return std::string(stem);
  return std::nullopt;
}

// The number stays Undetermined until a rule is sure of it, and an undetermined subject makes
// find_subject give up.
struct Subject {
  std::size_t end = 0;  // where the words behind it begin
  NounNumber number = NounNumber::Undetermined;
};

// The noun whose phrase begins here, behind its determiner. An adjective alone is none: "the rich".
Subject find_subject_head(const Sentence& words, std::size_t start) {
  // Near the end of the sentence `next` and `third` may be empty.
  const std::string_view word = words[start], next = words[start + 1], third = words[start + 2];
  const auto head = [&](std::string_view noun, std::size_t end) {
    // "This week do you", "a few minutes is all"
    const bool tells_time =
        is_one_of(singular(noun), {"day", "week", "month", "year", "time", "way", "morning",
                                   "night", "hour", "minute", "moment"});
    // A word that may be an adjective too proves no number, so neither it nor an expression of
    // time can lead to a correction.
    const bool is_unsure = tells_time || has_class(noun, 'j');
    return Subject{end, is_unsure ? NounNumber::Undetermined : noun_number(noun)};
  };
  // No adjective: the first word is taken as the head, even in "the office phone". It's
  // is_surely_verb that later notices that "phone" is no verb here.
  if (!has_class(word, 'j')) return head(word, start + 1);
  const std::string_view fourth = words[start + 3];
  // Three words that may be noun, verb and noun could be a whole clause, with the first as its
  // subject. The second must not be taken for the head then.
  const bool noun_verb_noun = has_class(word, 'n') && has_class(next, 'v') &&
                              has_class(third, 'n') && !is_determiner(fourth) &&
                              !is_subject_pronoun(fourth);
  // An adjective and its noun are believed only if the third word is a verb that one of the two
  // numbers would change. With "new" known as an adjective, "the new managers has left" gives
  // `next` = "managers" and `third` = "has", which the plural would change; the head is "managers"
  // and `end` is 3, the place of "has".
  if (!noun_verb_noun && noun_number(next) != NounNumber::Undetermined && !third.empty() &&
      third != "or" && third != "and" &&
      (inflect_verb(third, NounNumber::Plural) || inflect_verb(third, NounNumber::Singular))) {
    return head(next, start + 2);
  }
  // The word is known as an adjective here, so head() makes it Undetermined and the callers give
  // up.
  return head(word, start + 1);
}

// "did you went": the verb gets its base form.
std::optional<Change> fix_verb_after_did(const Sentence& words) {
  // Both apostrophes are listed, the straight and the curly one.
  const auto is_did = [](std::string_view word) {
    return is_one_of(word, {"did", "didn't", "didn’t"});
  };
  // The first "did" decides; a later one isn't looked at.
  std::size_t did = 0;
  while (did < words.size() && !is_did(words.lower(did))) ++did;
  if (did == words.size()) return std::nullopt;

  const std::string first = words.lower(0);
  std::size_t verb = did + 1;
  // A question: the subject stands behind "did". In "did you went" the verb is at place 2, in "did
  // the manager went" at place 3, as one noun is allowed behind the determiner. A subject of
  // another shape could be longer than it looks, so nothing is changed.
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
    // A statement with one word before "did", as "she did went": `verb` keeps its first value, the
    // place right behind "did".
    if (!is_subject_pronoun(first) && !starts_with_capital(words[0])) return std::nullopt;
  } else if (did > 2 || !is_determiner(first) || is_subject_pronoun(words[1])) {
    // What remains is a determiner and one noun, as in "the manager didn't went". "that he did" is
    // refused, since "that" is no determiner before a pronoun.
    return std::nullopt;
  }
  // Steps over a negation and then over one adverb, in this order: "did not really went" leads to
  // "went".
  if (words[verb] == "not" || words[verb] == "never") ++verb;
  if (has_class(words[verb], 'f') || words[verb].ends_with("ly")) ++verb;

  const std::string_view wrong = words[verb];
  // A word that is a base form itself is right behind "did". The listed ones look like a past but
  // are words in their own right, as in "did they found a company".
  if (has_class(wrong, 'v') ||
      is_one_of(wrong, {"saw", "lay", "fell", "rose", "bore", "dove", "felt", "found", "wound",
                        "bound", "spoke", "ground"})) {
    return std::nullopt;
  }
  // Just irregular forms have an entry to go by; for the rest nothing is changed.
  const auto base = irregular_base_form(wrong);
  return base ? std::optional(Change{wrong, std::string(*base)}) : std::nullopt;
}

// Mistakes that a sentence begins with. The first row that fits tells which word is wrong, counted
// from 0, and what it becomes; "-s": it gets this ending.
struct Opening {
  // FIGURE, ITEM and ITEMS are tested in fix_opening; the other parts go to is_word.
  Phrase words;
  std::size_t wrong;
  std::string_view right;
};

std::optional<Change> fix_opening(const Sentence& words) {
  // Built at the first call and then kept. C++ makes this start safe between threads, which the
  // promise of calls from any thread needs. Rows with "don't" and "don’t" are apart so that the
  // correction keeps the apostrophe of the text.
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
  // Just the first letter is lowered: "This" becomes "this", but "IT" becomes "iT", which differs
  // from "it".
  if (capital) first[0] += 'a' - 'A';
  // At place 0 the lowered copy is compared, at the others the word as it is written.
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
    // Taken from `words` and not from `first`, which is a copy and has no place in the text.
    const std::string_view word = words[wrong];
    if (right == "-s") return Change{word, with_s(word)};
    // "This tickets are late" becomes "These tickets are late". The "-s" rows above need no such
    // care, as they add to the word itself.
    return Change{word, wrong == 0 && capital ? with_upper_first(right) : std::string(right)};
  }
  return std::nullopt;
}

// "Sarah": a capital that begins a sentence, and no word that we know. With an "s" at the end it's
// more often a plural that we don't know, as "Zoomers", unless people are called so.
bool begins_with_name(const Sentence& words, const std::string& first) {
  // An empty result means that the lexicon doesn't know the word. The small words listed at the
  // end are excluded by name, so the answer doesn't depend on whether the lexicon has them. A
  // second word with an "s", as in "Sarah works here", already agrees, and with fewer than three
  // words there is too little to judge by.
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

// Returns the subject's number and the place behind it, where the verb or an adverb is expected. A
// question can't begin with a bare name here, as that is more likely someone being spoken to.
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
    // "one of the managers have left": the head is looked for from place 3 and must be a plural,
    // but "one" gives the number, so "have" becomes "has".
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
  // Also reached with the default value when none of the branches has fitted.
  if (subject.number == Undetermined) return std::nullopt;

  // "the manager and the client has": `end` is 2, the place of "and", so the second noun is looked
  // for at 4 and `end` moves to 5. Two things together are plural, whatever each of them is.
  if (words[subject.end] == "and" && is_determiner(words[subject.end + 1])) {
    subject = find_subject_head(words, subject.end + 2);
    if (subject.number == Undetermined) return std::nullopt;
    subject.number = Plural;
  }
  // "the price of the tickets"
  if (is_one_of(words[subject.end], {"on", "in", "of", "by", "near", "with", "from", "under",
                                     "above", "beside", "behind"}) &&
      is_determiner(words[subject.end + 1])) {
    // In "the price of the tickets are" just `end` moves, from 2 to 5. The number stays that of
    // "price", so "are" becomes "is" in spite of the plural right before it.
    const Subject other = find_subject_head(words, subject.end + 2);
    if (other.number == Undetermined) return std::nullopt;
    subject.end = other.end;
  }
  return subject;
}

// The word behind the subject is its verb and not one more noun, as in "the team reports arrived".
bool is_surely_verb(const Sentence& words, std::size_t at, bool after_adverb) {
  const std::string_view word = words[at], next = words[at + 1], third = words[at + 2];
  // These can't be nouns, so no look at their neighbours is needed.
  if (is_one_of(word,
                {"is", "are", "was", "has", "were", "have", "do", "does", "don't", "doesn't"}))
    return true;
  // A word counts as a verb if it ends in "ed" or has an "s" that inflect_verb can take off.
  const auto is_verb_itself = [](std::string_view other) {
    return other.ends_with("ed") || inflect_verb(other, NounNumber::Plural).has_value();
  };
  // With a verb right behind it, the word in question is more likely a noun: "arrived" settles it
  // for "reports".
  if (is_verb_itself(next)) return false;
  // A frequency adverb stands before a verb, and a word that can't be a noun leaves no second
  // reading. From here on the word may be either.
  if (after_adverb || (!has_class(word, 'n') && noun_number(word) == NounNumber::Undetermined))
    return true;
  // "the phone call regarding", "the office phone number": a verb is needed or wanted there only.
  if (next.ends_with("ing") ||
      (!is_one_of(word, {"need", "want"}) &&
       (has_class(next, 'n') || noun_number(next) != NounNumber::Undetermined)))
    return false;
  // A doubtful word at the sentence's end is refused here as well, since the empty word is a
  // boundary.
  if (is_phrase_boundary_word(next) || is_irregular_past(next) || is_subject_pronoun(next) ||
      is_one_of(next, {"I", "who", "whose", "which", "where", "whom", "that", "when"})) {
    return false;
  }
  // "the manager need a report" passes, as a determiner behind the word begins its object.
  // Otherwise no later word may look like the real verb, unless the sentence ends first.
  return third.empty() || is_determiner(next) ||
         !(is_frequency_adverb(next) || next.ends_with("ly") || is_auxiliary_verb(third) ||
           is_irregular_past(third) || is_verb_itself(third));
}

// Behind a pronoun: "you guys want", "we parents sometimes", "she hand wrote".
bool names_more(const Sentence& words, std::size_t at) {
  // `at` is the place behind the pronoun and its adverb, where the verb should be. True makes
  // fix_agreement give up.
  const std::string_view word = words[at], next = words[at + 1];
  if (is_one_of(word, {"guys", "folks", "time", "floor"})) return true;
  // In "she hand wrote" the past form is the verb. But in "he often have called" it belongs to
  // "have", an auxiliary, which may still be corrected.
  if (next.ends_with("ed") || is_irregular_past(next)) return !is_auxiliary_verb(word);
  // "like" is let off, so that "they looks like a team" isn't taken for a pronoun with a noun.
  return noun_number(word) == NounNumber::Plural && next != "like" &&
         (has_class(next, 'v') || is_frequency_adverb(next) || next.ends_with("ly"));
}

// Finds the subject, steps over one frequency adverb and gives the verb the subject's number. Each
// test between these steps looks for a reason to leave the sentence alone; a verb that already
// agrees gets nothing from inflect_verb.
std::optional<Change> fix_agreement(const Sentence& words, bool question) {
  const auto subject = find_subject(words, question);
  if (!subject) return std::nullopt;
  const std::string first = words.lower(0);
  const bool after_adverb = is_frequency_adverb(words[subject->end]);
  // The bool counts as 0 or 1: in "the managers often has" `end` is 2 and the verb is at 3.
  const std::size_t at = subject->end + after_adverb;
  const std::string_view verb = words[at], next = words[at + 1];
  // The empty word is a boundary too, so a sentence without a word at this place ends here.
  if (is_phrase_boundary_word(verb) && !is_one_of(verb, {"are", "were", "have"}))
    return std::nullopt;
  if (is_one_of(verb, {"and", "but", "not", "nor", "for", "yet", "out", "off", "down", "or", "as",
                       "up", "so"})) {
    return std::nullopt;
  }
  if (first == "i" && is_one_of(verb, {"is", "was", "am", "are", "were"})) return std::nullopt;
  // With an auxiliary next, this word is probably still part of the subject; with "and" or "or", a
  // list may begin.
  if (is_auxiliary_verb(next) || next == "and" || next == "or") return std::nullopt;
  // Behind a pronoun a verb is expected and just a few phrases speak against it; behind a noun one
  // more noun is common, so the verb has to be proved.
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

// Each with its mark.
std::vector<std::string_view> cut_behind_marks(std::string_view text) {
  // The pieces are views that together cover the whole text, so their addresses still tell the
  // place. "3.5" falls into "3." and "5"; callers must deal with that. An empty text gives no
  // piece.
  std::vector<std::string_view> pieces;
  while (!text.empty()) {
    const auto mark = text.find_first_of(kSentenceEnds);
    const std::size_t length = mark == text.npos ? text.size() : mark + 1;
    pieces.push_back(text.substr(0, length));
    text.remove_prefix(length);
  }
  return pieces;
}

std::string_view without_sentence_end(std::string_view text) {
  // If the piece consists of marks alone, npos + 1 wraps to 0 and the result is empty.
  return text.substr(0, text.find_last_not_of(kSentenceEnds) + 1);
}

void record(Edits& edits, const std::string& text, Change change) {
  // Holds just for a view into this very string, and while the string hasn't been changed since
  // the view was made.
  const std::size_t start = change.word.data() - text.data();
  edits.replace(start, start + change.word.size(), std::move(change.text));
}

// Dates, times, versions, rooms, ranges: a noun behind these numbers isn't counted by them.
bool numbers_something_else(const Sentence& words, std::size_t at) {
  // At place 0 `before` is empty and matches none of the lists.
  const std::string count = words.lower(at), before = words.lower(at - 1);
  const bool figure = digits_only(count);
  // "My Boeing 747 ticket"
  const bool belongs_to_name =
      figure && at > 1 && letters_only(words[at - 1]) && !small_letters_only(words[at - 1]);
  // Besides the listed words: a day behind its month, the rest of a larger number as in "hundred
  // and five", the end of a range as in "3 to 5", and a year, as "2019" in "the 2019 report".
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
  const std::string count = words.lower(at), before = words.lower(at - 1);
  const bool figure = digits_only(count);
  if (is_subject_pronoun(before) || before == count) return true;  // "twenty twenty vision"
  if (before == "and" && is_plural_quantity(words[at - 2])) return true;
  const bool behind_noun = has_class(before, 'n') && !has_class(before, 'v');
  // Figures alone: "the two ticket" is still corrected, while "the 10 ticket" could mean the one
  // with that number.
  if (figure && (is_determiner(before) || behind_noun || is_determiner(words[at - 2]))) return true;
  // "Many stay at home", "what many search for"
  const std::string_view noun = words[at + 1];
  // "many", "few" and "several" can stand for people, with a verb behind them. A listed noun or a
  // verb in front, as in "we have many", speaks for counting.
  const bool may_be_verb =
      (has_class(noun, 'v') && noun != "time") || noun.ends_with("ed") || noun == "just";
  return is_one_of(count, {"many", "few", "several"}) && may_be_verb && !is_listed_noun(noun) &&
         !has_class(before, 'v') && !is_auxiliary_verb(before);
}

// A word that can be the noun behind a quantity, or stand between them.
bool is_plain_noun_candidate(std::string_view word) {
  // Names, figures and words with a hyphen fail the test for small letters, so they are neither
  // corrected nor stepped over.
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
  // Units are written alike for one and for many, and the nouns listed last have no second form to
  // change to.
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
  // One asks for the singular, Both and Many for the plural. They are apart because "both" needs
  // more proof: it can also stand without a noun.
  enum class Quantity { One, Both, Many } quantity;
  const std::string count = words.lower(at), before = words.lower(at - 1);
  if (count == "1" || count == "one" || (count == "single" && before == "a")) {
    quantity = Quantity::One;
    // In "no one", "this one" or "either one" the word is a pronoun and counts nothing.
    if (is_one_of(before, {"no", "or", "any", "the", "this", "that", "each", "only", "which",
                           "every", "either"}) ||
        words[at + 2] == "ago") {
      return std::nullopt;
    }
  } else if (count == "both") {
    quantity = Quantity::Both;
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
  // True when the phrase ends right behind the noun. If not, one word may stand between quantity
  // and noun, under the conditions below.
  const bool alone = ends_noun_phrase(next);
  if (!alone) {
    // "two big box", but neither "a two hour meeting" nor "two managers reported"
    if (!is_plain_noun_candidate(next) || !ends_noun_phrase(words[at + 3])) return std::nullopt;
    // Behind "one" and "both" the word between must describe the noun; behind a number it may be a
    // noun too.
    if (quantity != Quantity::Many && !has_class(noun, 'j') && !noun.ends_with("ed"))
      return std::nullopt;
    // "a good two day meeting"
    const auto is_article = [](std::string_view word) { return word == "a" || word == "an"; };
    if (quantity != Quantity::One && (is_article(before) || is_article(words[at - 2])))
      return std::nullopt;
    if (!has_class(noun, 'j') && !has_class(noun, 'n')) return std::nullopt;
    // These words would make the middle word the counted noun or part of a measure, as in "two day
    // trip", or make `next` a verb. The last condition spares a text such as "Two big box", which
    // begins with the number and has nothing behind it.
    if (is_number_trigger_word(noun) ||
        is_one_of(noun, {"day", "hour", "week", "year", "month", "second", "minute", "bit", "cent",
                         "dollar"}) ||
        next.ends_with("ed") || next.ends_with("ing") || next.ends_with("ly") ||
        singular(noun) != noun || plural(noun) == noun || (at == 0 && words[at + 3].empty())) {
      return std::nullopt;
    }
    noun = next;
  }

  if (is_never_inflected(noun)) return std::nullopt;
  // "one" is checked further down, on the singular, as the lexicon's noun is looked up there.
  if (quantity != Quantity::One && !has_class(noun, 'n') && !is_listed_noun(noun))
    return std::nullopt;
  // "both" needs a verb before it, as in "need both ticket", or a noun that can't be a verb.
  if (quantity == Quantity::Both && !has_class(before, 'v') &&
      (!has_class(noun, 'n') || has_class(noun, 'v'))) {
    return std::nullopt;
  }
  // The new form must lead back to the old one: "box", "boxes", "box". A word that doesn't survive
  // this round trip is one whose forms aren't surely known, and it stays.
  const std::string right = quantity == Quantity::One ? singular(noun) : plural(noun);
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

void fix_subject_verb_agreement(std::string& text) {
  // Any of these characters leaves the whole text alone, since it may be a list, a table or code.
  // Without the lexicon's English words there would be nothing to judge by.
  if (contains_any(text, "|<>()[]:;=\n\r") || !has_english_words()) return;
  const auto pieces = cut_behind_marks(text);
  const auto begins_apart = [&](std::size_t i) { return is_space(first_character(pieces[i])); };
  Edits edits;
  // "It costs 3.5 dollars. They was late." has the pieces "It costs 3.", "5 dollars." and " They
  // was late." The first is skipped because the next doesn't begin with a space, the second
  // because it doesn't itself; just the third is corrected.
  for (std::size_t i = 0; i < pieces.size(); ++i) {
    // A dot inside of "3.5" ends no sentence; what stands on both sides of it is left alone.
    if ((i > 0 && !begins_apart(i)) || (i + 1 < pieces.size() && !begins_apart(i + 1))) continue;
    Sentence words(without_sentence_end(pieces[i]));
    // The first rule that finds something wins, so a sentence gets at most one change. The two
    // narrow rules see all the words; the general one comes last and sees 14, with the sentence
    // seeming to end behind them.
    auto change = fix_verb_after_did(words);
    if (!change) change = fix_opening(words);
    if (!change) {
      constexpr std::size_t kLookedAt = 14;
      words.keep(kLookedAt);
      // The mark is asked from the piece, as `words` was made without it.
      change = fix_agreement(words, pieces[i].ends_with('?'));
    }
    if (change) record(edits, text, std::move(*change));
  }
  // Not before the loop is over: `pieces` and the views in each Change point into the text.
  edits.apply(text);
}

void fix_noun_number_after_quantity(std::string& text) {
  // A single character beyond ASCII, even a curly apostrophe, leaves the whole text as it is.
  const bool ascii = all_characters(text, [](char32_t character) { return character < 0x80; });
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
      // Each word is tried as a quantity; one that isn't returns nothing at once.
      if (auto change = fix_noun_after(words, i)) record(edits, text, std::move(*change));
    }
  }
  // All changes are made together, as the pieces point into the text until here.
  edits.apply(text);
}

}  // namespace quillvox::cleanup
