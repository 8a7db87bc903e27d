/*
 * Cuts hesitations out of a piece of text, and at Level::Full also pause phrases, false starts and
 * doubled words. remove_fillers walks over the words from left to right and asks FillerFinder how
 * many words go from the current one. The finder only looks and changes nothing. The walk decides
 * whether a removal can stand, what becomes of the comma in front and whether the next kept word
 * needs a capital, and copies the stretches between removals. Tokens and text must belong
 * together, since the tokens' offsets cut the text.
 */
#include "text/cleanup/fillers.h"

#include <algorithm>

#include "text/cleanup/repetitions.h"
#include "text/cleanup/vocabulary.h"

namespace quillvox::cleanup {
namespace {

using std::string_view;

// What find() answers: how many words go, counted from the one asked about. Zero words mean that
// nothing goes, whatever takes_comma says.
struct Removal {
  std::size_t words = 0;
  bool takes_comma = false;  // of the word before: "So, um, we" becomes "So we"
  explicit operator bool() const { return words > 0; }
};

// Keeps a reference to the tokens, so they must outlive it. In find() the first check that fits
// decides, so the order of the checks counts.
class FillerFinder {
 public:
  FillerFinder(string_view text, const WordTokens& tokens, const Piece& piece, Level level)
      : tokens_(tokens), level_(level) {
    // With only space in front, the piece begins a sentence just where it begins the text.
    // Otherwise the end of what stands before decides.
    begins_sentence_ = trim(piece.before).empty() ? piece.starts_text : ends_sentence(piece.before);
    may_restart_ = piece.starts_text && piece.ends_text && !contains_any(text, "\r\n");
  }

  // The piece's first word is the first one of a sentence.
  bool begins_sentence() const { return begins_sentence_; }

  // What goes at this word, which isn't the last one.
  Removal find(std::size_t i) const {
    // A sound is settled here: one that has to stay gives {0, true}, which counts as no removal,
    // and the later checks don't see it.
    if (is_filler_token(tokens_[i])) {
      return {is_removable_sound(i) ? 1u : 0u, true};
    }
    if (level_ != Level::Full) return {};
    // inner_marker needs a word in front. It has one, because starts_sentence(0) is true and sends
    // the first word to opening_marker.
    if (std::size_t words = starts_sentence(i) ? opening_marker(i) : inner_marker(i)) {
      return {words, true};
    }
    if (is_doubled_phrase(i)) return {2};
    if (is_false_start(i) || is_doubled_name(i) || is_doubled_function_word(i)) {
      return {1, has_comma(i)};
    }
    if (std::size_t words = restarted_phrase(i)) return {words};
    return {may_restart_ ? repeated_words_at(tokens_, i) : 0};
  }

 private:
  // Past the end this gives an empty word, which has no comma and is in none of the lists, so the
  // checks can look ahead without asking for the size.
  const WordToken& at(std::size_t i) const {
    static const WordToken none;
    return i < tokens_.size() ? tokens_[i] : none;
  }
  // The first word counts as a start even where the piece goes on with a sentence. Where that
  // matters, begins_sentence_ tells the two apart.
  bool starts_sentence(std::size_t i) const {
    return i == 0 || ends_with_any(tokens_[i - 1].raw, kSentenceEnds);
  }
  bool has_comma(std::size_t i) const { return at(i).raw.ends_with(','); }

