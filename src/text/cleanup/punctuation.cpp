/*
 * Writes marks and line breaks where the speaker has named them, as in "comma" or "new line".
 * `CommandPass` goes through the words once, and for each command that it meets it decides whether
 * the words are meant as one or belong to the sentence. The decision rests on the marks around
 * them, on capitals and on the neighbouring words. Text is copied to the result only when a
 * command is written, so `copied_to_` parts what is done from what is pending. An address is tried
 * before all this, and a list is formed from the outcome.
 */
#include "text/cleanup/punctuation.h"

#include <algorithm>
#include <array>

#include "text/cleanup/addresses.h"
#include "text/cleanup/lexicon.h"
#include "text/cleanup/morphology.h"
#include "text/cleanup/sentences.h"
#include "text/cleanup/spoken_lists.h"
#include "text/cleanup/text.h"
#include "text/cleanup/vocabulary.h"

namespace quillvox::cleanup {
namespace {

using std::string_view;
using namespace std::string_view_literals;

struct Command {
  std::array<string_view, 3> words;  // the last ones can be empty
  string_view mark;
  // Empty for the English commands and for "с новой строки", where no adjective is checked for
  // agreement. `begins_line` also tells "new paragraph" from "новый абзац" by it.
  string_view gender = {};  // of the Russian words

