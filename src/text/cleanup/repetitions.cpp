/*
 * Finds what a speaker or a recogniser said over again by accident. remove_repeated_sentences
 * counts equal sentences in a row, including those in the text before, and drops the copies of a
 * long run. repeated_words_at looks at one place among the tokens and returns how many words there
 * are a first copy of what follows; the caller has to remove them. Lists of words that are often
 * doubled on purpose hold both back, so in doubt the text stays.
 */
#include "text/cleanup/repetitions.h"

#include <algorithm>

#include "text/cleanup/lexicon.h"
#include "text/cleanup/vocabulary.h"

namespace quillvox::cleanup {
namespace {

using std::string_view;

// The next sentence with its mark, or the rest of the text. The text moves behind it.
string_view take_sentence(string_view& text) {
  // Without a mark the whole rest is taken. At least one character goes each time while there is
  // text, so the loops that call this come to an end.
  std::size_t end = text.find_first_of(kSentenceEnds);
  string_view sentence = text.substr(0, end == text.npos ? end : end + 1);
  text.remove_prefix(sentence.size());
  return sentence;
}

string_view without_leading_blanks(string_view text) {
  return text.substr(std::min(text.find_first_not_of(' '), text.size()));
}

// A single word, a number or lines may well be meant to stand there several times.
bool can_be_a_loop(string_view sentence) {
  // The callers have cut leading blanks, so a space here means that there is more than one word.
  return ends_with_any(sentence, kSentenceEnds) && sentence.find(' ') != sentence.npos &&
         !contains_any(sentence, "\n\r\t") &&
         all_characters(sentence, [](char32_t each) { return !is_numeric(each); });
}

bool is_meaningful_repeat_word(string_view word) {
  static constexpr string_view kWords[] = {
      "no",     "if",   "и",    "or",   "а",       "not",   "and",   "but",    "не",    "ни",
      "бы",     "very", "more", "less", "но",      "never", "again", "unless", "нет",   "без",
      "really", "ещё",  "еще",  "или",  "without", "если",  "очень", "снова",  "только"};
  return is_one_of(word, kWords);
}

// "We walked walked into town"
bool is_doubled_word(const WordTokens& tokens, std::size_t i) {
  static constexpr string_view kMayBeDoubled[] = {
      "that", "like",  "more",  "less",  "well",  "much",  "just",   "only",   "right", "never",
      "там",  "здесь", "почти", "прямо", "давно", "очень", "совсем", "быстро", "сильно"};
  static constexpr string_view kPrepositions[] = {
      "on", "в",  "у",     "к",      "for",    "into", "from", "with",  "near", "на",
      "из", "за", "under", "behind", "beside", "под",  "для",  "возле", "около"};
  // Raw forms are compared and must be all lower case, so a capital or a comma at either word
  // keeps both. In the example i is 1, "into" stands at i + 2, and "town" is the further word that
  // must follow.
  string_view word = tokens[i].raw;
  return i > 0 && i + 3 < tokens.size() && word == tokens[i + 1].raw &&
         all_characters(word, is_lowercase) && count_characters(word) >= 4 &&
         !is_meaningful_repeat_word(word) && !is_number_word(word) &&
         !is_one_of(word, kMayBeDoubled) && is_one_of(tokens[i + 2].lower, kPrepositions);
}

// "Log in in the morning", "the show goes on on Friday": the first one belongs to the verb.
bool is_particle(const WordTokens& tokens, std::size_t i) {
  static constexpr std::pair<string_view, string_view> kVerbs[] = {
      {"in",
       " log check sign come go move hand turn fill drop settle step zoom give plug join stay "
       "sleep live walk drive fly bring let call dial opt write phone rein tune get clock send "},
      {"on",
       " go carry move hold turn log hang get come live pass press sign switch stay keep put "
       "try drag "},
      {"by", " pass stop drop come go stand "},
      {"about", " come go bring "},
      {"through", " go come get break fall follow "}};
  const auto found =
      std::ranges::find(kVerbs, tokens[i].lower, &std::pair<string_view, string_view>::first);
  if (i == 0 || found == std::end(kVerbs)) return false;
  // Verbs are listed in base form with a blank on both sides, so that "go" isn't found inside a
  // longer word. A new entry needs these blanks too, also where two pieces of a list meet.
  const std::string verb = base_form(tokens[i - 1].lower);
  return found->second.contains(' ' + verb + ' ');
}

// "Put it in in the box"
bool is_doubled_preposition(const WordTokens& tokens, std::size_t i) {
  static constexpr string_view kWords[] = {
      "of",      "at",    "in",    "on",    "by",     "к",     "в",       "и",
      "into",    "near",  "по",    "из",    "во",     "за",    "от",      "но",
      "after",   "under", "until", "about", "before", "под",   "between", "through",
      "because", "из-за", "около", "возле", "между",  "перед", "после",   "через"};
  // A mark behind either word keeps both, as in "Come in, in a minute". The next token must exist,
  // which repeated_words_at ensures.
  return tokens[i].lower == tokens[i + 1].lower && is_one_of(tokens[i].lower, kWords) &&
         !is_particle(tokens, i) && is_letter(last_character(tokens[i].raw)) &&
         is_letter(last_character(tokens[i + 1].raw));
}

// Needs a token behind both copies, so i + 2 * length must be below the number of tokens. A phrase
// that starts with a doubled word is refused, since its length would be unclear.
bool is_repeated_phrase(const WordTokens& tokens, std::size_t i, std::size_t length) {
  const WordToken &first = tokens[i], &last = tokens[i + length - 1];
  const WordToken& following = tokens[i + 2 * length];
  if (first.lower != tokens[i + length].lower || first.lower == tokens[i + 1].lower ||
      !is_letter(first_character(following.raw)) || is_meaningful_repeat_word(following.lower)) {
    return false;
  }
  // Behind a comma it's rather a list.
  if (i > 0 && last.raw.ends_with(',') && !ends_with_any(tokens[i - 1].raw, kSentenceEnds)) {
    return false;
  }
  // "A friend of a friend of mine", "from time to time to the window", "as bright as bright can be"
  static constexpr string_view kLinks[] = {"of", "to", "by", "in", "at", "is", "as", "after",
                                           "в",  "на", "за", "к",  "с",  "по", "от", "до"};
  // A phrase that ends in a link may be part of a chain. With two words that is enough to keep it;
  // longer ones are kept only behind "a" or "an".
  bool is_chain = is_one_of(last.lower, kLinks);
  if (is_chain && is_one_of(first.lower, {"a", "an"})) return false;
  if (length == 2) {
    static constexpr string_view kSubjects[] = {"i",    "we", "he", "it", "я",  "you", "she",
                                                "they", "ты", "мы", "вы", "он", "она", "они"};
    static constexpr string_view kParticles[] = {"on",   "up", "out",   "away", "back",
                                                 "down", "же", "ahead", "ещё"};
    if (is_chain || is_one_of(first.lower, kSubjects) || is_one_of(last.lower, kParticles) ||
        is_one_of(first.lower, {"as", "per"})) {
      return false;
    }
  }
  for (std::size_t k = 0; k < length; ++k) {
    const WordToken &word = tokens[i + k], &copy = tokens[i + length + k];
    if (is_meaningful_repeat_word(word.lower) || is_number_word(word.lower)) return false;
    bool is_last = k + 1 == length;
    // Only the last word of the first copy may carry commas or hyphens, left there when the
    // speaker started again.
    string_view bare = is_last ? trim_end(word.raw, U",-") : word.raw;
    if (bare.empty() || !letters_only(bare) || !letters_only(copy.raw)) return false;
    if (word.lower == copy.lower) continue;
    // The speaker may have broken off in the last word.
    bool is_cut_off = is_last && bare.size() < copy.lower.size() && copy.lower.starts_with(bare) &&
                      (word.raw.ends_with('-') || (length >= 3 && count_characters(bare) >= 4));
    if (!is_cut_off) return false;
  }
  return !follows_condition(tokens, i);
}

}  // namespace

// Looks back over at most six tokens and stops at a mark, so a condition in an earlier part of the
// sentence doesn't count.
bool follows_condition(const WordTokens& tokens, std::size_t i) {
  for (std::size_t k = i; k > 0 && i - k < 6; --k) {
    if (ends_with_any(tokens[k - 1].raw, ",.?!")) return false;
    if (is_one_of(tokens[k - 1].lower, {"if", "when", "unless", "если", "пока", "когда"})) {
      return true;
    }
  }
  return false;
}

std::string remove_repeated_sentences(string_view text, string_view before, string_view after) {
  if (!contains_any(text, kSentenceEnds)) return std::string(text);
  string_view previous;
  std::size_t copies = 0;
  auto count = [&](string_view sentence) {
    copies = sentence == previous ? copies + 1 : 1;
    previous = sentence;
  };
  // Sentences in front of the text start the count, so that a run which crosses the border is seen
  // as one.
  for (before = trim_end(before, U" "); !before.empty();) {
    count(without_leading_blanks(take_sentence(before)));
  }

  std::string result;
  for (string_view rest = text; !rest.empty();) {
    string_view whole = take_sentence(rest), sentence = without_leading_blanks(whole);
    count(sentence);
    // Three may be meant, unless a fourth follows.
    string_view next = without_leading_blanks(rest);
    // At the end of the text the fourth copy may be the first sentence of what comes after.
    if (next.empty()) next = without_leading_blanks(after);
    // Of "Go on. Go on. Go on. Go on." the third goes because a fourth follows, and the fourth
    // because the count is above 3. Two stay, while a run of just three stays whole.
    bool is_loop = copies > 3 || (copies == 3 && next.starts_with(sentence));
    if (is_loop && can_be_a_loop(sentence)) continue;
    // If all sentences so far were dropped, the first one kept loses the blanks that separated it
    // from them. The blanks at the very start of the text are kept.
    result += result.empty() && whole.data() != text.data() ? sentence : whole;
  }
  return result;
}

std::size_t repeated_words_at(const WordTokens& tokens, std::size_t first) {
  // first must not be greater than the number of tokens, or this unsigned difference wraps.
  std::size_t left = tokens.size() - first;
  if (left < 3) return 0;
  if (is_doubled_word(tokens, first) || is_doubled_preposition(tokens, first)) return 1;
  // The shortest repeat wins. The strict bound leaves one token behind both copies, which
  // is_repeated_phrase reads.
  for (std::size_t length = 2; length <= 6 && 2 * length < left; ++length) {
    if (is_repeated_phrase(tokens, first, length)) return length;
  }
  return 0;
}

}  // namespace quillvox::cleanup