  bool is_removable_sound(std::size_t i) const {
    // What announces a word that is spoken about: "say um twice".
    static constexpr string_view kAnnouncing[] = {
        "say",    "word",   "term",   "says",   "said",    "type",    "keep",       "words",
        "sound",  "write",  "spell",  "letter", "remove",  "звук",    "expression", "слово",
        "слова",  "слову",  "звука",  "букву",  "буквы",   "скажи",   "убери",      "словом",
        "сказал", "напиши", "говорю", "оставь", "сказала", "говорит", "пишется"};
    const WordToken& sound = tokens_[i];
    bool has_mark = sound.raw.size() > without_marks(sound.raw).size();
    if (i == 0 && !begins_sentence_) return false;
    if (!starts_sentence(i)) {
      const WordToken& before = tokens_[i - 1];
      // Inside a sentence, a sound with a full stop stays: the sentence would lose its end with
      // it.
      if (sound.raw.ends_with('.')) return false;
      // "Hmm" can be an answer of its own.
      bool is_hmm = sound.lower.starts_with("h") || sound.lower.starts_with("х");
      if (is_hmm && !has_mark && !has_comma(i - 1) &&
          !is_one_of(before.lower, {"i", "we", "я", "мы"})) {
        return false;
      }
      if (is_one_of(before.lower, kAnnouncing)) return false;
    }
    // "Um is a filler"
    return has_mark ||
           !is_one_of(at(i + 1).lower, {"is", "means", "стоит", "звучит", "пишется", "означает"});
  }

  // "I mean, we should go"
  std::size_t opening_marker(std::size_t i) const {
    static constexpr string_view kSubjects[] = {"i",    "we",   "it",   "he",   "я",   "you", "she",
                                                "they", "it's", "this", "that", "мы",  "он",  "вы",
                                                "ты",   "it’s", "она",  "они",  "оно", "это"};
    static constexpr string_view kRussianFollowers[] = {"я",       "мы",      "давай",   "запиши",
                                                        "давайте", "проверь", "отправь", "передай"};
    static constexpr string_view kPronouns[] = {"i", "we", "it", "he", "you", "she", "they"};
    string_view first = tokens_[i].lower, second = at(i + 1).lower;
    bool is_phrase = (first == "i" && second == "mean") || (first == "you" && second == "know") ||
                     (first == "в" && second == "общем") || (first == "так" && second == "сказать");
    // The comma and the subject behind it are both needed: "You know, we should go" loses two
    // words, "You know we should go" none.
    if (is_phrase && has_comma(i + 1) && is_one_of(at(i + 2).lower, kSubjects)) return 2;
    bool is_word = (is_one_of(first, {"ну", "короче"}) && is_one_of(second, kRussianFollowers)) ||
                   (first == "basically" && is_one_of(second, kPronouns));
    return is_word && has_comma(i) ? 1 : 0;
  }

  // "It was, you know, great"
  std::size_t inner_marker(std::size_t i) const {
    if (!has_comma(i - 1)) return 0;
    string_view first = tokens_[i].lower, second = at(i + 1).lower;
    if (has_comma(i) &&
        is_one_of(first, {"ну", "like", "типа", "basically", "короче", "собственно"})) {
      return 1;
    }
    bool is_phrase = (first == "you" && second == "know") || (first == "как" && second == "бы") ||
                     (first == "так" && second == "сказать") ||
                     (first == "это" && second == "самое") ||
                     (first == "собственно" && second == "говоря");
    return is_phrase && has_comma(i + 1) ? 2 : 0;
  }

  // "It was from was from Paris"
  bool is_doubled_phrase(std::size_t i) const {
    string_view first = tokens_[i].lower, second = at(i + 1).lower;
    bool is_phrase = (is_one_of(first, {"is", "are", "was", "were"}) &&
                      is_one_of(second, {"from", "for", "on", "at", "in"})) ||
                     (is_one_of(first, {"был", "была", "было", "буду", "будет"}) &&
                      is_one_of(second, {"в", "у", "во", "на"}));
    if (!is_phrase || at(i + 2).lower != first || at(i + 3).lower != second) return false;
    // A mark on any of the four words stops the removal, as in "it was from, was from Paris".
    for (std::size_t k = i; k < i + 4; ++k) {
      if (!letters_only(tokens_[k].raw)) return false;
    }
    return true;
  }

