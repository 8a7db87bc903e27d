/*
 * Cuts a text into sentences and tells what a single word can be, so that grammar rules can ask
 * about subjects and verbs. The pieces are views into the caller's text, not copies, and so are
 * the words a change points to. Because record finds a word's place from its address, the text
 * must stay unmodified until all the edits have been collected. The word tests compare with lists
 * in small letters.
 */
#include "text/cleanup/english_sentence.h"

#include <charconv>

namespace quillvox::cleanup {

// Each with its mark.
std::vector<std::string_view> cut_behind_marks(std::string_view text) {
  std::vector<std::string_view> pieces;
  while (!text.empty()) {
    const auto mark = text.find_first_of(kSentenceEnds);
    // A last piece without a mark runs to the end. Nothing is dropped, so the space behind a mark
    // begins the next piece, and "3.5" gives "3." and "5".
    const std::size_t length = mark == text.npos ? text.size() : mark + 1;
    pieces.push_back(text.substr(0, length));
    text.remove_prefix(length);
  }
  return pieces;
}

std::string_view without_sentence_end(std::string_view text) {
  // For a text of marks alone the search gives npos, and npos + 1 wraps to 0, which leaves an
  // empty view.
  return text.substr(0, text.find_last_not_of(kSentenceEnds) + 1);
}

void record(Edits& edits, const std::string& text, Change change) {
  // The word has to point into this very text; a lower-cased copy would give a meaningless offset.
  const std::size_t start = change.word.data() - text.data();
  edits.replace(start, start + change.word.size(), std::move(change.text));
}

bool starts_with_capital(std::string_view word) {
  return is_uppercase(first_character(word));
}
bool small_letters_only(std::string_view word) {
  return all_characters(word, [](char32_t c) { return c >= 'a' && c <= 'z'; });
}

bool is_determiner(std::string_view word) {
  return is_one_of(word, {"a", "an", "my", "the", "his", "her", "our", "its", "this", "that",
                          "your", "these", "those", "their"});
}
bool is_subject_pronoun(std::string_view word) {
  return is_one_of(word, {"i", "we", "it", "he", "you", "she", "they"});
}
bool is_auxiliary_verb(std::string_view word) {
  if (word.ends_with("n't")) word.remove_suffix(3);
  return is_one_of(word, {"is", "do", "are", "was", "has", "had", "can", "may", "did", "were",
                          "have", "will", "must", "does", "would", "could", "might", "should"});
}
// The sentence's end is one, too.
bool is_phrase_boundary_word(std::string_view word) {
  return is_one_of(
      word, {"",       "on",     "in",     "of",     "to",      "at",      "by",     "for",
             "per",    "are",    "from",   "near",   "with",    "into",    "over",   "were",
             "have",   "about",  "after",  "above",  "below",   "under",   "until",  "during",
             "beside", "across", "before", "behind", "through", "without", "between"});
}
bool is_listed_noun(std::string_view word) {
  return is_one_of(word, {"question", "message", "ticket", "document", "report", "file", "item",
                          "order", "request", "issue", "problem", "page", "email", "meeting",
                          "task", "invoice", "option", "comment"});
}

bool is_plural_figure(std::string_view word) {
  if (word.starts_with('0')) return false;
  if (word.starts_with('+')) word.remove_prefix(1);
  std::uint32_t value = 0;
  // from_chars takes no "+", hence its removal above. "5th" fails because the end isn't reached,
  // and a number beyond 32 bits because of the error.
  const auto [end, error] = std::from_chars(word.data(), word.data() + word.size(), value);
  return error == std::errc() && end == word.data() + word.size() && value >= 2;
}

bool is_plural_quantity(std::string_view word) {
  // A word with a hyphen is decided here alone: "twenty-five" passes, "twenty-" doesn't.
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

}  // namespace quillvox::cleanup
