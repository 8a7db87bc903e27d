/*
 * Runs the cleanup rules over one piece of dictated text in a fixed order. clean sorts out broken
 * encoding, languages without rules and protected spans; the rest goes to a Pipeline made for that
 * one call. Its run method passes text_ from rule to rule, and become stores each change and
 * reports it to the observer. words_ is a snapshot of the tokens that decides which rules are
 * tried, and it is refreshed at a few points only, so it may be older than text_. Enumerations,
 * addresses and withdrawn requests end the run early.
 */
#include "text/cleanup/cleanup.h"

#include <unicode/unistr.h>

#include <algorithm>
#include <utility>

#include "base/encoding.h"
#include "base/languages.h"
#include "text/cleanup/addresses.h"
#include "text/cleanup/english.h"
#include "text/cleanup/enumeration.h"
#include "text/cleanup/fillers.h"
#include "text/cleanup/numbers.h"
#include "text/cleanup/protected_text.h"
#include "text/cleanup/punctuation.h"
#include "text/cleanup/repairs.h"
#include "text/cleanup/repetitions.h"
#include "text/cleanup/russian.h"
#include "text/cleanup/sentences.h"
#include "text/cleanup/vocabulary.h"

namespace quillvox::cleanup {
namespace {

using std::string_view;

// "Call John tomorrow. Scratch that, send John tomorrow a note": the new request, if it plainly
// replaces the one before it.
std::optional<std::string> replace_request(string_view text) {
  static constexpr string_view kWithdrawals[] = {"scratch that", "отменяю", "i take that back",
                                                 "меняю поручение", "нет, меняю поручение"};
  std::size_t stop = text.find(". ");
  if (stop == text.npos) return {};
  string_view old_request = text.substr(0, stop), rest = text.substr(stop + 2), new_request;
  for (char mark : {':', ','}) {
    std::size_t end = rest.find(mark);
    // The withdrawal must be all that stands before the mark. "Нет, меняю поручение" has a comma
    // of its own, so it can only match up to a colon. With nothing behind the withdrawal,
    // new_request stays empty and fails the test for three words below.
    if (!is_one_of(lower_case(rest.substr(0, end)), kWithdrawals)) continue;
    if (end != rest.npos) new_request = trim_start(rest.substr(end + 1));
    break;
  }
  if (contains_protected_markup(old_request) || contains_any(old_request, ":;!,.?\r\n")) return {};
  WordTokens old_words = tokenize_words(old_request), new_words = tokenize_words(new_request);
  // The order matters: the tests for size come first and guard the element accesses here and the
  // use of new_words[1] and [2] below.
  if (old_words.empty() || new_words.size() < 3 || !is_request_verb(new_words[0].lower) ||
      !(is_request_verb(old_words[0].lower) || old_words[0].lower == "let") ||
      has_back_reference(new_words) || has_condition_word(old_words)) {
    return {};
  }
  old_words.erase(old_words.begin());
  // The two words after the new verb must also be a pair in the old request, behind its verb.
  // "John tomorrow" is in both requests of the example above, so the new one wins; "send Mary a
  // note" would leave the text alone.
  if (!contains_word_pair(old_words, new_words[1].lower, new_words[2].lower)) return {};
  return with_upper_first(new_request);
}

// One run of the rules over one text. A step that returns ends the run.
class Pipeline {
 public:
  Pipeline(const Piece& piece, Level level, const Observer& observer)
      : piece_(piece),
        full_(level == Level::Full),
        level_(level),
        observer_(observer),
        text_(piece.text) {}

  std::string run() {
    if (!piece_.quotes.is_outside() || contains_protected_markup(piece_.before)) return text_;
    bool is_whole = piece_.is_whole();
    if (is_whole && full_) {
      if (auto request = replace_request(text_)) {
        become("withdrawn request", *request);
        // replace_request checks only the old request for protected markup, so the new one is
        // checked here before its numbers are touched.
        if (!contains_protected_markup(text_)) become("numbers", convert_spoken_numbers(text_));
        return text_;
      }
    }
    if (contains_protected_markup(text_)) return text_;
    if (is_whole) {
      if (auto steps = format_enumerations(piece_)) {
        become("enumeration", *steps);
        return text_;
      }
      if (is_address()) return text_;
      if (auto addresses = rewrite_spoken_web_addresses(text_)) {
        become("web addresses", *addresses);
      }
    }
    become("repetitions", remove_repeated_sentences(text_, piece_.before, piece_.after));
    // Here words_ matches text_ again. The rules from the fillers on change text_ without
    // refreshing it, so later has_word tests still see words that have already been removed or
    // turned into marks.
    words_ = tokenize_words(text_);
    if (is_whole) drop_last_fillers();
    // A text of a single word, or one emptied by drop_last_fillers, ends here and gets no full
    // stop.
    if (words_.size() <= 1) return text_;
    if (is_whole && ends_with_address()) return text_;

    become("fillers", remove_fillers(text_, words_, piece_, level_));
    if (piece_.ends_text && piece_.after.empty() && may_hold_correction()) {
      become("self-repair", with_corrections());
    }
    // A piece that starts or stops in the middle of a sentence keeps its number words, since a
    // number could go on in the neighbouring text.
    if (has_numbers() && begins_and_ends_sentence()) {
      become("numbers", convert_spoken_numbers(text_));
    }
    if (has_word(kSpokenMarks)) {
      become("spoken punctuation",
             is_whole ? apply_spoken_punctuation(text_) : apply_spoken_marks(text_));
    }
    if (is_whole) write_lines();
    return text_;
  }