  // "Hello wor- world"
  bool is_false_start(std::size_t i) const {
    string_view start = tokens_[i].lower;
    if (!start.ends_with('-')) return false;
    start.remove_suffix(1);
    const WordToken& next = at(i + 1);
    std::size_t length = count_characters(start);
    // For "wor- world" the start is "wor", three letters, and "world" is longer and begins with
    // it. The excluded starts are prefixes and small words that can stand before a hyphen
    // themselves.
    return length >= 2 && length <= 5 && letters_only(start) &&
           !is_one_of(start, {"no", "re", "un", "не", "ни"}) && next.lower.starts_with(start) &&
           next.lower.size() > start.size() && is_lowercase(first_character(next.raw));
  }

  // "Call john john Smith"
  bool is_doubled_name(std::size_t i) const {
    static constexpr string_view kDegrees[] = {"very",  "more",  "less",   "really",
                                               "очень", "прямо", "скорее", "быстро"};
    string_view word = tokens_[i].raw;
    // The raw words are compared, so "john, john Smith" stays. The capital behind the pair is what
    // makes it a name; number words stay, as they may be said twice on purpose.
    return i > 0 && is_request_verb(tokens_[i - 1].lower) && word == at(i + 1).raw &&
           all_characters(word, is_lowercase) && count_characters(word) >= 3 &&
           !is_number_word(word) && !is_one_of(word, kDegrees) &&
           is_uppercase(first_character(at(i + 2).raw));
  }

  // "Open the the plan"
  bool is_doubled_function_word(std::size_t i) const {
    // Words that can rightly stand twice, such as "that" and "had", must stay out of this list.
    static constexpr string_view kWords[] = {
        "i",   "we",   "an",   "my",   "to",   "я",    "you",  "the",  "our",   "for",   "and",
        "but", "they", "your", "from", "with", "мы",   "вы",   "на",   "из",    "their", "они",
        "мне", "ему",  "для",  "при",  "про",  "меня", "тебе", "если", "через", "чтобы"};
    static constexpr string_view kBeforeSubjects[] = {
        "and", "but",  "if",    "when", "that",  "what", "do",  "did",    "are",
        "can", "will", "would", "so",   "could", "have", "how", "because"};
    const WordToken &word = tokens_[i], &next = at(i + 1);
    if (word.lower != next.lower || !is_one_of(word.lower, kWords)) return false;
    // A capital on the second word may begin a name, as in "the The Hague office". "I" has its
    // capital anyway.
    if (!is_lowercase(first_character(next.raw)) && next.raw != "I") return false;
    // "I told you you had it"
    if (word.lower == "you" && i > 0 && letters_only(tokens_[i - 1].raw) &&
        !is_one_of(tokens_[i - 1].lower, kBeforeSubjects)) {
      return false;
    }
    if (is_letter(last_character(word.raw))) return true;
    return has_comma(i) && is_one_of(word.lower, {"i", "я", "мы", "we"}) && i + 2 < tokens_.size();
  }

  // "I want, I want to go"
  std::size_t restarted_phrase(std::size_t i) const {
    bool is_subject =
        is_one_of(tokens_[i].lower, {"i", "we", "я", "you", "мы", "they", "вы", "они"});
    // Apart from a subject, only a request at the very beginning can be restarted: "Send it, send
    // it to Anna".
    if (!is_subject && !(i == 0 && tokens_.size() >= 3 && is_request_verb(tokens_[i].lower))) {
      return 0;
    }
    if (follows_condition(tokens_, i)) return 0;
    for (std::size_t length = 2; length <= 4 && i + 2 * length < tokens_.size(); ++length) {
      // "I am, I am." is said on purpose.
      if (!has_comma(i + length - 1) || !is_letter(last_character(at(i + 2 * length - 1).raw))) {
        continue;
      }
      auto first = tokens_.begin() + static_cast<std::ptrdiff_t>(i);
      auto copy = first + static_cast<std::ptrdiff_t>(length);
      // A repeated condition or negation is emphasis or carries meaning, so it stays.
      bool is_free = std::none_of(first, copy, [](const WordToken& word) {
        return is_one_of(word.lower, {"no", "if", "not", "не", "ни", "если"});
      });
      if (is_free && std::equal(first, copy, copy, [](const WordToken& a, const WordToken& b) {
            return a.lower == b.lower;
          })) {
        return length;
      }
    }
    return 0;
  }

