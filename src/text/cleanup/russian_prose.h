// A Russian text as the rules for its prose see it, word by word. Private to the files called
// russian.
#pragma once

#include <algorithm>
#include <cstdint>
#include <optional>
#include <string>
#include <string_view>
#include <vector>

#include "text/cleanup/morphology.h"
#include "text/cleanup/phrase.h"
#include "text/cleanup/text.h"
#include "text/cleanup/vocabulary.h"

namespace quillvox::cleanup {

struct ProseWord {
  std::string_view text;  // a part of the whole text
  std::size_t start = 0, end = 0;
  bool starts_sentence = false;
  bool in_quotes = false;
  bool small = false;    // nothing but small Russian letters
  bool follows = false;  // nothing but blanks stand between it and the word before
};

inline bool is_blank(char32_t character) {
  return is_space(character) && character != '\n' && character != '\r';
}

// What a subject asks of its verb.
struct Agreement {
  std::string_view number, person;
  std::string_view gender = {};
};
// Of "я", "она" and so on.
std::optional<Agreement> pronoun_agreement(std::string_view word);

// Grammatical names, as Tag::has takes them.
inline std::string join_names(std::initializer_list<std::string_view> names) {
  std::string joined;
  for (std::string_view name : names) {
    if (!name.empty()) joined.append(joined.empty() ? "" : " ").append(name);
  }
  return joined;
}

inline constexpr std::size_t kNowhere = std::string_view::npos;

// The rules see a text word by word. They name words by their place in the list; outside of the
// list (place - 1 wraps) stand empty words, which are nothing.
class Prose {
 public:
  explicit Prose(std::string_view text);

  // Breaks between sentences and clauses, then words in the wrong form.
  void correct(Edits& edits);
  // Commas around "наверное" and "я думаю".
  void set_apart_asides(Edits& edits) const;

 private:
  const ProseWord& word(std::size_t i) const {
    static const ProseWord none;
    return i < words_.size() ? words_[i] : none;
  }
  bool exists(std::size_t i) const { return i < words_.size(); }
  bool follows(std::size_t i) const { return word(i).follows; }
  template <std::size_t N>
  bool is_any(std::size_t i, const std::string_view (&words)[N]) const {
    return is_one_of(word(i).text, words);
  }
  bool is(std::size_t i, std::string_view text) const { return word(i).text == text; }
  std::string lower(std::size_t i) const { return lower_case(word(i).text); }
  std::string_view between(std::size_t from, std::size_t to) const {
    return text_.substr(from, to - from);
  }

  const Parses& parses(std::size_t i) const {
    static const Parses none;
    if (!exists(i)) return none;
    if (!parses_[i]) parses_[i] = parse_russian_word(word(i).text);
    return *parses_[i];
  }
  // One of its parses has all these names.
  bool can_be(std::size_t i, std::string_view names) const {
    return std::ranges::any_of(parses(i), [&](const Parse& parse) { return parse.tag.has(names); });
  }
  bool can_be_noun(std::size_t i, std::string_view names) const {
    return std::ranges::any_of(parses(i), [&](const Parse& parse) {
      return is_common_noun(parse) && parse.tag.has(names);
    });
  }
  bool can_be_object(std::size_t i) const {
    return can_be_noun(i, "accs") || can_be_noun(i, "gent");
  }
  bool can_be_verb(std::size_t i) const { return can_be(i, "VERB") || can_be(i, "INFN"); }
  // What rows of words ask: a word itself, or in capitals what it can be.
  bool fits(std::size_t i, std::string_view what) const;
  // Only blanks stand between the words that it finds.
  std::optional<Phrase::Found> match(const Phrase& phrase, std::size_t first) const {
    return phrase.match(
        [&](std::size_t i, std::string_view what) {
          return (i == first || follows(i)) && fits(i, what);
        },
        first);
  }

  void break_at_capital(std::size_t i, Edits& edits) const;

  // ---- Commas (russian_commas.cpp) ----
  bool needs_comma_before(std::size_t i) const;
  bool needs_comma_before_relative(std::size_t i) const;
  void find_clause_end(std::size_t i);
  bool join_conjunctions(std::size_t i, Edits& edits) const;

  // ---- Words in the wrong form (russian_agreement.cpp) ----
  struct Count {
    std::uint64_t value;      // of its last word
    std::size_t first, last;  // its words
    bool in_figures;
  };
  std::optional<Count> count_before(std::size_t i) const;
  bool counts(const Count& count, std::size_t i) const;
  std::optional<std::string> agree_with_count(std::size_t i) const;
  std::optional<std::string> singular_counted(std::size_t i, const Count& count) const;
  std::optional<std::string> counted_form(std::size_t i, std::string_view names,
                                          std::string_view cases) const;
  std::optional<std::string> agree_with_preposition(std::size_t i) const;
  std::optional<std::string> agree_with_subject(std::size_t i) const;
  std::optional<std::string> agree_with_pronoun(std::size_t i, std::size_t subject,
                                                const Agreement& agreement, bool negated) const;
  std::optional<std::string> agree_with_noun(std::size_t i, std::size_t subject,
                                             bool negated) const;

  std::string_view text_;
  std::vector<ProseWord> words_;
  mutable std::vector<std::optional<Parses>> parses_;

  // A mark that belongs in front of a later word.
  std::size_t break_before_ = kNowhere;
  char break_mark_ = 0;
};

}  // namespace quillvox::cleanup