 private:
  static constexpr string_view kSpokenMarks[] = {
      "comma",           "full",        "period", "semicolon", "colon",
      "question",        "exclamation", "new",    "first",     "item",
      "первый",          "запятая",     "точка",  "двоеточие", "вопросительный",
      "восклицательный", "новая",       "новой",  "новый",     "во-первых",
      "newline"};

  // The observer hears only of rules that changed something, and it gets the text as it is after
  // the change.
  void become(string_view rule, std::string text) {
    if (text == text_) return;
    text_ = std::move(text);
    if (observer_) observer_(rule, text_);
  }
  void apply(string_view rule, void (*change)(std::string&)) {
    // The rule works on a copy because become has to compare the old text with the new one.
    std::string text = text_;
    change(text);
    become(rule, std::move(text));
  }
  // The words as they were before the first rule changed them.
  template <std::size_t N>
  bool has_word(const string_view (&words)[N]) const {
    return any_token_in(words_, words);
  }

  bool write_address() {
    auto text = format_spoken_address(text_);
    if (text) become("address", *text);
    return text.has_value();
  }
  // "Email: john at home dot com". What was meant as an address stays as it is even if it's none.
  bool is_address() {
    std::vector<string_view> words = split_words(text_);
    bool has_at_sign = std::ranges::any_of(words, [](string_view word) {
      return is_one_of(word, {"at", "собака", "собачка"});
    });
    if (!has_at_sign ||
        (text_.find(" dot ") == text_.npos && text_.find(" точка ") == text_.npos)) {
      return false;
    }
    // The words are views into text_, which write_address may replace, so the label has to be read
    // before that call.
    bool is_labelled = is_email_label(words[0]);
    return write_address() || is_labelled;
  }
  bool ends_with_address() {
    if (!has_word({"dot", "точка", "собака", "собачка"})) return false;
    // Even when no address can be formed, the cue words alone end the run, and the text skips all
    // later rules.
    return write_address() || has_word({"собака", "собачка"}) ||
           (has_word({"at"}) && has_word({"dot"}));
  }

  // Nothing but hesitations leaves nothing; behind a full sentence they go.
  void drop_last_fillers() {
    // This also holds when there are no words at all, so such a text becomes empty too.
    if (std::ranges::all_of(words_, is_filler_token)) {
      words_.clear();
      return become("fillers", "");
    }
    std::size_t kept = words_.size();
    // "Call me. Um." loses its last word because "me." ends a sentence. A filler at the end of an
    // unfinished sentence isn't cut here but left to remove_fillers.
    while (kept > 1 && ends_with_any(words_[kept - 2].raw, kSentenceEnds) &&
           is_filler_token(words_[kept - 1])) {
      --kept;
    }
    if (kept == words_.size()) return;
    // The end offset is valid only while words_ matches text_, so the cut comes first and the new
    // tokens after it.
    become("fillers", text_.substr(0, words_[kept - 1].end));
    words_ = tokenize_words(text_);
  }

  bool may_hold_correction() const {
    static constexpr string_view kCues[] = {"ой",     "точнее",     "mean", "хотя", "поправка",
                                            "вернее", "correction", "make", "sorry"};
    // "No", "actually" and "нет" are common without any correction, so they count only if the text
    // has a comma.
    return has_word(kCues) || (text_.contains(',') && has_word({"no", "actually", "нет"}));
  }
  // A correction lies within one sentence. At the light level only the last one can have one.
  std::string with_corrections() const {
    constexpr string_view kStop = ". ";
    const auto corrected = [this](string_view sentence) {
      return apply_self_repair(sentence, level_).value_or(std::string(sentence));
    };
    const std::size_t last_stop = text_.rfind(kStop);
    if (last_stop == text_.npos) {
      // A piece that continues a sentence begun before it is left alone, as its part of the
      // sentence isn't complete.
      if (!piece_.is_whole() && !ends_sentence(piece_.before)) return text_;
      std::string result = corrected(text_);
      // "At 6": too short to be completed as a sentence later.
      bool lacks_stop = piece_.is_whole() && result != text_ && is_digit(last_character(result)) &&
                        split_words(result).size() == 2;
      return lacks_stop ? result + '.' : result;
    }
    std::string result;
    string_view rest = text_;
    // Earlier sentences are corrected only in a whole text at the full level; otherwise they are
    // copied as they are. The last one is tried in either case, and each separator is put back.
    const bool all = full_ && piece_.is_whole();
    for (std::size_t stop; (stop = rest.find(kStop)) != rest.npos;) {
      string_view sentence = rest.substr(0, stop);
      result.append(all ? corrected(sentence) : std::string(sentence)).append(kStop);
      rest.remove_prefix(stop + kStop.size());
    }
    return result + corrected(rest);
  }