  std::size_t size() const {
    // Finds the first empty word, or the end if all three are there, as in "точка с запятой".
    return static_cast<std::size_t>(std::ranges::find(words, string_view()) - words.begin());
  }
  bool breaks_line() const { return mark[0] == '\n'; }
  bool ends_sentence() const { return ends_with_any(mark, kSentenceEnds); }
};
// Of two that begin alike, the longer one comes first.
constexpr Command kCommands[] = {{{"comma"}, ","},
                                 {{"period"}, "."},
                                 {{"full", "stop"}, "."},
                                 {{"colon"}, ":"},
                                 {{"semicolon"}, ";"},
                                 {{"question", "mark"}, "?"},
                                 {{"exclamation", "point"}, "!"},
                                 {{"exclamation", "mark"}, "!"},
                                 {{"new", "line"}, "\n"},
                                 {{"newline"}, "\n"},
                                 {{"new", "paragraph"}, "\n\n"},
                                 {{"запятая"}, ",", "femn"},
                                 {{"точка", "с", "запятой"}, ";", "femn"},
                                 {{"точка"}, ".", "femn"},
                                 {{"двоеточие"}, ":", "neut"},
                                 {{"вопросительный", "знак"}, "?", "masc"},
                                 {{"восклицательный", "знак"}, "!", "masc"},
                                 {{"новая", "строка"}, "\n", "femn"},
                                 {{"с", "новой", "строки"}, "\n"},
                                 {{"новый", "абзац"}, "\n\n", "masc"}};

// The first row that fits wins. Were "точка" above "точка с запятой", the latter would become a
// full stop followed by "с запятой".
const Command* command_at(const WordTokens& tokens, std::size_t first) {
  for (const Command& command : kCommands) {
    std::size_t count = command.size();
    if (first + count <= tokens.size() &&
        std::equal(command.words.begin(), command.words.begin() + count, tokens.begin() + first,
                   [](string_view word, const WordToken& token) { return word == token.lower; })) {
      return &command;
    }
  }
  return nullptr;
}

bool is_determiner(string_view word) {
  return is_one_of(word, {"a",   "an",   "the",   "my",   "his",     "her",   "its",
                          "our", "your", "their", "this", "that",    "these", "those",
                          "no",  "any",  "every", "each", "another", "whose", "which"});
}

// "A comma", "say comma", "trial period", "the prenatal period", "add new line characters"
bool belongs_to_english(const WordTokens& tokens, std::size_t i, const Command& command) {
  // Needs a word before the command, so `i` must not be 0.
  static constexpr string_view kWords[] = {
      "word",      "year",   "time",     "month",      "trial",     "grace",
      "billing",   "notice", "waiting",  "transition", "probation", "exam",
      "menstrual", "brand",  "warranty", "reporting",  "accounting"};
  static constexpr string_view kNaming[] = {"say", "type", "write", "insert", "add",
                                            "use", "put",  "press", "need",   "spell"};
  static constexpr string_view kMaking[] = {"start", "begin", "make", "create", "open", "want"};
  static constexpr string_view kLinks[] = {"with", "for", "of",      "without", "after", "before",
                                           "in",   "at",  "between", "by",      "and",   "or",
                                           "as",   "to",  "from",    "per",     "into",  "on"};
  const WordToken& before = tokens[i - 1];
  string_view word = before.lower;
  const std::string verb = base_form(word);
  const bool is_owner = word.ends_with("'s") || word.ends_with("’s");  // "the company's new line"
  // Making verbs speak only against line breaks, as in "start new line". Links speak only against
  // commands of several words, and never against the question mark, because a question may well
  // end in a preposition: "what is this for question mark".
  if (is_determiner(word) || is_owner || is_one_of(word, kWords) || is_one_of(verb, kNaming) ||
      (command.breaks_line() && is_one_of(verb, kMaking)) ||
      ordinal_day_value(word, Language::English) ||
      (command.size() > 1 && command.mark != "?" && is_one_of(word, kLinks))) {
    return true;
  }
  // No sentence ends behind an article and an adjective: "the final comma", "the Roman period".
  const bool describes =
      is_uppercase(first_character(before.raw)) || (has_class(word, 'j') && !has_class(word, 'n'));
  return describes && i > 1 && is_determiner(tokens[i - 2].lower);
}

// "Отправная точка", "добавь новый абзац", "в таблице появилась новая строка"
bool belongs_to_russian(string_view before, const Command& command) {
  static constexpr string_view kWords[] = {
      "это",     "слово",  "знак",    "и",      "или",    "как",      "нужен",   "нужна",
      "скажи",   "напиши", "поставь", "ставь",  "добавь", "поставил", "опорная", "конечная",
      "скажите", "ставим", "забыл",   "забыла", "будет",  "стоит"};
  if (is_one_of(before, kWords)) return true;
  if (command.gender.empty()) return false;
  // A word can be read in several ways, and one reading that fits is enough.
  return std::ranges::any_of(parse_russian_word(before), [&](const Parse& parse) {
    const Tag& tag = parse.tag;
    // An adjective has to agree: "отправная" is feminine like "точка" and belongs to it, while in
    // "это правильное точка" the neuter doesn't, and the command stands.
    if (tag.has("ADJF")) return tag.has(command.gender);
    // Verbs and prepositions speak only against line breaks. A verb in the past shows its gender,
    // so "появилась" goes with "строка"; in the present it shows the person instead, which is why
    // "3per" will do.
    if (!command.breaks_line()) return false;
    // What it can be the object or the subject of.
    return tag.has("PREP") || tag.has("INFN") || tag.has("VERB tran") ||
           (tag.has("VERB sing") && (tag.has(command.gender) || tag.has("3per")));
  });
}

// "New line characters", "новый абзац о ценах". Behind a mark, fewer words can go on so.
bool goes_on_behind_break(string_view next, bool mark_before) {
  static constexpr string_view kNouns[] = {"of",    "characters", "character", "items", "item",
                                           "feeds", "feed",       "breaks",    "break", "marks"};
  static constexpr string_view kOthers[] = {"is", "was", "about", "that", "which", "and", "or",
                                            "о",  "об",  "про",   "из",   "с",     "и",   "или"};
  return is_one_of(next, kNouns) || (!mark_before && is_one_of(next, kOthers));
}

// How a letter begins and ends: there a comma stands at the end of the line.
bool is_salutation(string_view line) {
  // These are compared with the start of the line. The blank in "dear " keeps "dearly" out, while
  // the stem "уважаемы" takes in both "уважаемый" and "уважаемые".
  static constexpr string_view kBeginnings[] = {
      "dear ",      "hi,",          "hey,",           "hi ",          "hello",
      "hey ",       "good morning", "good afternoon", "good evening", "уважаемы",
      "уважаемая",  "дорогой ",     "дорогая ",       "дорогие ",     "привет",
      "здравствуй", "добрый день",  "добрый вечер",   "доброе утро"};
  constexpr std::size_t kMostWords = 5;
  const std::string lower = lower_case(line);
  return split_words(line).size() <= kMostWords &&
         std::ranges::any_of(kBeginnings,
                             [&](string_view each) { return lower.starts_with(each); });
}
// The whole line must be such a phrase, without a mark at its end; `begins_line` and `end_line`
// take the marks off first.
bool is_closing(string_view line) {
  static constexpr string_view kLines[] = {"regards",         "kind regards",
                                           "best regards",    "warm regards",
                                           "best wishes",     "sincerely",
                                           "yours sincerely", "yours faithfully",
                                           "yours truly",     "sincerely yours",
                                           "cheers",          "many thanks",
                                           "с уважением",     "с наилучшими пожеланиями"};
  return is_one_of(lower_case(line), kLines);
}

// One walk over one text. It only refers to the caller's text, and `run` gives the result away, so
// each object is good for one call.
class CommandPass {
 public:
  explicit CommandPass(string_view text) : text_(text), tokens_(tokenize_words(text)) {}

