/*
 * Adds commas, end marks and capitals to plain Russian and English sentences, going by word lists,
 * word order and word forms. complete_sentence changes its text in steps: a comma behind the
 * opening, then small repairs or a split before a request, then the end mark and the capital. Its
 * steps read the text anew, because an insertion makes earlier word positions stale.
 * punctuate_russian_sentences and insert_contrast_commas instead collect edits against the
 * unchanged text and apply them together at the end. The two ways meet in
 * repair_and_split_request. Where missing_mark finds signs of a question but no proof, it adds no
 * mark at all.
 */
#include "text/cleanup/sentences.h"

#include <algorithm>
#include <optional>

#include "text/cleanup/lexicon.h"
#include "text/cleanup/morphology.h"
#include "text/cleanup/phrase.h"
#include "text/cleanup/text.h"
#include "text/cleanup/vocabulary.h"

namespace quillvox::cleanup {
namespace {

using std::string_view;

constexpr string_view kGreetings[] = {"hi", "hey", "hello", "привет", "здравствуйте"};
// Stored without negation: begins_question strips "n't" before it looks here, so "wouldn't" is
// found as "would".
constexpr string_view kAuxiliaries[] = {"is",   "am",   "do",    "are",   "was",
                                        "can",  "did",  "has",   "were",  "will",
                                        "does", "have", "could", "would", "should"};
constexpr string_view kSubjects[] = {"i", "he", "it", "we", "you", "she", "they", "this", "that"};
// kSubjects without "it", "this" and "that". Behind a comma these persons are taken as proof that
// a question begins.
constexpr string_view kPersons[] = {"i", "he", "we", "you", "she", "they"};
constexpr string_view kQuestionWords[] = {"who",   "what",   "where", "when", "why",
                                          "how",   "which",  "кто",   "что",  "где",
                                          "когда", "почему", "зачем", "как"};

// What isn't prose: the characters given, and a colon unless it stands in a time such as 7:30.
bool contains_symbol(string_view text, string_view symbols) {
  if (contains_any(text, symbols)) return true;
  for (std::size_t i = 0; i < text.size(); ++i) {
    // A colon at either end of the text has no digit on one side, so it counts as a symbol.
    bool is_time = i > 0 && i + 1 < text.size() && is_digit(text[i - 1]) && is_digit(text[i + 1]);
    if (text[i] == ':' && !is_time) return true;
  }
  return false;
}

// "don't" and "can’t" hold "do" and "can".
string_view without_negation(string_view word) {
  // These two don't follow the pattern below: cutting "n't" off would leave "ca" and "wo".
  if (word == "can't" || word == "can’t") return "can";
  if (word == "won't" || word == "won’t") return "will";
  for (string_view ending : {"n't", "n’t"}) {
    // The two endings differ in bytes, as the curly apostrophe takes three in UTF-8, so the cut
    // goes by the size of the ending. A word without negation comes back unchanged; asks_within
    // compares the result with the word to learn whether there was one.
    if (word.ends_with(ending)) return word.substr(0, word.size() - ending.size());
  }
  return word;
}

bool is_infinitive(string_view word) {
  // Sizes are in bytes, two for a Cyrillic letter. The ending alone decides, so a noun such as
  // "часть" passes too; both callers therefore ask is_can_you_word about an earlier word first.
  return (word.size() >= 4 && word.ends_with("ть")) || (word.size() > 7 && word.ends_with("ться"));
}

bool is_presence_question(string_view text) {
  return is_one_of(text,
                   {"ты меня видишь", "ты меня слышишь", "вы меня видите", "вы меня слышите"});
}

string_view without_final_mark(string_view text) {
  return text.substr(0, text.size() - ends_with_any(text, kSentenceEnds));
}

// What stands behind the last mark that white space follows.
string_view last_sentence(string_view text) {
  // Searches backwards. In "Done. Is 7.30 fine" the dot of 7.30 has a digit behind it and is
  // passed over, and the next one gives "Is 7.30 fine". For "Done. " the result is empty, which
  // missing_mark answers with no mark.
  for (std::size_t end = text.size(); (end = text.find_last_of(kSentenceEnds, end)) != text.npos;) {
    string_view rest = text.substr(end + 1);
    if (is_space(first_character(rest))) return trim(rest);
    // A mark at position 0 must end the search: one less would wrap around to npos and start again
    // from the end of the text.
    if (end-- == 0) break;
  }
  return text;
}

// Clauses that a sentence begins with, and where their comma belongs. Nothing for other openings.
std::optional<std::size_t> find_opening_comma(const WordTokens& words) {
  static const Phrase kOpenings[] = {
      Phrase("если будет|будут LETTERS , мы -ем|-ём|-им|-емся|-ёмся|-имся"),
      Phrase("если будет|будут LETTERS , вы -ете|-ёте|-ите"),
      Phrase("если будет|будут LETTERS , ты -ешь|-ёшь|-ишь|-ешься|-ёшься|-ишься"),
      Phrase("я|мы знаю|знаем|думаю|думаем|считаю|считаем|понимаю|понимаем , что"),
      Phrase("мне|нам кажется , что")};
  // "If it works we will ship"
  static const Phrase kCondition(
      "if it|he|she works|arrives|agrees|changes|happens|breaks|fails|fits|starts|stops|continues|"
      "rains|snows|clears|calls|comes");
  static const Phrase kPromises[] = {Phrase("i|we|you|they can|will|won't|won’t"),
                                     Phrase("i'll|i’ll|we'll|we’ll|you'll|you’ll|they'll|they’ll")};
  for (const Phrase& opening : kOpenings) {
    // marks[0] is the place of the word behind the comma in the phrase, so the comma goes to the
    // end of the word before. In "я думаю что он прав" that place is 2, and the comma follows
    // "думаю".
    if (const auto found = opening.match(words)) return words[found->marks[0] - 1].end;
  }
  const auto condition = kCondition.match(words);
  if (!condition) return {};
  for (const Phrase& promise : kPromises) {
    // The promise must begin right where the condition ends. In "If it works we will ship" the
    // condition takes words 0 to 2, "we will" matches from 3 on, and the comma goes behind word 2:
    // "If it works, we will ship".
    if (promise.match(words, condition->end)) return words[condition->end - 1].end;
  }
  return {};
}

// "иван", but not "вера", which is a word of its own
bool is_russian_first_name(string_view word) {
  Parses parses = parse_russian_word(word);
  // The test for an empty list is needed because all_of holds for no parses at all. One parse that
  // is guessed or isn't a name is enough to refuse the word.
  return !parses.empty() && std::ranges::all_of(parses, [](const Parse& parse) {
    return parse.tag.has("Name") && !parse.guessed;
  });
}

// "Hello John how are you"
void punctuate_greeting(std::string& text, const WordTokens& words) {
  static constexpr string_view kGroups[] = {"team", "guys",   "there",  "folks",  "everyone",
                                            "всем", "друзья", "ребята", "коллеги"};
  static constexpr string_view kPronouns[] = {"we", "he", "you", "she", "ты",
                                              "вы", "мы", "он",  "она"};
  // Asked before anything changes. The caller guarantees three words or more, which the use of
  // words[2] below relies on.
  bool has_mark = ends_with_any(text, kSentenceEnds);
  auto rest_from = [&](std::size_t word) {
    return trim_end(string_view(text).substr(words[word].start), U".!?");
  };
  // No addressee here, the question starts right behind the greeting: "hello how are you" becomes
  // "hello, how are you?". The mark is added at the end first, so that the offset of the first
  // word still holds for the comma.
  if (looks_like_question(rest_from(1))) {
    if (!has_mark) text += '?';
    text.insert(words[0].end, ",");
    return;
  }
  const WordToken& addressee = words[1];
  bool is_group = is_one_of(addressee.lower, kGroups);
  bool is_name = (is_name_word(addressee.raw) && !is_one_of(addressee.lower, kPronouns)) ||
                 is_russian_first_name(addressee.lower);
  if (!is_group && !is_name) return;
  bool asks = looks_like_question(rest_from(2)) || is_presence_question(lower_case(rest_from(2)));
  // "There" and "всем" belong to the greeting itself, so the comma comes only behind them: "hi
  // there, we are late".
  bool has_comma = addressee.lower != "there" && addressee.lower != "всем";
  // Built as a string of its own before the text changes; after that only offsets are used. "Hello
  // John how are you" gets ", John, " between its first and third word, and "?" at its end.
  std::string middle = (has_comma ? ", " : " ") +
                       (is_group ? std::string(addressee.raw) : capitalized(addressee.raw)) + ", ";
  if (asks && !has_mark) text += '?';
  text.replace(words[0].end, words[2].start - words[0].end, middle);
}

// A comma behind the clause, the opinion or the greeting that a sentence begins with.
void insert_opening_comma(std::string& text) {
  string_view body = without_final_mark(text);
  // Any mark inside the sentence means that it has been punctuated already, or isn't plain prose,
  // and it stays as it is.
  if (!is_letter(last_character(body)) || contains_any(body, "%()+[];?!,.") ||
      body.find("…") != body.npos) {
    return;
  }
  WordTokens words = tokenize_words(text);
  if (words.size() < 3) return;
  if (const auto comma = find_opening_comma(words)) {
    text.insert(*comma, ",");
  } else if (is_one_of(words[0].lower, kGreetings)) {
    punctuate_greeting(text, words);
  }
}

// Whether the words from the given one on begin a question: "is the", "did John", "wouldn't you".
bool begins_question(const WordTokens& words, std::size_t i) {
  static constexpr string_view kBeginnings[] = {
      "the",     "my",       "your",     "his",       "her",       "our",     "their",
      "these",   "those",    "there",    "any",       "anyone",    "anybody", "anything",
      "someone", "somebody", "everyone", "everybody", "everything"};
  // A verb needs a word behind it, and a comma right after the verb parts it from its subject. The
  // check on size also lets callers pass a place just past the end.
  if (i + 1 >= words.size() || words[i].raw.ends_with(',')) return false;
  string_view verb = without_negation(words[i].lower), subject = words[i + 1].lower;
  if (is_one_of(subject, kSubjects)) {
    bool is_command =
        (verb == "do" || verb == "have") && is_one_of(subject, {"it", "this", "that"});
    return is_one_of(verb, kAuxiliaries) && !is_command;
  }
  // "Do the dishes" and "have the key ready" are no questions.
  return is_one_of(verb, kAuxiliaries) && !is_one_of(verb, {"do", "have", "am"}) &&
         (is_one_of(subject, kBeginnings) || is_name_word(words[i + 1].raw));
}

constexpr string_view kAsking[] = {"what", "where", "when", "why", "how"};

// "What's", "who’s"
bool is_contracted_question_word(string_view word) {
  for (string_view ending : {"'s", "’s"}) {
    if (!word.ends_with(ending)) continue;
    // "What's" leaves "what" and passes; "it's" leaves "it", which is no question word.
    word.remove_suffix(ending.size());
    return is_one_of(word, kAsking) || word == "who";
  }
  return false;
}

// Questions that the test for whole texts doesn't know: "is the report ready", "what's wrong"; and
// those behind a link, a name or a clause: "so what do", "John, can you", "if it's late, where is".
bool asks_within(const WordTokens& words) {
  static constexpr string_view kLinks[] = {"and", "but", "so", "or", "ok", "okay", "well", "also"};
  // The question may start at the word itself or one later: in "so what do we do" place 1 is
  // "what", and "do we" behind it begins the question.
  auto asks_at = [&](std::size_t i) {
    return begins_question(words, i) ||
           (is_one_of(words[i].lower, kAsking) && begins_question(words, i + 1));
  };
  string_view first = words[0].lower;
  if (is_one_of(first, {"разве", "неужели"})) return true;
  bool has_link = words.size() > 1 && (is_one_of(first, kLinks) || is_one_of(first, kGreetings));
  // has_link serves as the index: 1 steps over the link or greeting, as in "so what's wrong", and
  // 0 takes the first word. A link is only seen when there is a second word, so the place exists.
  if (is_contracted_question_word(words[has_link].lower)) return true;
  // "So do I" is an answer, "don't you dare" an order, "should you need it" a condition.
  if (has_link ? words.size() > 3 && asks_at(1)
               : begins_question(words, 0) && !is_one_of(first, {"don't", "don’t", "should"})) {
    return true;
  }
  bool has_comma = false;
  for (std::size_t i = 1; i + 1 < words.size(); ++i) {
    // Only places right behind a comma are tried. In "John, can you help" that is "can", which
    // counts as certain because "you" is a person.
    if (!words[i - 1].raw.ends_with(',')) continue;
    has_comma = true;
    // "Is the" may go on with the sentence, as in "John, my friend, is the one".
    bool is_certain = words[i].lower != without_negation(words[i].lower) ||
                      is_one_of(words[i].lower, kAsking) || is_one_of(words[i + 1].lower, kPersons);
    if (is_certain && asks_at(i)) return true;
  }
  // The Russian tests below are for sentences in which the loop met no comma.
  if (has_comma) return false;
  // "Можешь купить хлеб", "стоит ли туда идти"
  if (is_can_you_word(first) &&
      std::any_of(words.begin() + 1, words.end(),
                  [](const WordToken& word) { return is_infinitive(word.lower); })) {
    // "Можешь не приходить" gives leave rather than asks, and "если" brings in a condition.
    return !any_token_in(words, {"не", "если"});
  }
  // "Вряд ли", "едва ли" and "чуть ли" are set phrases in which "ли" asks nothing.
  return words.size() > 2 && words[1].lower == "ли" && !is_one_of(first, {"вряд", "едва", "чуть"});
}

// The mark that the text lacks at its end; nothing if it has one or if that isn't sure.
string_view missing_mark(string_view text) {
  // Besides those that the test for questions knows.
  static constexpr string_view kOtherQuestionWords[] = {
      "whose", "whom",  "чем",   "куда",  "откуда", "сколько", "кого",  "кому", "чей",
      "чья",   "какой", "какая", "какое", "какие",  "каких",   "какую", "каком"};
  // Only the last sentence is judged, as the mark goes to the end of the text. The results are
  // literals, so the caller may insert them into the very text that was read.
  string_view sentence = last_sentence(text);
  WordTokens words = tokenize_words(sentence);
  if (words.empty()) return {};
  const WordToken& last = words.back();
  char32_t end = last_character(last.raw);
  // Nothing is added behind an existing mark, behind a last word with a dot inside, such as
  // "notes.txt", or behind a connector, which leaves the sentence open.
  if (!is_alphanumeric(end) || last.raw.find('.') != last.raw.npos ||
      is_sentence_connector(last.lower)) {
    return {};
  }
  // "What is important is that we finish" tells.
  auto tells = [&] {
    // The second verb is looked for from the fourth word on. "What is the plan" has only four
    // words and still asks, whereas "What is important is that we finish" has its second "is" at
    // place 3.
    return is_one_of(words[0].lower, {"what", "who"}) && words.size() > 4 &&
           std::any_of(words.begin() + 3, words.end(), [](const WordToken& word) {
             return is_one_of(word.lower, {"is", "are", "was", "were", "will"});
           });
  };
  // A question mark needs a letter at the end. "Are you free at 7" fails here, then counts as a
  // possible question below and gets no mark.
  if (is_letter(end) && !tells() && (looks_like_question(sentence) || asks_within(words)))
    return "?";
  // Used as an index: 1 steps over a greeting, so that "hi, what a day" is judged by "what". More
  // than two words are required, so the place exists.
  std::size_t first = words.size() > 2 && is_one_of(words[0].lower, kGreetings);
  string_view opening = words[first].lower;
  string_view next = words.size() > first + 1 ? string_view(words[first + 1].lower) : "";
  // These are hints, weaker than the tests above. A full stop would be wrong if the sentence does
  // ask, so a hint is enough to leave the end bare.
  bool may_ask = is_one_of(opening, kQuestionWords) || is_one_of(opening, kOtherQuestionWords) ||
                 (is_one_of(without_negation(opening),
                            {"do", "can", "did", "are", "will", "could", "would"}) &&
                  is_one_of(next, {"i", "we", "you", "they"})) ||
                 (is_one_of(opening, {"ты", "вы"}) && is_can_you_word(next));
  return may_ask ? "" : ".";
}

}  // namespace

bool looks_like_question(string_view text) {
  // The words below are views into this string, so it must live on unchanged until the function
  // returns.
  std::string lower = lower_case(trim(trim_end(text, U".!?")));
  std::vector<string_view> words = split_words(lower);
  std::size_t skipped = 0;
  // Gives an empty word past the end, so the tests below need no checks on size.
  auto next = [&](std::size_t k) {
    return skipped + k < words.size() ? words[skipped + k] : string_view();
  };
  auto next_bare = [&] { return trim_end(next(0), U","); };
  // "Короче" is stepped over first, then one address or greeting, so "короче, слушай, почему нет"
  // is judged from "почему" on. The comma is trimmed because split_words leaves it on the word.
  if (next_bare() == "короче") ++skipped;
  bool has_address = is_one_of(next_bare(), {"смотри", "слушай", "смотрите", "слушайте"});
  if (has_address || is_one_of(next_bare(), kGreetings)) ++skipped;
  string_view first = next(0), second = next(1);
  // A lone word is never taken for a question here, not even "почему".
  if (second.empty()) return false;

  if (first == "как" && second == "дела" && next(2).empty() && !has_address) return true;
  if (is_one_of(first, kAuxiliaries) && is_one_of(second, kSubjects)) {
    // "Do it now", "have this"
    bool is_command =
        (first == "do" || first == "have") && is_one_of(second, {"it", "this", "that"});
    // "Should you have any questions, let me know"
    bool is_condition =
        first == "should" && (lower.find(',') != lower.npos || lower.find(" let ") != lower.npos ||
                              lower.find(" please ") != lower.npos);
    return !is_command && !is_condition;
  }
  if (is_one_of(first, {"ты", "вы", "мы", "он", "она", "они"}) && lower.ends_with(" или нет") &&
      lower.size() > 13 && lower.find(" не ") == lower.npos && lower.find(',') == lower.npos) {
    return true;
  }
  // At most three words in the whole text, skipped ones included: "как это работает".
  if (first == "как" && second == "это" && words.size() < 4) return true;
  if (first == "зачем" || first == "почему") return true;
  // The negation is stripped from the second word, so "why don't we" counts like "why do we".
  // "Had" is named apart because it isn't among the auxiliaries.
  if (is_one_of(first, {"why", "how", "who", "what", "when", "where"}) &&
      (is_one_of(without_negation(second), kAuxiliaries) || second == "had")) {
    return true;
  }
  if (!has_address) return false;
  // "Слушай, а почему не сегодня"
  static constexpr string_view kContrasts[] = {"а",     "но",       "ну",       "так",
                                               "тогда", "зачем-то", "почему-то"};
  // Starts at 1 so that a word stands before "почему", and needs one behind "не". The first such
  // pair decides: in "слушай, а почему не сегодня" it is the "а" before it that makes the
  // question.
  for (std::size_t i = 1; i + 2 < words.size(); ++i) {
    if (words[i] == "почему" && words[i + 1] == "не") return is_one_of(words[i - 1], kContrasts);
  }
  return false;
}

// Tells whether a word is an ordinary one that needs no capital. Contractions are cut to their
// stem, then word_classes is asked, and only words it doesn't know go to the Russian parser. An
// unknown word, or one with nothing but guessed parses, gives false.
bool is_written_small(string_view word) {
  std::string lower = replace_all(lower_case(without_marks(word)), "’", "'");
  // "n't" must go before the bare apostrophe: "don't" gives "do" this way, and would give "don"
  // the other way round. If nothing is found, npos loses to the size and the word stays whole.
  lower.resize(std::min(lower.find("n't"), lower.size()));  // "don't", "isn't"
  lower.resize(std::min(lower.find('\''), lower.size()));   // "it's", "we'll"
  if (lower == "ca" || lower == "wo") return true;          // "can't", "won't"
  if (const string_view classes = word_classes(lower); !classes.empty()) {
    return !classes.contains('c') && !classes.contains('g');
  }
  const Parses parses = parse_russian_word(lower);
  const auto is_small = [](const Parse& parse) { return !parse.guessed && !parse.tag.has("NOUN"); };
  // One known parse that isn't a noun is enough. A noun must be a known common noun and have no
  // parse as a name, so a word that can be both is refused.
  return std::ranges::any_of(parses, is_small) ||  // "вы", "или"
         (std::ranges::any_of(
              parses, [](const Parse& parse) { return !parse.guessed && is_common_noun(parse); }) &&
          std::ranges::none_of(parses, [](const Parse& parse) { return parse.tag.has("Name"); }));
}

// Recognizes a short line that isn't a sentence: at most four words, no mark that asks, exclaims
// or announces, no opening of thanks or request, and no word that points to a subject or verb.
bool is_note(string_view line) {
  constexpr std::size_t kMostWords = 4;
  const WordTokens words = tokenize_words(line);
  return !words.empty() && words.size() <= kMostWords && !ends_with_any(line, "!?:") &&
         !is_one_of(words[0].lower, {"thank", "thanks", "see", "let's", "спасибо", "жду"}) &&
         std::ranges::none_of(words, [](const WordToken& word) {
           const Parses parses = parse_russian_word(word.lower);
           // A word counts only if all its parses are finite verbs or pronouns in the nominative,
           // so one that may also be a noun doesn't spoil the note. Without the test for
           // emptiness, words that have no parse would count too.
           const bool is_verb =
               !parses.empty() && std::ranges::all_of(parses, [](const Parse& parse) {
                 return parse.tag.has("VERB indc") || parse.tag.has("NPRO nomn");
               });
           return is_verb || is_one_of(word.lower, kSubjects) ||
                  is_one_of(without_negation(word.lower), kAuxiliaries);
         });
}

// Does one of two things in a call: it repairs small slips, or, if there are none, splits a
// finished statement from the request behind it. A sentence with any mark is left alone. Only the
// split adds a question mark, and punctuate_russian_sentence relies on that.
void repair_and_split_request(std::string& sentence) {
  if (!is_letter(last_character(sentence)) || contains_any(sentence, "%()+[];?!,.")) return;
  WordTokens words = tokenize_words(sentence);

  Edits repairs;
  for (std::size_t i = 1; i < words.size(); ++i) {
    string_view before = words[i - 1].lower;
    const WordToken& word = words[i];
    if (word.raw == "dont" && is_one_of(before, {"i", "we", "you", "they", "please"})) {
      repairs.replace(word.start, word.end, "don't");
    }
    // A weekday is raised only behind such a word: "on monday" becomes "on Monday".
    if (is_weekday(word.raw, Language::English) &&
        is_one_of(before, {"on", "by", "next", "this", "last", "until", "after", "before"})) {
      repairs.replace(word.start, word.end, with_upper_first(word.raw));
    }
    if (i == 1 && before == "пожалуйста" && (word.lower == "не" || is_request_verb(word.lower))) {
      repairs.insert(words[0].end, ",");
    }
  }
  // The edits move the words, so the offsets below would no longer fit; a repaired sentence isn't
  // split in the same call.
  if (!repairs.empty()) return repairs.apply(sentence);

  static constexpr string_view kClauseWords[] = {
      "if",    "or",      "и",     "and",    "when",   "said",    "dont",    "ли",
      "asked", "unless",  "или",   "что",    "чем",    "кем",     "кто",     "как",
      "где",   "whether", "если",  "пока",   "чего",   "кого",    "кому",    "куда",
      "когда", "чтобы",   "зачем", "сказал", "почему", "спросил", "сколько", "пожалуйста"};
  for (const WordToken& word : words) {
    // With a conjunction or question word the request may hang on the first part, and a full stop
    // would tear one sentence in two.
    if (is_one_of(word.lower, kClauseWords)) return;
    if (word.lower.size() >= 10 && word.lower.starts_with("котор")) return;
  }

  auto begins_request = [&](std::size_t i) {
    if (is_one_of(words[i].lower, {"can", "could", "would"})) {
      // A word must follow "you", so a bare "can you" at the end is no request.
      return i + 2 < words.size() && words[i + 1].lower == "you";
    }
    if (!is_can_you_word(words[i].lower)) return false;
    // Looks at up to three words for an infinitive. "Не" or "просто" on the way makes it leave or
    // advice, as in "можешь просто подождать".
    for (std::size_t k = i + 1; k < std::min(i + 4, words.size()); ++k) {
      if (is_one_of(words[k].lower, {"не", "просто", "только", "спокойно"})) return false;
      if (is_infinitive(words[k].lower)) return true;
    }
    return false;
  };
  // Starts at 2 so that a word is still left in front after the step back over "ты" or "вы" below.
  // In "готово ты можешь проверить" split goes from 2 to 1, which gives "готово. Ты можешь
  // проверить?".
  std::size_t split = 2;
  while (split < words.size() && !begins_request(split)) ++split;
  if (split >= words.size()) return;
  if (is_can_you_word(words[split].lower) && is_one_of(words[split - 1].lower, {"ты", "вы"}))
    --split;

  static constexpr string_view kReady[] = {"done",   "complete", "ready", "готов",
                                           "готова", "готово",   "готовы"};
  static const Phrase kCompletion(
      "i|we|я|мы sent|checked|updated|finished|attached|обновил|обновила|обновили|проверил|"
      "проверила|проверили|отправил|отправила|отправили|закончил|закончила|закончили");
  string_view before = words[split - 1].lower;
  // These words lead into the request or bind it to what came before, so no full stop may stand
  // behind them.
  if (is_sentence_connector(before) ||
      is_one_of(before, {"теперь", "уже", "ещё", "еще", "потом"})) {
    return;
  }
  if (!is_one_of(before, kReady) && (split < 3 || !kCompletion.match(words))) return;
  sentence.replace(words[split - 1].end, words[split].end - words[split - 1].end,
                   ". " + capitalized(words[split].raw));
  sentence += '?';
}

void complete_sentence(std::string& text) {
  if (!is_letter(first_character(text)) || contains_symbol(text, "\r\n/<=>@\\_|")) return;
  insert_opening_comma(text);
  // Does nothing if a comma has just been inserted, since it refuses sentences with marks.
  repair_and_split_request(text);
  // A lone word gets neither mark nor capital.
  if (split_words(text).size() < 2) return;
  // The mark goes in front of trailing white space. If the split has added "?", missing_mark sees
  // it on the last word and returns nothing.
  text.insert(trim_end(text).size(), missing_mark(text));
  text = capitalized(text);
}

void mark_alternative_question(std::string& text) {
  static constexpr string_view kTails[] = {"так нужно или нет", "это нужно или нет",
                                           "так надо или нет", "это надо или нет"};
  static constexpr string_view kModals[] = {"надо",   "можно",  "нужно",  "будет", "может",
                                            "должен", "должна", "должно", "должны"};
  string_view body = text;
  // A full stop may be exchanged for the question mark. Any other mark at the end fails the test
  // for a letter below.
  if (body.ends_with('.')) body.remove_suffix(1);
  if (!is_letter(first_character(body)) || !is_letter(last_character(body)) ||
      contains_symbol(body, "()[]`\r\n\"/;<=>@\\_|") || contains_protected_markup(body)) {
    return;
  }
  std::string lower = lower_case(body);
  std::vector<string_view> words = split_words(lower);
  bool asks = is_one_of(lower, kTails);
  if (std::size_t comma = lower.find(','); comma != lower.npos) {
    string_view prefix = trim(string_view(lower).substr(0, comma));
    bool is_address = is_one_of(prefix, {"смотри", "слушай", "смотрите", "слушайте"});
    bool is_hedged = prefix.find("не знаю") != prefix.npos ||
                     prefix.find("не уверен") != prefix.npos ||
                     prefix.find("не понимаю") != prefix.npos;
    // Behind a comma the tail must be one of the known ones, and the part before it an address or
    // "вот ...". "Не знаю, так нужно или нет" tells of a doubt and stays as it is.
    asks = is_one_of(trim(string_view(lower).substr(comma + 1)), kTails) &&
           (is_address || (prefix.starts_with("вот ") && !is_hedged));
  } else if (words.size() > 2) {
    asks |= is_one_of(words[0], kModals) && words[1] == "ли";
    // "Are you coming or not" asks; in "is it or not" the third word is already "or", so nothing
    // is asked about.
    asks |= lower.ends_with(" or not") && is_one_of(words[0], kAuxiliaries) &&
            is_one_of(words[1], kSubjects) && words[2] != "or";
  }
  if (!asks) return;
  text.resize(body.size());
  text += '?';
}

// Puts the comma into "не ... а ...": "это не вторник а среда" becomes "это не вторник, а среда".
void insert_contrast_commas(std::string& text) {
  static constexpr string_view kClauseWords[] = {"а",   "и",    "но",   "или",
                                                 "что", "если", "пока", "когда"};
  // Behind these "а" is a letter.
  static constexpr string_view kNames[] = {"союз",   "звук",    "буква",   "букву",   "буквы",
                                           "пункт",  "кнопку",  "кнопки",  "символ",  "буквой",
                                           "класса", "клавишу", "клавиша", "клавиши", "вариант"};
  WordTokens words = tokenize_words(text);
  auto ends_plainly = [](const WordToken& word) {
    return is_alphanumeric(last_character(word.raw));
  };
  Edits commas;
  for (std::size_t i = 2; i + 1 < words.size(); ++i) {
    const WordToken& before = words[i - 1];
    // Only a small "а" without marks of its own counts, and it needs plain words on both sides.
    if (words[i].raw != "а" || !ends_plainly(before) ||
        !is_alphanumeric(first_character(words[i + 1].raw)) || is_one_of(before.lower, kNames) ||
        is_one_of(before.lower, kClauseWords)) {
      continue;
    }
    // Goes back from the second word before "а" over at most seven words. A mark or a clause word
    // on the way ends the search, because a "не" beyond it belongs to another clause.
    for (std::size_t k = i - 1; k > 0 && i - k < 8; --k) {
      const WordToken& word = words[k - 1];
      if (!ends_plainly(word) || is_one_of(word.lower, kClauseWords)) break;
      if (word.lower != "не") continue;
      string_view phrase = string_view(text).substr(word.start, words[i + 1].start - word.start);
      // "Не" and "а" on different lines, as in a list, are no contrast.
      if (!contains_any(phrase, "\r\n")) commas.insert(before.end, ",");
      break;
    }
  }
  commas.apply(text);
}

namespace {

// One sentence of `text`, whose commas and mark go into the edits.
void punctuate_russian_sentence(string_view text, string_view sentence, Edits& edits) {
  string_view body = without_final_mark(sentence);
  if (!is_letter(first_character(body)) || !is_letter(last_character(body))) return;
  WordTokens words = tokenize_words(body);
  if (words.size() < 2 || is_sentence_connector(words.back().lower)) return;
  // The sentence must be a view into the text, as its offset comes from the distance between the
  // two pointers.
  auto start = static_cast<std::size_t>(sentence.data() - text.data());
  auto insert_comma = [&](std::size_t word) {
    if (!words[word].raw.ends_with(',')) edits.insert(start + words[word].end, ",");
  };
  // Gives an empty word past the end, so the tests below may ask for places that short sentences
  // lack.
  auto lower = [&](std::size_t i) { return i < words.size() ? string_view(words[i].lower) : ""; };
  bool is_marked = sentence.size() > body.size();
  bool has_comma = body.find(',') != body.npos;

  // "Можешь, пожалуйста, прислать файл?"
  bool is_polite = words.size() >= 3 && lower(1) == "пожалуйста";
  bool asks_politely = false;
  if (is_polite && is_can_you_word(lower(0)) && lower(2) != "не") {
    for (std::size_t i = 2; i < 5; ++i) {
      // Cutting from "ся" on turns "вернуться" into "вернуть", so one test serves reflexive verbs
      // too. A word without it stays whole, since npos keeps everything.
      string_view stem = lower(i).substr(0, lower(i).find("ся"));
      asks_politely |= stem.ends_with("ть") || stem.ends_with("ти") || stem.ends_with("чь");
    }
  }
  if (lower(0) == "пожалуйста" && is_request_or_ask_verb(lower(1))) insert_comma(0);
  if (is_polite && (asks_politely || is_request_or_ask_verb(lower(0)))) {
    insert_comma(0);
    insert_comma(1);
  }

  // "Не знаю, где он"
  static const Phrase kReports[] = {
      Phrase("я|мы|мне|нам? не? думаю|думаем|думал|думала|думали|считаю|считаем|кажется "
             ", что !бы|угодно|попало|хочешь|хотите WORD"),
      Phrase("я|мы|мне|нам? не? знаю|знаем|понимаю|понимаем|спросил|спросила|спросили|подскажи|"
             "подскажите , что|где|куда|зачем|когда|почему !бы|угодно|попало|хочешь|хотите WORD")};
  for (const Phrase& report : kReports) {
    const auto found = has_comma ? std::nullopt : report.match(words);
    // In "я не знаю где он" marks[0] is 3, the place of "где", so the comma goes behind "знаю".
    if (found) insert_comma(found->marks[0] - 1);
  }

  if (!is_polite && !sentence.ends_with('!') && any_can_you_word_after(words, 2)) {
    std::string split(body);
    // Works on a copy, and only a split is kept. It replaces the whole sentence and must not meet
    // a comma recorded above. It can't: those sentences hold "пожалуйста" or a word such as "что"
    // or "где", and the split refuses all of these.
    repair_and_split_request(split);
    if (split.ends_with('?'))
      return edits.replace(start, start + sentence.size(), std::move(split));
  }

  if (sentence.ends_with('!') || sentence.ends_with('?')) return;
  std::size_t count = words.size();
  bool asks_how_are_you = count <= 4 && (count == 2 || is_one_of(lower(0), kGreetings)) &&
                          lower(count - 2) == "как" && lower(count - 1) == "дела";
  bool asks_for_presence =
      !is_marked && count == 3 &&
      (is_presence_question(lower_case(body)) ||
       (lower(0) == "где" && (lower(1) == "ты" || lower(1) == "вы") && lower(2) == "сейчас"));
  // Asks for a mark that is already there, so here it turns a full stop into a question mark; an
  // unmarked "почему ..." is left open.
  bool asks_why =
      is_marked && count >= 3 && !has_comma && (lower(0) == "зачем" || lower(0) == "почему");
  if (asks_how_are_you || asks_for_presence || asks_why || asks_politely) {
    // Without a final mark the range is empty and the "?" is simply inserted; otherwise it takes
    // the place of the mark.
    edits.replace(start + body.size(), start + sentence.size(), "?");
  }
}

}  // namespace

void punctuate_russian_sentences(std::string& text) {
  // True if at least one small Russian letter occurs: the inner test holds for all other
  // characters, and the result is negated.
  bool is_russian = !all_characters(
      text, [](char32_t each) { return !(each >= U'а' && each <= U'я') && each != U'ё'; });
  if (!is_russian || contains_symbol(text, "\r\n()/;<=>@[\\]_|")) return;
  Edits edits;
  string_view whole = text;
  for (std::size_t start = 0; start < whole.size();) {
    std::size_t mark = whole.find_first_of(kSentenceEnds, start);
    std::size_t end = mark == whole.npos ? whole.size() : mark + 1;
    string_view sentence = whole.substr(start, end - start);
    // A piece counts only with white space or an end of the text on both sides. "Встреча в 7.30
    // завтра" falls into two pieces at the dot, neither stands apart, and both stay untouched.
    bool is_apart = (start == 0 || is_space(first_character(sentence))) &&
                    (end == whole.size() || is_space(first_character(whole.substr(end))));
    if (is_apart) punctuate_russian_sentence(whole, trim_start(sentence), edits);
    start = end;
  }
  // Applied last, because the sentences are views into the text and their offsets hold only while
  // it is unchanged.
  edits.apply(text);
}

}  // namespace quillvox::cleanup
