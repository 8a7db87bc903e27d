/*
 * Fits a dictated text between the characters before and after its place, changing it where it
 * lies. The end is settled first, then the beginning: a text that starts with a line break goes to
 * join_line, another may lose its capital and get a space or a stop in front. What happens there
 * depends on whether the text before is a finished line of ours or a sentence that goes on.
 * OpenLines keeps lines between calls and finds the one that a given text ends with.
 */
#include "dictation/delivery/join.h"

#include <algorithm>

#include "text/cleanup/punctuation.h"
#include "text/cleanup/sentences.h"
#include "text/cleanup/text.h"
#include "text/cleanup/vocabulary.h"

namespace quillvox::delivery {
namespace {

using std::string_view;

// A line break isn't among them: it survives the trimming as the last character, so no sentence
// goes on across it.
constexpr std::u32string_view kBlanks = U" \t\u00a0";

bool is_one_of(char32_t character, std::u32string_view characters) {
  return characters.find(character) != characters.npos;
}

void put_before(base::SecretBytes& text, string_view what) {
  text.insert(text.begin(), what.begin(), what.end());
}

// Both sides must ask for it: "done." and "We" get a space, but "(" before "We" or "," after
// "done" gets none.
bool needs_space(char32_t last, char32_t first) {
  return (cleanup::is_alphanumeric(last) || is_one_of(last, U"!%),.:;?]}—”…»")) &&
         (cleanup::is_alphanumeric(first) || is_one_of(first, U"([{\"«—“"));
}

// "I think that"
bool is_unfinished(string_view text) {
  const std::string last = cleanup::lower_case(cleanup::last_word(text));
  return cleanup::is_sentence_connector(last) ||
         cleanup::is_one_of(last, {"that", "because", "of", "my", "your", "our", "their", "an",
                                   "чтобы", "потому", "мой", "моя", "наш", "наша", "от", "о"});
}

// "We" becomes "we"; "US", "iPhone", "Anna" and "March" stay.
void lower_first_word(base::SecretBytes& text) {
  const string_view all = base::as_text(text);
  const string_view word = all.substr(0, all.find_first_of(" \n"));
  const std::string small = cleanup::lower_case(word);
  const bool is_month = small != "may" && cleanup::match_month_name(cleanup::without_marks(small),
                                                                    cleanup::Language::English);
  // Only a word whose sole capital is its first letter gets through: "US" would come back as "Us",
  // and "iPhone" as "Iphone". "May" isn't held for a month above, so is_written_small decides on
  // it.
  if (cleanup::with_upper_first(small) == word && !is_month && cleanup::is_written_small(word)) {
    std::ranges::copy(small, text.begin());
  }
}

// A line break was said first.
void join_line(base::SecretBytes& text, const Surroundings& around) {
  const auto words = std::ranges::find_if(text, [](auto byte) { return byte != '\n'; });
  if (around.before.empty()) {
    if (words != text.end()) text.erase(text.begin(), words);  // whoever says nothing else means it
  } else if (!around.open.empty() && !is_one_of(cleanup::last_character(around.before), kBlanks)) {
    // Goes in front of the line breaks, so that it ends up right behind the open line.
    put_before(text, cleanup::mark_before_break(cleanup::trim(around.open)));
  }
}

// Answers whether the text still lacks its stop.
bool join_end(base::SecretBytes& text, const Seams& seams, string_view after,
              bool begins_sentence) {
  // Blanks are skipped only to see what comes next. The space below is judged by `after` itself,
  // so a blank that stands there isn't doubled.
  const string_view rest = cleanup::trim_start(after, kBlanks);
  const char32_t next = cleanup::first_character(rest);
  if (text.empty() || text.back() == '\n') return false;
  const std::size_t length = text.size();
  if (cleanup::is_lowercase(next) || cleanup::is_digit(next) || is_one_of(next, U"([{,.;:!?")) {
    // "We agree." before "and" loses its stop, while "We agree..." keeps its dots.
    if (text.back() == '.' && !base::as_text(text).ends_with("..")) text.pop_back();
  } else if (cleanup::is_uppercase(next) && begins_sentence && seams.lacks_stop) {
    // "We agree" before "They" becomes "We agree. ", with the space from the step below.
    text.push_back('.');
  }
  if (needs_space(cleanup::last_character(base::as_text(text)), cleanup::first_character(after))) {
    text.push_back(' ');
  }
  // Any change of length makes this false, even if only a space was added.
  return seams.lacks_stop && text.size() == length;
}

}  // namespace

bool join(base::SecretBytes& text, const Seams& seams, const Surroundings& around) {
  const string_view before = cleanup::trim_end(around.before, kBlanks);
  const char32_t last = cleanup::last_character(before);
  const bool follows_ours = !around.open.empty() && !is_unfinished(around.open);
  const bool goes_on = !follows_ours && (cleanup::is_alphanumeric(last) || last == ',');
  // Needs to know whether the sentence goes on: only a text that begins a new one is given a stop.
  const bool lacks_stop = join_end(text, seams, around.after, !goes_on);
  if (base::as_text(text).starts_with('\n')) {
    join_line(text, around);
    return lacks_stop;
  }
  if (goes_on && seams.may_go_on) lower_first_word(text);
  const char32_t first = cleanup::first_character(base::as_text(text));
  if (needs_space(cleanup::last_character(around.before), first)) {
    put_before(text, follows_ours && cleanup::is_uppercase(first) ? ". " : " ");
  }
  return lacks_stop;
}

// Without a line break rfind gives npos, and npos + 1 is 0, so the whole text is the line. The
// newest line stands in front; the 21st pushes out the oldest.
void OpenLines::add(string_view text) {
  constexpr std::size_t kMost = 20;
  // What joined it to an earlier one isn't its own.
  const string_view line = cleanup::trim_start(text.substr(text.rfind('\n') + 1), U" .,");
  if (line.empty() || cleanup::count_characters(line) > kLongest) return;
  lines_.push_front(base::secret_copy(base::as_bytes(line)));
  if (lines_.size() > kMost) lines_.pop_back();
}

// Where several lines match, the newest wins. The result points into lines_ and is valid only
// while that line is kept.
string_view OpenLines::end_of(string_view text) const {
  text = cleanup::trim_end(text, kBlanks);
  const auto line = std::ranges::find_if(
      lines_, [&](const auto& each) { return text.ends_with(base::as_text(each)); });
  return line == lines_.end() ? "" : base::as_text(*line);
}

}  // namespace quillvox::delivery
