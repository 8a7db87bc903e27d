/*
 * Finds the places in a recognised text that the user's dictionary rewrites, and answers them as
 * byte ranges with their new text; the text itself isn't touched. find_dictionary_replacements
 * lets apply_rules search for the exact replacements first, then find_words fills the gaps between
 * them from the vocabulary, where the words around a place can decide whether an entry applies.
 * Both rely on the order that the snapshot's constructor gives the rules. A phrase is a separate
 * lookup of the whole text.
 */
#include "text/dictionary/matching.h"

#include <unicode/uchar.h>

#include <algorithm>

#include "text/cleanup/text.h"
#include "text/cleanup/units.h"
#include "text/dictionary/keys.h"

namespace quillvox::dictionary {
namespace {

using std::string_view;

// Bounds the sum of the replacement texts, 8,388,608 bytes, not the text they go into.
constexpr std::size_t kMostText = 8 << 20;
constexpr std::size_t kLongestWord = 64;  // characters

// ---- Replacements: exactly the words that the user gave ----

struct Place {
  // Byte offsets of one unit boundary. An "e" with a combining acute takes 3 bytes as given and 2
  // composed, so after it comes {2, 3}.
  std::size_t composed, given;  // in Unicode's composed form, and in the text
};

string_view without_first(string_view text) {
  std::size_t place = 0;
  if (!text.empty()) cleanup::next_character(text, place);
  return text.substr(place);
}

// Spaces, opening quotes and brackets are skipped first: after "Да. «" the full stop decides, and
// a sentence begins; after "Да, " the comma does, and none begins.
bool begins_sentence(string_view before) {
  const string_view text = cleanup::trim_end(before, U" \t\u00a0\"“«„(");
  return text.empty() || std::u32string_view(U".!?…\r\n").contains(cleanup::last_character(text));
}

// At the beginning of a sentence, a capital stands for the small letter that a source begins with.
std::vector<Replacement> apply_rules(const DictionarySnapshot& dictionary, string_view text) {
  std::vector<Replacement> found;
  if (dictionary.replacements.empty()) return found;
  std::string composed;
  std::vector<Place> places = {{0, 0}};
  // Each unit is composed by itself, so every boundary has an offset in both forms. Matches are
  // sought in the composed text and reported in the given one.
  const auto boundaries = cleanup::unit_boundaries(text);
  for (const string_view unit : cleanup::split_at(text, boundaries)) {
    composed += to_nfc(unit);
    places.push_back({composed.size(), places.back().given + unit.size()});
  }
  struct Match {
    const WordRule* rule;
    std::vector<Place>::iterator end;
  };
  // The longest source with this initial that the text goes on with, up to the end of a word.
  const auto find = [&](auto place, char32_t initial) -> std::optional<Match> {
    const auto rules = dictionary.replacements.find(initial);
    if (rules == dictionary.replacements.end()) return {};
    // The map's key has already settled the first character, so only what follows is compared.
    // That lets a small initial be tried while the text keeps its capital.
    const string_view rest = without_first(string_view(composed).substr(place->composed));
    for (const WordRule& rule : rules->second) {
      const string_view source = without_first(rule.source);
      if (!rest.starts_with(source)) continue;
      // Counted from the rest, as the text's initial and the source's may differ in length. With
      // 20 composed bytes, a rest of 12 and 5 more bytes of source, the match ends at 13.
      const std::size_t wanted = composed.size() - rest.size() + source.size();
      // The offsets ascend, so a binary search finds the boundary. A source that ends inside a
      // unit is passed over, and a shorter one may still fit.
      const auto end = std::ranges::lower_bound(place, places.end(), wanted, {}, &Place::composed);
      if (end != places.end() && end->composed == wanted) return Match{&rule, end};
    }
    return {};
  };
  // The last place is the end of the text, where no unit begins; an empty text has only that one.
  for (auto place = places.begin(); place + 1 < places.end();) {
    const char32_t first = cleanup::first_character(string_view(composed).substr(place->composed));
    auto match = find(place, first);
    // The capital as it stands goes first, so a source that itself begins with a capital wins over
    // one with a small letter.
    const bool begins_small = !match && cleanup::is_uppercase(first) &&
                              begins_sentence(string_view(composed).substr(0, place->composed));
    if (begins_small) match = find(place, char32_t(u_tolower(UChar32(first))));
    if (!match) {
      ++place;
      continue;
    }
    const auto& [source, replacement, id] = *match->rule;
    found.push_back({id, place->given, match->end->given,
                     begins_small ? cleanup::capitalized(replacement) : replacement});
    // Going on behind the match keeps the results ascending and free of overlaps, which find_words
    // needs.
    place = match->end;
  }
  return found;
}

// ---- Words: whatever they were heard as ----

bool starts_with_any(string_view word, std::initializer_list<string_view> stems) {
  return std::ranges::any_of(stems, [&](string_view stem) { return word.starts_with(stem); });
}

// Stems, so that "налог" covers "налога" and "налоговый" too. One such word nearby rules out an
// entry marked codex.
bool is_legal(string_view word) {
  return starts_with_any(
      word, {"трудов", "гражданск",     "поведен", "налог",        "уголов",  "семейн", "правов",
             "юрид",   "стать",         "статей",  "процессуальн", "земельн", "бюджет", "тамож",
             "жилищ",  "административ", "этик",    "закон",        "чести",   "норм",   "рф"});
}
// The first list has to match whole words: as stems, "ide" would take in "idea", and "агент" would
// take in "агентство".
bool is_technical(string_view word) {
  return cleanup::is_one_of(word, {"gpt", "cli", "ide", "git", "openai", "github", "vscode",
                                   "chatgpt", "агент", "агента", "гитхаб"}) ||
         starts_with_any(
             word, {"коммит", "плагин", "терминал", "расширени", "программирован", "репозитори"});
}

// The four words before and the five behind a place, in the same sentence.
std::vector<std::string> words_around(string_view before, string_view after) {
  const auto ends_sentence = [](char32_t character) {
    return std::u32string_view(U".!?;…\r\n").contains(character);
  };
  // The start moves only after a character has passed the test, so the mark that ends the sentence
  // before stays outside.
  std::size_t start = before.size();
  for (std::size_t place = start; place > 0;) {
    if (ends_sentence(cleanup::previous_character(before, place))) break;
    start = place;
  }
  std::size_t end = 0;
  for (std::size_t place = 0; place < after.size();) {
    if (ends_sentence(cleanup::next_character(after, place))) break;
    end = place;
  }
  auto left = cleanup::words_in(before.substr(start));
  auto right = cleanup::words_in(after.substr(0, end));
  // Puts the nearest words first, so that the cut to four drops the farthest. The minimum keeps
  // resize from adding empty words.
  std::ranges::reverse(left);
  left.resize(std::min<std::size_t>(left.size(), 4));
  right.resize(std::min<std::size_t>(right.size(), 5));
  left.insert(left.end(), right.begin(), right.end());
  std::vector<std::string> around;
  std::ranges::transform(left, std::back_inserter(around), normalize_vocabulary_word);
  return around;
}

// Goes from the plainest case to the most doubtful: an entry without any condition applies
// everywhere, the others need support from the recogniser's vocabulary or from the words around.
bool vocabulary_entry_applies(const VocabularyEntry& entry, string_view before, string_view after,
                              const RecognizerVocabulary& expected) {
  const auto is_expected = [&] {
    return expected.matched.contains(normalize_vocabulary_word(entry.source));
  };
  if (entry.vocabulary_only) return is_expected();
  if (!entry.risky && !entry.codex && entry.context.empty()) return true;

  const auto around = words_around(before, after);
  const auto any = [&](auto test) { return std::ranges::any_of(around, test); };
  // Comes before the context, so a legal word outweighs even the context word that the entry asks
  // for.
  if (entry.codex && any(is_legal)) return false;
  if (!entry.context.empty()) return std::ranges::count(around, entry.context) > 0;
  // Only risky entries without a context get here; they need both a technical word nearby and a
  // match in the recogniser's vocabulary.
  if (!entry.codex) return any(is_technical) && is_expected();
  const auto is_work = [](string_view word) {
    return starts_with_any(word, {"задани", "задач", "изменени", "ошибк"});
  };
  const auto is_action = [](string_view word) {
    return starts_with_any(word, {"исправ", "проект", "рефактор", "запуст", "сборк"});
  };
  // "исправь ошибку" is enough, with "исправ" as the action and "ошибк" as the work; "ошибка"
  // alone isn't.
  return any(is_technical) || (any(is_work) && any(is_action));
}

// A comma, full stop or colon joins only when a letter or digit lies beyond it: "go" is a part of
// "go.mod", but stands alone in "go. ".
bool stands_alone(string_view before, string_view after) {
  const auto is_part = [](char32_t character, char32_t beyond) {
    if (character == 0) return false;
    return cleanup::is_alphanumeric(character) ||
           std::u32string_view(U"#'’+-/=@\\_").contains(character) ||
           (std::u32string_view(U",.:").contains(character) && cleanup::is_alphanumeric(beyond));
  };
  std::size_t left = before.size(), right = 0;
  // Reading the character also moves `left` in front of it, so the return below can look one
  // character further.
  const char32_t last = left > 0 ? cleanup::previous_character(before, left) : 0;
  const char32_t first = after.empty() ? 0 : cleanup::next_character(after, right);
  return !is_part(last, cleanup::last_character(before.substr(0, left))) &&
         !is_part(first, cleanup::first_character(after.substr(right)));
}

// The end of the next word; the place itself when there is none.
std::size_t extend(string_view text, std::size_t place) {
  // Just one space or hyphen can join two words; after two spaces the search for a letter or digit
  // fails at once.
  if (place >= text.size() || (text[place] != ' ' && text[place] != '-')) return place;
  std::size_t end = place + 1, characters = 0;
  for (std::size_t next = end; next < text.size(); end = next, ++characters) {
    if (!cleanup::is_alphanumeric(cleanup::next_character(text, next))) break;
  }
  // A word over the limit isn't cut short; the key simply can't grow over it.
  return characters == 0 || characters > kLongestWord ? place : end;
}

// Nothing when none applies, or when it could be either of two words.
const VocabularyEntry* choose(const std::vector<VocabularyEntry>& entries, string_view before,
                              string_view after, const RecognizerVocabulary& expected) {
  const VocabularyEntry* chosen = nullptr;
  for (const VocabularyEntry& entry : entries) {
    if (!vocabulary_entry_applies(entry, before, after, expected)) continue;
    // Several entries may apply as long as they mean the same target; the first of them then gives
    // the spelling.
    if (chosen && chosen->target != entry.target) return nullptr;
    if (!chosen) chosen = &entry;
  }
  return chosen;
}

// Between the replacements that were found before.
std::vector<Replacement> find_words(const VocabularyIndex& vocabulary,
                                    const RecognizerVocabulary& expected, string_view text,
                                    const std::vector<Replacement>& replaced) {
  std::vector<Replacement> found;
  if (vocabulary.empty()) return found;
  // The end of the last match. Words before it are already covered by a longer key.
  std::size_t resume = 0;
  auto next = replaced.begin();
  for (const string_view word : cleanup::words_in(text)) {
    const auto start = std::size_t(word.data() - text.data());
    std::size_t end = start + word.size();
    while (next != replaced.end() && next->end <= start) ++next;
    // Also shuts out words inside a replacement: with one at 10 to 20, a word at 12 to 15 gets the
    // limit 10 and ends beyond it.
    const std::size_t limit = next == replaced.end() ? text.size() : next->start;
    if (start < resume || end > limit || !vocabulary.begins_key(normalize_vocabulary_word(word))) {
      continue;
    }
    const VocabularyEntry* chosen = nullptr;
    std::size_t chosen_end = end;
    while (end - start <= vocabulary.longest_key()) {
      const auto* entries =
          vocabulary.find(normalize_vocabulary_word(text.substr(start, end - start)));
      const string_view before = text.substr(0, start), after = text.substr(end);
      // The longest key that stands alone decides, even when choose() finds nothing for it: the
      // shorter match is then given up.
      if (entries && stands_alone(before, after)) {
        chosen = choose(*entries, before, after, expected);
        chosen_end = end;
      }
      const std::size_t longer = extend(text, end);
      if (longer == end || longer > limit) break;
      end = longer;
    }
    if (!chosen) continue;
    resume = chosen_end;
    // Text that is spelled right needs no replacement, but `resume` has moved on, so its parts
    // aren't matched one by one.
    if (text.substr(start, chosen_end - start) != chosen->source) {
      found.push_back({chosen->target, start, chosen_end, chosen->source});
    }
  }
  return found;
}

}  // namespace

// The vocabulary reads the replacements during initialisation, so they may be moved out only in
// the body.
DictionarySnapshot::DictionarySnapshot(EnabledRules rules)
    : revision(rules.revision),
      phrases(std::move(rules.phrases)),
      vocabulary(rules.hints, rules.aliases, rules.replacements) {
  // Sizes are swapped between the pairs and ids aren't: the longer source comes first, and equal
  // lengths go by ascending id. Filling the lists afterwards keeps that order under each initial.
  std::ranges::sort(rules.replacements, [](const WordRule& one, const WordRule& other) {
    return std::pair(other.source.size(), one.id) < std::pair(one.source.size(), other.id);
  });
  for (WordRule& rule : rules.replacements) {
    replacements[cleanup::first_character(rule.source)].push_back(std::move(rule));
  }
}

std::optional<std::vector<Replacement>> find_dictionary_replacements(
    const JobDictionary& dictionary, string_view text) {
  if (!dictionary.rules) return std::vector<Replacement>();
  auto all = apply_rules(*dictionary.rules, text);
  // find_words has to see the replacements alone and in order, so its own results are added only
  // afterwards and then sorted in.
  auto words = find_words(dictionary.rules->vocabulary, dictionary.expected, text, all);
  std::ranges::move(words, std::back_inserter(all));
  std::ranges::sort(all, {}, &Replacement::start);
  std::size_t length = 0;
  for (const Replacement& each : all) length += each.text.size();
  if (length > kMostText) return std::nullopt;
  return all;
}

std::optional<std::string> find_phrase_replacement(const JobDictionary& dictionary,
                                                   string_view text) {
  if (!dictionary.rules || dictionary.rules->phrases.empty()) return std::nullopt;
  const auto phrase = dictionary.rules->phrases.find(normalize_rule_source(text));
  return phrase == dictionary.rules->phrases.end() ? std::nullopt : std::optional(phrase->second);
}

}  // namespace quillvox::dictionary