  std::string run() {
    for (std::size_t i = 0; i < tokens_.size();) {
      const Command* command = command_at(tokens_, i);
      if (!command) {
        ++i;
      } else if (applies(*command, i)) {
        write(*command, i);
        i += command->size();
      } else {
        i += command->size();
        // A command right behind a refused one is refused as well. In "a comma, colon or dash" the
        // comma is refused and 2 is kept here, which is just where "colon" stands.
        named_before_ = i;
      }
    }
    append(text_.substr(copied_to_));
    // The last line of a list of notes loses its full stop, to look like the lines above it.
    if (behind_note_ && result_.ends_with('.') && is_note(last_line())) result_.pop_back();
    return std::move(result_);
  }

 private:
  // What stands between the last command and this word, without the blanks behind it.
  string_view pending(std::size_t i) const {
    return trim_end(text_.substr(copied_to_, tokens_[i].start - copied_to_), U" \t");
  }
  string_view last_line() const { return string_view(result_).substr(result_.rfind('\n') + 1); }
  void append(string_view text) {
    // Leading blanks are copied as they are. If there is nothing else, the capital stays due for
    // the next piece.
    string_view words = trim_start(text);
    result_ += text.substr(0, text.size() - words.size());
    result_ += capital_due_ ? capitalized(words) : std::string(words);
    capital_due_ = capital_due_ && words.empty();
  }

  bool applies(const Command& command, std::size_t first) const;
  bool breaks_line_here(const Command& command, std::size_t first, bool mark_before,
                        bool mark_behind) const;
  bool begins_line(const Command& command, std::size_t next) const;
  void write(const Command& command, std::size_t first);
  void end_line(const Command& command);

