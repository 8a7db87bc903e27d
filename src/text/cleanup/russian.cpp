/*
 * Corrects Russian text in place in two passes: the first puts in sentence breaks, clause commas
 * and word forms, the second sets asides apart by commas. A pass cuts the text into words, gathers
 * edits by byte offset and applies them at its end, so the second must cut the changed text anew.
 * The rules work from what tokenize_prose() notes about a word: whether it opens a sentence,
 * stands in quotes or follows the last one across blanks alone. A rule that finds a case unclear
 * leaves the words as they are.
 */
#include "text/cleanup/russian.h"

#include <algorithm>

#include "text/cleanup/russian_prose.h"

namespace quillvox::cleanup {
namespace {

// The flags gather what was seen since the last word. In "дом, который" the comma clears
// only_blanks, so the second word does not count as following; the first word of a text never
// does.
std::vector<ProseWord> tokenize_prose(std::string_view text) {
  const auto belongs_to_word = [](char32_t c) {
    return is_alphanumeric(c) || c == '-' || c == '/' || c == '_' || c == 0x2010 || c == 0x2011;
  };
  // A closing mark is tried before an opening one, and “ needs that order: it ends what „ began,
  // but opens a quotation elsewhere.
  constexpr std::pair<char32_t, char32_t> kQuotes[] = {{'"', '"'},   {'\'', '\''}, {U'«', U'»'},
                                                       {U'‘', U'’'}, {U'“', U'”'}, {U'„', U'“'}};
  std::vector<ProseWord> words;
  std::vector<char32_t> open;  // the marks that close what is open
  bool starts_sentence = true, only_blanks = false;
  char32_t before = 0;
  for (std::size_t place = 0; place < text.size();) {
    const std::size_t start = place;
    char32_t character = next_character(text, place);
    if (!belongs_to_word(character)) {
      only_blanks = only_blanks && is_blank(character);
      const auto quote =
          std::ranges::find(kQuotes, character, &std::pair<char32_t, char32_t>::first);
      if (before == '\\' && (character == '"' || character == '\'')) {
        // A mark that is spoken of quotes nothing.
      } else if (!open.empty() && open.back() == character) {
        open.pop_back();
      } else if (quote != std::end(kQuotes)) {
        // A mark that is never closed leaves the later words quoted, and no later full stop opens
        // a sentence.
        open.push_back(quote->second);
      } else if (open.empty() && (character == '.' || character == '!' || character == '?' ||
                                  character == '\n' || character == '\r')) {
        starts_sentence = true;
      }
      before = character;
      continue;
    }
    std::size_t end = place;
    while (end < text.size() && belongs_to_word(next_character(text, place))) end = place;
    // The loop above may have read one character past the word. Going back lets the next round see
    // that mark.
    place = end;
    const std::string_view word = text.substr(start, end - start);
    const bool quoted = !open.empty();
    const bool follows = only_blanks && !words.empty() && !quoted && !words.back().in_quotes;
    words.push_back({word, start, end, starts_sentence, quoted,
                     all_characters(word, is_small_russian_letter), follows});
    starts_sentence = false;
    only_blanks = true;
    before = 0;
  }
  return words;
}

}  // namespace

Prose::Prose(std::string_view text)
    : text_(text), words_(tokenize_prose(text)), parses_(words_.size()) {}

void Prose::correct(Edits& edits) {
  for (std::size_t i = 1; i < words_.size(); ++i) {
    const ProseWord &last = words_[i - 1], &current = words_[i];
    if (i >= 3 && !last.in_quotes && !current.in_quotes) break_at_capital(i, edits);
    if (!current.follows || !current.small) continue;

    // find_clause_end() chose this place at an earlier word, so the words must be visited from
    // left to right.
    const char mark = break_before_ == i ? break_mark_ : 0;
    if (mark == '.') {
      edits.replace(last.end, current.end, ". " + with_upper_first(current.text));
    } else {
      if (mark) edits.insert(last.end, std::string(1, mark));
      // A comma that is there already keeps current.follows false, so no second one is put in.
      if (needs_comma_before(i)) {
        edits.insert(last.end, ",");
        find_clause_end(i);
      }
    }
    if (join_conjunctions(i, edits)) continue;

    auto form = agree_with_count(i);
    if (!form) form = agree_with_preposition(i);
    if (!form) form = agree_with_subject(i);
    if (!form) continue;
    // Where the text writes no ё, the new form does without it too: "шёл" in place of "шла"
    // becomes "шел". Both letters take two bytes.
    if (current.text.find("ё") == current.text.npos) {
      for (std::size_t yo; (yo = form->find("ё")) != form->npos;) form->replace(yo, 2, "е");
    }
    if (*form != current.text) edits.replace(current.start, current.end, std::move(*form));
  }
}

// "пришли. потом" gets its capital, "устал И она" its full stop.
void Prose::break_at_capital(std::size_t i, Edits& edits) const {
  const ProseWord &last = words_[i - 1], &current = words_[i];
  if (!last.small || !follows(i + 1)) return;
  // Small Russian letters take two bytes each in UTF-8. This holds for the last word, which was
  // found small above.
  const auto letters = [](const ProseWord& word) { return word.text.size() / 2; };

  if (current.starts_sentence && trim_end(between(last.end, current.start)) == ".") {
    const bool can_begin = can_be(i, "PRCL") || can_be(i, "NPRO") || can_be(i, "VERB") ||
                           can_be(i, "ADVB") || can_be(i, "CONJ");
    // "См. потом" stays as it is, because "см" has only two letters.
    if (letters(last) >= 4 && current.small && !parses(i - 1).empty() && can_begin) {
      edits.replace(current.start, current.end, with_upper_first(current.text));
    }
    return;
  }

  // At least three words must stand in the sentence before the capital: neither of the two words
  // before it may open one.
  if (!current.follows || !is_uppercase(first_character(current.text)) || letters(last) < 3 ||
      last.starts_sentence || words_[i - 2].starts_sentence) {
    return;
  }
  // Behind these words a capital begins a quotation, or is a letter that is spoken of.
  if (is_any(i - 1, {"или", "как", "что", "союз", "слово", "буква", "букву", "буквы", "класс",
                     "вопрос", "вариант", "сказать", "спросил", "спросила", "пожалуйста"})) {
    return;
  }
  const std::size_t end = text_.find_first_of(kSentenceEnds, current.start);
  const bool question = end != text_.npos && text_[end] == '?';
  const bool new_clause =
      is_any(i, {"И", "Но"}) && (is_any(i + 1, {"она", "они", "это", "мы", "он", "я"}) ||
                                 (is(i + 1, "в") && is(i + 2, "этом")));
  const bool new_question =
      question && ((is_any(i, {"Как", "Где", "Когда", "Зачем", "Почему"}) &&
                    is_any(i + 1, {"они", "это", "ты", "вы", "мы"})) ||
                   (is(i, "В") && is_any(i + 1, {"каком", "какой", "чем", "чём"})));
  if (new_clause || new_question) edits.insert(last.end, ".");
}

bool Prose::fits(std::size_t i, std::string_view what) const {
  if (!exists(i) || what == "WORD") return exists(i);
  if (what == "OBJECT") return word(i).small && can_be_object(i);
  if (what == "VERBONLY") {
    return !parses(i).empty() && std::ranges::all_of(parses(i), [](const Parse& parse) {
      return parse.tag.has("VERB") || parse.tag.has("INFN");
    });
  }
  // A name of the dictionary needs one reading that has it, while VERBONLY above needs every
  // reading to be a verb. Anything else is compared as a word.
  return names_kind(what) ? can_be(i, what) : is_word(word(i).text, what);
}

void apply_russian_prose_rules(std::string& text) {
  bool russian = false;
  for (std::size_t place = 0; place < text.size();) {
    const char32_t character = next_character(text, place);
    if (character < 0x80 && is_letter(character)) return;
    russian = russian || is_small_russian_letter(character);
  }
  if (!russian || contains_any(text, "|<>()[]:;=/\n\r") || !has_russian_dictionary()) return;

  Edits edits;
  Prose(text).correct(edits);
  edits.apply(text);
  // The commas of the first pass have moved the offsets, and they now keep words from following
  // each other.
  Edits commas;
  Prose(text).set_apart_asides(commas);
  commas.apply(text);
}

}  // namespace quillvox::cleanup