  const WordTokens& tokens_;
  Level level_;
  bool begins_sentence_, may_restart_;
};

// The comma in front of what goes belongs to the sentence: "on Friday, um, no, on Monday", "yes,
// um, I can", "if it rains, um, we stay".
bool is_comma_needed(const WordTokens& tokens, std::size_t before, std::size_t next) {
  static constexpr string_view kBehindComma[] = {
      "no",  "but",   "sorry", "actually", "correction", "нет",     "ой",     "но",     "а",
      "что", "чтобы", "если",  "где",      "когда",      "который", "точнее", "вернее", "потому"};
  static constexpr string_view kBeforeComma[] = {"well", "yes", "no",  "yeah",   "ok",
                                                 "okay", "да",  "нет", "хорошо", "ладно"};
  static constexpr string_view kOpeningClause[] = {"if",    "when",   "after", "before", "while",
                                                   "since", "unless", "если",  "когда",  "пока"};
  // Goes back to the first word of the sentence, or of the piece if the sentence began before it.
  // "before" is the word with the comma, "next" the first one that stays.
  std::size_t first = before;
  while (first > 0 && !ends_with_any(tokens[first - 1].raw, kSentenceEnds)) --first;
  return is_one_of(tokens[next].lower, kBehindComma) ||
         (first == before && is_one_of(tokens[first].lower, kBeforeComma)) ||
         is_one_of(tokens[first].lower, kOpeningClause);
}

}  // namespace

std::string remove_fillers(string_view text, const WordTokens& tokens, const Piece& piece,
                           Level level) {
  FillerFinder finder(text, tokens, piece, level);
  std::string result;
  // The offset in the text up to which everything is either in the result or removed. copy_until
  // doesn't move it; the loop does after each removal.
  std::size_t copied = 0;
  bool capital_due = false;
  auto copy_until = [&](std::size_t end) {
    std::string_view kept = text.substr(copied, end - copied);
    result += capital_due ? capitalized(kept) : kept;
    capital_due = false;
  };

  for (std::size_t i = 0; i + 1 < tokens.size();) {
    Removal removal = finder.find(i);
    std::size_t next = i + removal.words;
    // The removal is dropped if no word would follow, if what follows begins with a mark, or if a
    // line break would vanish with it. The walk then goes on by one word.
    if (!removal || next >= tokens.size() || !is_alphanumeric(first_character(tokens[next].raw)) ||
        contains_any(text.substr(tokens[i].start, tokens[next].start - tokens[i].start), "\r\n")) {
      ++i;
      continue;
    }
    const WordToken* before = i > 0 ? &tokens[i - 1] : nullptr;
    std::size_t start = tokens[i].start;
    bool takes_comma = removal.takes_comma && before && before->raw.ends_with(',') &&
                       !is_comma_needed(tokens, i - 1, next);
    // Three dots are a pause.
    bool needs_capital = before ? ends_sentence(before->raw) && !before->raw.ends_with("..")
                                : finder.begins_sentence();
    if (before && is_request_verb(before->lower) && before->lower == tokens[next].lower) {
      // "Call, um, call John": the verb goes, too.
      start = before->start;
      takes_comma = false;
      needs_capital = is_uppercase(first_character(before->raw));
    } else if (takes_comma) {
      // Cuts at the comma, the last byte of the word before. For "So, um, we" this copies "So",
      // adds the space that went with the comma, and goes on at "we".
      start = before->end - 1;
    }
    // After another removal nothing is left to copy.
    if (start > copied) {
      copy_until(start);
      if (takes_comma) result += ' ';
    }
    // Added up, not set, since removals can follow each other: in "Um, uh, we go" the first one
    // asks for the capital, the second doesn't, and "We" still gets it.
    capital_due |= needs_capital;
    copied = tokens[next].start;
    // The next word is examined in its turn, so a row of fillers goes one by one.
    i = next;
  }
  copy_until(text.size());
  return result;
}

}  // namespace quillvox::cleanup