  bool begins_and_ends_sentence() const {
    return (piece_.before.empty() || ends_sentence(piece_.before)) &&
           (piece_.after.empty() || ends_sentence(text_));
  }
  bool has_numbers() const {
    static constexpr string_view kCompanions[] = {
        "dollar",  "dollars",  "euro",      "euros",  "sterling", "percent", "pm",       "am",
        "on",      "рубль",    "рубля",     "рублей", "доллар",   "доллара", "долларов", "евро",
        "процент", "процента", "процентов", "минута", "минуты",   "минут"};
    return has_word(kCompanions) || std::ranges::any_of(words_, [](const WordToken& word) {
             return is_number_trigger_word(word.lower) ||
                    match_month_name(word.lower, Language::Russian);
           });
  }

  // Each paragraph is a text of its own. What has a few words only is no sentence.
  void write_lines() {
    if (!text_.contains('\n')) return write_sentences();
    // text_ holds one paragraph at a time during the loop, so the observer sees single paragraphs
    // here and not the whole text. The capitalising of a note isn't reported to it.
    const std::string all = std::exchange(text_, {});
    std::string lines;
    for (std::size_t start = 0; start <= all.size();) {
      const std::size_t end = std::min(all.find('\n', start), all.size());
      text_ = all.substr(start, end - start);
      words_ = tokenize_words(text_);
      if (is_note(text_)) {
        text_ = capitalized(text_);
      } else if (!words_.empty()) {
        write_sentences();
      }
      // Only a paragraph that ended at a line break gets one back, so "Milk\n\nCall Anna" keeps
      // its empty line.
      lines.append(text_).append(end < all.size() ? "\n" : "");
      start = end + 1;
    }
    text_ = std::move(lines);
  }

  void write_sentences() {
    // There must be at least one word: run returns early for fewer than two, and write_lines skips
    // empty paragraphs.
    string_view last = words_.back().lower;
    bool is_spoken_stop = is_one_of(last, {"stop", "period", "точка"});
    if (last == "not" || last == "нет" || (!is_spoken_stop && has_word({"ли"}))) {
      apply("alternative question", mark_alternative_question);
    }
    if (full_) apply("english agreement", fix_subject_verb_agreement);
    if (has_word({"не"}) && has_word({"а"})) apply("contrast comma", insert_contrast_commas);
    // In a text of one line words_ still holds a dictated "запятая" that has since become a mark,
    // so such a text is left out of this rule.
    if (full_ && !has_word({"точка", "запятая", "восклицательный", "вопросительный"})) {
      apply("russian sentences", punctuate_russian_sentences);
    }
    apply("complete sentence", complete_sentence);
    // run returned early for a text with protected markup, so it is checked again in case a rule
    // has produced some since.
    if (full_ && !contains_protected_markup(text_)) {
      apply("english quantities", fix_noun_number_after_quantity);
      apply("russian prose", apply_russian_prose_rules);
    }
  }

  // piece_ and observer_ are references, so both must outlive the run; text_ is a copy, and the
  // caller's text isn't changed.
  const Piece& piece_;
  const bool full_;
  const Level level_;
  const Observer& observer_;
  std::string text_;
  WordTokens words_;
};

}  // namespace

// An unknown language, given as an empty string, counts as having rules. Regional tags are cut to
// their first part, so "en-US" counts as "en".
bool has_rules_for(string_view language) {
  return language.empty() || is_one_of(base::primary_language_subtag(language), {"en", "ru"});
}

std::string clean(const Piece& piece, Level level, const Observer& observer) {
  // This comes before the language test, so broken input is repaired for any language. ICU puts
  // U+FFFD in place of invalid bytes.
  if (!base::is_utf8(piece.text)) {
    // Nothing that our recognisers write. It becomes readable, and no rule guesses at it.
    std::string text;
    return icu::UnicodeString::fromUTF8(
               {piece.text.data(), static_cast<std::int32_t>(piece.text.size())})
        .toUTF8String(text);
  }
  if (!has_rules_for(piece.language)) return std::string(piece.text);
  if (piece.protected_spans.empty()) return run_cleanup_pipeline(piece, level, observer);
  // If the text can't be cleaned around its protected spans, it is returned unchanged.
  return clean_around_protected_spans(piece, level, observer).value_or(std::string(piece.text));
}

// Calling this directly skips the checks in clean for encoding, language and protected spans.
std::string run_cleanup_pipeline(const Piece& piece, Level level, const Observer& observer) {
  return Pipeline(piece, level, observer).run();
}

}  // namespace quillvox::cleanup