  string_view text_;
  WordTokens tokens_;
  std::string result_;
  // `pending` subtracts it from the start of a word, and the difference must not fall below zero.
  std::size_t copied_to_ = 0;     // no further than the next word
  std::size_t named_before_ = 0;  // a mark that is only named ends here: "a comma, colon or dash"
  bool capital_due_ = false;
  bool behind_note_ = false;  // the last line has no full stop, and so this one needs none
};

bool CommandPass::applies(const Command& command, std::size_t first) const {
  const std::size_t next = first + command.size();
  const WordToken& last_word = tokens_[next - 1];
  string_view written = text_.substr(tokens_[first].start, last_word.end - tokens_[first].start);
  // Words of a command that are parted by a line break are none.
  if (contains_any(written, "\r\n") || (first > 0 && named_before_ == first)) return false;

  // Marks of the recogniser, which hears that the words are no part of the text.
  const bool behind_command = first > 0 && copied_to_ >= tokens_[first - 1].end;
  // A command that has just been written counts as a mark in front: `copied_to_` then lies at the
  // end of the word before or beyond it.
  const bool mark_before =
      behind_command || (first > 0 && ends_with_any(tokens_[first - 1].raw, kMarks));
  const bool mark_behind = ends_with_any(last_word.raw, kMarks);
  // With a mark in front, the word before has no say.
  if (first > 0 && !mark_before &&
      (belongs_to_english(tokens_, first, command) ||
       belongs_to_russian(tokens_[first - 1].lower, command))) {
    return false;
  }
  if (command.breaks_line()) return breaks_line_here(command, first, mark_before, mark_behind);
  // A line break can open a text, a mark can't.
  if (first == 0) return false;
  const Command* following_command = command_at(tokens_, next);
  const bool at_end =
      next == tokens_.size() || (following_command && following_command->breaks_line());
  // Marks on both sides set the command apart. At the end of the text, or before a spoken line
  // break, the one in front will do: "thank you, period".
  if (mark_before && (mark_behind || at_end)) return true;
  if (mark_behind) {
    const bool ends_here = command.ends_sentence() && ends_with_any(last_word.raw, kSentenceEnds);
    // With a mark only behind, "That's all full stop." is taken. A single word like "period." must
    // also stand at the end, and a command must have been written before it, which shows that this
    // speaker dictates marks.
    return ends_here && (command.size() > 1 || (at_end && copied_to_ > 0));
  }
  if (!is_letter(last_character(last_word.raw))) return false;
  const bool behind_greeting =
      command.mark == "," && first == 1 &&
      is_one_of(tokens_[0].lower, {"hi", "hello", "привет", "здравствуйте"});
  // Without marks around it, a command inside the text needs a capital behind it, the sign of a
  // new sentence. A greeting is the exception: "hello comma how are you".
  if (!at_end && !behind_greeting) {
    const WordToken& following = tokens_[next];
    // "Точка А"
    const bool is_letter_name =
        count_characters(without_marks(following.raw)) == 1 &&
        (following.raw.size() > without_marks(following.raw).size() || next + 1 == tokens_.size());
    if (!is_uppercase(first_character(following.raw)) || is_letter_name) return false;
  }
  string_view before = pending(first);
  const char32_t previous = last_character(before.empty() ? string_view(result_) : before);
  // The mark needs a word, a figure or a closing bracket to stand behind. If nothing is pending,
  // the end of the result is looked at, so "period" right behind a written line break fails here.
  return is_alphanumeric(previous) || previous == ')' || previous == ']';
}

// Without any mark around them only paragraphs are asked for: "their new line of shoes".
bool CommandPass::breaks_line_here(const Command& command, std::size_t first, bool mark_before,
                                   bool mark_behind) const {
  const std::size_t next = first + command.size();
  if (next == tokens_.size()) {
    // At the end of the text, "Thanks. New line" is a command and "Thanks, new line" is not,
    // unless a mark follows. Right behind another command nothing is pending, and it is one too.
    return first == 0 || (mark_before &&
                          (mark_behind || ends_sentence(pending(first)) || pending(first).empty()));
  }
  if (mark_behind) return true;
  const WordToken& following = tokens_[next];
  if (first == 0) return begins_line(command, next);
  if (is_uppercase(first_character(following.raw))) return true;
  // "I see new paragraph styles"
  const bool counts_more = !mark_before && noun_number(following.lower) == NounNumber::Plural &&
                           has_class(tokens_[first - 1].lower, 'v');
  // "С" would normally carry the phrase on, but "с уважением" is how a letter closes, so it may
  // begin a line.
  return (mark_before || command.mark == "\n\n") && !counts_more &&
         (!goes_on_behind_break(following.lower, mark_before) ||
          (next + 1 < tokens_.size() && tokens_[next + 1].lower == "уважением"));
}

// "New paragraph I agree", "new line kind regards", "new line item 1 milk item 2 bread"
bool CommandPass::begins_line(const Command& command, std::size_t next) const {
  static constexpr string_view kBeginnings[] = {"i", "we", "you", "he", "she", "they", "it", "the",
                                                "я", "мы", "вы",  "ты", "он",  "она",  "они"};
  const string_view first = tokens_[next].lower;
  // "Newline Peter", but not "New Line Cinema"
  const bool is_title = next > 1 && is_uppercase(first_character(tokens_[next - 1].raw));
  // In "New Line Cinema" the word before `next` has a capital and isn't the first, so this is a
  // title and the capital of "Cinema" proves nothing. In "Newline Peter" `next` is 1, and the
  // capital counts.
  if (is_one_of(first, kBeginnings) ||
      (!is_title && is_uppercase(first_character(tokens_[next].raw))) ||
      is_closing(trim_end(text_.substr(tokens_[next].start), U".,!"))) {
    return true;
  }
  // A number as the second word makes the first one a label: "item 1" begins a list, other labels
  // don't begin a line.
  if (next + 1 < tokens_.size() && is_one_of(tokens_[next + 1].lower, {"1", "one"})) {
    return first == "item";
  }
  // "New paragraph styles", "новый абзац получился длинным"
  return command.mark == "\n\n" && command.gender.empty() && !goes_on_behind_break(first, false) &&
         noun_number(first) != NounNumber::Plural;
}

void CommandPass::write(const Command& command, std::size_t first) {
  // This has to come first, because `end_line` judges the line as it stands in the result.
  append(pending(first));
  const std::size_t next = first + command.size();
  if (command.breaks_line()) {
    // At the start of the text there is no line to end, yet the break itself is still written.
    if (!result_.empty()) end_line(command);
  } else {
    // The spoken mark takes the place of the recogniser's: "wait, comma" gets one comma, not two.
    result_.resize(without_marks(result_).size());
  }
  result_ += command.mark;
  capital_due_ = command.breaks_line() || command.ends_sentence();
  copied_to_ = tokens_[next - 1].end;
  if (command.breaks_line()) {  // the next line starts without a blank
    // If only blanks are left, nothing is found and `min` gives the end of the text.
    copied_to_ = std::min(text_.find_first_not_of(" \t", copied_to_), text_.size());
  }
}

// The mark that the line asks for, whatever the recogniser has put there.
void CommandPass::end_line(const Command& command) {
  // These views look into `result_`, so whatever is asked of them has to be asked before it
  // changes.
  const string_view line = last_line(), bare = trim_end(line, U",.;");
  const string_view last_words = trim(bare.substr(bare.find_last_of(",.!?") + 1));
  // Such marks are kept. An empty line, as between two breaks in a row, gets none.
  if (line.empty() || ends_with_any(line, "!?:")) {
    behind_note_ = false;
    return;
  }
  // A closing may follow other sentences in its line, so only the words behind the last mark are
  // compared: "Thanks for your help. Kind regards". A salutation must begin the line.
  const bool ends_letter = is_closing(last_words), has_comma = ends_letter || is_salutation(bare);
  // "Milk, new line, bread"
  const bool is_listed = !line.ends_with('.') && (command.mark == "\n" || behind_note_) &&
                         last_words.size() == bare.size() && is_note(bare);
  result_.resize(result_.size() - (line.size() - bare.size()));
  // "Milk," before a new line is cut to "Milk" and, being a note, stays bare. Salutations and
  // closings get their comma even so, and other lines a full stop.
  if (!is_listed || has_comma) result_ += has_comma ? ',' : '.';
  // A closing counts as well, so that the name below "Kind regards," can go without a full stop.
  behind_note_ = is_listed || ends_letter;
}

}  // namespace

string_view mark_before_break(string_view line) {
  // Greetings and closings are asked first, since a short line might pass for a note too.
  if (is_salutation(line) || is_closing(line)) return ",";
  return is_note(line) ? "" : ".";
}

std::string apply_spoken_marks(string_view text) {
  return CommandPass(text).run();
}

std::string apply_spoken_punctuation(string_view text) {
  // An address stands for the whole text and is looked for in the words as they were spoken,
  // before any command is replaced.
  if (auto address = format_spoken_address(text)) return *address;
  return format_spoken_list(apply_spoken_marks(text));
}

}  // namespace quillvox::cleanup
