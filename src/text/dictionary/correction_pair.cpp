/*
 * Finds the one place where a corrected text differs from the delivered one and decides whether
 * the change teaches how a word is misheard or misspelt. learn_pair_from_correction strips the
 * words that both texts share at each end and goes on only if a single new word replaces one to
 * seven old ones. A source of several words must then spell out an abbreviation or join into the
 * new word; a single one must be close to it in spelling or sound. A failed test gives an empty
 * result.
 */
#include "text/dictionary/correction_pair.h"

#include <algorithm>
#include <vector>

#include "text/cleanup/text.h"
#include "text/dictionary/correction_words.h"

namespace quillvox::dictionary {
namespace {

using std::string_view;
using std::u32string_view;

// kLongestText is compared with sizes in bytes, kLongestSource with a count of characters. Seven
// words are enough for a spoken stem and the six letters that spells_letters takes at most.
constexpr std::size_t kLongestText = 32768, kLongestSource = 64, kMostWords = 7;
constexpr u32string_view kOpening = U"…([{«“‘\"", kClosing = U".,!?;:…)]}»”’\"";

bool is_upper(char32_t character) {
  return cleanup::is_uppercase(character);
}
bool is_cyrillic(char32_t character) {
  return (character >= U'А' && character <= U'я') || character == U'Ё' || character == U'ё';
}
bool is_latin(char32_t character) {
  return (character < 0x80 && cleanup::is_letter(character)) ||
         (character >= 0xC0 && character <= 0x24F && character != 0xD7 && character != 0xF7);
}
bool is_ascii(char32_t character) {
  return character < 0x80;
}
bool has_upper(string_view text) {
  return !cleanup::all_characters(text, [](char32_t each) { return !is_upper(each); });
}
string_view after_first(string_view text) {
  std::size_t place = 0;
  cleanup::next_character(text, place);
  return text.substr(place);
}
// The vowels are lower-case only, so the text must be lowered first.
bool has_vowel(string_view text) {
  constexpr u32string_view kVowels = U"aeiouyàáâãäåèéêëìíîïòóôõöùúûüýÿаеёиоуыэюя";
  return !cleanup::all_characters(text, [&](char32_t each) { return !kVowels.contains(each); });
}

std::u32string characters_of(string_view text) {
  std::u32string characters;
  for (std::size_t place = 0; place < text.size();) {
    characters += cleanup::next_character(text, place);
  }
  return characters;
}

// The whole word must be in one script, so digits, hyphens and spaces rule it out, and so does a
// Latin letter among Cyrillic ones.
bool is_learnable_word(string_view word) {
  const auto characters = characters_of(word);
  if (characters.size() < 2 || characters.size() > 32) return false;
  if (!std::ranges::all_of(characters, is_latin) && !std::ranges::all_of(characters, is_cyrillic)) {
    return false;
  }
  // Case may flip three times at most: "GitHub" does so at G-i, t-H and H-u and passes, while
  // "aBcDe" flips four times and fails.
  int changes = 0;
  for (std::size_t i = 1; i < characters.size(); ++i) {
    changes += is_upper(characters[i - 1]) != is_upper(characters[i]);
  }
  return changes < 4;
}

// How many characters were added, left out, mistaken or swapped with their neighbour.
std::size_t distance(string_view one, string_view other) {
  const auto a = characters_of(one), b = characters_of(other);
  // rows[i][j] is the distance between the first i characters of a and the first j of b. If either
  // is empty, it is the length of the other.
  std::vector<std::vector<std::size_t>> rows(a.size() + 1, std::vector<std::size_t>(b.size() + 1));
  for (std::size_t i = 0; i <= a.size(); ++i) {
    for (std::size_t j = 0; j <= b.size(); ++j) {
      if (i == 0 || j == 0) {
        rows[i][j] = i + j;
        continue;
      }
      rows[i][j] = std::min(
          {rows[i - 1][j] + 1, rows[i][j - 1] + 1, rows[i - 1][j - 1] + (a[i - 1] != b[j - 1])});
      // Swapped neighbours cost one edit instead of two: "teh" and "the" are 1 apart. Both indexes
      // must exceed 1, as the cell two rows and two columns back is read.
      if (i > 1 && j > 1 && a[i - 1] == b[j - 2] && a[i - 2] == b[j - 1]) {
        rows[i][j] = std::min(rows[i][j], rows[i - 2][j - 2] + 1);
      }
    }
  }
  return rows[a.size()][b.size()];
}

bool are_near(string_view one, string_view other, std::size_t tolerance) {
  const auto a = cleanup::count_characters(one), b = cleanup::count_characters(other);
  // The distance is at least the difference in length, so a large difference is settled without
  // building the table. Taking the smaller from the larger keeps the unsigned result from
  // wrapping.
  return std::max(a, b) - std::min(a, b) <= tolerance && distance(one, other) <= tolerance;
}

}  // namespace

bool is_plausible_spelling_correction(string_view one, string_view other) {
  // is_single_word_correction passes lowered words, so equal ones mean a change of case, which is
  // accepted unless the word is a unit.
  if (one == other) return !is_measurement_unit_word(one);
  if (is_protected_correction_word(one) || is_protected_correction_word(other)) return false;
  // A negating prefix reverses the meaning with a small edit: "possible" and "impossible" are 2
  // apart, which the limit for eight characters would allow.
  for (const string_view negation :
       {"не", "ни", "без", "бес", "un", "non", "dis", "im", "in", "ir", "il"}) {
    const auto negates = [&](string_view longer, string_view shorter) {
      return longer.starts_with(negation) && longer.substr(negation.size()) == shorter;
    };
    if (negates(one, other) || negates(other, one)) return false;
  }
  const auto shorter = std::min(cleanup::count_characters(one), cleanup::count_characters(other));
  // The shorter word sets the limit: one edit for 3 to 6 characters, two for 7 to 11, three from
  // 12.
  return shorter >= 3 && are_near(one, other, shorter < 7 ? 1 : shorter < 12 ? 2 : 3);
}

namespace {

// True if both words are one stem with two of the listed endings. For "книгами" and "книга" the
// ending "и" doesn't fit, but "ами" does: it leaves the stem "книг", and "а" is listed too.
bool is_russian_inflection(string_view one, string_view other) {
  constexpr string_view kEndings[] = {"",    "а",  "у",  "ы",   "е",   "о",   "я",   "и",   "ю",
                                      "ь",   "й",  "ом", "ем",  "ой",  "ей",  "ам",  "ям",  "ов",
                                      "ев",  "ах", "ях", "ами", "ями", "ый",  "ий",  "ая",  "яя",
                                      "ое",  "ее", "ые", "ие",  "ую",  "юю",  "ого", "его", "ому",
                                      "ему", "ым", "им", "ых",  "их",  "ыми", "ими"};
  // Two words of three characters may share a stem of only two; otherwise "еда" and "еду" would
  // not count as forms of one word.
  const bool are_short =
      cleanup::count_characters(one) == 3 && cleanup::count_characters(other) == 3;
  return std::ranges::any_of(kEndings, [&](string_view ending) {
    if (!one.ends_with(ending)) return false;
    const string_view stem = one.substr(0, one.size() - ending.size());
    return cleanup::count_characters(stem) >= (are_short ? 2 : 3) && other.starts_with(stem) &&
           std::ranges::count(kEndings, other.substr(stem.size())) > 0;
  });
}

bool is_english_inflection(string_view one, string_view other) {
  if (!other.starts_with(one)) return false;
  const string_view ending = other.substr(one.size());
  // After a final "s" another one is no plural: "clas" to "class" remains a spelling correction.
  return cleanup::is_one_of(ending, {"ing", "es", "ed", "ly"}) ||
         (ending == "s" && !one.ends_with('s'));
}

// "эй пи ай" for "API".
bool spells_letters(string_view spoken, u32string_view letters) {
  // Latin and Cyrillic letters that look alike need rows of their own, since the search compares
  // code points. A row with one name leaves its second name empty.
  constexpr struct {
    char32_t letter;
    string_view names[2];
  } kNames[] = {{U'A', {"эй"}},
                {U'B', {"би"}},
                {U'C', {"си"}},
                {U'D', {"ди", "дэ"}},
                {U'E', {"и"}},
                {U'И', {"и"}},
                {U'F', {"эф"}},
                {U'Ф', {"эф"}},
                {U'G', {"джи"}},
                {U'H', {"эйч"}},
                {U'I', {"ай"}},
                {U'J', {"джей"}},
                {U'K', {"кей"}},
                {U'L', {"эль", "эл"}},
                {U'M', {"эм"}},
                {U'М', {"эм"}},
                {U'N', {"эн"}},
                {U'Н', {"эн"}},
                {U'O', {"оу"}},
                {U'P', {"пи", "пэ"}},
                {U'Q', {"кью"}},
                {U'R', {"ар"}},
                {U'S', {"эс"}},
                {U'С', {"эс"}},
                {U'T', {"ти"}},
                {U'U', {"ю"}},
                {U'Ю', {"ю"}},
                {U'V', {"ви"}},
                {U'W', {"дабл-ю", "даблъю"}},
                {U'X', {"икс"}},
                {U'Y', {"уай", "вай"}},
                {U'Z', {"зи", "зэд"}},
                {U'А', {"а"}},
                {U'Б', {"бэ"}},
                {U'В', {"вэ"}},
                {U'Г', {"гэ"}},
                {U'Д', {"дэ"}},
                {U'Е', {"е"}},
                {U'Ж', {"жэ"}},
                {U'З', {"зэ"}},
                {U'К', {"ка"}},
                {U'Л', {"эль"}},
                {U'О', {"о"}},
                {U'П', {"пэ"}},
                {U'Р', {"эр"}},
                {U'Т', {"тэ"}},
                {U'У', {"у"}},
                {U'Х', {"ха"}},
                {U'Ц', {"цэ"}},
                {U'Ч', {"че"}},
                {U'Ш', {"ша"}},
                {U'Щ', {"ща"}},
                {U'Э', {"э"}},
                {U'Я', {"я"}}};
  if (letters.size() < 2 || letters.size() > 6) return false;
  for (std::size_t i = 0; i < letters.size(); ++i) {
    const bool is_last = i + 1 == letters.size();
    const auto end = spoken.find(' ');
    // The spaces must run out exactly at the last letter, so there are as many names as letters.
    if ((end == spoken.npos) != is_last) return false;
    const string_view name = spoken.substr(0, end);
    const auto* known =
        std::ranges::find(kNames, letters[i], [](const auto& row) { return row.letter; });
    // Without the test for an empty name, a double space would match the unused second name of a
    // row.
    if (known == std::end(kNames) || name.empty() || std::ranges::count(known->names, name) == 0) {
      return false;
    }
    if (!is_last) spoken.remove_prefix(end + 1);
  }
  return true;
}

bool is_uncommon_word(string_view lower) {
  return !is_protected_correction_word(lower) && !is_common_word(lower);
}

// "постгре эс кью эл" for "PostgreSQL".
bool is_spelled_abbreviation(string_view source, string_view word) {
  const std::string lower = cleanup::lower_case(source);
  const auto letters = characters_of(word);
  if (std::ranges::all_of(letters, is_upper)) return spells_letters(lower, letters);
  const auto space = lower.find(' ');
  if (space == lower.npos) return false;
  const string_view first = string_view(lower).substr(0, space);
  if (!is_learnable_word(first) || !is_uncommon_word(first)) return false;
  // Counts back over the capitals at the end: "PostgreSQL" has ten letters and a stem of seven.
  // With fewer than two capitals there, spells_letters refuses the rest.
  std::size_t stem = letters.size();
  while (stem > 0 && is_upper(letters[stem - 1])) --stem;
  if (stem < 3) return false;
  // The stem is counted in characters but substr takes bytes, so walk the word to find where it
  // ends.
  std::size_t end = 0;
  for (std::size_t i = 0; i < stem; ++i) cleanup::next_character(word, end);
  const std::string sound = transliterate_to_latin(first);
  return (sound == cleanup::lower_case(word.substr(0, end)) ||
          sound == transliterate_to_latin(word.substr(0, end))) &&
         spells_letters(string_view(lower).substr(space + 1), u32string_view(letters).substr(stem));
}

bool starts_sentence(string_view before) {
  before = before.substr(before.find_last_of("\r\n") + 1);
  constexpr u32string_view kBrackets = U"()[]{}«»“”‘’\"";
  // Spaces and brackets can alternate, so both are trimmed until nothing more goes: "Done. («"
  // becomes "Done. ", then "Done.", and the full stop decides.
  for (std::size_t size = before.size() + 1; size > before.size();) {
    size = before.size();
    before = cleanup::trim_end(cleanup::trim_end(before), kBrackets);
    if (before.size() == size) break;
    size = before.size() + 1;
  }
  return before.empty() || u32string_view(U".!?…").contains(cleanup::last_character(before));
}

bool is_single_word_correction(string_view source, string_view word, bool starts) {
  const std::string before = cleanup::lower_case(source), now = cleanup::lower_case(word);
  if (!is_learnable_word(source) || !is_uncommon_word(before)) return false;
  if (cleanup::all_characters(source, is_cyrillic) && cleanup::all_characters(word, is_ascii)) {
    if (!has_upper(word) || is_common_word(now)) return false;
    const std::string heard = transliterate_to_latin(source), meant = transliterate_to_latin(word);
    const std::size_t shorter = std::min(heard.size(), meant.size());
    // Across scripts the transliterations are compared. Their first letters must agree; a shorter
    // size of 3 or 4 allows no edit, 5 to 8 one, and more two.
    return shorter >= 3 && heard[0] == meant[0] &&
           are_near(heard, meant,
                    shorter <= 4   ? 0
                    : shorter <= 8 ? 1
                                   : 2);
  }
  if (!is_plausible_spelling_correction(before, now)) return false;
  // Only the case changed. A capital inside the word counts anywhere, a leading one only in
  // mid-sentence, because at the start any word would have it. So "london" to "London" can be
  // learned after "in" but not after a full stop.
  if (before == now) {
    return has_upper(after_first(word)) || (!starts && is_upper(cleanup::first_character(word)));
  }
  const bool is_russian = is_cyrillic(cleanup::first_character(now));
  if (is_cyrillic(cleanup::first_character(before)) != is_russian) return false;
  if (is_russian && is_russian_inflection(before, now)) return false;
  // An English inflection is turned down only if both words were written in lower case. It is
  // asked both ways round because is_english_inflection sees only an ending added to its first
  // word.
  if (!is_russian && before == source && now == word &&
      (is_english_inflection(before, now) || is_english_inflection(now, before))) {
    return false;
  }
  return has_vowel(before) && has_vowel(now);
}

// "git hub" for "GitHub".
bool joins_two_words(string_view source, string_view word) {
  // Only the first space splits, so with three words the second part still holds a space and
  // is_learnable_word refuses it.
  const auto space = source.find(' ');
  const string_view first = source.substr(0, space), second = source.substr(space + 1);
  const std::string now = cleanup::lower_case(word);
  const auto is_part = [](string_view part) {
    return is_learnable_word(part) && !is_protected_correction_word(cleanup::lower_case(part));
  };
  // If the source has no capital, the word needs one after its first letter: "git hub" can teach
  // "GitHub" but not "Github".
  return is_part(first) && is_part(second) &&
         cleanup::lower_case(first) + cleanup::lower_case(second) == now && has_upper(word) &&
         (has_upper(source) || has_upper(after_first(word))) && !is_common_word(now);
}

struct Span {
  std::size_t start, end;
};
// The words from one to another, without the marks around them.
Span trimmed(string_view text, string_view first, string_view last) {
  // Offsets come from the addresses of the views, so first and last must point into text, in that
  // order.
  const auto start = std::size_t(first.data() - text.data());
  const auto end = std::size_t(last.data() - text.data()) + last.size();
  const string_view span = cleanup::trim_start(text.substr(start, end - start), kOpening);
  const auto begin = std::size_t(span.data() - text.data());
  return {begin, begin + cleanup::trim_end(span, kClosing).size()};
}

}  // namespace

std::optional<CorrectionPair> learn_pair_from_correction(string_view delivered,
                                                         string_view corrected) {
  if (delivered == corrected || std::max(delivered.size(), corrected.size()) > kLongestText)
    return {};
  const auto old_words = cleanup::split_words(delivered), words = cleanup::split_words(corrected);
  const std::size_t most = std::min(old_words.size(), words.size());
  // For "open git hub now" and "open GitHub now" one word is the same at each end, which leaves 4
  // - 1 - 1 = 2 old words and 3 - 1 - 1 = 1 new one.
  std::size_t same = 0, same_end = 0;
  while (same < most && old_words[same] == words[same]) ++same;
  // Stopping at most - same keeps a word from being counted at both ends, which would make the
  // subtractions below wrap.
  while (same_end < most - same &&
         old_words[old_words.size() - 1 - same_end] == words[words.size() - 1 - same_end]) {
    ++same_end;
  }
  const std::size_t changed = old_words.size() - same - same_end;
  if (words.size() - same - same_end != 1 || changed < 1 || changed > kMostWords) return {};

  const Span old_span = trimmed(delivered, old_words[same], old_words[same + changed - 1]);
  const Span span = trimmed(corrected, words[same], words[same]);
  const string_view before = delivered.substr(0, old_span.start);
  // Everything outside the two spans must be equal, spacing and marks included. "git hub," to
  // "GitHub," passes, but if the comma goes as well, the tails differ and nothing is learned.
  if (before != corrected.substr(0, span.start) ||
      delivered.substr(old_span.end) != corrected.substr(span.end) ||
      follows_credential_label(before)) {
    return {};
  }
  const string_view source = delivered.substr(old_span.start, old_span.end - old_span.start);
  const string_view word = corrected.substr(span.start, span.end - span.start);
  const std::string lower = cleanup::lower_case(word);
  if (cleanup::count_characters(source) > kLongestSource || !is_learnable_word(word) ||
      is_protected_correction_word(lower)) {
    return {};
  }
  // After a number, a unit in either text suggests that the quantity was edited, as in "5 kg" to
  // "5 mg", and not a misheard word.
  if (cleanup::is_numeric(cleanup::last_character(cleanup::trim_end(before))) &&
      (is_measurement_unit_word(cleanup::lower_case(source)) || is_measurement_unit_word(lower))) {
    return {};
  }
  const bool is_learned =
      source.contains(' ') ? is_spelled_abbreviation(source, word) || joins_two_words(source, word)
                           : is_single_word_correction(source, word, starts_sentence(before));
  if (!is_learned) return {};
  return CorrectionPair{std::string(source), std::string(word)};
}

}  // namespace quillvox::dictionary
